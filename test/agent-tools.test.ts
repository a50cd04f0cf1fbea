/*
 * Lets a scripted agent call tools that rename, create and read files, and compares what the chat
 * hears with what is on the disk. In the mode `execute` a change waits for a card, which the test
 * answers from the keyboard. In the mode `ask` the tests expect a refusal straight away and answer
 * no card.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hear, send, shareChats } from "./chat-app";
import { privateKeyHeader } from "./made-up-secrets";
import { temporaryFolder } from "./temporary-folder";

const startChat = shareChats();

test("an agent renames a file when the user allows it, and the editor goes along", async () => {
  const { app, project } = await startChat();
  await app.page.click("#tree [role=treeitem] >> text=README.md");
  await app.page.click(".cm-content");
  // This text stays unsaved, so the rename happens beneath an editor that has changes of its own.
  await app.page.keyboard.type("Mine. ");
  const rename = { callTool: "workspace_move_file", with: { from: "README.md", to: "ABOUT.md" } };
  await send(app, "execute", rename);
  const card = app.page.getByRole("group", { name: "Broker approval" });
  await card.getByText("Rename README.md to ABOUT.md").waitFor();
  await card.getByRole("button", { name: "Block" }).press("Enter");
  await hear(app, "NOT_APPROVED");
  expect(existsSync(join(project, "README.md"))).toBe(true);

  // The blocked turn has to end before the same call is sent in another one.
  await hear(app, "Completed");
  await send(app, "execute", rename);
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await hear(app, '"ok":true');
  expect(readFileSync(join(project, "ABOUT.md"), "utf8")).toContain("Counts things.");
  expect(existsSync(join(project, "README.md"))).toBe(false);

  await app.page.waitForSelector(".editor-tab[aria-selected=true] >> text=ABOUT.md");
  await app.page.click(".cm-content");
  await app.page.keyboard.press("Control+s");
  const saved = () => readFileSync(join(project, "ABOUT.md"), "utf8");
  await expect.poll(saved).toContain("Mine.");
  // An editor that still held the old path would have brought `README.md` back with this save.
  expect(existsSync(join(project, "README.md"))).toBe(false);
});

test("an agent creates a file outside the project after the user has seen it", async () => {
  const { app } = await startChat();
  // There is no folder `reports` in the fresh temporary folder, which is why the call asks for
  // `create_parents`.
  const path = join(temporaryFolder(), "reports", "today.md");
  const report = { path, content: "All is well.\n", create_parents: true };
  await send(app, "execute", { callTool: "workspace_write_external_file", with: report });
  const card = app.page.getByRole("group", { name: "Broker approval" });
  await card.getByText(`Create ${path}`).waitFor();
  // The content has to be on the card before "Allow" is pressed, so the user decides about the
  // text and not just the path.
  await expect.poll(() => card.innerText()).toContain("All is well.");
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await hear(app, '"ok":true');
  expect(readFileSync(path, "utf8")).toBe("All is well.\n");
});

test("in a turn that only asks there is nothing that changes a file", async () => {
  const { app } = await startChat();
  const rename = { from: "README.md", to: "ABOUT.md" };
  await send(app, "ask", { callTool: "workspace_move_file", with: rename });
  await hear(app, "File rename is not available in this session");
});

test("an agent that reads a private key gets none of it, and nobody is asked", async () => {
  const { app, project } = await startChat();
  // Neither the name of the file nor the short line after the header tells of a key, so the header
  // has to be enough. The path lies within the project, where reading is otherwise allowed.
  writeFileSync(join(project, "deploy.txt"), `${privateKeyHeader()}\nMIIE\n`);
  await send(app, "ask", { callTool: "workspace_read_file", with: { path: "deploy.txt" } });
  await hear(app, "protected content is unavailable");
});
