/*
 * Builds the provider settings page: five provider cards, the Codex path, the default-provider
 * choice, the key dialog and a status line. Views reach a card from a pushed update, a full
 * refresh or a keyring change. The cards are mounted with shared hooks, and onPainted collects
 * each reported view into one snapshots object that feeds the default choice and the catalog. Card
 * actions and refreshes share isActing and one latest-request guard, so that an older read isn't
 * painted over the result of an action.
 */
import type { AgentStatus } from "../../common/agent-status";
import type { ProviderId } from "../../common/settings";
import { elements } from "../shell/elements";
import { gathered } from "../shell/gathered";
import { createFocusKeeper } from "../shell/keep-focus";
import { createLatestRequest } from "../shell/latest-request";
import { createOneAtATime } from "../shell/one-at-a-time";
import { mountClaudeApiCard, mountOpenAiApiCard } from "./api-key-cards";
import { mountChatGptCard } from "./chatgpt-card";
import { mountClaudeAccountCard } from "./claude-account-card";
import { mountCodexPath } from "./codex-path";
import { mountCursorCard } from "./cursor-card";
import { mountDefaultProvider, type ProviderSnapshots } from "./default-provider";
import { mountKeyDialog } from "./key-dialog";
import { type CardHooks, STATUS_UNREADABLE } from "./provider-card";

interface ProvidersHooks {
  /** A provider may take turns now, or no longer. */
  onProviderReady(): void;
  /** The models that can be chosen may be others now. */
  onCatalog(snapshots: ProviderSnapshots): void;
}

const READINESS: Record<AgentStatus["provider"], string> = {
  ready: "Provider ready",
  unwired: "A provider is installed, but turns are not available yet.",
  unavailable: "No agent provider is available.",
};

