import {
  type MeterOrUnits,
  parseRavoScript,
  type RavoScriptNote,
  resolveMeter,
  TEXT_ROUNDING_BEATS,
} from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";

type Placed = Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats">;

/**
 * Where in the song the notes of a clip's text have changed, such as `"bars 9 to 10"`: a clip counts its own beats.
 * `"none"` when only notes beyond the clip's edges have, which nobody hears.
 */
export function changedSongBars(clip: Placed, before: string, after: string, meterOrUnits: MeterOrUnits) {
  const meter = resolveMeter(meterOrUnits);
  const [was, is] = [before, after].map((text) => notesByText(text, meter));
  const changed = [...was!, ...is!].flatMap(([text, note]) => (was!.has(text) && is!.has(text) ? [] : note));
  if (changed.length === 0) return undefined;

  const { startBeat, contentOffsetBeats } = clip;
  const starts = changed
    .filter((note) => isHeardIn(clip, note))
    .map(({ startBeats }) => Math.max(0, startBeats - contentOffsetBeats));
  if (starts.length === 0) return "none";
  const barOf = (beat: number) => Math.floor((startBeat + beat + TEXT_ROUNDING_BEATS) / meter.absoluteUnitsPerBar) + 1;
  const first = barOf(Math.min(...starts));
  const last = barOf(Math.max(...starts));
  return first === last ? `bar ${first}` : `bars ${first} to ${last}`;
}

/** A clip that was split or trimmed plays only a part of its text. */
export const isHeardIn = (
  { contentOffsetBeats, lengthBeats }: Placed,
  { startBeats, durationBeats }: RavoScriptNote,
): boolean => startBeats + durationBeats > contentOffsetBeats && startBeats < contentOffsetBeats + lengthBeats;

/** The studio may write the same note otherwise than the agent did. */
export const notesByText = (ravoscript: string, meterOrUnits: MeterOrUnits): ReadonlyMap<string, RavoScriptNote> =>
  new Map(
    parseRavoScript(ravoscript, meterOrUnits)
      .notes.filter(({ pitch }) => pitch !== undefined)
      .map((note) => [[note.pitch, note.startBeats, note.durationBeats, note.velocity].join(), note]),
  );
