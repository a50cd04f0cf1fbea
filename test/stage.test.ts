/*
 * Checks the stage itself: a request gets its scripted answer, a channel without one fails, and a
 * pushed event reaches the page's listener.
 */
import { expect, test } from "vitest";
import { openStage } from "./stage";

test("a page script reaches its scripted main process and hears its events", async () => {
  const stage = await openStage({
    script: `
      const settings = await vantor.settings.get();
      document.body.append(settings.theme);
      vantor.fs.onChanged(({ changes }) => document.body.append(" " + changes[0].relativePath));
      await vantor.clipboard.writeText("abc").catch((error) => document.body.append(" " + error.message));
      document.body.dataset.ready = "";
    `,
    markup: "",
    answers: { "vantor:settings:get": () => ({ theme: "dark" }) },
  });
  // The script sets this mark after it has subscribed. An event pushed earlier would find no
  // listener and be lost.
  await stage.page.waitForSelector("[data-ready]");
  // The untidy path has to reach the listener as "src/notes.txt".
  await stage.push("vantor:fs:changed", {
    changes: [{ rootId: "-".repeat(36), kind: "add", relativePath: "/src//./notes.txt" }],
  });
  await expect
    .poll(() => stage.page.innerText("body"))
    .toBe(
      "dark Error invoking remote method 'vantor:clipboard:write-text': Error: No handler registered for 'vantor:clipboard:write-text' src/notes.txt",
    );
  // A request is recorded before its answer is looked up, so the refused one is listed too.
  expect(stage.sent.at(-1)).toEqual({
    channel: "vantor:clipboard:write-text",
    payload: { text: "abc" },
  });
  await stage.close();
});
