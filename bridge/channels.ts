/**
 * Every channel between the page and the main process, `vantor:<area>:<operation>`.
 * Each one is reached by exactly one method of the page's object (`vantor-api.ts`).
 */

export const ABOUT_OPEN_CHANNEL = "vantor:about:open";

/**
 * The constants have no type annotation, so each keeps its exact text as its type, and
 * `ChannelName` in `contract.ts` is the union of these texts. Annotated as `string`, a single one
 * of them would widen the union to `string`, and the spelling check there would then accept any
 * string key.
 */
export const ACCOUNT_STATUS_CHANNEL = "vantor:account:status";
export const ACCOUNT_SIGN_IN_CHANNEL = "vantor:account:signIn";
export const ACCOUNT_REAUTHENTICATE_CHANNEL = "vantor:account:reauthenticate";
/**
 * The text says `cancelSignIn` where the constant says only cancel. The text is what goes over the
 * wire and what the contracts use as a key; the constant's name matters to imports alone. Renaming
 * the constant is therefore a local change, while changing the text changes the channel.
 */
export const ACCOUNT_CANCEL_CHANNEL = "vantor:account:cancelSignIn";
export const ACCOUNT_SIGN_OUT_CHANNEL = "vantor:account:signOut";
export const ACCOUNT_REFRESH_CHANNEL = "vantor:account:refresh";
export const ACCOUNT_MANAGE_CHANNEL = "vantor:account:manage";
export const ACCOUNT_SERVICES_CHANNEL = "vantor:account:services";
export const ACCOUNT_MEMORY_CHANNEL = "vantor:account:memorySearch";
export const ACCOUNT_ACCESS_CHANNEL = "vantor:account:accessEnvironments";

/**
 * This area mixes two spellings, such as `follow-up` and `newChat`. Texts are compared exactly,
 * both as contract keys and as keys of the listener map, so `followUp` would be another channel.
 * Keep each one as it stands, or change every user of the text together.
 */
export const AGENT_SEND_CHANNEL = "vantor:agent:send";
export const AGENT_FOLLOW_UP_CHANNEL = "vantor:agent:follow-up";
export const AGENT_SAFEGUARD_CONTINUE_CHANNEL = "vantor:agent:safeguard-continue";
export const AGENT_SAFEGUARD_DISMISS_CHANNEL = "vantor:agent:safeguard-dismiss";
export const AGENT_DISMISS_PLAN_CTA_CHANNEL = "vantor:agent:dismiss-plan-cta";
export const AGENT_BUILD_PLAN_CHANNEL = "vantor:agent:build-plan";
export const AGENT_PLAN_ACTION_CHANNEL = "vantor:agent:plan-action";
export const AGENT_PLAN_READ_CHANNEL = "vantor:agent:plan-read";
export const AGENT_APPROVALS_CHANNEL = "vantor:agent:approvals";
export const AGENT_APPROVAL_DECIDE_CHANNEL = "vantor:agent:approval-decide";
/**
 * Shares its beginning with `vantor:agent:approvals`, but listeners are looked up by the whole
 * text. A push on this channel does not reach a listener registered on the shorter one, and the
 * other way round.
 */
export const AGENT_APPROVALS_EVENT_CHANNEL = "vantor:agent:approvals-event";
export const AGENT_CANCEL_CHANNEL = "vantor:agent:cancel";
export const AGENT_NEW_CHAT_CHANNEL = "vantor:agent:newChat";
export const AGENT_OPEN_CHAT_CHANNEL = "vantor:agent:openChat";
export const AGENT_DELETE_CHAT_CHANNEL = "vantor:agent:deleteChat";
export const AGENT_HISTORY_CHANNEL = "vantor:agent:history";
export const AGENT_STATUS_CHANNEL = "vantor:agent:status";
export const AGENT_UNSAVED_CHANNEL = "vantor:agent:unsaved";
export const AGENT_WORKSPACE_CHANNEL = "vantor:agent:workspace";
export const AGENT_FOCUS_CHANNEL = "vantor:agent:focusGrant";
export const AGENT_CLEAR_FOCUS_CHANNEL = "vantor:agent:clearFocus";
/**
 * For a pushed channel, `deliver` decodes the payload once and hands the same value to each
 * listener, so a listener that alters it alters it for the others too. The delivery settles when
 * every listener has finished; a slow asynchronous one holds it back, while one that throws is
 * logged and counts as finished.
 */
export const AGENT_EVENT_CHANNEL = "vantor:agent:event";

/**
 * When a channel is used through the transport's `notify`, the message carries the id 0 and an
 * encoded `undefined`. Ids of requests start at 1, because `lastId` is raised before it is used,
 * so 0 cannot meet a waiting request. The caller gets no promise and hence no word of a failure.
 */
