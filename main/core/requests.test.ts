/*
 * Drives the channel registry through `answerRequest`, with one remembered page as the app's own.
 * The handler map is module state that the tests share, and a second registration of a name
 * throws, so each test uses a channel of its own.
 */
import { expect, test } from "vitest";
import { WAS_UPDATED } from "../../common/was-updated";
import { rememberPage } from "./app-sender";
import { answerRequest, handle, handleInTurn, handleNotice, noPayload } from "./requests";

const PAGE = "https://vantor.internal/";
const page = { pageId: 1, mainFrame: true, url: PAGE, window: undefined };
const frame = { ...page, mainFrame: false };

test("answers in turn: the sender first, then the payload, then one after another", async () => {
  const done: string[] = [];
  handleInTurn("vantor:git:cancel", noPayload("Rejected git request"), async () => {
    done.push("begin");
    await new Promise((resolve) => setTimeout(resolve, 5));
    done.push("end");
    if (done.length === 2) throw new Error("No repository");
  });
  const ask = (payload: unknown, sender = page) =>
    answerRequest("vantor:git:cancel", payload, sender).then(() => "done", String);

  // No page has been remembered yet, so even the right address is refused. This step has to stay
  // ahead of the first `rememberPage`.
  expect(await ask(undefined)).toBe("Error: Rejected IPC sender");
  rememberPage(PAGE);
  // The third request has two faults and reports the sender, which is checked before the payload.
  // Only the first and the last reach the queue. The first fails with two entries in `done`, and
  // the last still gets its turn.
  expect(await Promise.all([ask(undefined), ask(null), ask(null, frame), ask(undefined)])).toEqual([
    "Error: No repository",
    "Error: Rejected git request",
    "Error: Rejected IPC sender",
    "done",
  ]);
  expect(done).toEqual(["begin", "end", "begin", "end"]);
});

test("drops a notice of anybody else in silence", async () => {
  let heard = 0;
  handleNotice("vantor:keyring:activity", () => {
    heard += 1;
  });
  rememberPage(PAGE);
  await answerRequest("vantor:keyring:activity", undefined, frame);
  expect(heard).toBe(0);
  await answerRequest("vantor:keyring:activity", undefined, page);
  expect(heard).toBe(1);
});

test("says that Vantor was updated when a part that a request needs has gone", async () => {
  const gone = Object.assign(new Error("Cannot find module"), { code: "ERR_MODULE_NOT_FOUND" });
  handle("vantor:search:cancel", noPayload("Rejected"), () => Promise.reject(gone));
  rememberPage(PAGE);
  await expect(answerRequest("vantor:search:cancel", undefined, page)).rejects.toThrow(WAS_UPDATED);
});
