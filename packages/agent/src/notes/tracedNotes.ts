import { resolveMeter } from "@corvane/midi-shared";
import {
  type BarOf,
  differInOne,
  isEqual,
  isSame,
  type Line,
  type Lines,
  LOOSE_BEATS,
  type Note,
  readLines,
  writeNote,
} from "./mergedNotes.ts";

type Pair = readonly [line: Line, version: Line];
type Later = ReadonlyMap<Line, Line>;

/** Reads the lines of texts that have most of them in common. */
export function lineReader(meter: string): (text: string) => Lines {
  const known = new Map<string, Line>();
  return (text) =>
    text.split(/\r?\n/).flatMap((line) => {
      if (line.trim() === "") return [];
      const read = known.get(line) ?? readLines(line, resolveMeter(meter))[0]!;
      known.set(line, read);
      return { ...read };
    });
}

/**
 * What one edit has made of the lines; those that aren't among them went. A hand moves or changes some notes together, or
 * changes, adds or deletes a few: a bar of which less is left was written anew, and likeness there is chance.
 */
export function traceLines(before: Lines, after: Lines, barOf: BarOf): Later {
  const [earlier, later] = [Map.groupBy(before, barOf), Map.groupBy(after, barOf)];
  const bars = [...new Set([...earlier.keys(), ...later.keys()])].map((bar) => ({
    old: earlier.get(bar) ?? [],
    now: later.get(bar) ?? [],
  }));
  const isLeft = ({ old, now }: Bar) =>
    old.length === now.length && old.every(({ text }, index) => text === now[index]!.text);
  const [left, changed] = [bars.filter(isLeft), bars.filter((bar) => !isLeft(bar))];
  const unchanged = left.flatMap(({ old, now }) => old.map((line, index): Pair => [line, now[index]!]));
  const together = pairInStep(
    changed.flatMap(({ old }) => old),
    changed.flatMap(({ now }) => now),
  );
  if (together) return new Map([...unchanged, ...together]);

  const compared = changed.map(compareBar);
  const dragged = pairInStep(
    compared.flatMap(({ gone }) => gone),
    compared.flatMap(({ fresh }) => fresh),
  );
  const pairs = compared.flatMap((bar) => (dragged ? bar.same : pairChanged(bar)));
  return new Map([...unchanged, ...(dragged ?? []), ...pairs]);
}

interface Bar {
  readonly old: Lines;
  readonly now: Lines;
}

interface ComparedBar {
  readonly shift: Shift;
  readonly same: readonly Pair[];
  readonly gone: Lines;
  readonly fresh: Lines;
}

function compareBar({ old, now }: Bar): ComparedBar {
  const together = pairInStep(old, now);
  if (together) return { shift: NO_SHIFT, same: together, gone: [], fresh: [] };
  const shift = findShift(old, now);
  const fresh = [...now];
  const same: Pair[] = [];
  const gone = old.filter((line) => {
    const shifted = shiftLine(line, shift);
    const index = fresh.findIndex((other) => isSame(shifted, other));
    if (index >= 0) same.push([line, fresh.splice(index, 1)[0]!]);
    return index < 0;
  });
  return { shift, same, gone, fresh };
}

/** So many notes of a full bar say where all of them went. */
const SAMPLE_NOTES = 32;

/** How far the notes of a bar have gone together where some were added or deleted as well, or one was changed by itself. */
function findShift(old: Lines, now: Lines): Shift {
  const notesOf = (lines: Lines) => lines.flatMap(({ note }) => note ?? []);
  const [some, later] = [notesOf(old), notesOf(now)];
  const fewer = some.length < later.length ? some : later;
  fewer.splice(SAMPLE_NOTES);
  const shifts = some.flatMap(({ pitch, startBeats, durationBeats, velocity }) =>
    later
      .filter((other) => other.velocity === velocity && isEqual(other.durationBeats, durationBeats))
      .map((other) => ({ pitch: other.pitch - pitch, beats: other.startBeats - startBeats })),
  );
  const ways = Map.groupBy([NO_SHIFT, ...shifts], ({ pitch, beats }) => `${pitch} ${Math.round(100 * beats)}`);
  const usual = [...ways.values()].reduce((most, way) => (way.length > most.length ? way : most));
  return usual.length > 1 && usual.length >= fewer.length - (fewer.length > 3 ? 1 : 0) ? usual[0]! : NO_SHIFT;
}

type Shift = Pick<Change, "pitch" | "beats">;

