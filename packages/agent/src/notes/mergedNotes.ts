import {
  LOWEST_WRITTEN_NOTE,
  type MeterInfo,
  normalizeRavoScript,
  normalizeRavoScriptLines,
  parseRavoScriptLine,
  resolveMeter,
  SHORTEST_EDITED_PIECE_BEATS,
  serializePitchNote,
  TEXT_ROUNDING_BEATS,
} from "@corvane/midi-shared";

interface MergeOptions {
  /** Which text only takes an edit back. What the other has deleted since stays deleted, and what is new there stays where it is. */
  readonly takesBack?: "theirs";
}

/**
 * A clip's text with the notes that two people have changed in it, each without knowing of the other. Of a note that both
 * changed, each one's pitch, place, length or loudness is kept. Where both changed the same of these, mine holds; but when
 * one has moved or transposed several notes together, or made them louder, that comes on top of what the other did. New
 * notes stay where they were written, and a deleted one stays deleted unless the other has worked on just that.
 */
export function mergeNotes(
  base: string,
  mine: string,
  theirs: string,
  meter: string,
  { takesBack }: MergeOptions = {},
): string {
  if (theirs === base || theirs === mine) return mine;
  if (mine === base) return theirs;
  const read = (text: string) => readLines(text, resolveMeter(meter));
  const [before, own, others] = [read(base), read(mine), read(theirs)];
  const [mineOf, theirsOf] = [findVersions(before, own), findVersions(before, others)];
  const join = joiner([mineOf, theirsOf], meter);

  const usual = findUsualChange(mineOf);
  // A new passage goes along when the others have transposed all, but not with what they did to a single note that was there.
  const staysNew = isNone(findUsualChange(theirsOf));
  const gone = new Set<Line>();
  const joined = new Map<Line, string>();
  const added = new Set(own);
  for (const line of before) {
    const [version, other] = [mineOf.get(line), theirsOf.get(line)];
    const goes = takesBack && !version?.isGuess;
    const staysDeleted =
      version && (goes || isSame(changeLine(line, usual), version.line) || isSame(line, version.line));
    if (version && (other || staysDeleted)) added.delete(version.line);
    if (!other) continue;
    if (version?.isNew && staysNew) joined.set(other.line, version.line.text);
    else if (version) joined.set(other.line, join(line, version.line, other.line));
    // Where it is a guess, it may cost nobody's note.
    else if (!other.isGuess || isSame(line, other.line)) gone.add(other.line);
  }
  const known = new Set([...theirsOf.values()].map(({ line }) => line));
  // Only what an undo returns goes along: it was there before, and belongs to the others, however few they had become.
  const followMine = takesBack ? follower(mineOf, meter) : ({ text }: Line) => text;
  const merged = others
    .filter((line) => !gone.has(line))
    .map((line) => joined.get(line) ?? (known.has(line) ? line.text : followMine(line)));
  const lastLine = merged.findLastIndex((line) => line.trim() !== "");
  merged.splice(lastLine + 1, 0, ...[...added].map(({ text }) => text));
  return normalizeJoined(merged, [mine, theirs], meter);
}

/**
 * What `theirs` had become with only the earlier of my changes, of which all together have made it `reached`. A note that others had
 * changed before just as all of mine do was never changed again, and stays as it is.
 */
export function mergeEarlierChanges(
  base: string,
  earlier: string,
  mine: string,
  theirs: string,
  reached: string,
  meter: string,
): string {
  const read = (text: string) => readLines(text, resolveMeter(meter));
  const merged = read(mergeNotes(base, earlier, theirs, meter));
  const shared = new Set(linesOf(mine)).intersection(new Set(linesOf(reached))).difference(new Set(linesOf(base)));
  const versions = [...findVersions(read(theirs), merged)];
  const kept = new Map(versions.flatMap(([{ text }, { line }]) => (shared.has(text) ? [[line, text]] : [])));
  return merged.map((line) => kept.get(line) ?? line.text).join("\n");
}

/** What was joined of the lines of some texts. Notes that one of these has left out until now mustn't come back. */
export function normalizeJoined(lines: readonly string[], texts: readonly string[], meter: string): string {
  const isWhole = texts.every((text) => normalizeRavoScript(text, meter) === text);
  return normalizeRavoScriptLines(lines.join("\n"), meter, isWhole ? SHORTEST_EDITED_PIECE_BEATS : undefined).source;
}

