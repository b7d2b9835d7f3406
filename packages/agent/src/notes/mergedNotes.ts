import {
  midiToNoteName,
  normalizeRavoScript,
  normalizeRavoScriptLines,
  noteNameToMidi,
  SHORTEST_EDITED_PIECE_BEATS,
} from "@corvane/midi-shared";

/**
 * A clip's text with the lines that two people have changed in it, each without knowing of the other. Of a note
 * that both changed, each one's pitch, place, length or loudness is kept; where both changed the same of these, mine holds.
 */
export function mergeNotes(base: string, mine: string, theirs: string, meter: string): string {
  if (theirs === base || theirs === mine) return mine;
  if (mine === base) return theirs;
  const lines = { base: linesOf(base), mine: linesOf(mine), theirs: linesOf(theirs) };
  const removed = without(lines.base, lines.mine);
  const own = replacementsOf(lines.base, lines.mine);
  const replaced = replacementsOf(lines.base, lines.theirs, own);
  // Without an equal number of lines it is a guess: it may cost somebody's note only where mine takes its place.
  const [changed, likely] = [changedNotes(lines.base, lines.mine), changedNotes(lines.base, lines.theirs)];
  const theirVersion = (line: string) => replaced.get(line) ?? (changed.has(line) ? likely.get(line) : undefined);
  const goes = countLines([...removed, ...removed.flatMap((line) => theirVersion(line) ?? [])]);
  const joined = new Map(
    removed.flatMap((line) => {
      const myVersion = own.get(line) ?? changed.get(line);
      return myVersion ? [[myVersion, withTheirChanges(line, myVersion, theirVersion(line) ?? line)]] : [];
    }),
  );
  const added = without(lines.mine, lines.base).map((line) => joined.get(line) ?? line);

  const merged: string[] = [];
  for (const line of lines.theirs) {
    if (!take(goes, line)) merged.push(line);
    // What I put in the place of a line stands where that was.
    else merged.push(...added.splice(0, 1));
  }
  const lastLine = merged.findLastIndex((line) => line.trim() !== "");
  merged.splice(lastLine + 1, 0, ...added);
  // Notes that a text has left out until now mustn't come back.
  const isWhole = [mine, theirs].every((text) => normalizeRavoScript(text, meter) === text);
  return normalizeRavoScriptLines(merged.join("\n"), meter, isWhole ? SHORTEST_EDITED_PIECE_BEATS : undefined).source;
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
  const counts = countLines(others);
  return lines.filter((line) => !take(counts, line));
}

function countLines(lines: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const line of lines) counts.set(line, (counts.get(line) ?? 0) + 1);
  return counts;
}

function take(counts: Map<string, number>, line: string): boolean {
  const count = counts.get(line) ?? 0;
  if (count > 0) counts.set(line, count - 1);
  return count > 0;
}

/**
 * What became of single lines. `others` is what somebody else has made of them. An edit of many notes may put the text in
 * order of time, which it needn't have been in: then they are compared in that order.
 */
function replacementsOf(
  before: readonly string[],
  after: readonly string[],
  others?: ReadonlyMap<string, string>,
): ReadonlyMap<string, string> {
  const asWritten = replacementsInOrder(before, after, others);
  const inTime = replacementsInOrder(inOrderOfTime(before), inOrderOfTime(after), others);
  return inTime.size > asWritten.size ? inTime : asWritten;
}

/**
 * Of the lines between two that stayed, when as many are there as before. Where lines came or went too, nobody can say which
 * is which.
 */
function replacementsInOrder(
  before: readonly string[],
  after: readonly string[],
  others?: ReadonlyMap<string, string>,
): ReadonlyMap<string, string> {
  const [earlier, later] = [gapsBetween(before, after), gapsBetween(after, before)];
  const replaced = new Map<string, string>();
  if (earlier.kept.join("\n") !== later.kept.join("\n")) return replaced;
  for (const [index, gap] of earlier.gaps.entries()) {
    const next = later.gaps[index] ?? [];
    if (gap.length !== next.length) continue;
    const isPassage = isTransposed(gap, next);
    for (const [place, line] of gap.entries()) {
      const versions = [line, others?.get(line) ?? line];
      if (isPassage || versions.some((version) => canBeSameNote(version, next[place]!))) {
        replaced.set(line, next[place]!);
      }
    }
  }
  return replaced;
}

