// The plain form of an edge: names with the types that belong to them, and answers that cross as they are. The page's
// first script is made of them, for which the browser waits, so nothing here may load anything but its neighbours; types
// cost nothing. What the arguments must be is checked beside the handlers, which are given them as `unknown`.

// biome-ignore lint/suspicious/noExplicitAny: calls of any kind share one catalogue
type AnyCall = (...args: any[]) => unknown;

declare const typeOf: unique symbol;

/** A channel on which the page asks; `Call` says with what, and what it gets. */
export interface PlainChannel<Call extends AnyCall = AnyCall> {
  readonly name: string;
  /** More than these never leave the page: a click handler is called with an event that can't cross. */
  readonly argCount: number;
  readonly [typeOf]?: Call;
}

/** What is told without being asked, by the main process or, as a message, by the page. */
export interface PlainEvent<Payload = unknown> {
  readonly name: string;
  readonly [typeOf]?: Payload;
}

/** From the operation's name to its channel. */
export type PlainEdge = Record<string, PlainChannel>;

type LongestArgs<Call extends AnyCall> = Required<Parameters<Call>>["length"];

/** `plainChannel<(id: string, name: string) => Preset>("userPresets/rename", 2)`, with the number of its arguments. */
export const plainChannel = <Call extends AnyCall>(
  name: string,
  ...[argCount = 0]: LongestArgs<Call> extends 0 ? [] : [argCount: LongestArgs<Call>]
): PlainChannel<Call> => ({ name, argCount });

export const plainEvent = <Payload = undefined>(name: string): PlainEvent<Payload> => ({ name });

export type CallOf<Channel> = Channel extends PlainChannel<infer Call> ? Call : never;

/** One function for each channel of the edge, as the page calls it. */
export type PlainClient<Served extends PlainEdge> = {
  [Method in keyof Served]: (
    ...args: Parameters<CallOf<Served[Method]>>
  ) => Promise<Awaited<ReturnType<CallOf<Served[Method]>>>>;
};
