/*
 * Checks the project filter together with the search for project names in a chat's text:
 * selection, colours, and which projects a chat is listed under. The steps within a test build on
 * each other, since the filter keeps its state between calls.
 */
import { expect, test } from "vitest";
import { chatFor, emptyPanel } from "./chat-state";
import { CHAT_PROJECT_COLORS, createProjectFilter } from "./project-filter";
import { mentionsProject } from "./project-mentions";

const project = (name: string, id = name) => ({ id, name });

test("new projects are selected, and each keeps its colour", () => {
  const filter = createProjectFilter();
  // `indexOf` compares by identity, which works because `color` returns the very entry of the
  // table.
  const places = (...ids: string[]) =>
    ids.map((id) => CHAT_PROJECT_COLORS.indexOf(filter.color(id)));
  expect(
    filter.setProjects([project("Beta"), project("Alpha"), project("x", ""), project(" ", "y")]),
  ).toBe(true);
  expect(filter.setProjects([project("Beta"), project("Alpha")])).toBe(false);
  expect(places("Alpha", "Beta")).toEqual([0, 1]);
  expect(filter.heading()).toBe("CHATS (2)");
  filter.setSelected("Beta", false);
  // Alpha has left but keeps colour 0, so Gamma gets 2. One project is selected now, and the
  // heading drops its number.
  filter.setProjects([project("Beta"), project("Gamma")]);
  expect([filter.isSelected("Beta"), filter.heading(), ...places("Gamma")]).toEqual([
    false,
    "CHATS",
    2,
  ]);
  // "a" to "e" take the free colours 3 to 7. For "f" none is free and eight are given out: 8 % 8
  // is 0, and "g" gets 9 % 8, which is 1.
  filter.setProjects([..."abcdefg"].map((id) => project(id)).concat(project("Alpha")));
  expect([filter.isSelected("Alpha"), ...places("Alpha", "e", "f", "g")]).toEqual([
    true,
    0,
    7,
    0,
    1,
  ]);
});

test.each([
  ["Look at Alpha.", true],
  ["alpha-2 and alphabet and 1alpha", false],
  ["do not touch alpha", true],
  ["not alpha", false],
  ['It is not "`alpha`"!', false],
  ["not alpha, but then alpha", true],
  ["cannot alpha", true],
  ["αlpha éalpha", false],
])("%s names the project: %s", (text, isNamed) => {
  expect(mentionsProject(text, " Alpha ")).toBe(isNamed);
});

test("a chat belongs to its own project and to those it names, also later", () => {
  const filter = createProjectFilter();
  filter.setProjects([project("web"), project("api"), project("docs")]);
  const chat = chatFor(emptyPanel(), "1");
  const names = () => filter.matches(chat).map(({ name }) => name);
  chat.provisionalProjectId = "docs";
  chat.membershipText = "About the ap";
  expect(names()).toEqual(["docs"]);
  // The name is split across the old end at 12. Reading resumes three characters earlier, at 9,
  // and so finds "api" at 10.
  chat.membershipText += "i here";
  expect(names()).toEqual(["api", "docs"]);
  // The final project replaces the provisional one, so "docs" goes; "api" stays because the text
  // names it.
  chat.projectId = "web";
  expect(names()).toEqual(["web", "api"]);
  filter.setSelected("api", false);
  expect(names()).toEqual(["web"]);
  // What was no mention before is none when the text goes on, wherever it is taken up again.
  chat.membershipText = "not docs, my-docs ".padEnd(100);
  // From 106 characters on, the part that is read again no longer holds the whole "not". The old
  // "docs" must not turn into a mention then.
  for (let length = 100; length < 140; length += 1) {
    expect(names()).toEqual(["web"]);
    chat.membershipText += " ";
  }
});
