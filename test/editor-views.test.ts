/*
 * Checks tabs that show something other than editable text: pictures, HTML previews and web pages.
 * The views themselves are not drawn; the tests look at the session ids in the page, the requests
 * that were sent and the stage's map of previews. For browser tabs a second stage adds the missing
 * channels and plays the web page by pushing events. Its tell and last work on the newest session,
 * so the order in which tabs are created decides who gets an event.
 */
import { expect, test } from "vitest";
import type { BrowserEvent, BrowserGrants } from "../common/views";
import { openEditorStage, PROJECT } from "./editor-stage";

type Stage = Awaited<ReturnType<typeof openEditorStage>>;

const PICTURE = "<svg xmlns='http://www.w3.org/2000/svg'/>";

const changed = (relativePath: string) => ({
  changes: [{ kind: "change" as const, rootId: PROJECT, relativePath }],
});

const requests = ({ sent }: Stage, channel: string) =>
  sent.filter((request) => request.channel === `vantor:${channel}`).length;

/** The file over whose place the window would lay its view. */
async function shown({ page, previews }: Stage) {
  const places = await page.$$eval("[data-view]", (found) =>
    found.map((place) => (place as HTMLElement).dataset.view ?? ""),
  );
  // A place whose session has ended gives undefined here, so a view left over from a closed
  // preview makes the comparison fail.
  return places.map((id) => previews.get(id));
}

test("a picture is a file like any other, but none that is written", async () => {
  const stage = await openEditorStage({ "logo.svg": PICTURE, "a.txt": "text" });
  const { files, page, previews, call, openFile, tabs } = stage;
  // With a name chosen, a Save As that got through would leave copy.svg among the files; without
  // one it would be cancelled and go unnoticed.
  stage.dialog.chosen = "copy.svg";
  await openFile("logo.svg");
  await expect.poll(() => shown(stage)).toEqual(["logo.svg"]);
  // The stage hands out an empty text for a picture, so a save that was carried out would wipe the
  // file.
  for (const command of ["save", "saveAs", "saveAll"] as const) await call(command);
  await call("runEditorMenuAction", "paste");
  expect(files).toEqual({ "logo.svg": PICTURE, "a.txt": "text" });

  // Its view stays as the user has zoomed it, and only one session is left for it.
  const [session] = [...previews.keys()];
  files["logo.svg"] = `${PICTURE} `;
  await call("applyFilesystemSync", changed("logo.svg"));
  await expect.poll(() => requests(stage, "preview:reload")).toBe(1);
  // Opening the file again would add a second id to the map. The old one must survive, because a
  // new session would mean a new view.
  await expect.poll(() => [...previews.keys()]).toEqual([session]);

  files["sign.svg"] = PICTURE;
  delete files["logo.svg"];
  await call("applyFilesystemSync", {
    changes: [
      {
        kind: "rename",
        rootId: PROJECT,
        relativePath: "sign.svg",
        relativePathPrevious: "logo.svg",
      },
    ],
  });
  // The map keeps the path that a session was opened with, so the new name can appear just by
  // opening the file again.
  await expect.poll(() => shown(stage)).toEqual(["sign.svg"]);
  await openFile("a.txt");
  await call("splitEditorRight");
  expect(await page.locator("#editor-host-secondary .cm-content").innerText()).toBe("text");

  await page.getByRole("button", { name: "Close sign.svg" }).click();
  await expect.poll(() => previews.size).toBe(0);
  await call("reopenClosedEditor");
  await expect.poll(tabs).toEqual(["a.txt", "sign.svg"]);
  await expect.poll(() => shown(stage)).toEqual(["sign.svg"]);
});

test("a page is shown as it was saved last, and its source can be edited", async () => {
  const stage = await openEditorStage({ "index.html": "<h1>Shop</h1>", "new.html": "" });
  const { files, page, previews, call, openFile, texts } = stage;
  await openFile("index.html");
  await expect.poll(() => shown(stage)).toEqual(["index.html"]);
  // A search hit and a definition lie in the source.
  await call("revealPosition", 0, 4);
  await page.keyboard.type("My ");
  await expect.poll(texts).toEqual(["<h1>My Shop</h1>"]);
  await call("save");
  expect(files["index.html"]).toBe("<h1>My Shop</h1>");
  await expect.poll(() => requests(stage, "preview:reload")).toBe(1);
  await page.getByRole("button", { name: "Preview", exact: true }).first().click();
  await expect.poll(() => shown(stage)).toEqual(["index.html"]);
  await page.getByRole("button", { name: "Source" }).click();
  await page.getByRole("button", { name: "Preview", exact: true }).first().click();
  // Going between source and preview keeps the one view that was created at first; it is hidden
  // and shown, not made anew.
  expect(requests(stage, "preview:create")).toBe(1);

  await openFile("new.html");
  // Nothing switches to the source here, so an empty page has to open with its source ready for
  // typing.
  await page.keyboard.type("Hi");
  await expect.poll(texts).toEqual(["Hi"]);
  stage.dialog.chosen = "other.html";
  await call("saveAs");
  // The session of new.html has to end and one for other.html begin. The answer to Save As carries
  // no preview, so the editor must open the new file to get one.
  await expect.poll(() => [...previews.values()].sort()).toEqual(["index.html", "other.html"]);
});