/** The notes that others have deleted while they were changed here, and that are in the `merged` text for that: as they were before. */
export function notesBroughtBack(
  base: string,
  mine: string,
  theirs: string,
  merged: string,
  meter: string,
): readonly string[] {
  if ([mine, theirs].includes(base) || mine === theirs) return [];
  const [before, own, others, left] = [base, mine, theirs, merged].map((text) => readLines(text, resolveMeter(meter)));
  const [ownVersions, othersVersions] = [findVersions(before!, own!), findVersions(before!, others!)];
  return before!.flatMap((line) => {
    const version = ownVersions.get(line);
    const isChanged = version && !version.isGuess && !isSame(line, version.line);
    const isBack = isChanged && !othersVersions.has(line) && left!.some((each) => isSame(each, version.line));
    return isBack ? line.text : [];
  });
}

/** Whether the two have changed other notes: then both texts go together, and it doesn't matter who was first. */
export function changeOtherNotes(base: string, mine: string, theirs: string, meter: string): boolean {
  const lines = { base: linesOf(base), mine: linesOf(mine), theirs: linesOf(theirs) };
  const removed = without(lines.base, lines.mine);
  const removedByOthers = without(lines.base, lines.theirs);
  if (without(removed, removedByOthers).length < removed.length) return false;
  const together = [...without(lines.theirs, removed), ...without(lines.mine, lines.base)];
  const inOrder = (notes: readonly string[]) => notes.filter((line) => line.trim() !== "").sort();
  return [mergeNotes(base, mine, theirs, meter), mergeNotes(base, theirs, mine, meter)].every(
    (merged) => inOrder(linesOf(merged)).join("\n") === inOrder(together).join("\n"),
  );
}

function linesOf(text: string): string[] {
  return text.trim() === "" ? [] : text.split(/\r?\n/);
}

/** Each of the others takes away one that is equal. */
function without(lines: readonly string[], others: readonly string[]): string[] {
  const counts = new Map<string, number>();
  for (const line of others) counts.set(line, (counts.get(line) ?? 0) + 1);
  return lines.filter((line) => {
    const count = counts.get(line) ?? 0;
    if (count > 0) counts.set(line, count - 1);
    return count === 0;
  });
}

export interface Note {
  readonly pitch: number;
  readonly startBeats: number;
  readonly durationBeats: number;
  readonly velocity: number;
}

export interface Line {
  readonly text: string;
  /** Absent for rests, chords and comments. */
  readonly note?: Note;
}

export type Lines = readonly Line[];

type NoteLine = Line & { readonly note: Note };

const isNoteLine = (line: Line): line is NoteLine => line.note !== undefined;

export function readLines(text: string, meter: MeterInfo): readonly Line[] {
  return linesOf(text).map((line) => {
    const element = parseRavoScriptLine(line, meter);
    if (element.type !== "note" || element.data.pitch === undefined) return { text: line };
    const { pitch, startBeats, durationBeats, velocity } = element.data;
    return { text: line, note: { pitch, startBeats, durationBeats, velocity } };
  });
}

export const FIELDS = ["pitch", "startBeats", "durationBeats", "velocity"] as const;

export const isEqual = (one: number, other: number) => Math.abs(one - other) < TEXT_ROUNDING_BEATS / 4;

export const isSame = (one: Line, other: Line): boolean =>
  one.note && other.note
    ? FIELDS.every((field) => isEqual(one.note![field], other.note![field]))
    : one.text.trim() === other.text.trim();

interface Version {
  readonly line: Line;
  /** It may as well be a new one, where another went. */
  readonly isGuess: boolean;
  /** Where hardly any note is left as it was, one on another beat belongs to a new passage. */
  readonly isNew?: boolean;
}

type Versions = ReadonlyMap<Line, Version>;

