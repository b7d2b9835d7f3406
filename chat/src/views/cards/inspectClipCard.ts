/*
 * Sums up an inspected clip in one line and hands on its key as an entity.
 */
import { clipKeyOf, presentText } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectClipCard: ToolCallCardEntry = {
  tool: "inspect_clip",
  summarize(data) {
    // A trackKind of "midi", a key "Intro" and both texts present give "midi Intro (ravoscript)
    // +snapshot".
    const kind = presentText(data.trackKind) ?? "clip";
    const name = clipKeyOf(data) ?? presentText(data.trackName) ?? "unknown";
    const text = typeof data.ravoscript === "string" ? " (ravoscript)" : "";
    const snapshot = typeof data.baseSnapshot === "string" ? " +snapshot" : "";
    return `${kind} ${name}${text}${snapshot}`;
  },
  entities: (data) => ({ clipKeys: [clipKeyOf(data)] }),
};
