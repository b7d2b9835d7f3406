/*
 * Gives a page its desktop bridge by way of two functions on the global object. Requests leave
 * through `invokeStudio`, and events arrive through `hearStudio`, which looks up their listeners
 * in a map that the whole module shares.
 */
import * as edges from "@corvane/agent/channels";
import { createDesktopBridge, type DesktopBridge } from "@corvane/bridge";

declare global {
  var invokeStudio: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();

/** What a page asks of the studio that `buildStudioPages` has started. */
export function createStudioBridge(): DesktopBridge {
  globalThis.hearStudio = (event, payload) => {
    for (const listener of listeners.get(event) ?? []) listener(payload);
  };
  return createDesktopBridge(road, edges, { platform: "linux", featureFlagsOverride: "", addresses: {} as never });
}

const road: Parameters<typeof createDesktopBridge>[0] = {
  async invoke(channel, ...args) {
    const reply = (await globalThis.invokeStudio(channel, ...args)) as { data?: { bytes?: number[] } } | null;
    const bytes = reply?.data?.bytes;
    // `toJson` has turned byte arrays into lists of numbers, so they become bytes again here. An
    // empty list is truthy and gives an empty array. Other replies pass unchanged.
    return bytes ? { ...reply, data: { bytes: Uint8Array.from(bytes) } } : reply;
  },
  send: () => {},
  callSync: () => null,
  on(channel, listener) {
    const heard = listeners.get(channel) ?? new Set();
    listeners.set(channel, heard.add(listener));
    return () => void heard.delete(listener);
  },
  filePath: () => "",
};
