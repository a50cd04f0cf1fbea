/** How a secret can stand in a text: as it is, in JSON, and in the address of a page. Each once. */
export function spellingsOf(secret: string): string[] {
  const inJson = JSON.stringify(secret).slice(1, -1);
  // Some programs write their JSON like this.
  const inEscapedJson = inJson.replaceAll("/", "\\/");
  return [...new Set([secret, inJson, inEscapedJson, encodeURIComponent(secret)])];
}
