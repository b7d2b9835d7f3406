import { normalizeRavoScript, resolveMeter, TEXT_ROUNDING_BEATS } from "@corvane/midi-shared";
import {
  areHardlyAny,
  barIn,
  findVersions,
  type Line,
  type Lines,
  LOOSE_BEATS,
  linesOf,
  readLines,
  type Versions,
} from "./mergedNotes.ts";
import { fewTexts } from "./takenBackNotes.ts";

type Bar = number | undefined;

/** Of all texts that are gone through together: more would take seconds. */
const MOST_LINES = 100_000;

/**
 * What taking an edit back comes to where others have replaced its notes since: there, what the edit had found stands alone,
 * and not together with theirs. `texts` are the notes as the edit had left them, as each later one did, where that is known,
 * and as they are now; `reached` is where it leads to take the edit back note by note. Nothing where that is right. What was
 * replaced is decided for each bar of this length.
 */
export function returnReplacedNotes(
  found: string,
  texts: readonly string[],
  reached: string,
  meter: string,
  beatsPerBar: number,
): string | undefined {
  const read = (text: string) => readLines(text, resolveMeter(meter));
  const barOf = barIn({ absoluteUnitsPerBar: beatsPerBar });
  const steps = fewTexts(texts, Math.min(50, MOST_LINES / linesOf(texts[0]!).length)).map(read);
  const [before, after, now, result] = [read(found), steps[0]!, steps.at(-1)!, read(reached)];
  const kept = traceLines(steps, barOf);
  const keptNow = new Set(kept.values());
  const ofOthers = now.filter((line) => !keptNow.has(line));
  if (ofOthers.length === 0) return undefined;

  const present = sureVersions(findVersions(before, now));
  // One or the other of their notes may be like one of these by chance.
  const isBack = (line: Line) => {
    const version = areHardlyAny(present.size, before.length) ? undefined : present.get(line);
    return version !== undefined && changedWays(line, version.line) < 2;
  };
  const left = sureVersions(versionsIn(before, after, barOf));
  const gone = before.filter((line) => !left.has(line) && !isBack(line));

  // How many of each begin in a bar, or sound there.
  const begin = (lines: Iterable<Line>) => countIn([...lines].map(barOf));
  const [written, still, own] = [begin(after), begin(kept.keys()), begin(ofOthers)];
  const sound = (lines: Lines) => countIn(lines.flatMap((line) => barsOf(line, beatsPerBar)));
  const [full, lost] = [sound(before), sound(gone)];
  const isCleared = areHardlyAny(kept.size, after.length);
  const isAllAnew = areHardlyAny(before.length - gone.length, before.length);
  const isAnew = (same: number, earlier: number, later: number) => same === 0 || 2 * same < Math.min(earlier, later);

  function isReplaced(bar: Bar): boolean {
    if (isCleared) return true;
    // Where the edit had left nothing, a note or two are only added.
    if (written(bar) === 0) return own(bar) > 1 && !areHardlyAny(own(bar), full(bar));
    return isAnew(still(bar), written(bar), still(bar) + own(bar));
  }
  function sourceOf(bar: Bar): Lines {
    if (own(bar) === 0) return isCleared && full(bar) > 0 ? before : result;
    if (!isReplaced(bar)) return result;
    if (lost(bar) === 0) return isCleared ? now : result;
    return isAllAnew || isAnew(full(bar) - lost(bar), full(bar), written(bar)) ? before : result;
  }
  const joinBars = (source: (bar: Bar) => Lines) => {
    const lines = [result, now, before].flatMap((each) => each.filter((line) => source(barOf(line)) === each));
    return normalizeRavoScript(lines.map(({ text }) => text).join("\n"), meter);
  };
  const joined = joinBars(sourceOf);
  if (haveSameLines(joined, texts.at(-1)!)) {
    // Nothing would be taken back: then what the edit had only changed comes back in the place of theirs, too.
    const asLeft = new Set(linesOf(texts[0]!));
    const changed = sound(before.filter((line) => !asLeft.has(line.text) && !isBack(line)));
    if (ofOthers.some((line) => changed(barOf(line)) > 0)) return joinBars((bar) => (changed(bar) > 0 ? before : now));
  }
  return haveSameLines(joined, reached) ? undefined : joined;
}

function countIn(places: readonly Bar[]): (bar: Bar) => number {
  const bars = Map.groupBy(places, (bar) => bar);
  return (bar) => bars.get(bar)?.length ?? 0;
}

const haveSameLines = (one: string, other: string) =>
  [one, other].map((text) => linesOf(text).sort().join("\n")).every((lines, _, [first]) => lines === first);

/** What is left of the first text's lines in the last one. */
function traceLines([first, ...later]: readonly Lines[], barOf: BarOf): ReadonlyMap<Line, Line> {
  let [kept, previous] = [new Map(first!.map((line) => [line, line])), first!];
  for (const lines of later) {
    const versions = versionsIn(previous, lines, barOf);
    const next = [...kept].map(([line, version]) => [line, versions.get(version)] as const);
    kept = new Map(next.flatMap(([line, version]) => (version && !version.isGuess ? [[line, version.line]] : [])));
    previous = lines;
  }
  return kept;
}

const sureVersions = (versions: Versions) =>
  new Map([...versions].filter(([, { isGuess, isAnother }]) => !isGuess && !isAnother));

type BarOf = (line: Line) => Bar;

/**
 * What has become of the lines in one edit, but for the bars that it has written anew. A hand changes some notes in one way,
 * adds some, or deletes some: where an edit did several of these and left hardly a note alone, likeness is chance.
 */
function versionsIn(before: Lines, after: Lines, barOf: BarOf): Versions {
  const versions = findVersions(before, after);
  const pairs = [...versions].map(([line, { line: version }]) => ({ line, version }));
  const count = (lines: Lines) => countIn(lines.map(barOf));
  const [earlier, later, paired] = [before, after, pairs.map(({ version }) => version)].map(count) as BarCounts;
  const same = count(pairs.flatMap(({ line, version }) => (changedWays(line, version) === 0 ? version : [])));
  const changed = count(pairs.flatMap(({ line, version }) => (changedWays(line, version) > 1 ? version : [])));
  const isAnew = (bar: Bar) =>
    2 * same(bar) < Math.min(earlier(bar), later(bar)) && (changed(bar) > 0 || paired(bar) < later(bar));
  return new Map([...versions].filter(([, { line }]) => !isAnew(barOf(line))));
}

type BarCounts = [earlier: BarCount, later: BarCount, paired: BarCount];
type BarCount = (bar: Bar) => number;

/** In how many ways a note differs: in its place, its length, or its loudness. One that is a little early is in its place. */
function changedWays({ note }: Line, { note: other }: Line): number {
  if (!note || !other) return 0;
  const isMoved = note.pitch !== other.pitch || Math.abs(note.startBeats - other.startBeats) > LOOSE_BEATS;
  const isLonger = Math.abs(note.durationBeats - other.durationBeats) > TEXT_ROUNDING_BEATS;
  return [isMoved, isLonger, note.velocity !== other.velocity].filter(Boolean).length;
}

/** The bar in which a note begins, and those of which it fills at least half. */
function barsOf({ note }: Line, beatsPerBar: number): Bar[] {
  if (!note) return [];
  const first = Math.floor((note.startBeats + LOOSE_BEATS) / beatsPerBar);
  const last = Math.max(first, Math.round((note.startBeats + note.durationBeats) / beatsPerBar) - 1);
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
