import type { CDPSession, Page } from "playwright-core";
import { expect } from "vitest";

/** Names a folder or file in Vantor's own file dialog and accepts it. */
export async function chooseInFileDialog(page: Page, path: string): Promise<void> {
  await withAcceptButton(page, async (click) => {
    await page.keyboard.press("Control+l");
    await page.keyboard.insertText(path);
    await click();
  });
}

/** Clicks the button once, which has to be enough. */
export const acceptFileDialog = (page: Page) => withAcceptButton(page, (click) => click());

/** Settles when the dialog has closed. */
async function withAcceptButton(page: Page, use: (click: () => Promise<void>) => Promise<void>) {
  // The dialog lies in a closed shadow root: scripts can't see it, the browser's tools can.
  const session = await page.context().newCDPSession(page);
  await session.send("DOM.enable");
  await expect.poll(() => findButton(session, "accept")).toBeDefined();
  await use(async () => {
    const [x = 0, y = 0] = (await findButton(session, "accept")) ?? [];
    await page.mouse.click(x + 5, y + 5);
  });
  await expect.poll(() => findButton(session, "accept")).toBeUndefined();
  await session.detach();
}

/** Settles when Vantor's own file dialog lists an entry of this name. */
export async function waitUntilListed(page: Page, name: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send("DOM.enable");
  const isListed = async () => {
    const { nodes } = await session.send("DOM.getFlattenedDocument", { depth: -1, pierce: true });
    return nodes.some(({ nodeValue }) => nodeValue === name);
  };
  await expect.poll(isListed).toBe(true);
  await session.detach();
}

/** Where the button's upper left corner is. */
async function findButton(session: CDPSession, className: string) {
  const { nodes } = await session.send("DOM.getFlattenedDocument", { depth: -1, pierce: true });
  const button = nodes.find(
    ({ nodeName, attributes }) => nodeName === "BUTTON" && attributes?.includes(className),
  );
  if (!button) return undefined;
  const { model } = await session.send("DOM.getBoxModel", { nodeId: button.nodeId });
  return model.border.slice(0, 2);
}
