/**
 * The elements that the page can't do without: the message when one of them is missing, then their
 * places in the markup. `button#git-back` must be a button, `#git-note` may be of any kind.
 */
type PageRegion = readonly [message: string, elements: string];

/** In this order, so that of several broken regions the first is the one that is told. */
export const WINDOW_REGIONS: readonly PageRegion[] = [
  ["Missing theme control", "select#theme"],
  ["Missing project tree", "#tree"],
  ["Missing project manage list", "#files-empty #manage #project-error"],
  ["Missing files filter", "input#files-filter button#files-filter-clear"],
  [
    "Missing Files Git summary",
    "#files-git-summary #files-git-count #files-git-added #files-git-deleted button#files-git-disclosure button#files-git-commit",
  ],
  [
    "Missing git",
    "#git-status #git-note #git-empty #git-error ul#git-files button#git-refresh button#git-cancel",
  ],
  ["Missing git repository controls", "button#git-back select#git-project #git-branch"],
  [
    "Missing git status sections",
    "ul#git-staged ul#git-conflicts #git-changes-label #git-staged-label #git-conflicts-label #git-stage-notice #git-review-notice #git-commit-error #git-commit-hint button#git-stage-all button#git-unstage-all",
  ],
  [
    "Missing git commit controls",
    "textarea#git-commit-message button#git-commit #git-commit-status",
  ],
  [
    "Missing git approval dialog",
    "dialog#git-approval #git-approval-message button#git-approval-cancel button#git-approval-accept",
  ],
  ["Missing search navigation", "button#search-back"],
  [
    "Missing search",
    "input#search-query input#search-regex input#search-match-case input#search-whole-word input#search-include input#search-exclude #search-empty #search-status #search-error button#search-run button#search-clear button#search-cancel ul#search-results",
  ],
  [
    "Missing tasks",
    "#task-output #task-error #task-empty #task-state #task-selected-name #task-selected-project #task-error-count #task-copy-status button#task-selector button#task-run button#task-cancel button#task-copy-output",
  ],
  ["Missing problems", "#problems-empty #problems-note"],
  ["Missing language server", "#lsp-status #lsp-error ul#lsp-problems"],
  ["Missing language services", "#language-acquisition #language-service-groups #language-status"],
  [
    "Missing workspace intelligence",
    "#workspace-intel-status #workspace-intel-rebuilt #workspace-intel-store button#workspace-intel-rebuild",
  ],
  [
    "Missing editor",
    "#editor-crumb #editor-empty #editor-empty-default #editor-unlock-status #editor-tabs #editor-host #editor-preview #editor-status form#editor-unlock input#editor-unlock-passphrase button#editor-unlock-submit button#editor-broker-lock button#preview-toggle",
  ],
  [
    "Missing agent composer",
    "select#agent-mode textarea#agent-prompt button#agent-send button#agent-cancel",
  ],
  [
    "Missing agent transcript",
    "#agent-focus #agent-provider #agent-knowledge select#agent-model select#agent-effort",
  ],
  [
    "Missing agent header",
    "#agent-title #agent-turn-state #agent-activity #agent-elapsed #agent-changed-count #agent-activity-work #agent-changed-caption #agent-changed-files",
  ],
  [
    "Missing chats list",
    "input#chats-search #chats-list #chats-empty #chats-active-marker #chats-chevron #chats-title-label #chats-projects button#chats-new button#chats-toggle",
  ],
  ["Missing agent transcript", "#agent-empty #agent-thread #agent-status"],
  [
    "Missing agent providers",
    [
      "#providers-status button#providers-refresh",
      ...providerCard("openai-chatgpt", "sign-in sign-out refresh usage-link", "account usage"),
      ...providerCard("openai-api", "connect disconnect usage"),
      ...providerCard(
        "claude-account",
        "connect disconnect usage path-save copy docs recheck locate",
        "install install-command advanced",
      ),
      "input#provider-claude-account-path",
      ...providerCard("claude-api", "connect disconnect usage", "models-block models"),
      ...providerCard(
        "cursor",
        "sign-in sign-out locate usage",
        "note models-block families models",
      ),
      "#provider-openai-chatgpt-models-block #provider-openai-chatgpt-models",
      "dialog#openai-api-key-dialog #openai-api-key-title #openai-api-key-error input#openai-api-key-input button#openai-api-key-cancel button#openai-api-key-save",
      "#settings-codex-path #settings-selected-model #advanced-codex-error input#advanced-codex-path button#advanced-codex-save #update-version",
    ].join(" "),
  ],
  ["Missing sub-agent settings", "select#advanced-subagent-policy #advanced-subagent-status"],
  [
    "Missing installed tools settings",
    "#advanced-tools-list #advanced-tools-status button#advanced-tools-refresh button#advanced-tools-check",
  ],
  [
    "Missing About Vantor",
    "dialog#about-vantor #about-version #about-update-status button#update-vantor button#about-close",
  ],
  [
    "Missing update notice",
    "progress#about-update-progress progress#update-notice-progress #about-update-actions #update-notice #update-notice-title #update-notice-detail #update-notice-actions #update-restart-error dialog#update-restart-dialog button#update-restart-save button#update-restart-cancel",
  ],
];