/** What has become of each line. Those that aren't among them went. */
export function findVersions(before: readonly Line[], after: readonly Line[]): Versions {
  const versions = new Map<Line, Version>();
  const left = new Set(before);
  const free = new Set(after);
  function pair(line: Line, version: Line | undefined, isGuess = false, isNew = false) {
    if (!version) return;
    versions.set(line, { line: version, isGuess, isNew });
    left.delete(line);
    free.delete(version);
  }
  const texts = Map.groupBy(
    after.filter(({ note }) => !note),
    ({ text }) => text,
  );
  for (const line of before) if (!line.note) pair(line, texts.get(line.text)?.shift());

  /** "isOneOfMany": others of them may have gone elsewhere. A chord goes as a whole, though it may share notes with the next. */
  function pairNotes(shift: Shift, isOneOfMany: boolean) {
    const known = versions.size;
    const isOnePitch = new Set([...left].map(({ note }) => note?.pitch)).size === 1;
    const notes = Map.groupBy([...free].filter(isNoteLine), ({ note }) => placeOf(note.pitch, note.startBeats));
    const chords = Map.groupBy([...left].filter(isNoteLine), ({ note }) => placeOf(0, note.startBeats));
    for (const chord of chords.values()) {
      const found = chord.flatMap((line) => {
        const beat = line.note.startBeats + shift.beats;
        const distanceOf = ({ note }: NoteLine) => Math.abs(note.startBeats - beat);
        const near = [-LOOSE_BEATS, 0, LOOSE_BEATS]
          .flatMap((beats) => notes.get(placeOf(line.note.pitch + shift.pitch, beat + beats)) ?? [])
          .filter((other) => free.has(other) && distanceOf(other) <= LOOSE_BEATS);
        const version = nearest(near, distanceOf);
        return version ? [{ line, version }] : [];
      });
      if (isOneOfMany && 2 * found.length < chord.length) continue;
      for (const { line, version } of found) if (free.has(version)) pair(line, version);
    }
    if (!isOnePitch || isSlight(shift.beats)) return;
    // Some notes of a line on one pitch fall on those of a new one by chance. If nearly all others stay, these were just moved.
    const found = [...versions].slice(known);
    const [old, present] = [left, free].map((lines) => Array.from(lines, ({ text }) => text)) as [string[], string[]];
    if (found.length > 3 * Math.max(without(old, present).length, without(present, old).length)) return;
    for (const [line, version] of found) pair(line, version.line, false, true);
  }

  for (let turn = 0; turn < MOST_SHIFTS; turn++) {
    const shift = findCommonShift([...left].filter(isNoteLine), [...free].filter(isNoteLine));
    if (!shift) break;
    pairNotes(shift, true);
  }
  pairNotes(NO_SHIFT, false);
  // Where as many came as went, these are taken for the same; else only what differs in one thing.
  const isGuess = left.size !== free.size;
  const [ofPitch, onBeat] = [
    Map.groupBy(free, ({ note }) => note?.pitch),
    Map.groupBy(free, ({ note }) => note && placeOf(0, note.startBeats)),
  ];
  const usual = findUsualChange(versions);
  // A loosely played passage that was quantized still has most of its pitches.
  const [pitches, newPitches] = [left, free].map((lines) => Array.from(lines, ({ note }) => `${note?.pitch}`));
  const goneCount = without(pitches!, newPitches!).length;
  const hasNewPitches = 4 * (left.size - goneCount) < 3 * Math.max(left.size, free.size);
  const isRewritten = hasNewPitches && left.size > 2 && left.size > 2 * versions.size;
  for (const line of left) {
    // Somebody may have changed one note, and then all of them.
    const awaited = changeLine(line, usual);
    const place = awaited.note && placeOf(0, awaited.note.startBeats);
    const others = [...(ofPitch.get(awaited.note?.pitch) ?? []), ...(onBeat.get(place) ?? [])];
    const alike = others.filter((other) => free.has(other) && (!isGuess || differInOne(awaited, other)));
    const version = nearest(alike, (other) => distance(awaited, other));
    if (!version) continue;
    const isOnBeat = line.note?.startBeats === version.note?.startBeats;
    pair(line, version, isGuess || !differInOne(awaited, version), isRewritten && !isOnBeat);
  }
  return versions;
}

export type BarOf = (line: Line) => number | undefined;

export const barIn =
  ({ absoluteUnitsPerBar }: Pick<MeterInfo, "absoluteUnitsPerBar">) =>
  ({ note }: Line) =>
    note && Math.floor((note.startBeats + LOOSE_BEATS) / absoluteUnitsPerBar);

