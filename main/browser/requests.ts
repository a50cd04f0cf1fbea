/*
 * Connects the window's request channels to the host of browser tabs and to the host of previews.
 * Each registration names a channel, a parser for the payload and a function that gets the parsed
 * value and the sender. The functions pass the sender on first, so the host knows who is asking.
 * Hosts are fetched inside these functions, so registering alone creates neither of them.
 */
import * as channels from "../../bridge/channels";
import { isPackaged } from "../core/build-facts";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import {
  parseBounds,
  parseBrowserCreate,
  parseBrowserGrant,
  parseBrowserNavigate,
  parseSessionId,
} from "./payloads";

/** What names its view and says nothing more, with the operation that it stands for. */
const TAB_CHANNELS = [
  [channels.BROWSER_DESTROY_CHANNEL, "destroy"],
  [channels.BROWSER_BACK_CHANNEL, "goBack"],
  [channels.BROWSER_FORWARD_CHANNEL, "goForward"],
  [channels.BROWSER_RELOAD_CHANNEL, "reload"],
  [channels.BROWSER_ATTACH_CHANNEL, "attach"],
  [channels.BROWSER_DETACH_CHANNEL, "detach"],
] as const;

/**
 * `as const` keeps the operations as exact names, so the compiler can check that the host has each
 * of them. A preview is created from a session ID alone, whereas a tab also gets its address from
 * the window.
 */
const PREVIEW_CHANNELS = [
  [channels.PREVIEW_CREATE_CHANNEL, "create"],
  [channels.PREVIEW_DESTROY_CHANNEL, "destroy"],
  [channels.PREVIEW_ATTACH_CHANNEL, "attach"],
  [channels.PREVIEW_DETACH_CHANNEL, "detach"],
  [channels.PREVIEW_RELOAD_CHANNEL, "reload"],
] as const;

/** Registers every request channel of this subsystem. */
export function registerBrowserRequests(services: Services): void {
  // Both are functions and are not called here; the first request that needs a host brings it
  // about.
  const { requireBrowserHost: tabs, requirePreviewHost: previews } = services;

  for (const [channel, operation] of TAB_CHANNELS) {
    handle(channel, parseSessionId, (id, sender) => tabs()[operation](sender, id));
  }
  handle(channels.BROWSER_CREATE_CHANNEL, parseBrowserCreate, ({ sessionId, url }, sender) =>
    tabs().create(sender, sessionId, url),
  );
  handle(channels.BROWSER_NAVIGATE_CHANNEL, parseBrowserNavigate, ({ sessionId, url }, sender) =>
    tabs().navigate(sender, sessionId, url),
  );
  handle(channels.BROWSER_DETACH_ALL_CHANNEL, ignored, (_payload, sender) =>
    tabs().detachAll(sender),
  );
  handle(
    channels.BROWSER_SET_BOUNDS_CHANNEL,
    parseBounds("Invalid browser bounds"),
    ({ sessionId, bounds }, sender) => tabs().setBounds(sender, sessionId, bounds),
  );
  // Everything in the parsed payload except the ID is passed on as grants, so a field added to the
  // parser's result reaches `setGrant` too.
  handle(
    channels.BROWSER_SET_GRANT_CHANNEL,
    parseBrowserGrant,
    ({ sessionId, ...grants }, sender) => tabs().setGrant(sender, sessionId, grants),
  );
  // An installed Vantor has no developer tools, whoever asks for them.
  if (isPackaged) handle(channels.BROWSER_DEVTOOLS_CHANNEL, ignored, () => undefined);
  else {
    // Just one of the two branches registers this channel, so it has a handler in either case and
    // an installed app answers with undefined.
    handle(channels.BROWSER_DEVTOOLS_CHANNEL, parseSessionId, (id, sender) =>
      tabs().openDevTools(sender, id),
    );
  }

  for (const [channel, operation] of PREVIEW_CHANNELS) {
    handle(channel, parseSessionId, (id, sender) => previews()[operation](sender, id));
  }
  // No view is named, so the sender alone says whose previews are meant.
  handle(channels.PREVIEW_DETACH_ALL_CHANNEL, ignored, (_payload, sender) =>
    previews().detachAll(sender),
  );
  handle(
    channels.PREVIEW_SET_BOUNDS_CHANNEL,
    parseBounds("Invalid preview bounds"),
    ({ sessionId, bounds }, sender) => previews().setBounds(sender, sessionId, bounds),
  );
}