export const APP_QUIT_CHANNEL = "vantor:app:quit";
export const APP_NEW_WINDOW_CHANNEL = "vantor:app:newWindow";
export const APP_OPEN_EXTERNAL_CHANNEL = "vantor:app:openExternal";
export const APP_KEEP_UNSAVED_CHANNEL = "vantor:app:keepUnsaved";
export const APP_UNSAVED_BEFORE_CRASH_CHANNEL = "vantor:app:unsavedBeforeCrash";

/**
 * The contract types a request from its function: `Payload` takes the first parameter and `Answer`
 * the awaited result. A second parameter would be dropped silently, so several values have to
 * travel in one object. A contract that returns `Promise<X>` and one that returns `X` give the
 * same answer type.
 */
export const APPEARANCE_GET_CHANNEL = "vantor:appearance:get";
export const APPEARANCE_PATCH_CHANNEL = "vantor:appearance:patch";
export const APPEARANCE_RESET_CHANNEL = "vantor:appearance:reset";

export const AUGMENTATION_STATUS_CHANNEL = "vantor:augmentation:status";
export const AUGMENTATION_SAVE_CHANNEL = "vantor:augmentation:save";
export const AUGMENTATION_TEST_CHANNEL = "vantor:augmentation:test";
export const AUGMENTATION_DOCS_CHANNEL = "vantor:augmentation:docs";

export const BROWSER_CREATE_CHANNEL = "vantor:browser:create";
export const BROWSER_DESTROY_CHANNEL = "vantor:browser:destroy";
export const BROWSER_NAVIGATE_CHANNEL = "vantor:browser:navigate";
export const BROWSER_BACK_CHANNEL = "vantor:browser:back";
export const BROWSER_FORWARD_CHANNEL = "vantor:browser:forward";
export const BROWSER_RELOAD_CHANNEL = "vantor:browser:reload";
export const BROWSER_DEVTOOLS_CHANNEL = "vantor:browser:devtools";
export const BROWSER_ATTACH_CHANNEL = "vantor:browser:attach";
export const BROWSER_DETACH_CHANNEL = "vantor:browser:detach";
export const BROWSER_DETACH_ALL_CHANNEL = "vantor:browser:detachAll";
/**
 * Several requests may be open on one channel at once, since the transport matches answers by id
 * and not by channel. If requests 7 and 8 both name this channel and the answer to 8 comes first,
 * 8 settles and 7 goes on waiting. Callers that need an order must see to it themselves.
 */
export const BROWSER_SET_BOUNDS_CHANNEL = "vantor:browser:setBounds";
export const BROWSER_SET_GRANT_CHANNEL = "vantor:browser:setGrant";
export const BROWSER_EVENT_CHANNEL = "vantor:browser:event";

export const CHATGPT_STATUS_CHANNEL = "vantor:chatgpt:status";
export const CHATGPT_SIGN_IN_CHANNEL = "vantor:chatgpt:signIn";
export const CHATGPT_SIGN_OUT_CHANNEL = "vantor:chatgpt:signOut";
export const CHATGPT_REFRESH_CHANNEL = "vantor:chatgpt:refresh";
export const CHATGPT_USAGE_CHANNEL = "vantor:chatgpt:usage";
export const CHATGPT_EVENT_CHANNEL = "vantor:chatgpt:event";

export const CLAUDE_ACCOUNT_STATUS_CHANNEL = "vantor:claude-account:status";
export const CLAUDE_ACCOUNT_CONNECT_CHANNEL = "vantor:claude-account:connect";
export const CLAUDE_ACCOUNT_DISCONNECT_CHANNEL = "vantor:claude-account:disconnect";
export const CLAUDE_ACCOUNT_USAGE_CHANNEL = "vantor:claude-account:usage";
export const CLAUDE_ACCOUNT_LOCATE_CHANNEL = "vantor:claude-account:locate";
export const CLAUDE_ACCOUNT_EVENT_CHANNEL = "vantor:claude-account:event";

/**
 * The operations here bear the same names as those of `claude-account`, so the area alone keeps
 * the two sets apart. With the same area, `status`, `connect`, `disconnect`, `usage` and `event`
 * would each become one channel for both.
 */
export const CLAUDE_API_STATUS_CHANNEL = "vantor:claude-api:status";
export const CLAUDE_API_CONNECT_CHANNEL = "vantor:claude-api:connect";
export const CLAUDE_API_DISCONNECT_CHANNEL = "vantor:claude-api:disconnect";
export const CLAUDE_API_USAGE_CHANNEL = "vantor:claude-api:usage";
export const CLAUDE_API_EVENT_CHANNEL = "vantor:claude-api:event";

export const CLIPBOARD_READ_TEXT_CHANNEL = "vantor:clipboard:read-text";
/**
 * The limit for a single message counts the id and the channel as well as the encoded payload. For
 * request 12 the beginning `12 vantor:clipboard:write-text ` takes 31 characters, so an encoded
 * payload of up to 99,969 characters still goes in one message, and one more character makes the
 * transport send pieces.
 */