/** The main process's side of browser tabs, with one tab at most. */
async function openBrowserStage() {
  // The grants that the editor asked for last. They go back to it in the state events, so the page
  // shows what the main process confirms.
  let grants: BrowserGrants = { shared: false, control: false };
  const stage: Stage = await openEditorStage(
    { "a.txt": "text" },
    {
      "vantor:browser:create": () => undefined,
      "vantor:browser:attach": () => undefined,
      "vantor:browser:setBounds": () => undefined,
      "vantor:browser:destroy": () => undefined,
      "vantor:browser:navigate": () => undefined,
      "vantor:browser:setGrant": (request) => {
        grants = request as BrowserGrants;
        // This can be used before its definition as a hoisted function, but it needs push and last
        // from below. That works because a grant is set by a click, after the stage is complete.
        return tell({ kind: "state" });
      },
    },
  );
  const { page, sent, push } = stage;
  // Gives undefined if no such request was sent, which a test uses to show that nothing was
  // navigated.
  const last = (channel: string) =>
    sent.findLast((request) => request.channel === `vantor:browser:${channel}`)?.payload;
  function tell(event: Partial<BrowserEvent>) {
    // Needs a create request, so openBrowser has to come first. With several tabs the event goes
    // to the one created last.
    const { sessionId } = last("create") as { sessionId: string };
    const at = { url: "http://localhost:5173/shop", title: "Shop", canGoBack: false };
    const { shared, control } = grants;
    const state = { ...at, canGoForward: false, hasDevTools: true, shared, control };
    // The fields of the event win over the standing ones, so a test names just what differs.
    return push("vantor:browser:event", { sessionId, ...state, ...event });
  }
  await stage.call("openBrowser");
  return { ...stage, last, tell, address: page.getByLabel("Browser address") };
}

test("the address is the user's while it is typed, and the page's otherwise", async () => {
  const { page, last, tell, address, tabs } = await openBrowserStage();
  await tell({ kind: "state", url: "about:blank", title: " " });
  await page.keyboard.type("some words");
  await tell({ kind: "state" });
  await expect.poll(tabs).toEqual(["Shop"]);
  // The tab takes the title from the event, while the address field keeps what is being typed.
  expect(await address.inputValue()).toBe("some words");
  await page.keyboard.press("Enter");
  await page.getByText("Search queries and custom schemes are not supported.").waitFor();
  expect(last("navigate")).toBeUndefined();
  await page.keyboard.press("Escape");
  expect(await address.inputValue()).toBe("http://localhost:5173/shop");

  // This replaces the address that Escape brought back instead of adding to it, so the field's
  // content must be selected by then.
  await page.keyboard.type("example.com");
  await page.getByRole("button", { name: "Navigate" }).click();
  expect(last("navigate")).toMatchObject({ url: "https://example.com/" });
  // The page that is left still says how it stands.
  await tell({ kind: "state", title: "Old" });
  await expect.poll(tabs).toEqual(["Old"]);
  // The event still carries the localhost address of the page being left. Taking it over would
  // make the field jump back during the navigation.
  expect(await address.inputValue()).toBe("https://example.com/");
  await tell({ kind: "state", url: "https://example.com/there", title: "New" });
  await expect.poll(() => address.inputValue()).toBe("https://example.com/there");

  await address.fill("example.com/file.zip");
  await page.keyboard.press("Enter");
  await tell({ kind: "downloadBlocked", message: "Downloads are disabled" });
  await page.getByText("Downloads are disabled").waitFor();
  // The event for a blocked download carries the default localhost address, too. The field has to
  // return to the last page that was reached, not to that address or to the zip file.
  expect(await address.inputValue()).toBe("https://example.com/there");
});

test("the boxes and the status line say what agents may do with a web page", async () => {
  const { page, last, tell, openFile } = await openBrowserStage();
  await tell({ kind: "state" });
  const [view, control] = [
    page.getByText("Agent view"),
    page.getByText("Control", { exact: true }),
  ];
  const boxes = () =>
    page.$$eval("[type=checkbox]", (all) => all.map((box) => box.matches(":checked")));
  // Control cannot be given before the view is shared.
  expect(await control.getByRole("checkbox").isDisabled()).toBe(true);
  await view.click();
  await page.getByText("Shared with agent · view only").waitFor();
  await control.click();
  await page.getByText("Control on · localhost:5173").waitFor();
  await openFile("a.txt");
  await page.getByRole("button", { name: "Shop", exact: true }).click();
  // The tab was left and selected again, so the boxes must be filled from the grants and not start
  // empty.
  expect(await boxes()).toEqual([true, true]);
  await view.click();
  // Control cannot outlast the view, so taking back the view sends both as false.
  expect(last("setGrant")).toMatchObject({ shared: false, control: false });
  await expect.poll(boxes).toEqual([false, false]);
});

test("a new window becomes a tab, and takes nobody's place who works elsewhere", async () => {
  const { page, last, tell, tabs, openFile } = await openBrowserStage();
  await tell({ kind: "state" });
  const selected = () => page.locator(".editor-tab-open[aria-current=true]").innerText();
  await openFile("a.txt");
  await tell({ kind: "openTab", url: "https://example.com/" });
  await expect.poll(tabs).toEqual(["Shop", "a.txt", "Browser"]);
  // The page asked for the window while a.txt was in front, so its tab is added without being
  // selected. The view is created all the same.
  expect(await selected()).toBe("a.txt");
  expect(last("create")).toMatchObject({ url: "https://example.com/" });
  await page.getByRole("button", { name: "Browser", exact: true }).click();
  // The newest session is now that of the second browser tab, so this event comes from the tab
  // that is in front.
  await tell({ kind: "openTab", url: "https://example.com/two" });
  await expect.poll(tabs).toHaveLength(4);
  expect(last("create")).toMatchObject({ url: "https://example.com/two" });
});
