/*
 * Drives the settings page of the providers and checks both what it shows and what it asks of the
 * main process. Each test opens its own stage, pushes provider views into the page as events with
 * `show`, acts by mouse or keyboard, and then reads the page or the recorded requests. Pushed
 * views take effect some time after the push, so checks poll for the expected value, often waiting
 * first for a marker text that proves the view has arrived. Where a test needs a request to stay
 * under way, its scripted answer is a promise that the test settles later.
 */
import { expect, test } from "vitest";
import type { Panels } from "../page/start/panels";
import { CONNECTED, openProviders, VIEWS } from "./providers-stage";

/**
 * Serves both as the selector of the card and as the stem for its parts, as in `${FIRST}-detail`.
 */
const FIRST = "#provider-openai-chatgpt";

test("offers the connected providers as default, and keeps what the user has picked", async () => {
  const { page, show, asked, settings } = await openProviders();
  const select = page.locator("#settings-default-provider");
  // The inner text of a select has a line for each option, so the split gives the labels in the
  // order of the list.
  const options = async () => (await select.innerText()).split("\n");
  const apply = page.locator("#settings-provider-apply");
  await show("claude");
  await expect.poll(options).toEqual(["Connect a provider first"]);
  await expect.poll(() => select.isDisabled()).toBe(true);

  // The two views come as separate events, so the list has to grow with the second one instead of
  // being replaced by it.
  await show("openai-chatgpt", CONNECTED);
  await show("claude-api", CONNECTED);
  await expect.poll(options).toEqual(["Select a provider", "OpenAI ChatGPT", "Claude API"]);
  // Two providers are on offer but none is picked, so there is nothing to apply yet.
  await expect.poll(() => apply.isDisabled()).toBe(true);
  // Who has signed in for the first time wonders why no chat starts.
  const hint = page.locator("#settings-default-hint");
  await expect.poll(() => hint.isVisible()).toBe(true);

  await show("openai-chatgpt", { ...CONNECTED, selected: true });
  await expect.poll(() => select.inputValue()).toBe("openai-chatgpt");
  await expect.poll(() => hint.isVisible()).toBe(false);
  // This pick is not applied yet, while the next view still calls ChatGPT the selected one. The
  // detail "news" marks the moment when that view has been drawn; without waiting for it, the
  // check of the select could pass before the view had any chance to overwrite the pick.
  await select.selectOption("claude-api");
  await show("openai-chatgpt", { ...CONNECTED, selected: true, detail: "news" });
  await expect.poll(() => page.textContent(`${FIRST}-detail`)).toBe("news");
  await expect.poll(() => select.inputValue()).toBe("claude-api");
  await apply.click();
  // The whole list of patches is compared, so this also proves that neither the pushed views nor
  // the mere pick in the select stored anything.
  await expect
    .poll(() => asked("vantor:settings:patch"))
    .toEqual([{ defaultProvider: "claude-api" }]);
  expect(settings.defaultProvider).toBe("claude-api");
});

test("a view with a text that may not be shown changes nothing but the state", async () => {
  const { page, show } = await openProviders();
  await show("openai-chatgpt", { ...CONNECTED, detail: "ada@example.com" });
  // This view is built on the unconnected default. Had the page taken it over, `data-connected`
  // would no longer be "true" and the detail would have changed. The mail address in the view
  // before it is accepted, whereas a web address is not.
  await show("openai-chatgpt", { ...VIEWS["openai-chatgpt"], detail: "see http://example.com" });
  const card = page.locator(FIRST);
  // The message in the state comes first because it shows that the second view has been handled.
  // Only then do the old values below mean that they were kept.
  await expect
    .poll(() => page.textContent(`${FIRST}-state`))
    .toBe("The provider status could not be read.");
  await expect.poll(() => card.getAttribute("data-connected")).toBe("true");
  await expect.poll(() => page.textContent(`${FIRST}-detail`)).toBe("ada@example.com");
});

test("takes an API key by the keyboard, tells what is wrong with it, and keeps nothing of it", async () => {
  // A refused key is answered with an ordinary view that is still unconnected, not with a failed
  // request. Its detail is what the dialog then shows as the error.
  const { page, show, asked } = await openProviders({
    answers: {
      "vantor:claude-api:connect": (request) =>
        (request as { key: string }).key === "right"
          ? { ...VIEWS["claude-api"], ...CONNECTED }
          : { ...VIEWS["claude-api"], detail: "Claude model list rejected the key." },
    },
  });
  await show("claude-api");
  await page.click("#provider-claude-api-toggle");
  await page.click("#provider-claude-api-connect");
  const error = () => page.textContent("#openai-api-key-error");
  // The typing goes to whatever has the focus, so this relies on the dialog putting the keyboard
  // into its field. Two blanks count as no key at all.
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  await expect.poll(error).toBe("API key required.");
  await page.keyboard.type(" wrong ");
  await page.keyboard.press("Enter");
  await expect.poll(error).toBe("Claude model list rejected the key.");
  // The emptied field matters for the next step too: if the refused text stayed, typing "right"
  // would add to it and the scripted answer would refuse again.
  await expect.poll(() => page.inputValue("#openai-api-key-input")).toBe("");
  await page.keyboard.type("right");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#openai-api-key-dialog", { state: "hidden" });
  // Three times Enter was pressed but two requests went out: the blank entry was stopped in the
  // page, and " wrong " was sent without its blanks.
  expect(asked("vantor:claude-api:connect")).toEqual([{ key: "wrong" }, { key: "right" }]);
  await expect.poll(() => page.isEnabled("#provider-claude-api-disconnect")).toBe(true);
  // The keyboard ends up on the toggle of the card, not on the connect button that opened the
  // dialog.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.id))
    .toBe("provider-claude-api-toggle");
});

