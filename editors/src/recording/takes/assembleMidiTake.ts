// Decides which clips take the notes of a take. Each note goes where it was played, or nobody would hear it.
import { resolveMeter } from "@corvane/midi-shared";
import {
  type BeatSpan,
  hidesCutNotes,
  midiClipWindow,
  type NoteValues,
  projectRavoScriptToNotesWithId,
  resolveTakeClipLayout,
  timelineToClipBeat,
} from "@corvane/page/project/read";
import { clipLoopWindowBeats } from "@corvane/playback/plans";
import type { ClipRecord } from "@corvane/project-ops";
import {
  endsHeldNotes,
  finalizeTakeNotes,
  MIN_RECORDED_NOTE_BEATS,
  type MidiTakeNote,
  UNHEARD_REST_BEATS,
} from "./takeNotes.ts";
import { addTakeToScript, removeNotesStartingInRange } from "./takeScript.ts";

export interface MidiTakeAssembly {
  readonly buffered: readonly MidiTakeNote[];
  /** Where the take began. */
  readonly startBeat: number;
  /** What a take in the mode "replace" was played over, on the timeline. */
  readonly replaced: readonly BeatSpan[];
  /** The only clip that loses notes by that. */
  readonly replacedClipId: string | null;
  readonly quantize: boolean;
  readonly quantization: number;
  readonly meter?: string;
  /** Those of the take's track, with the text that they have now. */
  readonly clips: readonly ClipRecord[];
}

interface TakeClipEdit {
  readonly clip: ClipRecord;
  readonly script: string;
  /** Only when the clip grows. */
  readonly lengthBeats?: number;
  readonly addedCount: number;
  readonly removedCount: number;
  /** A held note ends with the clip, well before its key went up. */
  readonly isBrokenOff: boolean;
  readonly endsHeldNotes: boolean;
}

interface NewTakeClip {
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly ravoscript: string;
  readonly addedCount: number;
  readonly isBrokenOff: boolean;
}

export interface MidiTakeCommit {
  readonly processed: readonly NoteValues[];
  readonly edits: readonly TakeClipEdit[];
  readonly newClips: readonly NewTakeClip[];
  /** Old or new ones, where their key was struck again. */
  readonly endsHeldNotes: boolean;
}

const SHORTEST_CLIP_BEATS = 1;

/** Null when there is nothing to write. */
export function assembleMidiTake(take: MidiTakeAssembly): MidiTakeCommit | null {
  const { quantize, quantization, meter = "4/4", startBeat } = take;
  const looping = take.buffered.every(({ loop }) => loop);
  const processed = finalizeTakeNotes(take.buffered, { quantize, quantization });
  const clips = take.clips.toSorted((a, b) => a.startBeat - b.startBeat);
  const places = placeNotes(processed, { clips, startBeat, looping, meter });
  const newClips = [...places].flatMap(([place, notes]) =>
    "id" in place ? [] : newTakeClip(place, notes, { startBeat, meter }),
  );
  const starts = [...clips, ...newClips].map((clip) => clip.startBeat);
  const edits = clips.flatMap((clip) => {
    const nextStart = Math.min(...starts.filter((start) => start > clip.startBeat));
    return editClip(clip, places.get(clip) ?? [], { ...take, looping, nextStart, meter }) ?? [];
  });
  if (edits.length + newClips.length === 0) return null;
  // Each by itself, as if no other one ended it.
  const whole = take.buffered.flatMap((note) => finalizeTakeNotes([note], { quantize, quantization }));
  const isEnding = endsHeldNotes(whole, processed) || edits.some((edit) => edit.endsHeldNotes);
  return { processed, edits, newClips, endsHeldNotes: isEnding };
}

/** A stretch of the track without a clip. */
interface Gap {
  readonly fromBeat: number;
  readonly toBeat: number;
}

function placeNotes(
  notes: readonly NoteValues[],
  {
    clips,
    startBeat,
    looping,
    meter,
  }: { clips: readonly ClipRecord[]; startBeat: number; looping: boolean; meter: string },
): ReadonlyMap<ClipRecord | Gap, readonly NoteValues[]> {
  const places = new Map<ClipRecord | Gap, NoteValues[]>();
  const gaps = new Map<number, Gap>();
  const home = clipAt(clips, startBeat);
  const growing = home && !looping && !hidesCutNotes(home, meter) ? home : null;
  const gapAt = (beat: number): Gap | ClipRecord => {
    const previous = clips.findLast((clip) => endOf(clip) <= beat);
    const next = clips.find((clip) => clip.startBeat > beat);
    if (previous && previous === growing) return previous;
    const fromBeat = previous ? endOf(previous) : 0;
    const toBeat = next?.startBeat ?? Number.POSITIVE_INFINITY;
    // No clip fits in there.
    const neighbour = toBeat - fromBeat < SHORTEST_CLIP_BEATS ? (previous ?? next) : undefined;
    if (neighbour) return neighbour;
    const gap = gaps.get(fromBeat) ?? { fromBeat, toBeat };
    gaps.set(fromBeat, gap);
    return gap;
  };
  const placeOf = (note: NoteValues): Gap | ClipRecord => {
    const anticipated = clips.find((clip) => isStruckEarly(note, clip.startBeat));
    const clip = anticipated ?? clipAt(clips, note.startBeats);
    if (!clip) return gapAt(note.startBeats);
    return clip !== growing && isStruckEarly(note, endOf(clip)) ? gapAt(endOf(clip)) : clip;
  };
  for (const note of notes) {
    const place = placeOf(note);
    const placed = places.get(place) ?? [];
    places.set(place, placed);
    const earliest = "id" in place ? place.startBeat : place.fromBeat;
    placed.push({ ...note, startBeats: Math.max(earliest, note.startBeats) });
  }
  return places;
}