export const CLIPBOARD_WRITE_TEXT_CHANNEL = "vantor:clipboard:write-text";

export const COMPOSER_LIST_CHANNEL = "vantor:composer:list";
/**
 * The transport sets no time limit. A request stays in its `waiting` map, and its promise stays
 * open, until an answer with its id arrives, so a caller should not count on a quick failure when
 * the other side takes long.
 */
export const COMPOSER_PICK_CHANNEL = "vantor:composer:pick";
export const COMPOSER_DROP_CHANNEL = "vantor:composer:drop";
export const COMPOSER_PASTE_CHANNEL = "vantor:composer:paste";
export const COMPOSER_REMOVE_CHANNEL = "vantor:composer:remove";
export const COMPOSER_COMPLETE_CHANNEL = "vantor:composer:complete";
export const COMPOSER_AVAILABLE_CHANNEL = "vantor:composer:available";
export const COMPOSER_THUMBNAIL_CHANNEL = "vantor:composer:thumbnail";

export const CONNECTIONS_LIST_CHANNEL = "vantor:connections:list";
export const CONNECTIONS_SAVE_CHANNEL = "vantor:connections:save";
export const CONNECTIONS_DELETE_CHANNEL = "vantor:connections:delete";
export const CONNECTIONS_FETCH_HOST_KEY_CHANNEL = "vantor:connections:fetch-host-key";

export const CURSOR_ACCOUNT_STATUS_CHANNEL = "vantor:cursor-account:status";
export const CURSOR_ACCOUNT_CONNECT_CHANNEL = "vantor:cursor-account:connect";
export const CURSOR_ACCOUNT_DISCONNECT_CHANNEL = "vantor:cursor-account:disconnect";
export const CURSOR_ACCOUNT_USAGE_CHANNEL = "vantor:cursor-account:usage";
export const CURSOR_ACCOUNT_LOCATE_CHANNEL = "vantor:cursor-account:locate";
export const CURSOR_ACCOUNT_EVENT_CHANNEL = "vantor:cursor-account:event";

/**
 * The constants of this group say `DEPENDENCY`, the texts say `dependencies`. Take the text from
 * the constant rather than building it from the constant's name.
 */
export const DEPENDENCY_INVENTORY_CHANNEL = "vantor:dependencies:inventory";
export const DEPENDENCY_DEPENDENTS_CHANNEL = "vantor:dependencies:dependents";
export const DEPENDENCY_IMPACT_CHANNEL = "vantor:dependencies:impact";

export const DOCUMENTS_OPEN_CHANNEL = "vantor:documents:open";
/**
 * A long request is cut without regard to its parts. A message of 250,000 characters leaves as
 * three `more` messages of 100,000, 100,000 and 50,000 characters and then `done`. The id and the
 * channel stand in the first piece, so the pieces must be joined in order before the message can
 * be read.
 */
export const DOCUMENTS_SAVE_CHANNEL = "vantor:documents:save";
export const DOCUMENTS_PICK_OPEN_CHANNEL = "vantor:documents:pickOpen";
export const DOCUMENTS_SAVE_AS_CHANNEL = "vantor:documents:saveAs";
export const DOCUMENTS_OPEN_LINK_CHANNEL = "vantor:documents:openLink";
export const DOCUMENTS_PATH_ACTION_CHANNEL = "vantor:documents:pathAction";
export const DOCUMENTS_CLOSE_CHANNEL = "vantor:documents:close";
/**
 * Nothing in a text like this tells whether the channel is asked or pushed; the contracts decide.
 * `Payload` and `Answer` look the text up among the requests, `Pushed` among the events, and
 * whichever does not find it yields `unknown` instead of an error.
 */
export const DOCUMENTS_CHANGE_CHANNEL = "vantor:documents:change";

export const EDITOR_CONTEXT_MENU_CHANNEL = "vantor:editor:contextMenu";

export const ESTATE_REFRESH_CHANNEL = "vantor:estate:refresh";
export const ESTATE_CANCEL_CHANNEL = "vantor:estate:cancel";
export const ESTATE_ACTIVATE_CHANNEL = "vantor:estate:activate";

export const FILES_LIST_CHANNEL = "vantor:files:list";
export const FILES_REVEAL_CHANNEL = "vantor:files:reveal";
export const FILES_RESOLVE_REPORTED_CHANNEL = "vantor:files:resolve-reported";
export const FILES_COPY_PATH_CHANNEL = "vantor:files:copy-path";
export const FILES_TRASH_CHANNEL = "vantor:files:trash";
export const FILES_CREATE_CHANNEL = "vantor:files:create";
export const FILES_RENAME_CHANNEL = "vantor:files:rename";
export const FILES_OPEN_IN_BROWSER_CHANNEL = "vantor:files:openInBrowser";
export const FILES_QUICK_OPEN_CHANNEL = "vantor:files:quickOpen";

