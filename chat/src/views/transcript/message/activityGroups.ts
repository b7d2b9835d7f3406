/*
 * Sorts a message's entries for the compact view. Neighbouring steps are first gathered into
 * groups, in the order in which they came; such a group can then be parted into what is finished
 * and what still runs. The entries themselves are handed on unchanged.
 */
import { getToolDefinition } from "@corvane/agent-contracts";
import { isIndicatorType, isToolDisplayPart, toolNameOf } from "./displayPart.ts";
import type { MessageEntry } from "./visibleEntries.ts";

export interface ActivityGroupEntries {
  readonly kind: "singleton" | "activity_group";
  readonly entries: readonly MessageEntry[];
}

/** Folds what the agent thought and did between its words. What the user has to see or answer stands alone. */
export function groupActivityEntries(entries: readonly MessageEntry[]): ActivityGroupEntries[] {
  const groups: { kind: ActivityGroupEntries["kind"]; entries: MessageEntry[] }[] = [];
  for (const entry of entries) {
    // Dropped before the grouping, so that blank text doesn't part two steps: reasoning, blank
    // text and a foldable tool give one group of two, while a real sentence between them gives
    // three groups.
    if (entry.part.type === "text" && !("text" in entry.part && entry.part.text?.trim())) continue;
    const kind = isFoldable(entry) ? "activity_group" : "singleton";
    const open = groups.at(-1);
    if (kind === "activity_group" && open?.kind === kind) open.entries.push(entry);
    else groups.push({ kind, entries: [entry] });
  }
  return groups;
}

function isFoldable({ part }: MessageEntry): boolean {
  if (part.type === "reasoning") return true;
  if (!isToolDisplayPart(part)) return false;
  const card = getToolDefinition(toolNameOf(part))?.card;
  // A tool without a definition or a card folds too; just a custom card laid out as a singleton
  // stands alone.
  return !(card?.kind === "custom" && card.layout === "singleton");
}

interface ActivityPresentation {
  readonly completedEntries: readonly MessageEntry[];
  readonly activeEntries: readonly MessageEntry[];
}

export function splitActivityGroup(entries: readonly MessageEntry[]): ActivityPresentation {
  return {
    completedEntries: entries.filter((entry) => !isActive(entry)),
    activeEntries: entries.filter(isActive),
  };
}

function isActive({ part }: MessageEntry): boolean {
  if (isIndicatorType(part.type)) return true;
  const state = "state" in part ? part.state : undefined;
  // What carries no state counts as finished. A tool with a state counts as running until it has
  // an output or an error.
  if (!state) return false;
  return part.type === "reasoning" ? state !== "done" : state !== "output-available" && state !== "output-error";
}