/** It is meant for the clip that begins just after it, and would be a blip before. */
function isStruckEarly({ startBeats, durationBeats }: NoteValues, clipStart: number): boolean {
  const early = clipStart - startBeats;
  return early > 0 && early < MIN_RECORDED_NOTE_BEATS && durationBeats > 2 * early;
}

const endOf = ({ startBeat, lengthBeats }: ClipRecord): number => startBeat + lengthBeats;

const reachesPast = (endBeat: number, notes: readonly NoteValues[]): boolean =>
  notes.some(({ startBeats, durationBeats }) => startBeats + durationBeats - endBeat > UNHEARD_REST_BEATS);

const clipAt = (clips: readonly ClipRecord[], beat: number): ClipRecord | undefined =>
  clips.find((clip) => clip.startBeat <= beat && beat < endOf(clip));

/** Places on the timeline become places in the clip's text. */
export const toClipContentNotes = (notes: readonly NoteValues[], clip: ClipRecord | null): readonly NoteValues[] => {
  const window = midiClipWindow(clip ?? { startBeat: 0, lengthBeats: 0, contentOffsetBeats: 0 });
  return notes.map((note) => ({ ...note, startBeats: Math.max(0, timelineToClipBeat(window, note.startBeats)) }));
};

function editClip(
  clip: ClipRecord,
  notes: readonly NoteValues[],
  {
    replaced,
    replacedClipId,
    looping,
    meter,
    nextStart,
  }: Pick<MidiTakeAssembly, "replaced" | "replacedClipId"> & {
    readonly looping: boolean;
    readonly meter: string;
    readonly nextStart: number;
  },
): TakeClipEdit | null {
  let script = clip.ravoscript;
  let removedCount = 0;
  for (const { startBeats, endBeats } of clip.id === replacedClipId ? replaced : []) {
    const span = clipLoopWindowBeats(clip, startBeats, endBeats);
    const kept = removeNotesStartingInRange(script, span?.startBeats ?? 0, span?.endBeats ?? 0, meter);
    script = kept.script;
    removedCount += kept.removedCount;
  }
  if (notes.length === 0 && removedCount === 0) return null;

  const content = toClipContentNotes(notes, clip);
  const written = addTakeToScript(script, content, meter);
  const heard = (text: string) => projectRavoScriptToNotesWithId(text, null, meter);
  const { lengthBeats } = resolveTakeClipLayout(clip, content, meter, nextStart);
  const isLonger = lengthBeats > clip.lengthBeats;
  // A note behind the clip has come to it because no other fits in there.
  const mustGrow = notes.some(({ startBeats }) => startBeats >= endOf(clip));
  const grows = isLonger && (mustGrow || (!looping && !hidesCutNotes(clip, meter)));
  return {
    clip,
    script: written,
    ...(grows && { lengthBeats }),
    addedCount: notes.length,
    removedCount,
    isBrokenOff: reachesPast(clip.startBeat + (grows ? lengthBeats : clip.lengthBeats), notes),
    endsHeldNotes: endsHeldNotes([...heard(script), ...content], heard(written)),
  };
}

/** From the take's start, or from its first note there, in whole bars as far as there is room. */
function newTakeClip(
  { fromBeat, toBeat }: Gap,
  notes: readonly NoteValues[],
  { startBeat: takeStart, meter }: { startBeat: number; meter: string },
): NewTakeClip {
  const bar = resolveMeter(meter).absoluteUnitsPerBar;
  const first = Math.min(...notes.map(({ startBeats }) => startBeats));
  const last = Math.max(...notes.map(({ startBeats, durationBeats }) => startBeats + durationBeats));
  const begin = takeStart >= fromBeat && takeStart < first ? takeStart : first;
  const startBeat = Math.max(fromBeat, Math.min(Math.floor(begin / bar) * bar, toBeat - SHORTEST_CLIP_BEATS));
  const endBeat = Math.min(toBeat, Math.max(startBeat + bar, Math.ceil((last - 1e-6) / bar) * bar));
  const content = notes.map((note) => ({ ...note, startBeats: note.startBeats - startBeat }));
  return {
    startBeat,
    lengthBeats: endBeat - startBeat,
    ravoscript: addTakeToScript("", content, meter),
    addedCount: notes.length,
    isBrokenOff: reachesPast(endBeat, notes),
  };
}
