import { expect, test } from "vitest";
import type { BrowserEvent } from "../../common/views";
import { NO_PAGE } from "../../desktop/embedded-views";
import { createFakePage, createFakeViews } from "../../test/fakes/embedded-views";
import { createBrowserHost } from "./browser-host";

const ONE = "11111111-1111-4111-8111-111111111111";
const TWO = "22222222-2222-4222-8222-222222222222";

function setUp() {
  const fake = createFakeViews();
  const told: { pageId: number; event: BrowserEvent }[] = [];
  const closed: string[] = [];
  const host = createBrowserHost({
    views: fake.views,
    emit: ({ pageId }, event) => void told.push({ pageId, event }),
    onTabClosed: (id) => void closed.push(id),
  });
  return { host, told, closed, view: fake.view };
}

const answersIn = (told: { event: BrowserEvent }[]) =>
  told.map(({ event }) => event.kind === "state" && event.answers);

const SPACE = { x: 0, y: 0, width: 800, height: 600 };

test("a window shows one tab at a time, and only where there is room for it", async () => {
  const { host, view } = setUp();
  const [{ sender }, other] = [createFakePage(1), createFakePage(2)];
  await host.create(sender, ONE, "example.com");
  await host.create(other.sender, TWO);
  expect(view(ONE).loaded).toEqual(["https://example.com/"]);
  expect(view(TWO).loaded).toEqual(["about:blank"]);

  const isShown = () => Promise.resolve().then(() => [ONE, TWO].map((id) => view(id).isShown));
  host.attach(sender, ONE);
  host.attach(other.sender, TWO);
  expect(await isShown()).toEqual([true, true]);
  host.setBounds(sender, ONE, { ...SPACE, width: 7 });
  expect(await isShown()).toEqual([false, true]);
  host.setBounds(sender, ONE, SPACE);
  expect(await isShown()).toEqual([true, true]);

  const third = "33333333-3333-4333-8333-333333333333";
  await host.create(sender, third);
  host.attach(sender, third);
  expect(await isShown()).toEqual([false, true]);
});

test("a tab belongs to its page: others don't reach it, and it ends with that page", async () => {
  const { host, told, closed, view } = setUp();
  const page = createFakePage(1);
  const { sender: stranger } = createFakePage(2);
  await host.create(page.sender, ONE);
  host.destroy(stranger, ONE);
  await host.setGrant(stranger, ONE, { shared: true, control: true });
  await expect(host.navigate(stranger, ONE, "https://example.com/")).rejects.toThrow();
  expect(host.tabs()).toMatchObject([{ grants: { shared: false } }]);

  view(ONE).emit({ kind: "newWindow", url: "https://example.com" });
  view(ONE).emit({ kind: "newWindow", url: "https://example.com", isUnasked: true });
  view(ONE).emit({ kind: "newWindow", url: "mailto:me@example.com" });
  view(ONE).emit({ kind: "blocked", url: "mailto:me@example.com" });
  expect(told).toEqual([
    { pageId: 1, event: { kind: "openTab", sessionId: ONE, url: "https://example.com/" } },
    {
      pageId: 1,
      event: {
        kind: "blocked",
        sessionId: ONE,
        message: "Navigation blocked: unsupported URL scheme.",
      },
    },
  ]);

  page.end();
  await Promise.resolve();
  expect([host.tabs(), closed, view(ONE).isOpen]).toEqual([[], [ONE], false]);
});

test("the page is told what agents may do with a tab, also when it asks again", async () => {
  const { host, told } = setUp();
  const { sender } = createFakePage(1);
  await host.create(sender, ONE);
  await host.setGrant(sender, ONE, { shared: false, control: true });
  await host.setGrant(sender, ONE, { shared: true, control: true });
  await host.create(sender, ONE);
  const grants = told.map(({ event }) => event.kind === "state" && [event.shared, event.control]);
  expect(grants).toEqual([
    [false, false],
    [true, true],
    [true, true],
  ]);
});

test("only the page to which the user's address has led answers him, and is his choice", async () => {
  const { host, told, view } = setUp();
  const { sender } = createFakePage(1);
  await host.create(sender, ONE);
  await host.navigate(sender, ONE, "http://me:word@shop.com/app");
  const login = "http://login.com/";
  const state = { url: login, title: "", canGoBack: false, canGoForward: false };
  const asked: unknown[] = [];
  for (const from of ["about:blank", login, "http://shop.com/app", login]) {
    view(ONE).emit({ kind: "arrived", url: login, from });
    view(ONE).emit({ kind: "state", ...state });
    asked.push(host.tabs()[0]?.sites.newSite());
  }
  expect(answersIn(told)).toEqual([0, 0, 1, 1]);
  expect(asked).toEqual(["login.com", "login.com", "", ""]);
});

test("an address that leads nowhere is answered, unless the user has given another one", async () => {
  const { host, told, view } = setUp();
  const { sender } = createFakePage(1);
  await host.create(sender, ONE);
  const fails: ((error: Error) => void)[] = [];
  view(ONE).load = () => new Promise((_resolve, reject) => fails.push(reject));
  // Twice, as one does when nothing happens.
  for (const url of ["http://shop.com/", "http://shop.com/"]) await host.navigate(sender, ONE, url);
  for (const [at, answers] of [[], [1]].entries()) {
    fails[at]?.(new Error(NO_PAGE));
    await new Promise(setImmediate);
    expect(answersIn(told)).toEqual(answers);
  }
  await host.navigate(sender, ONE, "http://shop.com/");
  // The browser's page about it is still to come.
  fails[2]?.(new Error("net::ERR_CONNECTION_REFUSED"));
  await new Promise(setImmediate);
  expect(answersIn(told)).toEqual([1]);
});