test.each([
  ["absent", "Create and unlock the vault in Security before connecting an API key."],
  ["locked", "Unlock the vault in Security before connecting an API key."],
])("asks for no API key while the keyring is %s", async (state, text) => {
  const { page, show } = await openProviders({
    answers: { "vantor:keyring:status": () => ({ state }) },
  });
  // The dialog opens even without a usable keyring, but it explains what to do first and its field
  // takes no input.
  await show("claude-api");
  await page.click("#provider-claude-api-toggle");
  await page.click("#provider-claude-api-connect");
  await expect.poll(() => page.textContent("#openai-api-key-error")).toBe(text);
  expect(await page.isDisabled("#openai-api-key-input")).toBe(true);
});

test("a model that is switched off is no longer the chosen one", async () => {
  const { page, show, asked, settings, shownModels } = await openProviders();
  // Written straight into the shared settings object, without a patch, so that the list of patches
  // further down holds nothing but what the page itself sends.
  settings.defaultProvider = "openai-chatgpt";
  const model = (id: string) => ({ id, label: id, enabled: true, efforts: [], defaultEffort: "" });
  const models = [model("gpt-one"), model("gpt-two")];
  await show("openai-chatgpt", { ...CONNECTED, models, selectedModel: "gpt-two" });
  await expect.poll(shownModels).toMatchObject({ selected: "gpt-two" });

  await page.click(`${FIRST}-toggle`);
  await page.uncheck(`${FIRST}-models >> text=gpt-one`);
  // The last label belongs to gpt-two, the chosen model. It is switched off by the keyboard so
  // that the focus is on its checkbox when the list is drawn anew.
  await page.focus(`${FIRST}-models label:last-child input`);
  await page.keyboard.press("Space");
  const provider = "openai-chatgpt";
  // Switching off gpt-one sends just that flag. Switching off gpt-two, which was the chosen model,
  // also clears the stored model and effort of the provider with null in the same patch.
  await expect
    .poll(() => asked("vantor:settings:patch"))
    .toEqual([
      { modelEnabled: { [provider]: { "gpt-one": false } } },
      {
        modelEnabled: { [provider]: { "gpt-two": false } },
        providerModel: { [provider]: null },
        providerEffort: { [provider]: null },
      },
    ]);
  // The list is drawn again, and the keyboard stays where it was.
  await show("openai-chatgpt", { ...CONNECTED, models: [model("gpt-three"), ...models] });
  // The new model comes first, so gpt-two moves from the second place to the third. Finding the
  // focus by the title of its label shows that it follows the model and not the position.
  await page.waitForSelector(`${FIRST}-models >> text=gpt-three`);
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.parentElement?.title))
    .toBe("gpt-two");
});

test("a picked model stays on show while it is stored, and goes when it can't be", async () => {
  // A promise runs its executor at once, so `answer` already rejects by the time the stage opens;
  // the empty function merely satisfies the compiler.
  let answer = () => {};
  const refused = new Promise<never>((_resolve, reject) => {
    answer = () => reject(new Error("Disk full"));
  });
  // Marks the promise as handled. Otherwise a rejection that nobody else has caught would count as
  // an unhandled error and fail the run.
  refused.catch(() => undefined);
  const { page, show, settings, shownModels } = await openProviders({
    answers: { "vantor:settings:patch": () => refused },
  });
  settings.defaultProvider = "claude-api";
  const models = ["one", "two"].map((id) => ({ id, label: id, enabled: true }));
  const view = { ...CONNECTED, models, selectedModel: "one" };
  await show("claude-api", view);
  await expect.poll(shownModels).toMatchObject({ selected: "one" });

  // Calls the panel directly, in place of the chat. The result of `storePick` is not awaited,
  // since the patch behind it stays open until `answer` is called. `setModels` then records "two"
  // as shown, the value that the next view must not undo.
  await page.evaluate(() => {
    const { chat, providers } = (window as never as { panels: Panels }).panels;
    void providers?.storePick("model", "two");
    chat?.setModels({ choices: [], selected: "two" });
  });
  // The view still names "one", as the patch has no answer yet. The pending pick has to win over
  // it.
  await show("claude-api", view);
  // What the page reads for the new state is answered before this.
  await page.evaluate(() => vantor.settings.get());
  expect(await shownModels()).toMatchObject({ selected: "two" });
  // Now storing fails, and the page falls back to "one", the model of the last view.
  answer();
  await expect.poll(shownModels).toMatchObject({ selected: "one" });
});

