import type { Answer, ChannelName } from "../../bridge/contract";
import { WAS_UPDATED } from "../../common/was-updated";
import type { Sender } from "../../desktop/desktop";
import { requireAppSender } from "./app-sender";
import { enqueue } from "./global-queue";

type Handler = (payload: unknown, sender: Sender) => unknown;
type MaybePromise<T> = T | Promise<T>;

const handlers = new Map<string, Handler>();

/**
 * Answers one channel. The sender is checked first; `parse` makes the payload a typed value or
 * throws the text that the page gets; `run` calls a service.
 */
export function handle<C extends ChannelName, T>(
  channel: C,
  parse: (payload: unknown) => T,
  run: (value: T, sender: Sender) => MaybePromise<Answer<C>>,
): void {
  register(channel, (payload, sender) => {
    requireAppSender(sender);
    return run(parse(payload), sender);
  });
}

/** Answers a channel inside the global queue: it parses first, then waits its turn. */
export function handleInTurn<C extends ChannelName, T>(
  channel: C,
  parse: (payload: unknown) => T,
  run: (value: T, sender: Sender) => MaybePromise<Answer<C>>,
): void {
  handle(channel, parse, (value, sender) => enqueue(channel, () => run(value, sender)));
}

/** A one-way message. It can't answer, so one from any other sender is dropped in silence. */
export function handleNotice(channel: ChannelName, run: () => void): void {
  register(channel, (_payload, sender) => {
    try {
      requireAppSender(sender);
    } catch {
      return;
    }
    run();
  });
}

function register(channel: string, handler: Handler) {
  if (handlers.has(channel)) throw new Error(`${channel} has two handlers`);
  handlers.set(channel, handler);
}

/** The window layer hands every message of a page to this one function. */
export async function answerRequest(
  channel: string,
  payload: unknown,
  sender: Sender,
): Promise<unknown> {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler registered for '${channel}'`);
  try {
    return await handler(payload, sender);
  } catch (error) {
    const isPartGone =
      (error as NodeJS.ErrnoException | undefined)?.code === "ERR_MODULE_NOT_FOUND";
    throw isPartGone ? new Error(WAS_UPDATED) : error;
  }
}

/** For channels that take no payload and don't mind one. */
export const ignored = (_payload: unknown): void => undefined;

/** For channels that refuse any payload, null included. */
export const noPayload =
  (refusal: string) =>
  (payload: unknown): void => {
    if (payload !== undefined) throw new Error(refusal);
  };

/** For services that parse for themselves. */
export const passOn = (payload: unknown): unknown => payload;