interface Shift {
  readonly pitch: number;
  readonly beats: number;
}

const NO_SHIFT: Shift = { pitch: 0, beats: 0 };
/** An edit of several things moves its notes in as many ways. */
const MOST_SHIFTS = 8;
/** Notes that are quantized or played loosely lie as near as this to where the others went with them. */
export const LOOSE_BEATS = 0.125;
/** So many notes of a long text say where all of them went. */
const SAMPLE_NOTES = 64;

/** How far most of the notes have come, in pitch and in time. */
function findCommonShift(notes: readonly NoteLine[], others: readonly NoteLine[]): Shift | undefined {
  // Of a part that was doubled, the fewer notes say which of the others they are.
  const isMore = notes.length > others.length;
  const [some, later] = [isMore ? notes : sampleOf(notes), isMore ? sampleOf(others) : others];
  const counts = new Map<number, number>();
  let [most, common] = [1, 0];
  for (const { note } of some) {
    for (const { note: other } of later) {
      const shift = placeOf(other.pitch - note.pitch, other.startBeats - note.startBeats);
      const count = (counts.get(shift) ?? 0) + 1;
      counts.set(shift, count);
      if (count > most || (count === most && Math.abs(shift) < Math.abs(common))) [most, common] = [count, shift];
    }
  }
  // Some may have come a little early or late as well.
  const found = [-PITCHES, 0, PITCHES].reduce((sum, loose) => sum + (counts.get(common + loose) ?? 0), 0);
  const [fewer, more] = [some.length, later.length].sort((one, other) => one - other) as [number, number];
  // Two or three may fall on notes of a new passage by chance.
  if (most < 2 || 2 * found <= fewer || 2 ** found < more) return undefined;
  const beats = Math.round(common / PITCHES);
  return { pitch: common - beats * PITCHES, beats: beats * LOOSE_BEATS };
}

function sampleOf(notes: readonly NoteLine[]): readonly NoteLine[] {
  const step = Math.max(1, (notes.length - 1) / (SAMPLE_NOTES - 1));
  return Array.from({ length: Math.min(notes.length, SAMPLE_NOTES) }, (_, index) => notes[Math.round(index * step)]!);
}

/** More than lie between the highest and the lowest, on both sides. */
const PITCHES = 1024;

/** A pitch and a beat, or how far they are from others, in one number. */
const placeOf = (pitch: number, beats: number): number => Math.round(beats / LOOSE_BEATS) * PITCHES + pitch;

export function differInOne({ note }: Line, other: Line): boolean {
  if (!note || !other.note) return false;
  return FIELDS.filter((field) => !isEqual(note[field], other.note![field])).length < 2;
}

/** Notes of one beat are nearer to each other than any others. */
function distance({ note }: Line, other: Line): number {
  if (!note || !other.note) return 0;
  return PITCHES * Math.abs(note.startBeats - other.note.startBeats) + Math.abs(note.pitch - other.note.pitch);
}

function nearest<Item>(items: readonly Item[], distanceOf: (item: Item) => number): Item | undefined {
  let [found, least] = [undefined as Item | undefined, Number.POSITIVE_INFINITY];
  for (const item of items) {
    const own = distanceOf(item);
    if (own < least) [found, least] = [item, own];
  }
  return found;
}

/** Joins the two versions of a line. */
function joiner([mineOf, theirsOf]: readonly [Versions, Versions], meter: string) {
  const [shared, sharedByOthers] = [findSharedChanges(mineOf), findSharedChanges(theirsOf)];
  return (line: Line, mine: Line, theirs: Line): string => {
    if (isSame(line, mine)) return theirs.text;
    if (isSame(line, theirs)) return mine.text;
    const [before, own, others] = [line.note, mine.note, theirs.note];
    if (!before || !own || !others) return mine.text;
    const joined = (field: keyof Note): number => {
      const [change, otherChange] = [own[field] - before[field], others[field] - before[field]];
      if (isEqual(change, 0)) return others[field];
      if (isEqual(otherChange, 0)) return own[field];
      const [alike, alikeByOthers] = [shared(field, change), sharedByOthers(field, otherChange)];
      if (isEqual(change, otherChange)) return others[field];
      const isOfAll = alike > 0 || alikeByOthers > 0;
      const isOnBeat = field === "startBeats" && isSlight(change) !== isSlight(otherChange);
      // Nothing could be left of a length.
      return (isOfAll && field !== "durationBeats") || isOnBeat ? before[field] + change + otherChange : own[field];
    };
    const [pitch, startBeats, durationBeats, velocity] = FIELDS.map(joined) as [number, number, number, number];
    const first = Math.min(own.startBeats, others.startBeats);
    return writeNote({ pitch, startBeats, durationBeats, velocity }, first, meter);
  };
}

