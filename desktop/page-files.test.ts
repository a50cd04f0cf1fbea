import { expect, test } from "vitest";
import { answerPageFile, PAGE_URL } from "./page-files";

test("an address that can't be read is not found", async () => {
  expect(await answerPageFile("/", `${PAGE_URL}100%.png`)).toEqual({ responseCode: 404 });
});
