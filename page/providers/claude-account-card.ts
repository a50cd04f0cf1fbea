/*
 * Sets up the card of the Claude account, which works through an installed command-line tool.
 * Besides connecting and disconnecting, it shows how to install the tool, looks for it again on
 * request and saves a path to it. The install command depends on the platform, which is asked for
 * once and arrives later than the first display. The returned card is the common one with
 * `showPath` added, through which the saved path reaches the field.
 */
import type { PlatformInfo } from "../../common/platform";
import { type ClaudeAccountConnection, isClaudeConnection } from "../../common/provider-snapshots";
import { type CardHooks, createProviderCard } from "./provider-card";

const INSTALL_COMMANDS = {
  windows: "irm https://claude.ai/install.ps1 | iex",
  others: "curl -fsSL https://claude.ai/install.sh | bash",
};
const SETUP_GUIDE = "https://code.claude.com/docs/en/setup";
const PATH_REJECTED = "Enter an absolute path to the Claude CLI, or leave the field blank.";

export function mountClaudeAccountCard(hooks: CardHooks) {
  const { agent, app, clipboard, platform, settings } = vantor;
  // Starts as true so that a first view without the tool counts as a change and unfolds the
  // advanced part.
  let wasInstalled = true;
  // Undefined until the platform has answered. Up to then, and if the request fails, the command
  // for the other systems is used.
  let platformId: PlatformInfo["id"] | undefined;
  const card = createProviderCard(
    { name: "claude-account", isView: isClaudeConnection, paint },
    hooks,
  );
  const path = card.part("path") as HTMLInputElement;
  const savePath = card.button("path-save");

  function paint({ installed, connected, pending, detail }: ClaudeAccountConnection) {
    // The common card has already shown the detail when this runs. Without the tool, the empty
    // text hides it again, leaving the install part to explain the state.
    card.showDetail(installed ? detail : "");
    card.part("install").hidden = installed;
    // Whoever closes it then has seen it.
    if (!installed && wasInstalled) (card.part("advanced") as HTMLDetailsElement).open = true;
    wasInstalled = installed;
    const [connect, disconnect] = [card.button("connect"), card.button("disconnect")];
    connect.textContent = pending ? "Waiting for browser…" : "Connect";
    connect.disabled = connected || pending || !installed;
    disconnect.textContent = pending ? "Cancel" : "Disconnect";
    // Stays enabled while pending, because the button then serves to cancel. With `connected`
    // false and `pending` true, connect is disabled and this one reads "Cancel".
    disconnect.disabled = !connected && !pending;
  }

  function installCommand() {
    return platformId === "win32" ? INSTALL_COMMANDS.windows : INSTALL_COMMANDS.others;
  }

  function showInstallCommand() {
    card.part("install-command").textContent = installCommand();
  }

  /** Nothing is said when it fails: the card shows what it knows. */
  function onReread(suffix: string, request: () => Promise<unknown>) {
    const pressed = card.button(suffix);
    pressed.disabled = false;
    pressed.addEventListener("click", async () => {
      // Unlike `onPress`, this does not go through `hooks.act`, so it can run beside another
      // action of the page.
      const view = await card.disabledDuring(pressed, request).catch(() => undefined);
      if (view) card.paint(view);
    });
  }

  card.onPress("connect", agent.claudeAccountConnect);
  card.onPress("disconnect", agent.claudeAccountDisconnect);
  card.onOpen("usage", agent.claudeAccountUsage);
  // The command is built at the click, so it fits the platform as soon as that is known.
  card.onOpen("copy", () => clipboard.writeText(installCommand()));
  card.onOpen("docs", () => app.openExternal(SETUP_GUIDE));
  onReread("recheck", agent.claudeAccountStatus);
  onReread("locate", agent.claudeAccountLocate);

  path.disabled = false;
  savePath.disabled = false;
  savePath.addEventListener("click", () => {
    // A field that is blank after trimming is sent as null, which removes the saved path instead
    // of storing an empty one.
    const change = { claudePath: path.value.trim() || null };
    card
      .disabledDuring(savePath, () => settings.patch(change))
      .catch(() => card.showDetail(PATH_REJECTED));
  });

  showInstallCommand();
  platform.get().then(
    ({ id }) => {
      platformId = id;
      showInstallCommand();
    },
    () => undefined,
  );

  return {
    ...card,
    showPath(saved: string | null) {
      // While the field has the focus, a saved path that arrives must not overwrite what is being
      // typed.
      if (document.activeElement !== path) path.value = saved ?? "";
    },
  };
}