/** Brings notes that come back to where the others have gone since. */
function follower(versions: Versions, meter: string): (line: Line) => string {
  const usual = findUsualChange(versions);
  return ({ text, note }) =>
    isNone(usual) || !note ? text : writeNote(changeNote(note, usual), note.startBeats, meter);
}

const NO_CHANGE: Note = { pitch: 0, startBeats: 0, durationBeats: 0, velocity: 0 };

const isNone = (change: Note) => Object.values(change).every((value) => isEqual(value, 0));

/** What was done to all notes, or to all but a few that were changed by themselves as well. One note doesn't tell. */
function findUsualChange(versions: Versions): Note {
  if (versions.size < 2) return NO_CHANGE;
  const usual = (field: keyof Note): number => {
    const changes = [...versions]
      .flatMap(([{ note }, { line }]) => (note && line.note ? line.note[field] - note[field] : []))
      .sort((one, other) => one - other);
    const middle = changes[Math.floor(changes.length / 2)] ?? 0;
    const areMost = (alike: readonly number[]) => 4 * alike.length >= 3 * changes.length;
    if (areMost(changes.filter((change) => Math.abs(change - middle) < TEXT_ROUNDING_BEATS))) return middle;
    // All are in another key, and some in another octave as well.
    const inKey = field === "pitch" ? changes.filter((change) => (change - middle) % 12 === 0) : [];
    return areMost(inKey) ? (nearest(inKey, Math.abs) ?? 0) : 0;
  };
  const [pitch, startBeats, durationBeats, velocity] = FIELDS.map(usual) as [number, number, number, number];
  return { pitch, startBeats, durationBeats, velocity };
}

const changeNote = (note: Note, { pitch, startBeats, durationBeats, velocity }: Note): Note => ({
  pitch: note.pitch + pitch,
  startBeats: note.startBeats + startBeats,
  // Nothing could be left of a length.
  durationBeats: note.durationBeats + durationBeats > 0 ? note.durationBeats + durationBeats : note.durationBeats,
  velocity: note.velocity + velocity,
});

const changeLine = (line: Line, change: Note): Line =>
  line.note ? { text: line.text, note: changeNote(line.note, change) } : line;

/** Within what can be written, and not before the clip's start unless it lay there. */
export function writeNote({ pitch, startBeats, durationBeats, velocity }: Note, first: number, meter: string): string {
  const note = {
    pitch: Math.min(127, Math.max(LOWEST_WRITTEN_NOTE, pitch)),
    startBeats: Math.max(startBeats, Math.min(0, first)),
    durationBeats,
    velocity: Math.min(127, Math.max(1, velocity)),
  };
  return serializePitchNote(note, meter);
}

/** A note that is quantized or humanized stays on its beat. */
const isSlight = (beats: number) => Math.abs(beats) <= LOOSE_BEATS;

/** Straight or in triplets, every step is some of these. */
const FINEST_STEP_BEATS = 1 / 48;

/** Tells of a change of one note how many were changed by as much, if these are most of those that were changed in this way. */
function findSharedChanges(versions: Versions): (field: keyof Note, change: number) => number {
  const named = (field: keyof Note, change: number) => `${field} ${Math.round(change / FINEST_STEP_BEATS)}`;
  const counts = new Map<string, number>();
  const count = (key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  for (const [{ note }, { line }] of versions) {
    if (!note || !line.note) continue;
    for (const field of FIELDS) {
      const change = line.note[field] - note[field];
      if (isEqual(change, 0)) continue;
      count(field);
      count(named(field, change));
    }
  }
  return (field, change) => {
    const alike = counts.get(named(field, change)) ?? 0;
    return alike > 1 && 2 * alike > counts.get(field)! ? alike : 0;
  };
}
