/*
 * Sends settings patches through `answerRequest`, as a page would, and looks at what the store
 * holds afterwards. The handlers are registered once for all tests, while each test puts a fresh
 * store into `settings`. The Codex check is a stub that accepts one path and notes each file it is
 * asked about.
 */
import { beforeAll, expect, test } from "vitest";
import type { SettingsPatch } from "../../common/settings";
import { temporaryFolder } from "../../test/temporary-folder";
import type { Services } from "../services";
import { rememberPage } from "./app-sender";
import { registerCoreRequests } from "./core-requests";
import { answerRequest } from "./requests";
import { createSettings, type Settings } from "./settings";

const PAGE = "https://vantor.internal/";
const page = { pageId: 1, mainFrame: true, url: PAGE, window: undefined };
const patch = (payload: unknown) => answerRequest("vantor:settings:patch", payload, page);

/** The stores of the running test. */
let settings: Settings;
const probed: string[] = [];

beforeAll(() => {
  // Without a remembered page the list of allowed addresses is empty, and `requireAppSender`
  // throws for every sender.
  rememberPage(PAGE);
  const stores = {
    settings: {
      // Looks `settings` up at each call, since the handlers are registered before a test has
      // assigned it.
      load: () => settings.load(),
      change: (change) => settings.change(change),
    } satisfies Settings,
    // A provider that never answers.
    providerSelection: {
      followSettings: async ({ defaultProvider }: SettingsPatch) => {
        if (defaultProvider) await new Promise(() => undefined);
      },
    },
  };
  registerCoreRequests(stores as unknown as Services, async (file) => {
    probed.push(file);
    return file === "/bin/codex";
  });
});

test("a new Codex is tried before anything is saved", async () => {
  settings = createSettings(temporaryFolder());
  await patch({ codexPath: "/bin/codex" });
  // The patch is refused as a whole: the theme that came with the bad path isn't saved either.
  await expect(patch({ codexPath: "/bin/sh", theme: "dark" })).rejects.toThrow(
    "Rejected settings patch",
  );
  expect(await settings.load()).toMatchObject({ codexPath: "/bin/codex", theme: "system" });
  await patch({ codexPath: "/bin/codex" });
  await patch({ codexPath: "" });
  // The last two patches don't appear: a path equal to the saved one and an empty path are not
  // tried.
  expect(probed).toEqual(["/bin/codex", "/bin/sh"]);
});

test("a provider that doesn't answer keeps nobody from changing the settings", async () => {
  settings = createSettings(temporaryFolder());
  // Not awaited, because this request never ends. The next one gets through only because the wait
  // for the provider lies outside the queue.
  void patch({ defaultProvider: "claude" });
  await patch({ theme: "light" });
  expect(await settings.load()).toMatchObject({ defaultProvider: "claude", theme: "light" });
});

test("another ChatGPT model drops the effort that was chosen for the last one", async () => {
  settings = createSettings(temporaryFolder());
  const chatgpt = "openai-chatgpt";
  const efforts = async () => (await settings.load()).providerEffort[chatgpt];
  await patch({ providerModel: { [chatgpt]: "a" }, providerEffort: { [chatgpt]: "high" } });
  // The same ChatGPT model is named again and only Claude's is new, so the effort stays.
  await patch({ providerModel: { [chatgpt]: "a", claude: "b" } });
  expect(await efforts()).toBe("high");
  await patch({ providerModel: { [chatgpt]: "b" } });
  expect(await efforts()).toBeUndefined();
});
