/*
 * Compares the values that a batch of edits asked for with those the clips have in the end, and
 * words a sentence for each that differs. A first pass gathers the requests per clip and value,
 * where a later edit replaces an earlier one or strikes it out. A second pass reads what was
 * applied and picks the reason.
 */
import type { EditArrangementOperation } from "@corvane/agent-contracts";
import { audioSourceHandles, type ClipRecord } from "@corvane/project-ops";
import { ROUNDING_SECONDS } from "./roundedEnds.ts";

/**
 * Apart from lengthBeats, these are also the names of fields in a clip's audioState, and are read
 * from it by name.
 */
type Value =
  "lengthBeats" | "sourceDurationSeconds" | "sourceStartSeconds" | "gainDb" | "fadeInSeconds" | "fadeOutSeconds";

const START_OF_SONG = "the recording has more, but the song begins at beat 0: move all clips later to make room";
const REASONS: Readonly<Record<Value, string>> = {
  lengthBeats: "no clip is shorter",
  sourceDurationSeconds: "the recording has no more",
  sourceStartSeconds: "from there, the recording is shorter than the clip, which keeps its length: trim it first",
  gainDb: "a clip's gain goes no further",
  fadeInSeconds: "the clip is no longer",
  fadeOutSeconds: "the clip is no longer",
};

/** What clips couldn't take as it was asked for: each value that the last edit of it has asked for, and what it is. */
export function clampedValues(
  edits: readonly EditArrangementOperation[],
  findClipOf: (edit: EditArrangementOperation) => ClipRecord | undefined,
): string[] {
  const asked = new Map<string, { clip: ClipRecord; name: Value; value: number; op: EditArrangementOperation["op"] }>();
  for (const edit of edits) {
    const clip = findClipOf(edit);
    if (!clip) continue;
    // Struck out before the edit's own values are entered. If a clip is resized to 8 beats and
    // then split, its shorter length is intended, and the 8 is no longer asked for.
    for (const name of ALSO_CHANGED[edit.op] ?? []) asked.delete(`${clip.id} ${name}`);
    for (const [name, value] of Object.entries(valuesOf(edit)) as [Value, number | undefined][]) {
      // A value the edit leaves open doesn't replace an earlier request: fades that set just
      // fadeInSeconds keep the fadeOutSeconds asked for before.
      if (value !== undefined) asked.set(`${clip.id} ${name}`, { clip, name, value, op: edit.op });
    }
  }
  return [...asked.values()].flatMap(({ clip, name, value, op }) => {
    const applied = name === "lengthBeats" ? clip.lengthBeats : clip.audioState?.[name];
    // One tolerance serves for beats, seconds and dB alike. A value the clip doesn't have can't be
    // compared and is passed over.
    if (applied === undefined || Math.abs(applied - value) <= ROUNDING_SECONDS) return [];
    // If the recording still goes on before the clip's start, it wasn't the recording that stopped
    // the trim to the left.
    const hasMoreInFront = op === "audio_trim_left" && audioSourceHandles(clip).beforeSeconds > ROUNDING_SECONDS;
    const reason = hasMoreInFront ? START_OF_SONG : REASONS[name];
    // A fade-in of 5 seconds on a clip "Vox" that got 2 reads: "Vox" has fadeInSeconds 2 and not
    // 5: the clip is no longer.
    return `"${clip.name}" has ${name} ${Number(applied.toFixed(3))} and not ${value}: ${reason}.`;
  });
}

/** On purpose, whatever an earlier edit has asked for. */
const ALSO_CHANGED: Partial<Record<EditArrangementOperation["op"], readonly Value[]>> = {
  // The new part has the fade-out.
  split: ["lengthBeats", "sourceDurationSeconds", "sourceStartSeconds", "fadeOutSeconds"],
  audio_trim_left: ["sourceStartSeconds"],
  // Of a clip that plays backwards.
  audio_trim_right: ["sourceStartSeconds"],
  audio_peak_normalize: ["gainDb"],
};

function valuesOf(edit: EditArrangementOperation): Partial<Record<Value, number | undefined>> {
  switch (edit.op) {
    case "create":
    case "resize":
      return { lengthBeats: edit.lengthBeats };
    case "audio_trim_left":
    case "audio_trim_right":
      return { sourceDurationSeconds: edit.sourceDurationSeconds };
    case "audio_slip":
      return { sourceStartSeconds: edit.sourceStartSeconds };
    case "audio_set_gain":
      return { gainDb: edit.gainDb };
    case "audio_set_fades":
      return { fadeInSeconds: edit.fadeInSeconds, fadeOutSeconds: edit.fadeOutSeconds };
    default:
      // Other edits ask for no value that could be clamped, though some still strike out earlier
      // requests.
      return {};
  }
}
