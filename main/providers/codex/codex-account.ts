import { isPlainObject } from "../../../common/checks";
import { applicationVersion } from "../../core/build-facts";
import { PICTURE_FEATURES } from "./codex-home";
import {
  accountFromRead,
  type CodexAccount,
  type CodexModel,
  parseModelPage,
} from "./codex-records";
import type { CodexFailure, CodexServer } from "./codex-server";

/** The first words with a Codex that has just started. */
export async function greetCodex(server: CodexServer): Promise<void> {
  await server.request("initialize", {
    clientInfo: { name: "vantor_gpt", title: "Vantor", version: applicationVersion },
    capabilities: { experimentalApi: true },
  });
  server.notify("initialized", {});
}

/** False for a Codex that would look at pictures outside the project whatever it is told. */
export async function leavesPicturesAlone(server: CodexServer): Promise<boolean> {
  const result = await server
    .request("experimentalFeature/list", { limit: 1000 })
    .catch((failure: CodexFailure) => {
      // An old one doesn't know the question either.
      if (failure.fault !== "failed") throw failure;
    });
  const features = isPlainObject(result) && Array.isArray(result.data) ? result.data : [];
  const isOff = (name: string) =>
    features.some((each) => isPlainObject(each) && each.name === name && each.enabled === false);
  return PICTURE_FEATURES.every(isOff);
}

export async function readAccount(server: CodexServer): Promise<CodexAccount> {
  return accountFromRead(await server.request("account/read", {}));
}

/** Wipes the key. */
export async function signInWithKey(server: CodexServer, key: Buffer): Promise<void> {
  try {
    const credential = { type: "apiKey", apiKey: key.toString("utf8") };
    await server.request("account/login/start", credential);
  } finally {
    key.fill(0);
  }
}

const MAX_MODEL_PAGES = 8;

/** Nothing when nobody wants them any longer. */
export async function listModels(
  server: CodexServer,
  isWanted: () => boolean,
): Promise<CodexModel[] | undefined> {
  const models = new Map<string, CodexModel>();
  let cursor: string | undefined;
  for (let page = 0; page < MAX_MODEL_PAGES; page += 1) {
    const from = { limit: 100, includeHidden: true, ...(cursor && { cursor }) };
    const { models: found, next } = parseModelPage(await server.request("model/list", from));
    if (!isWanted()) return undefined;
    for (const model of found) if (!models.has(model.id)) models.set(model.id, model);
    if (next === undefined || next === cursor) break;
    cursor = next;
  }
  return [...models.values()];
}
