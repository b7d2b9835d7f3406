import type { PlainEdges } from "@corvane/agent";
import { type BridgeSettings, createDesktopBridge, type DesktopBridge } from "./createDesktopBridge.ts";
import type { PageChannel } from "./pageChannel.ts";
import { ensureCryptoPolyfillForTarget, lockMediaDevices } from "./pageGlobals.ts";

declare global {
  /** The page's only road to the main process. A page outside the desktop has none. */
  var corvaneDesktop: DesktopBridge | undefined;
}

export interface BridgeStart extends BridgeSettings {
  /** Shows the decisions on MIDI permissions on the page's console. */
  debugMidiPermissions: boolean;
}

/** Runs before the page's own scripts. Whatever fails here, the page still loads. */
export function startBridge(
  road: PageChannel,
  edges: PlainEdges,
  { debugMidiPermissions, ...settings }: BridgeStart,
): void {
  try {
    lockMediaDevices(navigator);
    ensureCryptoPolyfillForTarget(globalThis, crypto);
    if (debugMidiPermissions) {
      road.on(edges.debugEvents.midiPermission.name, (decision) =>
        console.info("[main->renderer] MIDI permission", decision),
      );
    }
    const bridge = createDesktopBridge(road, edges, settings);
    Object.values(bridge).forEach(Object.freeze);
    Object.defineProperty(globalThis, "corvaneDesktop", { value: Object.freeze(bridge), enumerable: true });
  } catch (error) {
    console.error("[ravo-desktop] Failed to start the page bridge:", error);
  }
}
