import type { Answer, Payload, Pushed } from "./contract";

/** What carries the page's calls. The bridge script has the real one, tests bring their own. */
export interface BridgeTransport {
  /** An absent payload is `undefined`; the main process tells it apart from null. */
  request(channel: string, payload: unknown): Promise<unknown>;
  notify(channel: string): void;
  /**
   * Returns the function that ends this one registration. A listener that answers with a promise
   * has taken the event when that settles: only then does whoever paces himself send the next one.
   */
  listen(channel: string, listener: (payload: unknown) => unknown): () => void;
  /** Local paths of files that the user dropped; files without one are left out. */
  pathsOf(files: readonly File[]): string[];
}

/** One method of the page's object, made for a transport. `Method` is its type for the page. */
export type Operation<Method> = (transport: BridgeTransport) => Method;

/** A request that never carries a payload, whatever the page passes. */
export function ask<C extends string>(channel: C): Operation<() => Promise<Answer<C>>> {
  return (transport) => () => transport.request(channel, undefined) as Promise<Answer<C>>;
}

type Argument<A> = undefined extends A ? [request?: A] : [request: A];

/** A request with one payload, passed on as the page gave it. */
export function send<C extends string>(
  channel: C,
): Operation<(...argument: Argument<Payload<C>>) => Promise<Answer<C>>> {
  return (transport) =>
    (...[request]) =>
      transport.request(channel, request) as Promise<Answer<C>>;
}

/** A request whose payload is made from the page's argument. */
export function sendAs<C extends string, A>(
  channel: C,
  shape: (argument: A) => unknown,
): Operation<(...argument: Argument<A>) => Promise<Answer<C>>> {
  return (transport) =>
    (...[argument]) =>
      transport.request(channel, shape(argument as A)) as Promise<Answer<C>>;
}

/** A one-way message: no answer and no error ever come back. */
export function notify(channel: string): Operation<() => void> {
  return (transport) => () => transport.notify(channel);
}

/** An event. What `keep` refuses is dropped; `shape` may replace what the listener receives. */
export function listen<C extends string, P = Pushed<C>>(
  channel: C,
  filter: { keep?(payload: unknown): boolean; shape?(payload: unknown): P } = {},
): Operation<(listener: (payload: P) => unknown) => void> {
  const { keep = () => true, shape = (payload) => payload as P } = filter;
  return (transport) => (listener) => {
    transport.listen(channel, (payload) => (keep(payload) ? listener(shape(payload)) : undefined));
  };
}

/** An event whose form is checked and whose registration can be removed again. */
export function listenRemovably<P>(
  channel: string,
  parse: (payload: unknown) => P,
): Operation<(listener: (payload: P) => void) => () => void> {
  return (transport) => (listener) =>
    transport.listen(channel, (payload) => listener(parse(payload)));
}

/** A choice in the native menu: the listener is called without argument. */
export function menu(channel: string): Operation<(listener: () => void) => void> {
  return (transport) => (listener) => {
    transport.listen(channel, () => listener());
  };
}
