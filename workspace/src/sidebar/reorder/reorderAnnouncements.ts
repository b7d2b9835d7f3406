export const REORDER_INSTRUCTIONS =
  "To reorder a project, drag its header. Press escape to cancel. With the header focused, the up and down arrow keys move it.";

export interface ReorderProgress {
  readonly phase: "start" | "over" | "end" | "cancel";
  readonly name: string;
  /** The project under the pointer. */
  readonly over: { readonly name: string; readonly index: number } | null;
  /** Null outside the list. */
  readonly gap: number | null;
}

export function reorderAnnouncement({ phase, name, over, gap }: ReorderProgress): string {
  if (phase === "start") return `Picked up ${name}. Drag to a new position, or press escape to cancel.`;
  if (phase === "end" && gap !== null) return `Dropped ${name}.`;
  if (phase !== "over") return `Cancelled moving ${name}.`;
  if (!over || gap === null) return `${name} is outside the list. Drop to cancel.`;
  return `${name} will move ${gap <= over.index ? "before" : "after"} ${over.name}.`;
}

const UNHEARD = "\u200b";

/** A text that equals the one before isn't read again, so each differs by something that isn't heard. */
export const announceAgain = (text: string, count: number): string => text + UNHEARD.repeat(count % 2 === 1 ? 2 : 1);
