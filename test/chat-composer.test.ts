/*
 * Drives the chat's composer and its replies in a real page, with the main process played by
 * functions in `main.answers`, one for each channel. `stage.type` replaces the draft, `stage.hear`
 * and `stage.event` feed in what an agent reports, and `stage.look` and `stage.told` tell what the
 * page shows and asks of the editor. Requests are recorded in `stage.sent`. Most checks poll,
 * since the page catches up only after the input or event.
 */
import { expect, test } from "vitest";
import { chatId, status, stored } from "./chat-stage";
import { id, stage } from "./fresh-chat";

/**
 * Counts from the start of the record, so a test compares with the number it noted before.
 */
const sends = () => stage.sent.filter(({ channel }) => channel === "vantor:agent:send").length;

test("completes references while they are typed", async () => {
  const { main, page } = stage;
  const rows = [
    { label: "README.md", detail: "README.md", insert: '@"README.md"' },
    { label: "main.ts", detail: "src/main.ts", insert: '@"src/main.ts"' },
  ];
  main.answers["vantor:composer:complete"] = ({ kind }: { kind: string }) =>
    kind === "skill"
      ? [{ label: "tidy", detail: "skill", insert: "/tidy\u2063", icon: "skill" }]
      : rows;
  // Lists the visible labels and marks the selected one with " <". A hidden list gives an empty
  // array.
  const options = () =>
    page.$$eval("#agent-suggestions:not([hidden]) > [role=option]", (all) =>
      all.map(
        (each) =>
          `${each.querySelector("span")?.textContent}${each.ariaSelected === "true" ? " <" : ""}`,
      ),
    );
  await page.type("#agent-prompt", "see @ma");
  await expect.poll(options).toEqual(["main.ts <", "README.md"]);
  await page.keyboard.press("ArrowDown");
  // With two rows the first press already reaches the last one. This one shows that the selection
  // stops there instead of going round to main.ts.
  await page.keyboard.press("ArrowDown");
  await expect.poll(options).toEqual(["main.ts", "README.md <"]);
  await page.keyboard.press("Escape");
  await page.keyboard.press("Shift");
  // Polling for an empty list would succeed at once. The pause gives a list that Shift wrongly
  // brought back the time to appear.
  await page.waitForTimeout(250);
  await expect.poll(options).toEqual([]);
  await page.keyboard.type("i");
  await expect.poll(options).toHaveLength(2);
  await page.keyboard.press("Enter");
  await expect.poll(() => stage.look()).toMatchObject({ draft: 'see @"src/main.ts" ' });

  // A skill is only taken over by Tab: Enter sends what was typed.
  main.answers["vantor:agent:send"] = () => status(id, { state: "running" });
  const before = sends();
  await stage.type("");
  await page.type("#agent-prompt", "/ti");
  await expect.poll(options).toEqual(["tidy <"]);
  await page.keyboard.press("Tab");
  await expect.poll(() => stage.look()).toMatchObject({ draft: "/tidy\u2063 " });
  await stage.type("");
  await page.type("#agent-prompt", "/ti");
  await expect.poll(options).toEqual(["tidy <"]);
  await page.keyboard.press("Enter");
  await expect.poll(sends).toBe(before + 1);
});

test("Enter sends only what can be sent", async () => {
  const { main, page } = stage;
  main.answers["vantor:agent:send"] = () => status(id, { state: "running" });
  const before = sends();
  await stage.type("   ");
  await page.press("#agent-prompt", "Enter");
  await stage.type("one");
  await page.press("#agent-prompt", "Shift+Enter");
  await expect.poll(() => page.inputValue("#agent-prompt")).toBe("one\n");
  // Makes 100,001 characters, which is too long to send.
  await stage.type(`x${"y".repeat(100_000)}`);
  await expect.poll(() => stage.look()).toMatchObject({ canSend: false });
  await page.press("#agent-prompt", "Enter");
  // Covers all of the above at once: blank text, a line break by Shift+Enter, and a draft that is
  // too long.
  expect(sends()).toBe(before);

  // Until another chat is open, nobody knows which of them would get the message.
  let open = (_status: unknown) => {};
  main.answers["vantor:agent:newChat"] = () =>
    new Promise((resolve) => {
      // Keeps the request pending until the test calls `open`, which holds the chat in the state
      // between two conversations.
      open = resolve;
    });
  await stage.type("for the new one");
  await page.click("#chats-new");
  await page.press("#agent-prompt", "Enter");
  await expect.poll(() => stage.look()).toMatchObject({ canSend: false });
  // Another id makes it another chat. The draft has survived the change and can be sent now, but
  // the Enter pressed meanwhile is not made up for.
  open(status(id.replace("4000", "4001")));
  await expect.poll(() => stage.look()).toMatchObject({ canSend: true });
  expect(sends()).toBe(before);
});

