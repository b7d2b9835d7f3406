/*
 * Connects the page with the projects that the desktop program keeps, where there is one. Callers
 * get the client from getLocalProjectBridge, which may answer null, or from
 * requireLocalProjectBridge, which throws instead. Both share one client, made on first use.
 */
import {
  type AssetTransferComplete,
  type AssetTransferProgress,
  createEdgeClient,
  type EdgeClient,
  localProjectEdge,
  localProjectEvents,
  subscribeEdgeEvent,
} from "@corvane/agent";
import { desktopBridge } from "../../../desktop/desktopBridge.ts";

/** Everything that the page asks of the projects on this device, and what it hears of them. */
export interface LocalProjectBridge extends EdgeClient<typeof localProjectEdge> {
  onAssetTransferProgress(listener: (progress: AssetTransferProgress) => void): () => void;
  onAssetTransferComplete(listener: (transfer: AssetTransferComplete) => void): () => void;
}

let client: LocalProjectBridge | null = null;

/** Without it, the hosted service is where projects come from. */
export function hasLocalProjectBridge(): boolean {
  const group = desktopBridge()?.localProject;
  return typeof group?.invoke === "function" && typeof group.on === "function";
}

export const lacksLocalProjectBridge = () => !hasLocalProjectBridge();

export function getLocalProjectBridge(): LocalProjectBridge | null {
  // Asked on each call, even when a client exists already: if the desktop's functions can't be
  // found any more, the answer is null again.
  if (lacksLocalProjectBridge()) return null;
  client ??= createLocalProjectBridge();
  return client;
}

export function requireLocalProjectBridge(): LocalProjectBridge {
  const bridge = getLocalProjectBridge();
  if (!bridge) throw new Error("Desktop local project repository bridge is not available");
  return bridge;
}

export function createLocalProjectBridge(): LocalProjectBridge {
  // Subscribing looks the group up anew, so a client holds on to no earlier one. Without the
  // desktop, the error comes when a listener is added.
  const group = () => {
    const found = desktopBridge()?.localProject;
    if (!found) throw new Error("Desktop local project repository bridge is not available");
    return found;
  };
  const { assetTransferProgress, assetTransferComplete } = localProjectEvents;
  return {
    ...createEdgeClient(localProjectEdge, () => group().invoke),
    onAssetTransferProgress: (listener) => subscribeEdgeEvent(group().on, assetTransferProgress, listener),
    onAssetTransferComplete: (listener) => subscribeEdgeEvent(group().on, assetTransferComplete, listener),
  };
}
