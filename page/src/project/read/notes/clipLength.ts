// How long a MIDI clip is for its notes: whole bars, and never shorter than it was.

import { type MeterOrUnits, parseRavoScript, resolveMeter } from "@corvane/midi-shared";
import { barsUntil, type ClipRecord, fitClipLengthToNotes, isClipCropped, type NoteSpan } from "@corvane/project-ops";

type ClipPlace = Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats">;

/** For a clip that is made for the text. */
export function lengthForScript(script: string, defaultLengthBeats: number, meter: MeterOrUnits = "4/4"): number {
  const ends = noteSpans(script, meter).map(({ startBeats, durationBeats }) => startBeats + durationBeats);
  const reach = ends.reduce((latest, end) => Math.max(latest, end), defaultLengthBeats);
  return reach > 0 ? barsUntil(reach, resolveMeter(meter).absoluteUnitsPerBar) : 0;
}

/** A clip that was cropped before its text was edited stays so. */
export function lengthAfterScriptEdit(
  clip: ClipPlace,
  oldScript: string,
  newScript: string,
  meter: MeterOrUnits = "4/4",
): number {
  const [before, after] = [noteSpans(oldScript, meter), noteSpans(newScript, meter)];
  const unitsPerBar = resolveMeter(meter).absoluteUnitsPerBar;
  return fitClipLengthToNotes(clip, { kind: "source-edit", before, after }, { unitsPerBar }).lengthBeats;
}

/** For a recorded take, as far as the next clip lets it. "clamped" says that it didn't. */
export function resolveTakeClipLayout(
  clip: ClipPlace,
  notes: readonly NoteSpan[],
  meter: MeterOrUnits,
  nextClipStartBeat?: number | null,
): { readonly lengthBeats: number; readonly clamped: boolean } {
  const unitsPerBar = resolveMeter(meter).absoluteUnitsPerBar;
  return fitClipLengthToNotes(
    clip,
    { kind: "take", notes },
    { unitsPerBar, nextClipStartBeat: nextClipStartBeat ?? undefined },
  );
}

/** Whether notes were cut off at its end, which would sound again if it grew. */
export const hidesCutNotes = (clip: ClipPlace & Pick<ClipRecord, "ravoscript">, meter: MeterOrUnits): boolean =>
  isClipCropped(clip, noteSpans(clip.ravoscript, meter));

function noteSpans(script: string, meter: MeterOrUnits): readonly NoteSpan[] {
  const { notes, chords } = parseRavoScript(script, meter);
  return [...notes, ...chords];
}
