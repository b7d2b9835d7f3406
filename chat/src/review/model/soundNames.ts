import type { NormalizedChange } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { filledText } from "./clipPreviews.ts";

/** What a track's sound is stored as. Both say the same one, the first more exactly. */
const SOUND_FIELDS = ["presetId", "instrumentId"] as const;

const TRACK_FIELD = /^(tracks\.[^.]+)\.(presetId|instrumentId)$/;

/** The changes as people are to read them: with the names of sounds instead of their ids, and each change of sound once. */
export function withSoundNames(
  changes: readonly NormalizedChange[],
  nameOf: (soundId: string) => string,
): readonly NormalizedChange[] {
  const named = (value: unknown) => (filledText(value) ? nameOf(value as string) : value);
  const newPresets = new Map(changes.map(({ path, after }) => [path, filledText(after)]));
  return changes.flatMap((change) => {
    const { path, before, after } = change;
    const [, track, field] = TRACK_FIELD.exec(path) ?? [];
    if (field === "instrumentId" && newPresets.get(`${track}.presetId`)) return [];
    if (field) return { ...change, before: named(before), after: named(after) };
    return isNewTrack(change) ? { ...change, after: withNames(after, named) } : change;
  });
}

const isNewTrack = ({ path, after }: NormalizedChange): boolean => /^tracks\.[^.]+$/.test(path) && isRecord(after);

const withNames = (track: unknown, named: (value: unknown) => unknown): object => ({
  ...(track as object),
  ...Object.fromEntries(SOUND_FIELDS.map((field) => [field, named((track as Record<string, unknown>)[field])])),
});
