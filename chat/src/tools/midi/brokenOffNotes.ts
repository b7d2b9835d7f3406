import { beatsToBarBeat, parseRavoScriptLine, resolveMeter, TEXT_ROUNDING_BEATS } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";

/** A shorter pause passes for the end of the note. */
const HEARD_PAUSE_BEATS = 0.25;
/** Where a clip is cut, it doesn't play a held note of which less than this lies on its side. */
const SHORTEST_PART_BEATS = 1 / 8;
const MAX_TOLD = 5;

export const BROKEN_OFF_BY_NEXT_CLIP = "Notes break off at the clip's end: the track's next clip begins there.";

/**
 * The lines of held notes that fall silent where another one of their pitch ends: a clip holds no two of them at once, so
 * a stab ends the pad that it is played into.
 */
export function brokenOffNotes(meant: string, written: string, timeSignature: string): string[] {
  const heard = Map.groupBy(notesOf(written, timeSignature), ({ pitch }) => pitch);
  const broken = notesOf(meant, timeSignature).flatMap(({ pitch, startBeats, durationBeats }) => {
    const ofPitch = heard.get(pitch) ?? [];
    if (ofPitch.some((each) => each.startBeats === startBeats && each.durationBeats >= durationBeats)) return [];
    const end = startBeats + durationBeats;
    const meanwhile = ofPitch
      .filter((each) => each.startBeats >= startBeats && each.startBeats < end)
      .sort((one, other) => one.startBeats - other.startBeats);
    const pauses = meanwhile.map(
      (each, index) => (meanwhile[index + 1]?.startBeats ?? end) - each.startBeats - each.durationBeats,
    );
    return pauses.some((beats) => beats > HEARD_PAUSE_BEATS) ? meanwhile[0]!.sourceLine : [];
  });
  const lines = [...new Set(broken)];
  if (lines.length === 0) return [];
  const more = lines.length > MAX_TOLD ? ` and ${lines.length - MAX_TOLD} more` : "";
  const told = lines.slice(0, MAX_TOLD).join(", ") + more;
  return [
    `Held notes now end early, as another of their pitch begins with them or meanwhile, and they don't go on behind it: ${told}.`,
  ];
}

interface ClipEdges {
  readonly lengthBeats: number;
  readonly nextStartBeat: number;
  /** A drum sounds to its end, however short its note. */
  readonly isDrums: boolean;
}

/**
 * Says when an edit has notes reach further over the edges of their clip, where they are silent. A clip that was cut
 * doesn't grow for its notes, since what was cut off would sound again.
 */
export function notesCutByClip(
  clip: ClipRecord,
  { lengthBeats, nextStartBeat, isDrums }: ClipEdges,
  meant: string,
  timeSignature: string,
): string[] {
  const { startBeat, contentOffsetBeats: start } = clip;
  const end = start + lengthBeats;
  const furthestFirst = (beats: number[]) => beats.sort((one, other) => other - one);
  const silentBeats = (script: string) => {
    const played = notesOf(script, timeSignature)
      .map(({ startBeats, durationBeats }) => ({ from: startBeats, to: startBeats + durationBeats }))
      .filter(({ from, to }) => Math.min(to, end) - Math.max(from, start) >= SHORTEST_PART_BEATS);
    return {
      before: furthestFirst(played.map(({ from }) => Math.max(0, start - from))),
      behind: furthestFirst(played.map(({ to }) => Math.max(0, to - end))),
    };
  };
  const [was, is] = [silentBeats(clip.ravoscript), silentBeats(meant)];
  // Note by note: when a chord is quantized, what its notes are moved by would add up.
  const reachFurther = (edge: "before" | "behind") =>
    is[edge].some((beats, index) => beats - (was[edge][index] ?? 0) > HEARD_PAUSE_BEATS);
  const placeOf = (beat: number) =>
    `${beatsToBarBeat(beat, timeSignature)} in the song: it plays only a part of its text`;
  return [
    ...(reachFurther("before")
      ? [
          `Notes that begin before the clip's start are struck there, at ${placeOf(startBeat)}. To hear them earlier, make room before the clip, then move it to an earlier startBeat with a contentOffsetBeats less by as much, and resize it.`,
        ]
      : []),
    ...(!isDrums && reachFurther("behind")
      ? [
          nextStartBeat - startBeat - lengthBeats < TEXT_ROUNDING_BEATS
            ? BROKEN_OFF_BY_NEXT_CLIP
            : `Notes break off at the clip's end, at ${placeOf(startBeat + lengthBeats)}. To hold them longer, first delete what the text has behind that, then lengthen again those notes that it had ended, and resize the clip.`,
        ]
      : []),
  ];
}

const notesOf = (script: string, timeSignature: string) => {
  const meter = resolveMeter(timeSignature);
  return script.split("\n").flatMap((line) => {
    const element = parseRavoScriptLine(line, meter);
    return element.type === "note" && element.data.pitch !== undefined ? element.data : [];
  });
};
