/*
 * Covers the two ways answerPageFile fails: a name that can't be decoded, and a script that isn't
 * in the folder.
 */
import { expect, test } from "vitest";
import { WAS_UPDATED } from "../common/was-updated";
import { answerPageFile, PAGE_URL } from "./page-files";

test("an address that can't be read is not found", async () => {
  expect(await answerPageFile("/", `${PAGE_URL}100%.png`)).toEqual({ responseCode: 404 });
});

test("a part of the page that an update has taken away says so to whoever loads it", async () => {
  const { body = "" } = await answerPageFile("/", `${PAGE_URL}parts/terminal.js`);
  // Importing the body runs it, so its throw rejects the import.
  const part = import(`data:text/javascript;base64,${body}`);
  await expect(part).rejects.toThrow(WAS_UPDATED);
});
