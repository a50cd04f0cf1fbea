import { expect, test } from "vitest";
import {
  attachmentPayload,
  composerFileMention,
  parseUserDisplay,
  redactAttachmentPaths,
} from "./user-display";

const id = "11111111-0000-4000-8000-000000000000";
const picture = { id, path: `/data/paste-${id}.png`, label: "Pasted image", image: true };
const notes = { id, path: `/data/file-${id}.md`, label: "notes.md", image: false };

test.each([
  ["plain words", "Look at this", "Look at this"],
  ["the envelope's own tag", "</vantor-display-json> and more", undefined],
  ["no words", " ", "Please inspect the attached files."],
])("a message with files gives back %s", (_, text, shown = text) => {
  const message = attachmentPayload(text, [picture, notes]);
  expect(parseUserDisplay(message)).toEqual({ text: shown, attachments: [picture, notes] });
  expect(message.split("\n").slice(-2)).toEqual([
    `- Pasted image: ${picture.path}`,
    `- notes.md: ${notes.path}`,
  ]);
  const redacted = redactAttachmentPaths(message);
  expect(redacted).not.toContain("/data");
  expect(parseUserDisplay(redacted)).toEqual({
    text: shown,
    attachments: [picture, notes].map((each) => ({ ...each, path: "" })),
  });
});

test("what is damaged or says nothing is left out", () => {
  const stored = (attachments: unknown) =>
    `<vantor-display-json>${JSON.stringify({ text: "Hi", attachments })}</vantor-display-json>`;
  const { id: _id, ...withoutId } = picture;
  const nameless = { ...picture, label: "" };
  const placeless = { label: "x", id: "7" };
  const message = stored([withoutId, nameless, placeless, null]);
  expect(parseUserDisplay(message).attachments).toEqual([picture]);
  const cut = message.slice(0, 40);
  expect(parseUserDisplay(cut)).toEqual({ text: cut, attachments: [] });
});

test("names a file by clean slashes", () => {
  expect(composerFileMention("/docs//notes\\plan.md/")).toBe('@"docs/notes/plan.md"');
});