/**
 * The area is `fs`, not `files`, so code that picks out channels by the beginning `vantor:files:`
 * passes this one by.
 */
export const FS_CHANGED_CHANNEL = "vantor:fs:changed";

export const GIT_STATUS_CHANNEL = "vantor:git:status";
export const GIT_DIFF_CHANNEL = "vantor:git:diff";
/**
 * The channel's text becomes part of the error a caller sees: a failed request here rejects with
 * `Error invoking remote method 'vantor:git:commit': ` and the failure. A new text changes that
 * message too. Any failure other than `null` rejects, even an empty one.
 */
export const GIT_COMMIT_CHANNEL = "vantor:git:commit";
export const GIT_COMMIT_DISMISS_APPROVAL_CHANNEL = "vantor:git:commit-dismiss-approval";
export const GIT_INDEX_MUTATE_CHANNEL = "vantor:git:index-mutate";
export const GIT_INDEX_DISMISS_APPROVAL_CHANNEL = "vantor:git:index-dismiss-approval";
export const GIT_STAGE_REVIEWED_CHANNEL = "vantor:git:stage-reviewed";
export const GIT_STAGING_REVIEW_REFRESH_CHANNEL = "vantor:git:staging-review-refresh";
/**
 * The transport itself knows no cancelling. A request on this channel gets an id of its own, and
 * the earlier request stays in `waiting` until its own answer comes. Whoever handles the
 * cancelling must therefore still answer the earlier request, or its promise stays open.
 */
export const GIT_CANCEL_CHANNEL = "vantor:git:cancel";

export const JOBS_LIST_CHANNEL = "vantor:jobs:list";
export const JOBS_MORE_CHANNEL = "vantor:jobs:more";
export const JOBS_HISTORY_CHANNEL = "vantor:jobs:history";
export const JOBS_EVENT_CHANNEL = "vantor:jobs:event";

export const KEYRING_STATUS_CHANNEL = "vantor:keyring:status";
export const KEYRING_CREATE_CHANNEL = "vantor:keyring:create";
export const KEYRING_UNLOCK_CHANNEL = "vantor:keyring:unlock";
export const KEYRING_LOCK_CHANNEL = "vantor:keyring:lock";
export const KEYRING_LIST_CHANNEL = "vantor:keyring:list";
export const KEYRING_PUT_CHANNEL = "vantor:keyring:put";
export const KEYRING_DELETE_CHANNEL = "vantor:keyring:delete";
export const KEYRING_DEPENDENTS_CHANNEL = "vantor:keyring:dependents";
export const KEYRING_COPY_CHANNEL = "vantor:keyring:copy";
export const KEYRING_MOVE_CHANNEL = "vantor:keyring:move";
export const KEYRING_BATCH_CHANNEL = "vantor:keyring:batch";
export const KEYRING_IMPORT_CHANNEL = "vantor:keyring:import";
/**
 * Words within an operation are joined by hyphens or capitals, not by spaces. A request is written
 * as id, channel and payload with one space between them, so a space inside the text would blur
 * where the channel ends and the payload begins.
 */
export const KEYRING_ATTACH_SSH_KEY_CHANNEL = "vantor:keyring:attach-ssh-key";
export const KEYRING_SAVE_ATTACHED_CHANNEL = "vantor:keyring:save-attached";
export const KEYRING_UPDATE_METADATA_CHANNEL = "vantor:keyring:update-metadata";
export const KEYRING_ACTIVITY_CHANNEL = "vantor:keyring:activity";
/**
 * The constant says event, but the text ends in `state`, one word away from the `status` at the
 * head of this group. They are separate channels, and mistaking one for the other by hand would
 * not be noticed at run time: a listener on the wrong text is simply not called.
 */
export const KEYRING_STATE_EVENT_CHANNEL = "vantor:keyring:state";

export const KNOWLEDGE_LIST_CHANNEL = "vantor:knowledge:list";
export const KNOWLEDGE_ADD_CHANNEL = "vantor:knowledge:add";
export const KNOWLEDGE_SET_VISIBLE_CHANNEL = "vantor:knowledge:setVisible";
export const KNOWLEDGE_REMOVE_CHANNEL = "vantor:knowledge:remove";
export const KNOWLEDGE_FILES_CHANNEL = "vantor:knowledge:files";
export const KNOWLEDGE_OPEN_CHANNEL = "vantor:knowledge:open";
export const KNOWLEDGE_COPY_PATH_CHANNEL = "vantor:knowledge:copyPath";
export const KNOWLEDGE_REVEAL_CHANNEL = "vantor:knowledge:reveal";
export const KNOWLEDGE_OPEN_IN_BROWSER_CHANNEL = "vantor:knowledge:openInBrowser";
export const KNOWLEDGE_CHANGED_CHANNEL = "vantor:knowledge:changed";

