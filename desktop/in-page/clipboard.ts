/** The system's clipboard, through the one permission that the page's origin has. */
export const clipboard = {
  readText: () => navigator.clipboard.readText(),
  writeText: (text: string) => navigator.clipboard.writeText(text),

  /** The picture as base64 PNG, whatever form it was copied in. */
  async readImage(): Promise<string | null> {
    for (const item of await navigator.clipboard.read()) {
      if (!item.types.includes("image/png")) continue;
      const bytes = new Uint8Array(await (await item.getType("image/png")).arrayBuffer());
      let text = "";
      for (let start = 0; start < bytes.length; start += 0x8000) {
        text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
      }
      return btoa(text);
    }
    return null;
  },
};