test("the keyboard stays on a button while its answer is awaited", async () => {
  let answer = () => {};
  const view = { ...VIEWS["openai-chatgpt"], ...CONNECTED };
  const { page, show, asked } = await openProviders({
    answers: {
      "vantor:chatgpt:refresh": () =>
        new Promise((resolve) => {
          answer = () => resolve(view);
        }),
    },
  });
  await show("openai-chatgpt", view);
  await page.click(`${FIRST}-toggle`);
  await page.press(`${FIRST}-refresh`, "Enter");
  // `answer` is replaced only when the request arrives, so the test has to see the request first.
  // Called earlier, it would do nothing and the refresh would hang.
  await expect.poll(() => asked("vantor:chatgpt:refresh").length).toBe(1);
  // A view that arrives during the wait redraws the card, which is when a button could lose the
  // focus.
  await show("openai-chatgpt", { ...view, detail: "news" });
  await expect.poll(() => page.textContent(`${FIRST}-detail`)).toBe("news");
  answer();
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.id))
    .toBe("provider-openai-chatgpt-refresh");
});

test("a sign-in that fails can be tried again, and meanwhile nothing else begins", async () => {
  let answer: (view: unknown) => void = () => undefined;
  const { page, show, asked } = await openProviders({
    answers: {
      "vantor:claude-account:connect": () =>
        new Promise((resolve, reject) => {
          // A view settles the sign-in, while undefined makes it fail. Each attempt puts its own
          // function here, so `answer` belongs to the latest request.
          answer = (view) => (view ? resolve(view) : reject(new Error("gone")));
        }),
    },
  });
  await show("claude");
  await show("claude-api", CONNECTED);
  await page.click("#provider-claude-account-toggle");
  await page.click("#provider-claude-api-toggle");
  const connect = page.locator("#provider-claude-account-connect");
  const attempts = () => asked("vantor:claude-account:connect").length;
  await connect.click();
  await expect.poll(attempts).toBe(1);
  // The other provider is connected and its card is open, so this click would normally disconnect
  // it. While the sign-in is awaited, no such request goes out.
  await page.click("#provider-claude-api-disconnect");
  expect(asked("vantor:claude-api:disconnect")).toEqual([]);
  answer(undefined);
  await expect.poll(() => connect.isEnabled()).toBe(true);
  await connect.click();
  await expect.poll(attempts).toBe(2);
  // The request is answered, yet the sign-in itself goes on in the browser: `pending` turns the
  // connect button into a notice and the disconnect button into "Cancel", and the focus moves to
  // the toggle.
  answer({ ...VIEWS.claude, pending: true });
  await expect.poll(() => connect.innerText()).toBe("Waiting for browser…");
  await expect.poll(() => page.innerText("#provider-claude-account-disconnect")).toBe("Cancel");
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.id))
    .toBe("provider-claude-account-toggle");
});

test("a click counts while the page still reads how the providers stand", async () => {
  let answer = () => {};
  // Holds back the status of one provider while the others are answered at once, which keeps the
  // refresh open for as long as the test needs.
  const read = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const { page, show } = await openProviders({
    answers: {
      "vantor:agent:status": () => ({ provider: "unavailable" }),
      "vantor:chatgpt:status": () => VIEWS["openai-chatgpt"],
      "vantor:openai-api:status": () => VIEWS["openai-api"],
      "vantor:claude-account:status": () => VIEWS.claude,
      "vantor:claude-api:status": () => read.then(() => VIEWS["claude-api"]),
      "vantor:cursor-account:status": () => VIEWS.cursor,
      "vantor:chatgpt:signIn": () => ({
        ...VIEWS["openai-chatgpt"],
        pending: true,
        detail: "Go on",
      }),
    },
  });
  await show("openai-chatgpt");
  await page.click("#providers-refresh");
  await page.click(`${FIRST}-toggle`);
  await page.click(`${FIRST}-sign-in`);
  const detail = () => page.textContent(`${FIRST}-detail`);
  await expect.poll(detail).toBe("Go on");
  answer();
  // The refresh button comes back when all states have been read. The ChatGPT state among them is
  // the unconnected default with no detail, so "Go on" proves that the newer answer to the click
  // was not overwritten by it.
  await expect.poll(() => page.isEnabled("#providers-refresh")).toBe(true);
  await expect.poll(detail).toBe("Go on");
});
