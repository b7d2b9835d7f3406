import { resolveMeter } from "@corvane/midi-shared";
import {
  barIn,
  FIELDS,
  isEqual,
  isSame,
  type Line,
  type Lines,
  type Note,
  normalizeJoined,
  writeNote,
} from "./mergedNotes.ts";
import { changeLine, findUsualChange, lineReader, traceLines } from "./tracedNotes.ts";

type Bar = number | undefined;
type Source = "found" | "now" | "both";

/**
 * Takes an edit back of which others have changed the notes since. `texts` are the notes as that edit had left them, as each
 * later one did, where that is known, and as they are now. Each bar that the edit had changed is as before, together with what
 * others have done there since, and with what was done to all notes. Where they have replaced the edit's notes, it is one or
 * the other.
 */
export function takeBackNotes(
  found: string,
  texts: readonly string[],
  meter: string,
  beatsPerBar = resolveMeter(meter).absoluteUnitsPerBar,
): string {
  // What somebody has changed once the edit was undone was no longer its work.
  if (texts.indexOf(found, 1) > 0) return texts.at(-1)!;
  const [edit, follow] = readEdit(found, texts[0]!, meter, beatsPerBar);
  return withoutEdit(fewTexts(texts, edit.after.length).slice(1).reduce(follow, edit));
}

/**
 * The same where nobody is asked: what others have written stays, and is all that is there where it is a part of its own. Of
 * their changes only the sum is known.
 */
export function takeBackBesideOthers(found: string, left: string, present: string, meter: string): string {
  if (present === left) return found;
  if (found === left || found === present) return present;
  const [edit, follow] = readEdit(found, left, meter, resolveMeter(meter).absoluteUnitsPerBar);
  return withoutEdit(follow(edit, present), true);
}

/** What would have been there instead of each of the texts, had the edit been taken back before. */
export function takeBackFromEach(found: string, texts: readonly string[], meter: string): readonly string[] {
  const undoneAt = texts.indexOf(found, 1);
  let [edit, follow] = readEdit(found, texts[0]!, meter, resolveMeter(meter).absoluteUnitsPerBar);
  const few = new Set(fewTexts(texts, edit.after.length));
  return texts.map((text, index) => {
    if (undoneAt > 0 && index >= undoneAt) return text;
    if (index > 0 && few.has(text)) edit = follow(edit, text);
    return withoutEdit(edit);
  });
}

/** An edit with what has become of its notes since. */
interface FollowedEdit {
  readonly found: string;
  readonly text: string;
  readonly meter: string;
  readonly beatsPerBar: number;
  readonly before: Lines;
  readonly after: Lines;
  /** What the edit has made of the notes that it had found. */
  readonly versions: ReadonlyMap<Line, Line>;
  /** Where the notes of both sides would be by now. */
  readonly places: ReadonlyMap<Line, Line>;
  /** What those that the edit had left have become. */
  readonly kept: ReadonlyMap<Line, Line>;
  readonly now: Lines;
  readonly wasAllChanged: boolean;
}

function readEdit(found: string, text: string, meter: string, beatsPerBar: number) {
  const barOf = barIn({ absoluteUnitsPerBar: beatsPerBar });
  const read = lineReader(meter);
  const [before, after] = [read(found), read(text)];
  const versions = traceLines(before, after, barOf);
  const changed = new Set(versions.values());
  const edit: FollowedEdit = {
    found,
    text,
    meter,
    beatsPerBar,
    before,
    after,
    versions,
    places: new Map([...before, ...after].map((line) => [line, line])),
    kept: new Map(after.map((line) => [line, line])),
    now: after,
    wasAllChanged: false,
  };
  const followOn = ({ places, kept, now, wasAllChanged }: FollowedEdit, text: string): FollowedEdit => {
    const next = read(text);
    const later = traceLines(now, next, barOf);
    const change = findUsualChange(now, later);
    const wereThere = [...kept].flatMap(([line, version]) => (changed.has(line) ? version : []));
    const bars = Map.groupBy(wereThere, barOf);
    const changes = new Map(
      Array.from(bars, ([bar, lines]) => [bar, lines.length > 1 ? findUsualChange(lines, later) : change]),
    );
    const placeNow = (place: Line) => {
      const bar = barOf(place);
      return changeLine(place, changes.has(bar) ? changes.get(bar) : change, meter);
    };
    return {
      ...edit,
      text,
      places: new Map(Array.from(places, ([line, place]) => [line, placeNow(place)])),
      kept: new Map([...kept].flatMap(([line, version]) => (later.has(version) ? [[line, later.get(version)!]] : []))),
      now: next,
      wasAllChanged: wasAllChanged || change !== undefined,
    };
  };
  const known = new Map([[text, edit]]);
  /** Who has gone back to an earlier text has undone what lay between. */
  const follow = (from: FollowedEdit, text: string): FollowedEdit => {
    const next = known.get(text) ?? followOn(from, text);
    known.set(text, next);
    return next;
  };
  return [edit, follow] as const;
}