/**
 * Entries have the same shape as in `WINDOW_REGIONS`, and their order matters in the same way when
 * they are checked one after another. A message need not be unique: "Missing agent providers"
 * stands in both tables, here for the default provider's select and its button, there for the
 * provider cards. An element that a panel can't work without belongs in the entry of that panel,
 * with its tag in front if the code relies on that kind of element, as in
 * `details#terminal-actions-menu`.
 */
export const PANEL_REGIONS: readonly PageRegion[] = [
  ["Missing agent providers", "select#settings-default-provider button#settings-provider-apply"],
  [
    "Missing keyring",
    "#keyring-status #keyring-error #keyring-list #keyring-tabs #keyring-notice #keyring-dialogs input#keyring-passphrase button#keyring-create button#keyring-unlock button#keyring-lock button#keyring-import button#keyring-add",
  ],
  [
    "Missing account",
    "#account-title #account-message #account-status #account-name #account-feedback #account-organization #account-user #account-policy #account-team-memory button#account-sign-in button#account-cancel button#account-sign-out button#account-manage button#account-refresh-team button#account-memory input#account-query",
  ],
  ["Missing Team Memory", "#team-memory-status #team-memory-result"],
  ["Missing Local Memory", "#quorle-card #quorle-status button#quorle-check"],
  [
    "Missing Vantor Memory",
    "input#memory-enabled input#memory-agent-context input#memory-mode-local input#memory-mode-team input#memory-api-preview input#memory-item-preview #memory-enabled-state #memory-agent-state #memory-connection-status #memory-connection-detail #memory-card-status #memory-binding-status #memory-page-state #memory-recovery #memory-recovery-title #memory-recovery-body #memory-ready button#memory-save-binding button#memory-test-connection button#memory-reconnect button#memory-configure",
  ],
  ["Missing knowledge", "#knowledge-empty #knowledge-error ul#knowledge-list"],
  [
    "Missing MCP",
    "input#mcp-name input#mcp-url input#mcp-all-projects input#mcp-enabled input#mcp-catalog-search input#mcp-token select#mcp-transport select#mcp-project textarea#mcp-command textarea#mcp-arguments #mcp-catalog #mcp-error button#mcp-save button#mcp-probe ul#mcp-list",
  ],
  [
    "Missing terminal",
    "#terminal-note #terminal-status #terminal-profile-options #terminal-settings-profiles #terminal-dimensions #terminal-empty #terminal-session-list #terminal-host select#terminal-profile select#terminal-sessions details#terminal-profile-menu details#terminal-actions-menu button#terminal-open button#terminal-close button#terminal-close-pane button#terminal-empty-new button#terminal-action-new",
  ],
];

/** Checked when what they hold is set up. */
export const SINGLE_REGIONS = {
  confirm: [
    "Missing confirm",
    "dialog#vantor-confirm #vantor-confirm-message button#vantor-confirm-cancel button#vantor-confirm-accept",
  ],
  choice: [
    "Missing definitions",
    "dialog#lsp-locations #lsp-locations-title #lsp-locations-list button#lsp-locations-cancel",
  ],
  goToFile: [
    "Missing go to file picker",
    "dialog#go-to-file #go-to-file-title #go-to-file-list input#go-to-file-query",
  ],
  commandPalette: [
    "Missing command palette",
    "dialog#command-palette #command-palette-title #command-palette-list #command-palette-empty input#command-palette-query",
  ],
  goToLine: [
    "Missing go to line dialog",
    "dialog#go-to-line #go-to-line-title #go-to-line-error input#go-to-line-input button#go-to-line-cancel button#go-to-line-go",
  ],
  fileName: [
    "Missing file name dialog",
    "dialog#vantor-file-name #vantor-file-name-title #vantor-file-name-error input#vantor-file-name-input button#vantor-file-name-cancel button#vantor-file-name-save",
  ],
  editorLayout: [
    "Missing editor split layout",
    "#editor-source #editor-split-root #editor-split-divider #editor-pane-secondary #editor-host-secondary #editor-minimap #editor-tooltips button#markdown-toggle button#editor-tabs-prev button#editor-tabs-next",
  ],
  findBar: [
    "Missing editor find bar",
    "#editor-find-bar input#editor-find-query #editor-replace-host input#editor-replace-value #editor-find-status button#editor-find-case button#editor-find-word button#editor-find-regex button#editor-find-next button#editor-find-replace button#editor-find-replace-all button#editor-find-close",
  ],
  outline: ["Missing outline", "#outline-empty #outline-list #outline-count"],
  jobs: [
    "Missing Jobs view",
    "#agent-column #agent-jobs-empty #agent-jobs-list button#agent-view-chat button#agent-view-jobs",
  ],
  security: ["Missing security settings", "#settings-security"],
  statusStrip: [
    "Missing status strip",
    "button#status-broker #status-broker-dot #status-broker-label #status-message #status-grant",
  ],
  manageScope: [
    "Missing Manage Scope",
    "dialog#manage-scope #manage-scope-content #manage-scope-error #manage-scope-summary button#manage-scope-close button#manage-scope-tab-workspace button#manage-scope-tab-knowledge button#manage-scope-cancel button#manage-scope-save button#files-add-folder button#knowledge-add-folder button#files-shortcut-workspace button#files-shortcut-knowledge",
  ],
  estate: [
    "Missing Estate surface",
    "#estate-count #estate-status #estate-updated #estate-table #estate-empty #estate-notice #estate-region select#estate-filter button#estate-cancel button#estate-refresh",
  ],
} satisfies Record<string, PageRegion>;

