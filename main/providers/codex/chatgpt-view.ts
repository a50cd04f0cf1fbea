import {
  type ChatGptConnection,
  type ChatGptUsage,
  isPublicText,
} from "../../../common/provider-snapshots";
import { CODEX_OUTDATED } from "./codex-keeper";
import {
  API_KEY_NOT_ENOUGH,
  type CodexAccount,
  type CodexModel,
  chooseModel,
  type ModelPreferences,
  modelIsEnabled,
} from "./codex-records";

/** The last that there was to say while nobody is signed in. */
interface ChatGptNotice {
  text: string;
  isError?: true;
}

export const NO_NOTICE: ChatGptNotice = { text: "" };
export const CODEX_MISSING: ChatGptNotice = {
  text: "Codex CLI not found. Install ChatGPT desktop, or set the Codex executable path in Advanced.",
};
export const SAVED_CODEX_MISSING: ChatGptNotice = {
  text: "Codex executable was not found at the saved path.",
};
export const START_FAILED: ChatGptNotice = {
  text: "ChatGPT connection could not start.",
  isError: true,
};
export const OUTDATED: ChatGptNotice = { text: CODEX_OUTDATED, isError: true };
export const CONNECTION_CLOSED: ChatGptNotice = { text: "ChatGPT connection closed." };
export const SIGN_IN_OPEN: ChatGptNotice = { text: "Complete ChatGPT sign-in in the browser…" };
export const NO_SIGN_IN_LINK: ChatGptNotice = { text: "Sign-in did not return a browser link." };
export const SIGN_IN_FAILED: ChatGptNotice = { text: "Sign-in failed.", isError: true };

export const signInCode = (userCode: string): ChatGptNotice => ({
  text: `Enter code ${userCode} to finish ChatGPT sign-in.`,
});

export interface ChatGptState {
  account: CodexAccount;
  notice: ChatGptNotice;
  pending: boolean;
  selected: boolean;
  usage: ChatGptUsage | undefined;
  models: readonly CodexModel[];
  preferences: ModelPreferences;
}

type CodexProgram = Pick<ChatGptConnection, "installed" | "codexPath" | "codexMode">;

export function chatGptView(state: ChatGptState, program: CodexProgram): ChatGptConnection {
  const { account, notice, pending, selected, usage, models, preferences } = state;
  const common = { id: "openai-chatgpt", pending, selected, ...program } as const;
  if (!account.signedIn) {
    const needsChatGpt = account.type === "apiKey";
    return {
      ...common,
      connected: false,
      usage: null,
      models: [],
      selectedModel: null,
      selectedEffort: null,
      detail: notice.text,
      authLabel: needsChatGpt ? API_KEY_NOT_ENOUGH : "Not connected",
      stateLabel: needsChatGpt ? "Reauthenticate" : notice.isError ? "Error" : "Not connected",
    };
  }
  const { model, effort } = chooseModel(models, preferences);
  return {
    ...common,
    connected: true,
    stateLabel: "Connected",
    authLabel: account.type,
    detail: accountLine(account),
    usage: usage ?? null,
    models: models.map((each) => {
      const { id, label, efforts, defaultEffort } = each;
      return { id, label, enabled: modelIsEnabled(each, preferences), efforts, defaultEffort };
    }),
    selectedModel: model,
    selectedEffort: effort,
  };
}

function accountLine({ email, plan }: CodexAccount): string {
  const line = email && plan ? `${email} (${plan})` : email || plan;
  return isPublicText(line) ? line : "";
}
