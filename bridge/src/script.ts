import { join } from "node:path";
import { joinModules } from "./joinModules.ts";
import type { BridgeStart } from "./startBridge.ts";

/** The text of the script that gives the studio's page its bridge; it finds its road in `desktopChannel`. */
export function bridgeScript(start: BridgeStart): string {
  try {
    const modules = joinModules(join(import.meta.dirname, "startBridge.ts"));
    return `${modules}.startBridge(desktopChannel, ${JSON.stringify(start)});`;
  } catch (error) {
    console.error("[ravo-desktop] Failed to load the page bridge:", error);
    return "";
  }
}
