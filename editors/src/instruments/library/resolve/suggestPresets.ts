/*
 * Ranks preset names by their closeness to a request and words the message for an unknown
 * instrument. Both sides are compared as normalized keys, while the answer keeps the readable
 * labels.
 */
import { withRetryHint } from "@corvane/agent-contracts";
import { formatPresetLabel, normalizePresetKey } from "./presetNames.ts";

export interface PresetCandidate {
  readonly presetId: string;
  readonly presetName: string;
}

const MAX_SUGGESTIONS = 3;

/** The names closest to what was asked for, the closest first. */
export function suggestInstrumentPresets(
  request: string,
  candidates: readonly PresetCandidate[],
  limit = MAX_SUGGESTIONS,
): readonly string[] {
  const wanted = normalizePresetKey(request);
  if (!wanted) return [];
  const labels = candidates
    .flatMap(({ presetId, presetName }) => {
      const key = normalizePresetKey(presetName || presetId);
      const label = presetName || formatPresetLabel(presetId) || presetId;
      return key ? [{ label, distance: nameDistance(wanted, key) }] : [];
    })
    .sort((a, b) => a.distance - b.distance)
    .map(({ label }) => label);
  // Runs after the sorting, so of labels with the same key the closest stays, and duplicates don't
  // use up the limit.
  const byKey = new Map<string, string>();
  for (const label of labels) {
    const key = normalizePresetKey(label);
    if (key && !byKey.has(key)) byKey.set(key, label);
  }
  return [...byKey.values()].slice(0, limit);
}

/**
 * Smaller is closer. The difference in length, in hundredths, mainly breaks ties: "warm pianos"
 * against "warm piano" gives 10.01, and "warm piano" against "piano grand" shares one word and
 * gives 35.01.
 */
function nameDistance(wanted: string, name: string): number {
  const lengthDifference = Math.abs(name.length - wanted.length) / 100;
  if (name === wanted) return lengthDifference;
  if (name.startsWith(wanted) || wanted.startsWith(name)) return 10 + lengthDifference;
  if (name.includes(wanted) || wanted.includes(name)) return 20 + lengthDifference;
  const sharedWords = wanted.split(" ").filter((word) => name.includes(word)).length;
  return (sharedWords > 0 ? 40 - 5 * sharedWords : 100) + lengthDifference;
}

export function unknownInstrumentMessage(request: string, suggestions: readonly string[] = []): string {
  const name = formatPresetLabel(request) || request || "requested instrument";
  // Blank entries go first, so they don't count towards the three that are shown.
  const usable = suggestions.map((each) => each.trim()).filter(Boolean);
  const advice = usable.length > 0 ? `. Try one of: ${usable.slice(0, MAX_SUGGESTIONS).join(", ")}` : "";
  return withRetryHint(`Unknown instrument: ${name}${advice}`);
}