export const LANGUAGE_SERVICES_STATUS_CHANNEL = "vantor:language-services:status";
export const LANGUAGE_SERVICES_SAVE_CHANNEL = "vantor:language-services:save";
export const LANGUAGE_SERVICES_BROWSE_CHANNEL = "vantor:language-services:browse";
export const LANGUAGE_SERVICES_START_CHANNEL = "vantor:language-services:start";
export const LANGUAGE_SERVICES_STOP_CHANNEL = "vantor:language-services:stop";
export const LANGUAGE_SERVICES_RESTART_CHANNEL = "vantor:language-services:restart";
export const LANGUAGE_SERVICES_CONSENT_CHANNEL = "vantor:language-services:consent";
export const LANGUAGE_SERVICES_ANSWER_CONSENT_CHANNEL = "vantor:language-services:answer-consent";
/**
 * These channels share the area of the language services, and the beginning `workspace-` keeps
 * them apart. Without it, this text would equal that of `LANGUAGE_SERVICES_STATUS_CHANNEL`. The
 * compiler would not object, because equal texts merge into one member of `ChannelName`, and both
 * constants would then lead to the same place.
 */
export const WORKSPACE_INTEL_STATUS_CHANNEL = "vantor:language-services:workspace-status";
export const WORKSPACE_INTEL_REBUILD_CHANNEL = "vantor:language-services:workspace-rebuild";
export const WORKSPACE_INTEL_INGEST_CHANNEL = "vantor:language-services:workspace-ingest";
export const WORKSPACE_INTEL_QUERY_CHANNEL = "vantor:language-services:workspace-query";

/**
 * A separate area from `language-services`, though both have `save`, `start`, `stop` and `status`.
 * Check the area when importing, since the operation alone does not tell the two apart.
 */
export const LSP_CONFIG_CHANNEL = "vantor:lsp:config";
export const LSP_SAVE_CHANNEL = "vantor:lsp:save";
export const LSP_START_CHANNEL = "vantor:lsp:start";
export const LSP_STOP_CHANNEL = "vantor:lsp:stop";
export const LSP_HOVER_CHANNEL = "vantor:lsp:hover";
export const LSP_COMPLETION_CHANNEL = "vantor:lsp:completion";
export const LSP_DEFINITION_CHANNEL = "vantor:lsp:definition";
export const LSP_REFERENCES_CHANNEL = "vantor:lsp:references";
export const LSP_FORMAT_CHANNEL = "vantor:lsp:format";
export const LSP_FEATURES_CHANNEL = "vantor:lsp:features";
export const LSP_DIAGNOSTICS_CHANNEL = "vantor:lsp:diagnostics";
export const LSP_STATUS_CHANNEL = "vantor:lsp:status";

export const MARKDOWN_IMAGE_READ_CHANNEL = "vantor:markdown:image-read";

export const MCP_LIST_CHANNEL = "vantor:mcp:list";
export const MCP_SAVE_CHANNEL = "vantor:mcp:save";
export const MCP_DELETE_CHANNEL = "vantor:mcp:delete";
export const MCP_PROBE_CHANNEL = "vantor:mcp:probe";
export const MCP_CATALOG_SAVE_CHANNEL = "vantor:mcp:catalog-save";
export const MCP_AUTHORIZE_CHANNEL = "vantor:mcp:authorize";
export const MCP_VALIDATE_CHANNEL = "vantor:mcp:validate";
export const MCP_CHECK_CHANNEL = "vantor:mcp:check";
export const MCP_TOOL_OVERRIDE_CHANNEL = "vantor:mcp:tool-override";
export const MCP_TOOL_ENABLED_CHANNEL = "vantor:mcp:tool-enabled";
export const MCP_TOOL_RESET_CHANNEL = "vantor:mcp:tool-reset";
export const MCP_POLICY_OVERRIDE_CHANNEL = "vantor:mcp:policy-override";
export const MCP_SCOPES_CHANNEL = "vantor:mcp:scopes";

export const MEMORY_GET_CHANNEL = "vantor:memory:get";
export const MEMORY_SET_ENABLED_CHANNEL = "vantor:memory:setEnabled";
export const MEMORY_SET_MODE_CHANNEL = "vantor:memory:setMode";
/**
 * The text is `setAgentContext`, longer than the constant suggests. A contract must use the text:
 * with `vantor:memory:setAgent` as its key, `Misspelt` would be that very text and
 * `everyContractNamesAChannel` would no longer compile.
 */