const NO_SHIFT: Shift = { pitch: 0, beats: 0 };

const shiftLine = ({ text, note }: Line, { pitch, beats }: Shift): Line =>
  note ? { text, note: { ...note, pitch: note.pitch + pitch, startBeats: note.startBeats + beats } } : { text };

function pairChanged({ shift, same, gone, fresh }: ComparedBar): readonly Pair[] {
  const together = gone.length > 1 ? pairInStep(gone, fresh) : undefined;
  if (together) return [...same, ...together];
  const fewer = Math.min(gone.length, fresh.length);
  if (same.length < fewer) return [];
  return gone.length === fresh.length ? [...same, ...pairInTime(gone, fresh, shift)] : same;
}

/** The pairs of notes that have all gone equally far, if they have. */
function pairInStep(old: Lines, now: Lines): readonly Pair[] | undefined {
  if (old.length !== now.length || ![...old, ...now].every(({ note }) => note)) return undefined;
  const inOrder = (lines: Lines) =>
    lines.toSorted(
      ({ note: one }, { note: other }) => one!.pitch - other!.pitch || one!.startBeats - other!.startBeats,
    );
  const later = inOrder(now);
  const pairs = inOrder(old).map((line, index): Pair => [line, later[index]!]);
  const shifts = pairs.map(([{ note }, { note: other }]) => ({
    pitch: other!.pitch - note!.pitch,
    beats: other!.startBeats - note!.startBeats,
  }));
  const [first] = shifts;
  const isShared = shifts.every(
    ({ pitch, beats }) => pitch === first!.pitch && Math.abs(beats - first!.beats) <= LOOSE_BEATS,
  );
  return isShared && (pairs.length > 1 || pairs.every(isSameNote)) ? pairs : undefined;
}

/** A hand changes one thing of a single note: where more differs, one went and another was added. */
const isSameNote = ([line, version]: Pair): boolean => differInOne(line, version);

function pairInTime(old: Lines, now: Lines, shift: Shift): readonly Pair[] {
  const inOrder = (lines: Lines) =>
    lines.toSorted(
      ({ note: one }, { note: other }) =>
        (one?.startBeats ?? 0) - (other?.startBeats ?? 0) || (one?.pitch ?? 0) - (other?.pitch ?? 0),
    );
  const later = inOrder(now);
  return inOrder(old)
    .map((line, index): Pair => [line, later[index]!])
    .filter(([line, version]) => isSameNote([shiftLine(line, shift), version]));
}

interface Change {
  readonly pitch: number;
  readonly beats: number;
  readonly length: number;
  readonly velocity: number;
}

/**
 * What an edit has done to nearly all of the notes that it has left. Nothing where that isn't one thing, or where hardly any are
 * left.
 */
export function findUsualChange(all: Lines, later: Later): Change | undefined {
  const lines = all.filter((line) => later.has(line));
  const changed = lines.filter((line) => later.get(line)!.text !== line.text);
  if (lines.length < 2 || 4 * lines.length < all.length || 4 * changed.length < 3 * lines.length) return undefined;
  const pairs = lines.flatMap((line) => {
    const [note, other] = [line.note, later.get(line)?.note];
    return note && other ? [[note, other] as const] : [];
  });
  const count = lines.filter(({ note }) => note).length;
  const usual = (changeOf: (note: Note, other: Note) => number, none = 0): number => {
    const changes = pairs.map(([note, other]) => changeOf(note, other)).sort((one, other) => one - other);
    const middle = changes[changes.length >> 1] ?? none;
    return 4 * changes.filter((change) => isEqual(change, middle)).length >= 3 * count ? middle : none;
  };
  const change = {
    pitch: usual((note, other) => other.pitch - note.pitch),
    beats: usual((note, other) => other.startBeats - note.startBeats),
    length: usual((note, other) => other.durationBeats / note.durationBeats, 1),
    velocity: usual((note, other) => other.velocity - note.velocity),
  };
  const isNone = change.pitch === 0 && change.velocity === 0 && isEqual(change.beats, 0) && isEqual(change.length, 1);
  return isNone ? undefined : change;
}

export function changeLine(line: Line, change: Change | undefined, meter: string): Line {
  if (!line.note || !change) return line;
  const note = {
    pitch: line.note.pitch + change.pitch,
    startBeats: line.note.startBeats + change.beats,
    durationBeats: line.note.durationBeats * change.length,
    velocity: line.note.velocity + change.velocity,
  };
  return { text: writeNote(note, line.note.startBeats, meter), note };
}
