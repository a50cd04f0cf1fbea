/*
 * Registers the handlers for what the page asks about providers, usage and tools. Requests about a
 * provider's state go to its session or to the shared actions, and the resulting view passes
 * through publicView on its way out. The usage meter and the tool inventory answer with their own
 * results, and the usage pages open from a fixed table. Sessions are fetched inside the handlers,
 * so registering alone starts none.
 */
import {
  CHATGPT_REFRESH_CHANNEL,
  CHATGPT_SIGN_IN_CHANNEL,
  CHATGPT_SIGN_OUT_CHANNEL,
  CHATGPT_STATUS_CHANNEL,
  CHATGPT_USAGE_CHANNEL,
  CLAUDE_ACCOUNT_CONNECT_CHANNEL,
  CLAUDE_ACCOUNT_DISCONNECT_CHANNEL,
  CLAUDE_ACCOUNT_LOCATE_CHANNEL,
  CLAUDE_ACCOUNT_STATUS_CHANNEL,
  CLAUDE_ACCOUNT_USAGE_CHANNEL,
  CLAUDE_API_CONNECT_CHANNEL,
  CLAUDE_API_DISCONNECT_CHANNEL,
  CLAUDE_API_STATUS_CHANNEL,
  CLAUDE_API_USAGE_CHANNEL,
  CURSOR_ACCOUNT_CONNECT_CHANNEL,
  CURSOR_ACCOUNT_DISCONNECT_CHANNEL,
  CURSOR_ACCOUNT_LOCATE_CHANNEL,
  CURSOR_ACCOUNT_STATUS_CHANNEL,
  CURSOR_ACCOUNT_USAGE_CHANNEL,
  OPENAI_API_CONNECT_CHANNEL,
  OPENAI_API_DISCONNECT_CHANNEL,
  OPENAI_API_STATUS_CHANNEL,
  OPENAI_API_USAGE_CHANNEL,
  TOOLS_INVENTORY_CHANNEL,
  TOOLS_UPDATE_CHANNEL,
  VANTORMETER_EVENT_CHANNEL,
  VANTORMETER_RESET_CHANNEL,
  VANTORMETER_STATUS_CHANNEL,
} from "../../bridge/channels";
import type { Answer } from "../../bridge/contract";
import type { ProviderRequests } from "../../bridge/contracts/providers";
import { isBoolean, isString } from "../../common/checks";
import type { ProviderConnections } from "../../common/provider-snapshots";
import type { ProviderId } from "../../common/settings";
import type { Sender } from "../../desktop/desktop";
import { payload } from "../core/payload";
import { handle, ignored, passOn } from "../core/requests";
import type { Services } from "../services";
import { publicView } from "./provider-views";

type View = ProviderConnections[ProviderId];
/** The channels that answer with a provider's state. */
type ViewChannel = {
  /**
   * A channel maps to its own name when its answer is a view and to never otherwise; indexing by
   * all keys then drops the nevers. So a channel with another kind of answer can't be given to
   * answerView.
   */
  [C in keyof ProviderRequests]: Answer<C> extends View ? C : never;
}[keyof ProviderRequests];

const CLAUDE_USAGE = "https://claude.ai/settings/usage";
/**
 * The page sends only the channel, so which address is opened is settled here and not by the
 * request.
 */
const USAGE_PAGES = {
  [CHATGPT_USAGE_CHANNEL]: "https://chatgpt.com/#settings",
  [OPENAI_API_USAGE_CHANNEL]: "https://platform.openai.com/usage",
  [CLAUDE_ACCOUNT_USAGE_CHANNEL]: CLAUDE_USAGE,
  [CLAUDE_API_USAGE_CHANNEL]: CLAUDE_USAGE,
  [CURSOR_ACCOUNT_USAGE_CHANNEL]: "https://cursor.com/settings",
};

const parseInventory = payload("Rejected tool inventory request", { checkLatest: isBoolean });
/**
 * Only the type is checked here. Whether the id names a known tool is decided by update, which
 * throws the same words when it does not.
 */
const parseToolUpdate = payload("Rejected tool update", { id: isString });