test("a key that follows before the next frame finds the composer empty", async () => {
  const { main, page } = stage;
  main.answers["vantor:agent:send"] = () => status(id, { state: "running" });
  await stage.type("First");
  // All three steps run in one go inside the page, so no frame can be drawn between them.
  await page.$eval("textarea#agent-prompt", (prompt: HTMLTextAreaElement) => {
    prompt.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
    // Appends to whatever the field holds. Had Enter not emptied it at once, the draft would
    // become "FirstS".
    prompt.value += "S";
    prompt.dispatchEvent(new Event("input"));
  });
  await expect.poll(() => stage.look()).toMatchObject({ transcript: ["> First"], draft: "S" });
});

test("attaches what is picked, dropped and pasted", async () => {
  const { main, page, sent } = stage;
  const chip = (label: string) =>
    ({ id: chatId("f"), label, image: false, available: true }) as const;
  let choose: ((files: unknown) => void) | undefined;
  main.answers["vantor:composer:pick"] = () =>
    new Promise((resolve) => {
      choose = resolve;
    });
  main.answers["vantor:composer:drop"] = ({ paths }: { paths: string[] }) => {
    main.attachments = paths.map(chip);
    return main.attachments;
  };
  main.answers["vantor:composer:paste"] = () => {
    throw new Error("Could not paste image: the clipboard has no image.");
  };
  main.answers["vantor:composer:remove"] = () => [];
  // Two clicks, while the first request is still pending, must open one picker only; the count of
  // requests below checks it.
  await page.dblclick("#agent-attach");
  await expect.poll(() => choose).toBeDefined();
  choose?.([chip("picked.txt")]);
  await expect.poll(() => stage.look()).toMatchObject({ tiles: ["picked.txt"], canSend: true });
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("agent-prompt");
  expect(sent.filter(({ channel }) => channel === "vantor:composer:pick")).toHaveLength(1);

  const hand = (type: string, event: string, name: string) =>
    page.evaluate(
      ([mime = "", kind = "", file = ""]) => {
        const data = new DataTransfer();
        data.items.add(new File(["x"], file, { type: mime }));
        const target = document.getElementById("agent-prompt");
        const options = { bubbles: true, cancelable: true };
        const event =
          kind === "paste"
            ? new ClipboardEvent(kind, { ...options, clipboardData: data })
            : new DragEvent(kind, { ...options, dataTransfer: data });
        // False means that a listener has called `preventDefault`, so the page handles the event
        // itself. True leaves it to the browser.
        return target?.dispatchEvent(event);
      },
      [type, event, name],
    );
  expect(await hand("text/plain", "dragenter", "a.txt")).toBe(false);
  await expect.poll(() => page.locator(".composer-dropping").count()).toBe(1);
  // An image without a file name, as when it is dragged out of another program, can't be attached
  // by path. The user is told to paste it instead.
  await hand("image/png", "drop", "");
  const error = () => page.textContent("#agent-paste-error:visible");
  await expect.poll(error).toContain("Copy it where it is, and paste it");
  await hand("text/plain", "drop", "a.txt");
  await expect.poll(() => stage.look()).toMatchObject({ tiles: ["/dropped/a.txt"] });
  // Pasted text stays with the browser even when a file comes with it, while a pasted image is
  // taken over and fetched through the main process, whose error is shown as it is.
  expect(await hand("text/plain", "paste", "a.txt")).toBe(true);
  expect(await hand("image/png", "paste", "a.png")).toBe(false);
  await expect.poll(error).toBe("Could not paste image: the clipboard has no image.");

  main.answers["vantor:agent:send"] = () => status(id, { state: "running" });
  // The draft is empty, but an attachment alone is enough to send, with a standard sentence as the
  // text.
  await page.press("#agent-prompt", "Enter");
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      tiles: [],
      transcript: ["> Please inspect the attached files."],
    });
  // `textContent` joins the summary and the file's label without a space between them.
  await expect
    .poll(() => page.textContent(".agent-message details"))
    .toBe("1 Attachments/dropped/a.txt");
  // The message names no files: the main process has known the attachments since they were
  // dropped.
  expect(sent.findLast(({ channel }) => channel === "vantor:agent:send")?.payload).toEqual({
    mode: "execute",
    text: "Please inspect the attached files.",
  });
});