export const MEMORY_SET_AGENT_CHANNEL = "vantor:memory:setAgentContext";
export const MEMORY_SAVE_BINDING_CHANNEL = "vantor:memory:saveBinding";
export const MEMORY_TEST_CONNECTION_CHANNEL = "vantor:memory:testConnection";
export const MEMORY_BROWSE_CHANNEL = "vantor:memory:browse";
export const MEMORY_CONTEXT_CHANNEL = "vantor:memory:context";
export const MEMORY_OPEN_CHANNEL = "vantor:memory:open";
export const MEMORY_ARCHIVE_PREVIEW_CHANNEL = "vantor:memory:archivePreview";
export const MEMORY_ARCHIVE_EXECUTE_CHANNEL = "vantor:memory:archiveExecute";
export const MEMORY_RESTORE_CHANNEL = "vantor:memory:restore";
export const MEMORY_HOSTED_SYNC_CHANNEL = "vantor:memory:hostedSync";
export const MEMORY_LOCAL_INDEX_GET_CHANNEL = "vantor:memory:localIndexGet";
export const MEMORY_GRAPH_SESSION_GET_CHANNEL = "vantor:memory:graphSessionGet";
export const MEMORY_GRAPH_SESSION_SET_CHANNEL = "vantor:memory:graphSessionSet";
export const MEMORY_NAVIGATE_EVENT_CHANNEL = "vantor:memory:navigate";

export const MENU_NEW_FILE_CHANNEL = "vantor:menu:new-file";
/**
 * Not the same channel as `APP_NEW_WINDOW_CHANNEL`, whose text is `vantor:app:newWindow`. Likewise
 * `vantor:menu:save` and `vantor:documents:save` are two channels, so a listener or a contract for
 * one does nothing for the other.
 */
export const MENU_NEW_WINDOW_CHANNEL = "vantor:menu:new-window";
export const MENU_OPEN_FILE_CHANNEL = "vantor:menu:open-file";
export const MENU_ADD_PROJECT_CHANNEL = "vantor:menu:add-project";
export const MENU_GO_TO_FILE_CHANNEL = "vantor:menu:go-to-file";
export const MENU_SAVE_CHANNEL = "vantor:menu:save";
export const MENU_SAVE_AS_CHANNEL = "vantor:menu:save-as";
export const MENU_SAVE_ALL_CHANNEL = "vantor:menu:save-all";
export const MENU_CLOSE_TAB_CHANNEL = "vantor:menu:close-tab";
export const MENU_CLOSE_ALL_CHANNEL = "vantor:menu:close-all";
export const MENU_REOPEN_CLOSED_CHANNEL = "vantor:menu:reopen-closed";
export const MENU_FIND_CHANNEL = "vantor:menu:find";
export const MENU_REPLACE_CHANNEL = "vantor:menu:replace";
export const MENU_GO_TO_LINE_CHANNEL = "vantor:menu:go-to-line";
export const MENU_OPEN_SETTINGS_CHANNEL = "vantor:menu:open-settings";
export const MENU_OPEN_SECURITY_CHANNEL = "vantor:menu:open-security";
export const MENU_OPEN_ABOUT_CHANNEL = "vantor:menu:open-about";
export const MENU_FOCUS_SEARCH_CHANNEL = "vantor:menu:focus-search";
export const MENU_FILES_CHANNEL = "vantor:menu:files";
export const MENU_TOGGLE_SIDEBAR_CHANNEL = "vantor:menu:toggle-sidebar";
export const MENU_TOGGLE_AGENT_CHANNEL = "vantor:menu:toggle-agent";
export const MENU_TOGGLE_CHATS_CHANNEL = "vantor:menu:toggle-chats";
export const MENU_FOCUS_EDITOR_CHANNEL = "vantor:menu:focus-editor";
export const MENU_TOGGLE_BOTTOM_CHANNEL = "vantor:menu:toggle-bottom";
export const MENU_SHOW_TERMINAL_CHANNEL = "vantor:menu:show-terminal";
export const MENU_SHOW_PROBLEMS_CHANNEL = "vantor:menu:show-problems";
export const MENU_SHOW_TASKS_CHANNEL = "vantor:menu:show-tasks";
export const MENU_BROWSER_CHANNEL = "vantor:menu:browser";
export const MENU_ESTATE_CHANNEL = "vantor:menu:estate";
/**
 * The transport's `listen` wraps each listener in a fresh object. One function registered twice on
 * a channel is thus called twice for each push, and the function returned by `listen` takes away
 * its own registration and leaves the other. Whoever registers must keep that returned function to
 * be able to stop listening.
 */
export const MENU_COMMAND_PALETTE_CHANNEL = "vantor:menu:command-palette";
export const MENU_WORD_WRAP_CHANNEL = "vantor:menu:word-wrap";
export const MENU_SPLIT_EDITOR_RIGHT_CHANNEL = "vantor:menu:split-editor-right";
export const MENU_SPLIT_EDITOR_DOWN_CHANNEL = "vantor:menu:split-editor-down";
export const MENU_CLOSE_SPLIT_CHANNEL = "vantor:menu:close-split";
export const MENU_REFRESH_FILES_CHANNEL = "vantor:menu:refresh-files";

export const OPENAI_API_STATUS_CHANNEL = "vantor:openai-api:status";
export const OPENAI_API_CONNECT_CHANNEL = "vantor:openai-api:connect";
export const OPENAI_API_DISCONNECT_CHANNEL = "vantor:openai-api:disconnect";
export const OPENAI_API_USAGE_CHANNEL = "vantor:openai-api:usage";
export const OPENAI_API_EVENT_CHANNEL = "vantor:openai-api:event";