export function registerProviderRequests(services: Services): void {
  const { desktop, providerActions: actions, providerSessions: sessions } = services;
  const { broadcast, requireToolInventory, requireVantormeter } = services;
  // These are the lazy functions, not the sessions: each handler calls them when a request comes.
  const chatGpt = sessions["openai-chatgpt"];
  const openAiApi = sessions["openai-api"];

  /** What a key request carries is checked by the session: its answer tells what was wrong. */
  function answerView<C extends ViewChannel>(
    channel: C,
    run: (payload: unknown, sender: Sender) => Promise<Answer<C> & View>,
  ) {
    // For a generic channel TypeScript can't see that its answer is a view. The intersection in
    // the type of run tells it so, and lets publicView give back what the channel promises.
    handle(channel, passOn, async (payload, sender) => publicView(await run(payload, sender)));
  }

  answerView(CHATGPT_STATUS_CHANNEL, () => chatGpt().status());
  answerView(CHATGPT_SIGN_IN_CHANNEL, () => chatGpt().signIn());
  answerView(CHATGPT_SIGN_OUT_CHANNEL, () => chatGpt().signOut());
  answerView(CHATGPT_REFRESH_CHANNEL, () => chatGpt().refresh());

  answerView(OPENAI_API_STATUS_CHANNEL, () => openAiApi().status());
  answerView(OPENAI_API_CONNECT_CHANNEL, (payload) => openAiApi().connect(payload));
  // Disconnecting goes through the shared actions, which hold the settings and the selection
  // beside the sessions. Signing out of ChatGPT, above, goes to its session alone.
  answerView(OPENAI_API_DISCONNECT_CHANNEL, () => actions.disconnect("openai-api"));

  answerView(CLAUDE_ACCOUNT_STATUS_CHANNEL, () => sessions.claude().status());
  answerView(CLAUDE_ACCOUNT_CONNECT_CHANNEL, () => sessions.claude().connect());
  answerView(CLAUDE_ACCOUNT_DISCONNECT_CHANNEL, () => actions.disconnect("claude"));
  // The payload is dropped, so the page can't name a path with it; the action learns only who
  // asked.
  answerView(CLAUDE_ACCOUNT_LOCATE_CHANNEL, (_none, sender) => actions.locateClaude(sender));

  answerView(CLAUDE_API_STATUS_CHANNEL, () => sessions["claude-api"]().status());
  // Handed over as it is, so it receives both payload and sender, and is called without actions as
  // its "this".
  answerView(CLAUDE_API_CONNECT_CHANNEL, actions.connectClaudeApi);
  answerView(CLAUDE_API_DISCONNECT_CHANNEL, () => actions.disconnect("claude-api"));

  answerView(CURSOR_ACCOUNT_STATUS_CHANNEL, () => sessions.cursor().status());
  answerView(CURSOR_ACCOUNT_CONNECT_CHANNEL, actions.connectCursor);
  answerView(CURSOR_ACCOUNT_DISCONNECT_CHANNEL, () => actions.disconnect("cursor"));
  answerView(CURSOR_ACCOUNT_LOCATE_CHANNEL, (_none, sender) => actions.locateCursor(sender));

  handle(VANTORMETER_STATUS_CHANNEL, ignored, () => requireVantormeter().view());
  handle(VANTORMETER_RESET_CHANNEL, ignored, async () => {
    const view = await requireVantormeter().reset();
    // The new view goes out on the channel that also carries recorded usage, so listeners other
    // than the asker learn of the reset. The answer does not wait for the broadcast.
    void broadcast(VANTORMETER_EVENT_CHANNEL, view);
    return view;
  });

  handle(TOOLS_INVENTORY_CHANNEL, parseInventory, ({ checkLatest }) =>
    requireToolInventory().scan(checkLatest),
  );
  handle(TOOLS_UPDATE_CHANNEL, parseToolUpdate, ({ id }) => requireToolInventory().update(id));

  for (const [channel, page] of Object.entries(USAGE_PAGES)) {
    // Object.entries widens the keys to string; the cast gives back the channel names that handle
    // needs.
    handle(channel as keyof typeof USAGE_PAGES, ignored, () => desktop.openUrl(page));
  }
}