test("offers another mode, and acts on a saved plan", async () => {
  const { main, page, sent } = stage;
  const planCta = {
    rootId: "root",
    relativePath: "plans/draft/a.plan.md",
    status: "draft",
  } as const;
  // Ask mode together with a request to change something brings up the offer to switch.
  await page.selectOption("#agent-mode", "ask");
  await stage.type("Fix the login error in auth.py");
  await page.click("text=Switch to Execute");
  await expect.poll(() => page.inputValue("#agent-mode")).toBe("execute");

  // Set before the turn ends, since the event carries only text: the page has to learn of the plan
  // from the status.
  main.status = status(id, { planCta });
  await stage.hear(id, "status", "Completed");
  await expect
    .poll(() => page.textContent("#agent-plan .plan-label:visible"))
    .toBe("Draft plan: a.plan.md · app");
  main.answers["vantor:agent:plan-read"] = () => ({ name: "a.plan.md", markdown: "# Plan" });
  await page.click("#agent-plan >> text=Review");
  await expect.poll(stage.told).toContainEqual(["plan", "a.plan.md", "# Plan"]);
  // The answer is a status without a plan, and that is what takes the bar away.
  main.answers["vantor:agent:plan-action"] = () => status(id);
  await page.click("#agent-plan >> text=Queue");
  await expect.poll(() => page.locator("#agent-plan:visible").count()).toBe(0);
  expect(sent.findLast(({ channel }) => channel.endsWith("plan-action"))?.payload).toEqual({
    action: "queue",
  });
});

test("links in a reply open files and the web, and the window stays where it is", async () => {
  const { page, sent } = stage;
  // Mixes links to follow with some to leave alone: a script address, one with a password, and raw
  // HTML. Blank lines make each part a paragraph of its own.
  const reply = [
    "See src/app.ts:12 and `src/b.ts`, [evil](javascript:alert(1)) <script>x</script>",
    "[web](https://example.com/a) [login](https://me:pw@example.com) [file](docs/x.md)",
    '<img src=x onerror="alert(1)"> https://example.com/b',
  ].join("\n\n");
  await stage.hear(id, "text", reply);
  await stage.hear(id, "status", "Completed");
  await page.click(".agent-file-link >> text=src/app.ts");
  // A path in code is reached by keyboard here, so it has to take focus and answer to Enter like a
  // link.
  await page.focus("code.agent-file-link");
  await page.keyboard.press("Enter");
  await expect.poll(stage.told).toContainEqual(["open", "root", "src/b.ts", "b.ts", undefined]);
  // The ":12" becomes a position, with column 1 as none is given. A path without a number passes
  // undefined.
  await expect
    .poll(() => stage.told())
    .toContainEqual(["open", "root", "src/app.ts", "app.ts", { line: 12, column: 1 }]);
  for (const link of await page.locator(".agent-output a").all()) await link.click();
  const opened = () =>
    sent
      .filter(({ channel }) => channel === "vantor:documents:openLink")
      .map(({ payload }) => (payload as { href: string }).href);
  // Every link is clicked, but only the two plain web addresses are opened, the bare one included.
  // The address with a password and the file must not get here.
  await expect.poll(opened).toEqual(["https://example.com/a", "https://example.com/b"]);
  expect(page.url()).toBe("https://vantor.internal/");
  await expect.poll(() => page.locator(".agent-output :is(script, img)").count()).toBe(0);
  await expect.poll(() => page.textContent(".agent-output")).not.toMatch(/evil|script/);
});

test("the files that an agent names are those of its chat's project", async () => {
  const { main, page } = stage;
  // The chat keeps its id and changes its project between the rounds, so a project remembered from
  // the first round would show up as "lib" in the second.
  for (const projectId of ["lib", "shop"]) {
    main.history = { activeId: id, conversations: [stored(id, { projectId })] };
    await stage.hear(id, "status", "Provider running");
    await stage.event({
      conversationId: id,
      kind: "activity",
      activity: { op: "acp_paths", paths: ["src/a.ts"] },
    });
    await stage.hear(id, "status", "Completed");
    // Clicks anew at each poll, since the button may not be ready yet. Opening the file more than
    // once does no harm to the check.
    const opened = async () => {
      await page.click("#agent-changed-files button");
      return stage.told();
    };
    await expect.poll(opened).toContainEqual(["open", projectId, "src/a.ts", "a.ts", undefined]);
    await stage.hear(id, "text", `\nSee src/${projectId}.ts\n`);
    await page.click(`.agent-file-link >> text=${projectId}.ts`);
    // The project comes from the chat's record both for the list of changed files and for a path
    // in the text.
    const file = [projectId, `src/${projectId}.ts`, `${projectId}.ts`, undefined];
    await expect.poll(stage.told).toContainEqual(["open", ...file]);
  }
});

test("copies replies as they were written", async () => {
  const { main, page } = stage;
  const copied: unknown[] = [];
  main.answers["vantor:clipboard:write-text"] = ({ text }: { text: string }) => copied.push(text);
  const reply = "**Bold** and\n\n```html\n<img src=x>\n```";
  await stage.hear(id, "text", reply);
  await stage.hear(id, "status", "Completed");
  // It says so for a moment only.
  const isTold = page.waitForSelector(".agent-message-actions >> text=Copied");
  await page.click(".agent-message-actions button");
  await isTold;
  await page.hover(".agent-code-block");
  await page.click(".agent-code-block .corner-copy");
  // The whole reply comes back as Markdown, with the line break that ends it. The block's button
  // gives the bare code, without fences and without a final line break.
  await expect.poll(() => copied).toEqual([`${reply}\n`, "<img src=x>"]);
});