function withoutEdit(edit: FollowedEdit, keepsOthers = false): string {
  const { before, after, versions, places, kept, now, wasAllChanged, meter, beatsPerBar } = edit;
  const barOf = barIn({ absoluteUnitsPerBar: beatsPerBar });
  const originals = new Map(Array.from(versions, ([line, version]) => [version, line]));
  const barNow = (line: Line) => barOf(places.get(originals.get(line) ?? line) ?? line);
  const linesIn = (lines: Iterable<Line>): ((bar: Bar) => Lines) => {
    const bars = Map.groupBy(lines, barNow);
    return (bar) => bars.get(bar) ?? [];
  };
  const asLeft = new Map(Array.from(kept, ([line, version]) => [version, line]));
  const [full, written, still] = [linesIn(before), linesIn(after), linesIn(kept.keys())];
  const [present, others] = [linesIn(now), linesIn(now.filter((line) => !asLeft.has(line)))];

  function isChanged(bar: Bar): boolean {
    const isLeft = (line: Line) => versions.has(line) && isSame(line, versions.get(line)!);
    return !full(bar).every(isLeft) || !written(bar).every((line) => originals.has(line));
  }
  /** Somebody has put the notes back by hand, or has written them again, perhaps louder. */
  const isBack = (bar: Bar) =>
    !wasAllChanged &&
    full(bar).every((line) => present(bar).some((other) => isSame(line, other) || isWrittenAgain(line, other))) &&
    still(bar).every((line) => full(bar).some((other) => isSame(kept.get(line)!, other)));
  const isWrittenAgain = ({ note }: Line, other: Line) =>
    !asLeft.has(other) &&
    note !== undefined &&
    FIELDS.every((field) => field === "velocity" || isEqual(note[field], other.note?.[field] ?? Number.NaN));
  const isHeldIn = (bar: number) =>
    [...kept.values()].some(({ note }) => {
      if (!note || note.startBeats >= bar * beatsPerBar) return false;
      return note.startBeats + note.durationBeats >= (bar + 0.5) * beatsPerBar;
    });
  const hasOtherPart = (bar: number) => others(bar).length > 1 && 4 * others(bar).length >= full(bar).length;
  function isReplaced(bar: number): boolean {
    const [own, left] = [others(bar).length, still(bar).length];
    // Where the edit had left nothing, a note or two are only added, as are any over what it holds there.
    if (written(bar).length === 0) return hasOtherPart(bar) && !isHeldIn(bar);
    return left === 0 || 2 * left < Math.min(written(bar).length, left + own);
  }
  function sourceOf(bar: Bar): Source {
    if (!isChanged(bar) || isBack(bar)) return "now";
    if (bar === undefined || !isReplaced(bar)) return "both";
    if (keepsOthers && hasOtherPart(bar)) return "now";
    if (2 * full(bar).filter((line) => !versions.has(line)).length > full(bar).length) return "found";
    return keepsOthers ? "both" : "now";
  }

  /**
   * The note as it was, with what others have made of it since. Where they have changed the same of it as the edit, that only
   * stays if the edit had changed the whole bar like this.
   */
  function join(original: Line, left: Line, present: Line): string {
    const place = places.get(original)!;
    const [was, wrote, back, there, now] = [original, left, place, places.get(left)!, present].map(({ note }) => note);
    if (!was || !wrote || !back || !there || !now) return present.text;
    const isTogether = changedTogether.has(barNow(original));
    const joined = (field: keyof Note) => {
      if (isEqual(was[field], wrote[field])) return now[field];
      // Nothing could be left of a length.
      return isTogether && field !== "durationBeats" ? back[field] + now[field] - there[field] : back[field];
    };
    const [pitch, startBeats, durationBeats, velocity] = FIELDS.map(joined) as [number, number, number, number];
    const note = { pitch, startBeats, durationBeats, velocity };
    const same = [present, place].find((line) => isSame({ text: "", note }, line));
    return same?.text ?? writeNote(note, Math.min(back.startBeats, now.startBeats), meter);
  }

  function joinBars(source: (bar: Bar) => Source): string {
    const lines = now.flatMap((line) => {
      const left = asLeft.get(line);
      const from = source(barNow(left ?? line));
      const isJoined = keepsOthers || from === "both";
      if (from === "now" || (isJoined && !left)) return line.text;
      const original = left && originals.get(left);
      return isJoined && original ? join(original, left, line) : [];
    });
    const back = before.filter((line) => {
      const [from, version] = [source(barNow(line)), versions.get(line)];
      const isThere = version && (from === "both" || (keepsOthers && kept.has(version)));
      return from !== "now" && !isThere;
    });
    lines.push(...back.map((line) => places.get(line)!.text));
    return normalizeJoined(lines, [edit.found, edit.text], meter);
  }
  const sources = new Map([...before, ...after].map((line) => [barNow(line), sourceOf(barNow(line))] as const));
  const changedTogether = new Set([...sources.keys()].filter((bar) => findUsualChange(full(bar), versions)));
  // Nothing would be taken back: then what the edit had only changed comes back in the place of theirs, too.
  if (!keepsOthers && [...sources.values()].every((source) => source === "now")) {
    for (const line of after) {
      const [bar, place] = [barNow(line), barOf(places.get(line)!)];
      if (full(bar).length === 0 || others(place).length === 0 || !isChanged(bar) || isBack(bar)) continue;
      sources.set(bar, "found").set(place, "found");
    }
  }
  return joinBars((bar) => sources.get(bar) ?? "now");
}

/** Of all texts that are gone through together: more would take seconds. */
const MOST_LINES = 400_000;

/** A long evening's edits of one clip needn't all be gone through. */
function fewTexts(texts: readonly string[], lines: number): readonly string[] {
  const step = Math.max(1, ((texts.length - 1) * lines) / MOST_LINES);
  return texts.filter((_, index) => index % step < 1 || index === texts.length - 1);
}
