import type { PlainClient, PlainEdge, PlainEvent } from "@corvane/agent";

/** The road to the main process, as the window gives it to the bridge and to nothing else in the page. */
export interface PageChannel {
  /** Rejects with the message of what went wrong on the other side. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...payload: unknown[]): void;
  /** The page stands still until the answer is there. */
  callSync(channel: string, ...args: unknown[]): unknown;
  /** Returns the unsubscribe operation, which may be called more than once. */
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The path of a file that was dropped or picked; empty when it has none. */
  filePath(file: object): string;
}

export type Unsubscribe = () => void;

/** One function for each channel of the edge. What is thrown on the other side rejects the call. */
export function createPlainClient<Served extends PlainEdge>(road: PageChannel, edge: Served): PlainClient<Served> {
  const calls = Object.entries(edge).map(([method, { name, argCount }]) => [
    method,
    (...args: unknown[]) => road.invoke(name, ...args.slice(0, argCount)),
  ]);
  return Object.fromEntries(calls);
}

export const onPlainEvent = <Payload>(
  road: PageChannel,
  { name }: PlainEvent<Payload>,
  handler: (payload: Payload) => void,
): Unsubscribe => road.on(name, (payload) => handler(payload as Payload));

export const localProjectChannelPrefix = "localproject/";
export const appMenuChannelPrefix = "appmenu/";
export const fileBrowserChannelPrefix = "filebrowser/";
export const chatAttachmentsChannelPrefix = "chatattachments/";

/** Calls of one family: the bridge knows its prefix, and page and main process what belongs to it. */
export function familyInvoke(road: PageChannel, prefix: string, family: string) {
  return async (name: string, ...args: unknown[]): Promise<unknown> => {
    if (!name.startsWith(prefix)) throw new Error(`Not ${family} channel: ${name}`);
    return road.invoke(name, ...args);
  };
}

export function familyEvents(road: PageChannel, prefix: string, family: string) {
  return (name: string, handler: (payload: unknown) => void): Unsubscribe => {
    if (!name.startsWith(prefix)) throw new Error(`Not ${family} event: ${name}`);
    return road.on(name, (payload) => handler(payload));
  };
}