/** The settings page with a card for each provider. It shows what they tell, and keeps nothing. */
export function mountProviders({ onCatalog, ...wiring }: ProvidersHooks) {
  const { agent, settings } = vantor;
  const { status, refreshButton } = elements({
    status: "#providers-status",
    refreshButton: "button#providers-refresh",
  });
  // The last painted view by card id. It is empty at first and is replaced, not mutated, on each
  // paint.
  let snapshots: ProviderSnapshots = {};
  let claudeModel: string | null = null;
  const codexPath = mountCodexPath();
  const showDefault = mountDefaultProvider(applyDefault);
  const openKeyDialog = mountKeyDialog(onProviderReady);

  const oneAtATime = createOneAtATime();
  const latest = createLatestRequest();
  // Kept apart from the guard above, so that a readiness read and a full refresh don't supersede
  // each other.
  const latestReadiness = createLatestRequest();
  // While this is true, refresh returns at once without reading anything.
  let isActing = false;

  /** An action needn't wait for a refresh: what that one has read is out of date then. */
  const act = (action: () => Promise<unknown>) =>
    oneAtATime(async () => {
      isActing = true;
      // An empty request takes the place of a refresh that is still reading, so its answer is no
      // longer painted.
      void latest(Promise.resolve(), () => undefined);
      // The flag is cleared after a rejection too. Otherwise every later refresh would return
      // early.
      await action().finally(() => {
        isActing = false;
      });
    });

  const readReadiness = gathered(() => {
    // A failed read leaves the status line as it was. Only a full refresh or a failed change of
    // the default reports trouble there.
    latestReadiness(agent.status(), showReadiness).catch(() => undefined);
  });

  function onProviderReady() {
    wiring.onProviderReady();
    readReadiness();
  }

  function showReadiness({ provider }: AgentStatus) {
    // Set again, it would be read aloud again.
    if (status.textContent !== READINESS[provider]) status.textContent = READINESS[provider];
  }

  const hooks: CardHooks = {
    onProviderReady,
    act,
    // Runs with a card's view. The snapshot has to be stored first, since both the default choice
    // and the catalog are handed the whole collection.
    onPainted(view) {
      snapshots = { ...snapshots, [view.id]: view };
      showDefault(snapshots, claudeModel);
      if (view.id === "openai-chatgpt") codexPath.show(view.codexPath, view.codexMode);
      // A view of the OpenAI API card updates the snapshots and the default choice, but does not
      // announce a new catalog.
      if (view.id !== "openai-api") onCatalog(snapshots);
    },
  };
  // Has its own name because loadPath later calls showPath on it, which the loops over the cards
  // don't need.
  const claudeAccount = mountClaudeAccountCard(hooks);
  // The order here is the order of the answers in refresh, which pairs them with cards by index.
  // An entry with hasKey is also read again when the keyring state changes.
  const cards = [
    {
      card: mountChatGptCard(hooks),
      read: agent.chatGptStatus,
      follow: agent.onChatGptStatus,
    },
    {
      card: mountOpenAiApiCard(hooks, openKeyDialog),
      read: agent.openAiApiStatus,
      follow: agent.onOpenAiApiStatus,
      hasKey: true,
    },
    {
      card: claudeAccount,
      read: agent.claudeAccountStatus,
      follow: agent.onClaudeAccountStatus,
    },
    {
      card: mountClaudeApiCard(hooks, openKeyDialog),
      read: agent.claudeApiStatus,
      follow: agent.onClaudeApiStatus,
      hasKey: true,
    },
    {
      card: mountCursorCard(hooks),
      read: agent.cursorAccountStatus,
      follow: agent.onCursorAccountStatus,
    },
  ];
  for (const { card, follow } of cards) {
    // Pushed views are painted without a refresh, and readiness is read again since it may depend
    // on them.
    follow((view) => {
      card.paint(view);
      onProviderReady();
    });
  }

  /** Keys of the user can be read only while the keyring is open. */
  vantor.keyring.onState(async () => {
    const withKey = cards.filter((each) => "hasKey" in each);
    // Each card stands alone here: if the first read succeeds and the second fails, the first card
    // is painted and the second keeps its view.
    const answers = await Promise.allSettled(withKey.map(({ read }) => read()));
    for (const [index, { card }] of withKey.entries()) {
      const answer = answers[index];
      if (answer?.status === "fulfilled") card.paint(answer.value);
    }
    onProviderReady();
  });

  const keepFocus = createFocusKeeper([refreshButton], refreshButton);

  async function refresh() {
    // The action in progress is about to change what would be read.
    if (isActing) return;
    refreshButton.disabled = true;
    // One failing read rejects the whole refresh. Then no card is painted, and the status line
    // says so.
    const views = Promise.all(cards.map(({ read }) => read()));
    try {
      await latest(Promise.all([agent.status(), views]), ([readiness, answers]) => {
        showReadiness(readiness);
        for (const [index, { card }] of cards.entries()) card.paint(answers[index]);
        onProviderReady();
      });
    } catch {
      status.textContent = STATUS_UNREADABLE;
    }
    refreshButton.disabled = false;
    keepFocus();
  }

  async function applyDefault(defaultProvider: ProviderId) {
    try {
      // The choice must be stored before the refresh, which reads the state that follows from it.
      await settings.patch({ defaultProvider });
      onProviderReady();
      await refresh();
    } catch {
      status.textContent = STATUS_UNREADABLE;
    }
  }

  refreshButton.disabled = false;
  refreshButton.addEventListener("click", refresh);

  return {
    refresh,
    /** The Claude account doesn't tell which model is chosen: the settings do. */
    showClaudeModel(id: string | null) {
      // Model and snapshots arrive independently, so the default choice is shown again whenever
      // either one changes.
      claudeModel = id;
      showDefault(snapshots, claudeModel);
    },
    async loadPath() {
      try {
        // The error is cleared only after both paths are shown. If reading fails, the paths on
        // display stay and the error appears beside them.
        const stored = await settings.get();
        codexPath.show(stored.codexPath);
        claudeAccount.showPath(stored.claudePath);
        codexPath.showError("");
      } catch {
        codexPath.showError(STATUS_UNREADABLE);
      }
    },
  };
}
