import { expect, test } from "vitest";
import {
  cursorModelFamily,
  cursorVersionLine,
  parseCursorModels,
  parseCursorStatus,
} from "./cursor-output";

test("finds the version behind what a program says first", () => {
  expect(cursorVersionLine(`\n${"An update is ready. ".repeat(5)}\n 2025.09.03-0a1b \n`)).toBe(
    "2025.09.03-0a1b",
  );
  expect(cursorVersionLine("Bearer abc\n\n")).toBeNull();
});

test("reads who is signed in past other lines", () => {
  const status = `Checking…\n${JSON.stringify({ hasRefreshToken: true, userInfo: { email: " a@b.c " } })}`;
  const about = JSON.stringify({ subscriptionTier: "Pro", userEmail: "other@b.c" });
  expect(parseCursorStatus(status, about)).toEqual({
    loggedIn: true,
    email: "a@b.c",
    plan: "Pro",
    message: "",
  });
  const secret = JSON.stringify({ email: "x".repeat(241), message: "Bearer abc" });
  expect(parseCursorStatus(secret, "no JSON")).toEqual({
    loggedIn: false,
    email: "",
    plan: "",
    message: "",
  });
});

test.each([
  ['["auto", "gpt-5", "two words", ""]', { auto: "auto", "gpt-5": "gpt-5" }],
  ['Models\n{"models": [{"modelId": "o3", "name": "O3"}, {}]}', { o3: "O3" }],
  [
    "Available models:\n\n- gpt-5 - GPT-5 - new\r\n* auto\nauto\nSome words here\nTip: use auto",
    { "gpt-5": "GPT-5 - new", auto: "auto" },
  ],
  ["{}\nauto", { auto: "auto" }],
])("reads the models in %j", (output, models) => {
  const rows = parseCursorModels(output).map(({ id, label }) => [id, label]);
  expect(Object.fromEntries(rows)).toEqual(models);
});

test("sorts models by their makers", () => {
  const ids = ["", "auto", "cursor-grok-2", "o3-mini", "my-codex", "claude-4", "glm-4", "glm", "x"];
  expect(ids.map((id) => cursorModelFamily(id).id)).toEqual([
    "auto",
    "auto",
    "grok",
    "openai",
    "openai",
    "claude",
    "glm",
    "other",
    "other",
  ]);
});