/**
 * The constant names no operation, but the text still has all three parts and ends in `get`.
 */
export const PLATFORM_CHANNEL = "vantor:platform:get";

export const PLUGIN_MANAGER_SNAPSHOT_CHANNEL = "vantor:plugins:snapshot";
export const PLUGIN_MANAGER_ACTION_CHANNEL = "vantor:plugins:action";

export const PREVIEW_CREATE_CHANNEL = "vantor:preview:create";
export const PREVIEW_DESTROY_CHANNEL = "vantor:preview:destroy";
export const PREVIEW_ATTACH_CHANNEL = "vantor:preview:attach";
export const PREVIEW_DETACH_CHANNEL = "vantor:preview:detach";
export const PREVIEW_DETACH_ALL_CHANNEL = "vantor:preview:detachAll";
export const PREVIEW_SET_BOUNDS_CHANNEL = "vantor:preview:setBounds";
export const PREVIEW_RELOAD_CHANNEL = "vantor:preview:reload";

/**
 * Colons separate the parts of a text and hyphens belong to a part, so the area here is
 * `project-access` as a whole. It has nothing in common with the area `projects` below beyond its
 * first letters.
 */
export const PROJECT_ACCESS_STATUS_CHANNEL = "vantor:project-access:status";
export const PROJECT_ACCESS_REVOKE_CHANNEL = "vantor:project-access:revoke";
export const PROJECT_ACCESS_RESPOND_CHANNEL = "vantor:project-access:respond";
export const PROJECT_ACCESS_REQUEST_CHANNEL = "vantor:project-access:request";
export const PROJECT_ACCESS_CANCEL_CHANNEL = "vantor:project-access:cancel";

export const PROJECTS_LIST_CHANNEL = "vantor:projects:list";
export const PROJECTS_ADD_CHANNEL = "vantor:projects:add";
export const PROJECTS_SET_VISIBLE_CHANNEL = "vantor:projects:setVisible";
export const PROJECTS_SET_PRIMARY_CHANNEL = "vantor:projects:setPrimary";
export const PROJECTS_NOTE_EDITOR_CHANNEL = "vantor:projects:noteEditor";
export const PROJECTS_REMOVE_CHANNEL = "vantor:projects:remove";

export const QUORLE_STATUS_CHANNEL = "vantor:quorle:status";
export const QUORLE_INDEX_CHANNEL = "vantor:quorle:index";
export const QUORLE_INDEX_RUN_CHANNEL = "vantor:quorle:indexRun";
export const QUORLE_SYNC_CHANNEL = "vantor:quorle:sync";
export const QUORLE_GRAPH_CHANNEL = "vantor:quorle:graph";

export const SAFEGUARD_SCOPE_SUMMARY_CHANNEL = "vantor:safeguard-scope:summary";
export const SAFEGUARD_SCOPE_REPORTS_CHANNEL = "vantor:safeguard-scope:reports";
export const SAFEGUARD_SCOPE_RESCAN_CHANNEL = "vantor:safeguard-scope:rescan";
export const SAFEGUARD_SCOPE_OPEN_CHANNEL = "vantor:safeguard-scope:open";
export const SAFEGUARD_SCOPE_EVENT_CHANNEL = "vantor:safeguard-scope:event";

/**
 * The area `scope` is distinct from `safeguard-scope` above. Searching the code for `scope:` finds
 * both, so search for `vantor:scope:` before changing one of these texts.
 */
export const SCOPE_BEGIN_CHANNEL = "vantor:scope:begin";
export const SCOPE_ADD_FOLDERS_CHANNEL = "vantor:scope:addFolders";
export const SCOPE_ADD_CANDIDATE_CHANNEL = "vantor:scope:addCandidate";
export const SCOPE_REMOVE_CHANNEL = "vantor:scope:remove";
export const SCOPE_SET_PRIMARY_CHANNEL = "vantor:scope:setPrimary";
export const SCOPE_CHANGE_ROOT_CHANNEL = "vantor:scope:changeRoot";
export const SCOPE_APPLY_CHANNEL = "vantor:scope:apply";
export const SCOPE_CANCEL_CHANNEL = "vantor:scope:cancel";

export const SEARCH_RUN_CHANNEL = "vantor:search:run";
export const SEARCH_CANCEL_CHANNEL = "vantor:search:cancel";

export const SECURITY_SUMMARY_CHANNEL = "vantor:security:summary";
export const SECURITY_POLICY_CHANNEL = "vantor:security:policy";
export const SECURITY_SET_PREFERENCE_CHANNEL = "vantor:security:set-preference";
export const SECURITY_SAFEGUARD_SET_CHANNEL = "vantor:security:safeguard-set";
export const SECURITY_SAFEGUARD_PATTERNS_CHANNEL = "vantor:security:safeguard-patterns";
export const SECURITY_SAFEGUARD_TEST_CHANNEL = "vantor:security:safeguard-test";

