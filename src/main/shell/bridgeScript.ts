import { fileURLToPath } from "node:url";
import * as edges from "@corvane/agent/channels";
import type { BridgeStart } from "@corvane/bridge/start";
import { joinModules } from "@corvane/desktop";

/** The text of the script that gives the studio's page its bridge; it finds its road in `desktopChannel`. */
export function bridgeScript(start: BridgeStart): string {
  try {
    const modules = joinModules(fileURLToPath(import.meta.resolve("@corvane/bridge/start")));
    return `${modules}.startBridge(desktopChannel, ${JSON.stringify(edges)}, ${JSON.stringify(start)});`;
  } catch (error) {
    console.error("[ravo-desktop] Failed to load the page bridge:", error);
    return "";
  }
}