/**
 * Lists the places of one provider card, for the caller to spread into a region. Names in
 * `buttons` must be button elements, names in `others` may be of any kind; the card itself, its
 * toggle and the four places from body to detail are demanded of every card.
 * `providerCard("claude-api", "connect disconnect usage", "models-block models")` gives 11 places,
 * among them `button#provider-claude-api-connect` and `#provider-claude-api-models`. It must stay
 * a function declaration: `WINDOW_REGIONS` calls it further up while the module loads, when a
 * `const` would not be set yet.
 */
function providerCard(name: string, buttons: string, others = "") {
  // Everything in a card shares this prefix. Spaces separate the parts and hyphens belong to them,
  // so "sign-in" for the cursor card becomes `button#provider-cursor-sign-in`.
  const id = `provider-${name}`;
  // Splitting an empty text gives one empty piece. For `others` the filter drops it; otherwise a
  // card without others would demand the place `#provider-openai-api-`, which is no part of it,
  // and that card would have 10 places instead of 9. `buttons` has no such filter, so it needs at
  // least one name and single spaces between the names.
  return [
    `#${id}`,
    `button#${id}-toggle`,
    ...buttons.split(" ").map((part) => `button#${id}-${part}`),
    `#${id}-body`,
    `#${id}-state`,
    `#${id}-auth`,
    `#${id}-detail`,
    ...others
      .split(" ")
      .filter(Boolean)
      .map((part) => `#${id}-${part}`),
  ];
}

/**
 * Throws the message of the region as soon as one of its elements is missing, and returns nothing
 * if all are there. The error names the region and not the element, so whoever looks into it has
 * to compare the list with the markup. It looks at the global document as it is at the moment of
 * the call: the markup must be parsed before, and an element that is removed afterwards goes
 * unnoticed.
 */
export function requireRegion([message, elements]: PageRegion): void {
  // Each piece is a selector of its own, so a place can't contain a space: `#a b` would be taken
  // for two places. Two spaces in a row would give an empty selector, for which `querySelector`
  // throws a syntax error instead of the region's message.
  for (const place of elements.split(" ")) {
    // The search covers the whole document, so the order of places says nothing about nesting. The
    // tag counts: `ul#git-files` is not found if that id sits on a `p`. Hidden elements are found
    // like others.
    if (!document.querySelector(place)) throw new Error(message);
  }
}

/**
 * Reads the element type off the text of a place. The part before the first `#` is the tag:
 * `button#git-back` gives "button" and so `HTMLButtonElement`, `select#theme` gives
 * `HTMLSelectElement`. `#git-note` has nothing before the `#`, which is no known tag, and falls
 * back to `HTMLElement`, as does a place without `#` or one known only as `string`. This works at
 * compile time alone; it is the selector that makes it hold on the page.
 */
export type ElementAt<Place extends string> = Place extends `${infer Tag}#${string}`
  ? Tag extends keyof HTMLElementTagNameMap
    ? HTMLElementTagNameMap[Tag]
    : HTMLElement
  : HTMLElement;

/** An optional element by its place, such as `button#git-back`. */
export function findElement<Place extends string>(place: Place): ElementAt<Place> | null {
  // The type may be narrowed without a check because the same tag stands in the selector:
  // `button#git-back` matches nothing but a button, and an element of another kind with that id
  // gives null. Callers have to deal with null, as `press` does with `?.`.
  return document.querySelector<ElementAt<Place>>(place);
}

/**
 * For elements that the caller can't go on without: it gets the element in its own type and needs
 * no null check. Unlike `requireRegion` it handles one place, hands the element back and names
 * that element in its error. The lookup is made anew on each call, so a caller that keeps the
 * result keeps that very element, even if the page replaces it later.
 */
export function requireElement<Place extends string>(place: Place): ElementAt<Place> {
  const element = findElement(place);
  // The pattern is greedy and cuts everything up to the last `#`, so `button#git-back` is told as
  // "Missing shell region git-back". A place without `#` is told whole.
  if (!element) throw new Error(`Missing shell region ${place.replace(/^.*#/, "")}`);
  return element;
}
