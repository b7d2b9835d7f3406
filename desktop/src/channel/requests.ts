/*
 * Keeps the application's handlers by channel name and runs them for a page's messages. Calls,
 * synchronous calls and one-way messages have separate maps, so one name can be used in all three.
 * A call needs exactly one handler and throws without it, while a message goes to however many
 * listeners there are, even none. What a handler returns, a promise included, is handed back as it
 * is.
 */
import type { DesktopPage, PageRequest, PageRequests } from "../desktop.ts";

type Handler = (request: PageRequest, ...args: unknown[]) => unknown;

/** The application's handlers, and the ways by which a page's messages get to them. */
export interface RequestHandlers extends PageRequests {
  answer(page: DesktopPage, channel: string, args: unknown[]): unknown;
  answerSync(page: DesktopPage, channel: string, args: unknown[]): unknown;
  receive(page: DesktopPage, channel: string, payload: unknown[]): void;
}

export function createRequestHandlers(): RequestHandlers {
  const handlers = new Map<string, Handler>();
  const syncHandlers = new Map<string, Handler>();
  const listeners = new Map<string, Set<Handler>>();

  return {
    handle(channel, handler) {
      // A second handler is refused here until the first is removed; a synchronous one simply
      // replaces its predecessor.
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler.`);
      handlers.set(channel, handler);
    },
    removeHandler: (channel) => void handlers.delete(channel),
    // Listeners form a set, so the same function added twice to a channel runs once per message.
    onMessage: (channel, listener) =>
      void listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener as Handler)),
    offMessage: (channel, listener) => void listeners.get(channel)?.delete(listener as Handler),
    handleSync: (channel, handler) => void syncHandlers.set(channel, handler),

    answer: (page, channel, args) => handlerOf(handlers, channel)(requestOf(page), ...args),
    answerSync: (page, channel, args) => handlerOf(syncHandlers, channel)(requestOf(page), ...args),
    receive(page, channel, payload) {
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(requestOf(page), ...payload);
    },
  };
}

function handlerOf(handlers: Map<string, Handler>, channel: string): Handler {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler is registered for "${channel}".`);
  return handler;
}

/** A handler may ask for its caller long after the call, when the page has gone. */
const requestOf = (page: DesktopPage): PageRequest => ({
  // Checked at each reading: a handler that reads it before and after a wait may get the page
  // first and null later.
  get sender() {
    return page.isDestroyed() ? null : page;
  },
});