export const SETTINGS_GET_CHANNEL = "vantor:settings:get";
export const SETTINGS_PATCH_CHANNEL = "vantor:settings:patch";

/**
 * Read by its parts, the area is `status` and the operation is `strip`, unlike the many texts in
 * which `status` is the operation.
 */
export const STATUS_STRIP_CHANNEL = "vantor:status:strip";

export const TASKS_LIST_CHANNEL = "vantor:tasks:list";
export const TASKS_RUN_CHANNEL = "vantor:tasks:run";
export const TASKS_CANCEL_CHANNEL = "vantor:tasks:cancel";
/**
 * A push for which no listener is registered is decoded and then dropped; the transport keeps
 * nothing for later. Code that must not miss the first push has to call `listen` before it starts
 * whatever causes the push.
 */
export const TASKS_EVENT_CHANNEL = "vantor:tasks:event";

export const TERMINAL_PROFILES_CHANNEL = "vantor:terminal:profiles";
export const TERMINAL_IS_READ_OUT_CHANNEL = "vantor:terminal:isReadOut";
export const TERMINAL_PREFERENCES_CHANNEL = "vantor:terminal:preferences";
export const TERMINAL_SAVE_PREFERENCES_CHANNEL = "vantor:terminal:savePreferences";
export const TERMINAL_REFRESH_CHANNEL = "vantor:terminal:refresh";
export const TERMINAL_SET_POLICY_CHANNEL = "vantor:terminal:setPolicy";
export const TERMINAL_SET_ENABLED_CHANNEL = "vantor:terminal:setEnabled";
export const TERMINAL_SET_DEFAULT_CHANNEL = "vantor:terminal:setDefault";
export const TERMINAL_SET_DEFAULT_POLICY_CHANNEL = "vantor:terminal:setDefaultPolicy";
export const TERMINAL_SESSIONS_CHANNEL = "vantor:terminal:sessions";
/**
 * Changing a text here without its contract stops the build if a contract names the channel: the
 * old key is then no member of `ChannelName`. A channel without a contract gives no such warning,
 * as its types merely stay `unknown`.
 */
export const TERMINAL_OPEN_CHANNEL = "vantor:terminal:open";
export const TERMINAL_WRITE_CHANNEL = "vantor:terminal:write";
export const TERMINAL_RESIZE_CHANNEL = "vantor:terminal:resize";
export const TERMINAL_CLOSE_CHANNEL = "vantor:terminal:close";
export const TERMINAL_RENAME_CHANNEL = "vantor:terminal:rename";
export const TERMINAL_RESTART_CHANNEL = "vantor:terminal:restart";
export const TERMINAL_DUPLICATE_CHANNEL = "vantor:terminal:duplicate";
export const TERMINAL_DETAILS_CHANNEL = "vantor:terminal:details";
export const TERMINAL_TRANSCRIPT_CHANNEL = "vantor:terminal:transcript";
export const TERMINAL_TRANSCRIPT_HISTORY_CHANNEL = "vantor:terminal:transcriptHistory";
export const TERMINAL_TRANSCRIPT_CLEAR_CHANNEL = "vantor:terminal:transcriptClear";
export const TERMINAL_TRANSCRIPT_DELETE_CHANNEL = "vantor:terminal:transcriptDelete";
export const TERMINAL_REVIEW_CHANNEL = "vantor:terminal:review";
export const TERMINAL_EVENT_CHANNEL = "vantor:terminal:event";

export const TOOLS_INVENTORY_CHANNEL = "vantor:tools:inventory";
export const TOOLS_UPDATE_CHANNEL = "vantor:tools:update";

export const UPDATES_STATUS_CHANNEL = "vantor:updates:status";
export const UPDATES_CHECK_CHANNEL = "vantor:updates:check";
export const UPDATES_DOWNLOAD_CHANNEL = "vantor:updates:download";
export const UPDATES_INSTALL_CHANNEL = "vantor:updates:install";
export const UPDATES_OPEN_DOWNLOADS_CHANNEL = "vantor:updates:openDownloads";
export const UPDATES_EVENT_CHANNEL = "vantor:updates:event";

export const VANTORMETER_STATUS_CHANNEL = "vantor:vantormeter:status";
export const VANTORMETER_RESET_CHANNEL = "vantor:vantormeter:reset";
export const VANTORMETER_EVENT_CHANNEL = "vantor:vantormeter:event";

/**
 * A new constant joins `ChannelName` by being exported, with no list to extend, but its payloads
 * stay `unknown` until a contract names its text. For the same reason, export nothing but channel
 * texts from here: any other value would become a channel name in the types.
 */
export const WINDOW_FULLSCREEN_EVENT_CHANNEL = "vantor:window:fullscreen";
