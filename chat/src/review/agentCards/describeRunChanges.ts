/*
 * Puts what a run changed into one line, in the fixed order added, edited, removed, whatever the
 * order of the changes.
 */
import type { RunChangeSummary, RunTrackChange } from "@corvane/agent";
import { joinPhrases } from "./agentCard.ts";

/** `"Added Bass · Edited Drums"`; null when there is nothing to tell. */
export function describeRunChanges(summary: RunChangeSummary | null | undefined): string | null {
  if (!summary) return null;
  const { tracks, projectSettings, unnamedRemoved = 0 } = summary;
  const phrase = (word: string, change: RunTrackChange["change"]) => {
    // The set names a track once per phrase however often it changed; the same track can still
    // stand under two different words.
    const names = new Set(tracks.filter((track) => track.change === change).map(({ name }) => name));
    return names.size > 0 ? `${word} ${[...names].join(", ")}` : null;
  };
  const unnamed = unnamedRemoved === 1 ? "Removed a track" : `Removed ${unnamedRemoved} tracks`;
  const phrases = [
    phrase("Added", "added"),
    phrase("Edited", "edited"),
    phrase("Removed", "removed"),
    unnamedRemoved > 0 ? unnamed : null,
  ];
  // Project settings are mentioned only when there is no phrase about tracks.
  return joinPhrases(phrases) || (projectSettings ? "Edited project settings" : null);
}
