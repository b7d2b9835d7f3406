import type { PlainClient, PlainEdge, PlainEvent } from "@corvane/agent";
import type { PageChannel, Unsubscribe } from "./pageChannel.ts";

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