/** Notes played together come one after the other in each text, from the lowest on, whether or not they are quantized. */
const CHORD_BEATS = 0.25;

function inOrderOfTime(lines: readonly string[]): readonly string[] {
  const placed = lines.map((line) => {
    const [, bar = 0, beat = 0] = line.match(/@(\d+):([\d.]+)/) ?? [];
    return { line, bar: Number(bar), beat: Math.round(Number(beat) / CHORD_BEATS), pitch: pitchOf(line) };
  });
  return placed
    .sort((one, other) => one.bar - other.bar || one.beat - other.beat || one.pitch - other.pitch)
    .map(({ line }) => line);
}

const pitchOf = (line: string): number => noteNameToMidi(line.trim().split(/\s+/)[1] ?? "") ?? 0;

/** Whether most of several notes are as much higher or lower: then they are the same ones, also where each has moved. */
function isTransposed(lines: readonly string[], others: readonly string[]): boolean {
  const steps = Map.groupBy(lines.keys(), (index) => pitchOf(others[index]!) - pitchOf(lines[index]!));
  return lines.length > 1 && [...steps.values()].some((notes) => notes.length > lines.length / 2);
}

/** A note that differs in pitch and in place is rather a new one where another went: better one too many than one lost. */
function canBeSameNote(line: string, other: string): boolean {
  const [[kind, pitch, place], [otherKind, otherPitch, otherPlace]] = [wordsOf(line), wordsOf(other)];
  return kind !== "N:" || otherKind !== "N:" || pitch === otherPitch || place === otherPlace;
}

/** Lines that went, with one that came and is the same but for its place, its pitch or its length. */
function changedNotes(before: readonly string[], after: readonly string[]): ReadonlyMap<string, string> {
  const added = without(after, before);
  const places = Map.groupBy(
    added.flatMap((line, place) => withoutEachWord(line).map((rest) => ({ rest, place }))),
    ({ rest }) => rest,
  );
  const taken = new Set<number>();
  const changed = new Map<string, string>();
  for (const line of without(before, after)) {
    const alike = withoutEachWord(line).flatMap(
      (rest) => places.get(rest)?.find(({ place }) => !taken.has(place))?.place ?? [],
    );
    if (alike.length === 0) continue;
    const first = Math.min(...alike);
    taken.add(first);
    changed.set(line, added[first]!);
  }
  return changed;
}

/** Two lines that differ in one word have one of these in common. */
function withoutEachWord(line: string): string[] {
  const words = wordsOf(line);
  return words.map((_, index) => words.with(index, "").join(" "));
}

/** My version of a note, with what somebody else has changed of it and I haven't. */
function withTheirChanges(line: string, mine: string, theirs: string): string {
  const [before, own, others] = [wordsOf(line), wordsOf(mine), wordsOf(theirs)];
  if (![before, own, others].every(([kind]) => kind === "N:")) return mine;
  const length = Math.max(own.length, others.length);
  const words = Array.from({ length }, (_, index) => (own[index] === before[index] ? others[index] : own[index]));
  return words.filter((word) => word !== undefined).join(" ");
}

/** Bb4 and A#4 are one pitch: whoever moves a note by hand may write it anew. */
const wordsOf = (line: string): string[] =>
  line
    .trim()
    .split(/\s+/)
    .map((word) => {
      const pitch = noteNameToMidi(word);
      return pitch === null ? word : midiToNoteName(pitch);
    });

/** The lines that the others have too, and what stands before, between and after them. */
function gapsBetween(lines: readonly string[], others: readonly string[]) {
  const counts = countLines(others);
  const kept: string[] = [];
  const gaps: string[][] = [[]];
  for (const line of lines) {
    if (take(counts, line)) {
      kept.push(line);
      gaps.push([]);
    } else gaps.at(-1)!.push(line);
  }
  return { kept, gaps };
}
