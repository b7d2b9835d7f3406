import { MOST_NAMED, mergeNotes, normalizeHistoryMeter, notesWrittenBy } from "@corvane/agent";
import { normalizeRavoScript, parseRavoScript } from "@corvane/midi-shared";
import {
  type AudioClipStateV1,
  audioBeatsToSeconds,
  type ClipRecord,
  createAudioClipState,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  indexById,
  knownDuration,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  sourceWindowEnd,
  targetsOf,
  valuesEqual,
  withFittingFades,
} from "@corvane/project-ops";
import { afterOps, isAt, isUpTo } from "./carriedCuts.ts";
import { isSameTime, turnsForCuts } from "./heardSounds.ts";
import { doesNothing, isRedoTold, isUndoTold } from "./idleOperation.ts";
import { linesOf } from "./noteLines.ts";
import { haveSameContent } from "./remadeParts.ts";

// What clips would be without an edit: each edit is kept as what it did to the parts of a clip (put there, turned around its middle,
// slipped by so much, ended there), and all others are done again without it. A part is what no cut divides. It counts its own beats,
// which stay the same wherever it is put, so that an edit means the same whether an earlier one stands or not. Of notes, this is what
// their clips show; `notesHistory.ts` has what was written.

type Direction = 1 | -1;
type Settings = Omit<AudioClipStateV1, "sourceStartSeconds" | "sourceDurationSeconds" | "reversed">;

/** Which sound is heard at which of its beats. */
interface Line {
  /** The second at its beat 0, and where it goes from there. */
  readonly sound: number;
  readonly direction: Direction;
  /** The seconds in a beat. Notes are like a sound in which that is one. */
  readonly pace: number;
}

interface Part extends Line {
  readonly id: string;
  /** The clip that it was cut off. */
  readonly root: string;
  /** As its clip was first, for its name and its sound. */
  readonly clip: ClipRecord;
  readonly isThere: boolean;
  readonly trackId: string;
  /** Where its beat 0 lies in the song. */
  readonly at: number;
  readonly start: number;
  readonly end: number;
  readonly settings: Settings;
  /** The clip as which others have kept it of what was deleted or trimmed off: it was never one with what lies beside that. */
  readonly keptAs?: string;
}

/** Who hasn't `heard` yet that others have turned a recording around cuts and trims it as it was, and each part is turned by itself. */
type Deed = { readonly root: string; readonly ids: readonly string[] } & (
  | { readonly kind: "cut"; readonly beat: number; readonly clip: ClipRecord; readonly heard?: Direction }
  | { readonly kind: "start" | "end"; readonly beat: number; readonly heard?: Direction }
  | { readonly kind: "place"; readonly trackId: string; readonly at: number }
  | { readonly kind: "turn" }
  | { readonly kind: "slip"; readonly seconds: number }
  | { readonly kind: "set"; readonly settings: Partial<Settings> }
  | { readonly kind: "gone" | "back" }
  | { readonly kind: "kept"; readonly part: Omit<Part, "root"> }
  | { readonly kind: "made"; readonly part: Part }
);

interface Taken {
  readonly id: string;
  /** Absent while it waits. */
  readonly revision?: number;
  readonly isOwn: boolean;
  /** What it takes back or does again, if that is known. */
  readonly takesBack: readonly string[];
}

interface ClipEdit extends Omit<Taken, "takesBack"> {
  readonly deeds: readonly Deed[];
  /** The clips that they are about: of thousands of edits, most are about others. */
  readonly roots: ReadonlySet<string>;
  /** The clips of which nothing is told: it has made or ended their crossfades. */
  readonly joined: ReadonlySet<string>;
  /** The edits that it takes back, or does again. */
  readonly turns: readonly string[];
  /** Also what isn't told here: it has written notes, given a name, changed a track, or changed recordings at another tempo. */
  readonly hasDoneMore: boolean;
}

/** As far as it is known: what can't be followed is the end of it. */
export interface ClipHistory {
  readonly tempo: ProjectTempo;
  /** In which the notes are written. */
  readonly meter: string;
  /** The parts as the first of the edits found them. */
  readonly found: ReadonlyMap<string, Part>;
  /** The cuts between them. */
  readonly cuts: World["cuts"];
  /** The clips that have gone, as they were last. */
  readonly gone: ReadonlyMap<string, ClipRecord>;
  readonly edits: readonly ClipEdit[];
}

interface World {
  readonly tempo: ProjectTempo;
  readonly parts: Map<string, Part>;
  /** By the place in a clip, whether the cut there stands. */
  readonly cuts: Map<string, boolean>;
}

/** Parts that sound as one clip. */
type Run = readonly [Part, ...Part[]];
type Runs = ReadonlyMap<string, Run>;
type ClipsById = ReadonlyMap<string, ClipRecord>;

const MOST_KEPT = 1000;
/** Of the oldest, as they are more than that. */
const DROPPED_AT_ONCE = 100;
/** For each that is tried, all others are done again. */
const MOST_TRIED = 20;

export const emptyHistory = ({ project }: Pick<EngineProjectSnapshot, "project">): ClipHistory => {
  const meter = normalizeHistoryMeter(project.timeSignature);
  return { tempo: project.tempo, meter, found: new Map(), cuts: new Map(), gone: new Map(), edits: [] };
};

export function withEdit(
  known: ClipHistory,
  sides: readonly [EngineProjectSnapshot, EngineProjectSnapshot],
  ops: readonly ProjectOperation[],
  taken: Taken,
): ClipHistory {
  const history = withDeeds(withoutOldest(known), sides, ops, taken);
  const gone = [...clipsChanged(...sides).values()].flatMap((clip) => {
    if (findClip(sides[1], clip.id)) return [];
    // Who takes notes back in a clip that goes tells others so first.
    const written = ops.flatMap((op) => notesWrittenBy(op) ?? []).findLast(({ clipId }) => clipId === clip.id);
    return { ...clip, ravoscript: written?.text ?? clip.ravoscript };
  });
  return gone.length > 0 ? { ...history, gone: new Map([...history.gone, ...indexById(gone)]) } : history;
}

/** The others go on from what those have come to. */
function withoutOldest(history: ClipHistory): ClipHistory {
  const { edits } = history;
  if (edits.length <= MOST_KEPT) return history;
  const { parts, cuts } = goOn(worldBefore(history), edits.slice(0, DROPPED_AT_ONCE), editsOff(history));
  return { ...history, found: parts, cuts, edits: edits.slice(DROPPED_AT_ONCE) };
}

function withDeeds(
  history: ClipHistory,
  [before, after]: readonly [EngineProjectSnapshot, EngineProjectSnapshot],
  ops: readonly ProjectOperation[],
  taken: Taken,
): ClipHistory {
  const { takesBack, ...edit } = taken;
  const isNamed = edit.isOwn || takesBack.length > 0;
  const empty = emptyHistory(after);
  if (history.meter !== empty.meter) return empty;
  if (history.tempo !== empty.tempo) return atTempo(history, empty.tempo);
  const [was, is] = [clipsChanged(before, after), clipsChanged(after, before)];
  const changed = [...new Set([...was.keys(), ...is.keys()])];
  if (changed.length === 0) {
    if (!isUndoTold(ops)) return history;
    const isRedo = isRedoTold(ops);
    const turned = editsBehind(history, isNamed ? takesBack : findHidden(history, isRedo));
    return turned.length > 0 && areOff(history, turned) === isRedo ? withTurned(history, edit, turned) : history;
  }
  const roots = rootsOf(history, changed);
  const known = withFound(history, [...was.values()], roots);
  if (!known) {
    return history.edits.length > 0 ? withDeeds(emptyHistory(before), [before, after], ops, taken) : history;
  }
  // Of crossfades it tells nothing: who has only made one has taken nothing back.
  const isAsKnown = !isNamed && isLike(runsOf(worldOf(known, [], roots)), is, changed);
  const unnamed = isAsKnown ? [] : findTakenBack(known, roots).map((id) => [id]);
  const likely = isNamed ? [editsBehind(known, takesBack)] : unnamed;
  const clips = likely.some((ids) => ids.length > 0) ? clipsById(after) : is;
  const replay = replayer(known, new Set(likely.flat()));
  const turned = likely.find((ids) => ids.length > 0 && leadsTo(known, ids, clips, changed, replay));
  if (turned) return withTurned(known, edit, turned);
  // What others had deleted or trimmed off can come back in a new clip.
  const isMade = ops.some(({ type }) => type === "clip.create");
  const world = worldOf(known, [], isMade ? undefined : roots);
  const touched = new Set([...changed, ...ops.flatMap(targetsOf).map(({ id }) => id)]);
  const found = { ...before, clips: before.clips.filter(({ id }) => touched.has(id)) };
  const deeds = deedsOf(world, found, withCuts(found, ops));
  const cutOff = new Map(deeds.flatMap((deed) => (deed.kind === "cut" ? [[deed.clip.id, deed.clip] as const] : [])));
  const isChangedInside = [...touched].some((id) => {
    const earlier = findClip(before, id) ?? history.gone.get(id) ?? cutOff.get(id);
    const later = findClip(after, id);
    return earlier !== undefined && later !== undefined && !hasSameInside(earlier, later);
  });
  const hasDoneMore = isChangedInside || ops.some((op) => !isOfClips(op) && !doesNothing(op));
  const told = new Set(deeds.map(({ root }) => root));
  const own = { ...edit, deeds, roots: told, joined: rootsOf(known, changed).difference(told), turns: [], hasDoneMore };
  const reached = { ...known, edits: [...known.edits, own] };
  const runs = runsOf(worldOf(reached, [], roots.union(own.roots)));
  return isLike(runs, is, changed) ? reached : empty;
}

function withTurned(history: ClipHistory, edit: Omit<Taken, "takesBack">, turns: readonly string[]): ClipHistory {
  const none = new Set<string>();
  const undo = { ...edit, deeds: [], roots: none, joined: none, turns, hasDoneMore: false };
  return { ...history, edits: [...history.edits, undo] };
}

/**
 * What others mean whose undo names no edit, as those of earlier versions do: their last one that stands, or was taken back, and
 * without which, or with it again, the clips would be the same.
 */
function findHidden(history: ClipHistory, isRedo: boolean): readonly string[] {
  const off = editsOff(history);
  const edits = new Map(history.edits.map((edit) => [edit.id, edit]));
  const ids = isRedo ? [...off] : [...edits.keys()].filter((id) => !off.has(id));
  const likely = ids.flatMap((id) => edits.get(id) ?? []).filter(({ isOwn, deeds }) => !isOwn && deeds.length > 0);
  const tried = likely.slice(-MOST_TRIED).reverse();
  const found = tried.find(({ id, roots }) => {
    const [was, is] = [[], [id]].map((turns) => runsOf(worldOf(history, turns, roots)));
    return was!.size === is!.size && [...was!].every(([id, run]) => is!.has(id) && isSameRun(run, is!.get(id)!));
  });
  return found ? [found.id] : [];
}

const isSameRun = (one: Run, other: Run): boolean => isSameClip(one, clipOf(other, other[0].clip));

export const isOfClips = ({ type }: ProjectOperation): boolean => type.startsWith("clip.");

/** Recordings have other beats then. */
function atTempo({ found, cuts, edits, ...history }: ClipHistory, tempo: ProjectTempo): ClipHistory {
  const made = edits.flatMap(({ deeds }) => deeds.flatMap((deed) => (deed.kind === "made" ? deed.part : [])));
  const sounds = new Set([...found.values(), ...made].flatMap(({ id, clip }) => (clip.asset ? id : [])));
  return {
    ...history,
    tempo,
    found: new Map([...found].filter(([id]) => !sounds.has(id))),
    cuts: new Map([...cuts].filter(([place]) => !sounds.has(rootIn(place)))),
    edits: edits.map((edit) => ({
      ...edit,
      deeds: edit.deeds.filter(({ root }) => !sounds.has(root)),
      roots: edit.roots.difference(sounds),
      hasDoneMore: edit.hasDoneMore || !edit.roots.isDisjointFrom(sounds),
    })),
  };
}

/** Those that don't show the same in the other snapshot, whatever their notes. */
function clipsChanged({ clips }: EngineProjectSnapshot, other: EngineProjectSnapshot): ClipsById {
  const known = new Set(other.clips);
  const changed = clips.filter((clip) => !known.has(clip));
  const others = indexById(
    selectById(
      other.clips,
      changed.map(({ id }) => id),
    ),
  );
  return clipsById({ clips: changed.filter((clip) => !isShownAlike(clip, others.get(clip.id))) });
}

/** Of that, no history is kept here. */
const hasSameInside = (clip: ClipRecord, other: ClipRecord): boolean =>
  clip.name === other.name && clip.ravoscript === other.ravoscript && clip.asset?.assetId === other.asset?.assetId;

const isShownAlike = (clip: ClipRecord, other: ClipRecord | undefined): boolean =>
  other !== undefined &&
  clip.trackId === other.trackId &&
  clip.startBeat === other.startBeat &&
  valuesEqual(soundOf(clip), soundOf(other));

/**
 * The edits that others may have taken back without naming them, the likeliest first. Nothing tells such an undo, but that it leads to
 * what would be without one of their edits; by hand, they take back one that was made here as well.
 */
function findTakenBack(history: ClipHistory, roots: ReadonlySet<string>): readonly string[] {
  const edits = history.edits.filter((edit) => roots.isSubsetOf(edit.roots));
  const off = editsOff(history);
  // An undo goes back from the last edit that stands, a redo from what was taken back last.
  const standing = edits.flatMap(({ id }) => (off.has(id) ? [] : id));
  const tried = new Set([standing, [...off]].flatMap((ids) => ids.slice(-MOST_TRIED)));
  // What was undone here, nobody else does again: they have put a clip in the same place.
  const turnedHere = new Map(history.edits.flatMap(({ turns, isOwn }) => turns.map((id) => [id, isOwn] as const)));
  const isLeftOff = ({ id, isOwn }: ClipEdit) => isOwn && off.has(id) && turnedHere.get(id) === true;
  const found = edits.filter((edit) => tried.has(edit.id) && !isLeftOff(edit)).reverse();
  return [...found.filter(({ isOwn }) => !isOwn), ...found.filter(({ isOwn }) => isOwn)].map(({ id }) => id);
}

const clipsById = ({ clips }: Pick<EngineProjectSnapshot, "clips">): ClipsById =>
  indexById(clips.filter(({ asset, audioState }) => audioState || !asset));

/** Undefined where a clip isn't as the history has left it. */
function withFound(
  history: ClipHistory,
  clips: readonly ClipRecord[],
  roots: ReadonlySet<string>,
): ClipHistory | undefined {
  const world = worldOf(history, [], roots);
  const runs = runsOf(world);
  const found = new Map<string, Part>();
  for (const clip of clips) {
    const run = runs.get(clip.id);
    if (run ? !isSameClip(run, clip) : world.parts.has(clip.id)) return undefined;
    if (!run) found.set(clip.id, partOf(clip, world));
  }
  return found.size > 0 ? { ...history, found: new Map([...history.found, ...found]) } : history;
}

/** The clips that these were cut off, or themselves. */
export function rootsOf(
  { found, edits }: Pick<ClipHistory, "found" | "edits">,
  clipIds: readonly string[],
): ReadonlySet<string> {
  const roots = new Map(clipIds.map((id) => [id, found.get(id)?.root ?? id]));
  for (const { deeds } of edits) {
    for (const deed of deeds) {
      const made = deed.kind === "cut" ? deed.clip.id : deed.kind === "kept" ? deed.part.id : "";
      if (roots.has(made)) roots.set(made, deed.root);
    }
  }
  return new Set(roots.values());
}

/** Who undoes an undo does again what that took back. */
function editsBehind({ edits }: ClipHistory, ids: readonly string[]): readonly string[] {
  const found = edits.filter(({ id }) => ids.includes(id));
  return [...new Set(found.flatMap(({ id, turns }) => (turns.length > 0 ? turns : id)))];
}

/** Whether the clips, of which these have changed, are what they would be without the edits, or with them again. */
function leadsTo(
  history: ClipHistory,
  turns: readonly string[],
  clips: ClipsById,
  changed: readonly string[],
  replay: Replay,
): boolean {
  const edits = history.edits.filter(({ id }) => turns.includes(id));
  const touched = new Set(edits.flatMap((edit) => [...edit.roots]));
  if (!rootsOf(history, changed).isSubsetOf(touched)) return false;
  const after = runsOf(replay(turns, touched));
  const isReached = (ids: Iterable<string>) => isLike(after, clips, [...ids]);
  // One that is back and that neither has is somebody's new work in what was deleted.
  return isReached(after.keys()) && isReached(runsOf(replay([], touched)).keys()) && isReached(changed);
}

function isLike(runs: Runs, clips: ClipsById, ids: readonly string[]): boolean {
  return ids.every((id) => {
    const [run, clip] = [runs.get(id), clips.get(id)];
    return run && clip ? isSameClip(run, clip) : !run && !clip;
  });
}

function editsOff({ edits }: ClipHistory, turns: readonly string[] = []): ReadonlySet<string> {
  const off = new Set<string>();
  for (const id of [...edits.flatMap((edit) => edit.turns), ...turns]) if (!off.delete(id)) off.add(id);
  return off;
}

/** The parts as the edits leave them, of which these are turned over: left out, or done again. */
const worldOf = (history: ClipHistory, turns: readonly string[] = [], roots?: ReadonlySet<string>): World =>
  goOn(worldBefore(history, roots), history.edits, editsOff(history, turns), roots);

const worldBefore = (history: ClipHistory, roots?: ReadonlySet<string>): World => ({
  tempo: history.tempo,
  parts: roots ? new Map(selectFound(history, roots)) : new Map(history.found),
  cuts: new Map(history.cuts),
});

function goOn(
  { tempo, parts, cuts }: World,
  edits: readonly ClipEdit[],
  off: ReadonlySet<string>,
  roots?: ReadonlySet<string>,
): World {
  const world = { tempo, parts: new Map(parts), cuts: new Map(cuts) };
  for (const { id, deeds, roots: own } of edits) {
    if (roots?.isDisjointFrom(own)) continue;
    for (const deed of deeds) if (!roots || roots.has(deed.root)) doAgain(world, deed, !off.has(id));
  }
  return world;
}

type Replay = (turns: readonly string[], roots: ReadonlySet<string>) => World;

/** The same for some of the `tried` edits after the other: what comes before all of these is done only once. */
function replayer(history: ClipHistory, tried: ReadonlySet<string>): Replay {
  const first = history.edits.findIndex(({ id }) => tried.has(id));
  const [earlier, later] = [history.edits.slice(0, first), history.edits.slice(first)];
  const worlds = new Map<string, World>();
  return (turns, roots) => {
    const key = [...roots].join();
    const before = worlds.get(key) ?? goOn(worldBefore(history, roots), earlier, editsOff(history), roots);
    worlds.set(key, before);
    return goOn(before, later, editsOff(history, turns), roots);
  };
}

const selectFound = ({ found }: ClipHistory, roots: ReadonlySet<string>) =>
  [...found].filter(([, { root }]) => roots.has(root));

const placeIn = (root: string, beat: number) => `${root} ${beat.toFixed(3)}`;
const rootIn = (place: string) => place.slice(0, place.indexOf(" "));

/** A cut that doesn't stand still tells the parts apart, for what was done to one of them since. */
function doAgain(world: World, deed: Deed, stands: boolean): void {
  const { parts, cuts } = world;
  const own = deed.ids.flatMap((id) => parts.get(id) ?? []).sort((one, other) => one.start - other.start);
  const turned = (part: Part, middle: number): Part => ({ ...part, ...turnedAbout(part, middle) });
  const shownIn = (part: Part) => turned(part, (part.start + part.end) / 2);
  const show = (part: Part, fields: Partial<Part>, heard = part.direction) =>
    stands && heard !== part.direction ? shownIn({ ...shownIn(part), ...fields }) : { ...part, ...fields };
  const put = (part: Part) => parts.set(part.id, part);

  if (deed.kind === "cut") {
    const { root, beat, clip, heard } = deed;
    // Where a cut was undone, the next one makes another clip of the same part.
    const cutBefore = own.slice(1).find(({ start }) => isAt(start, beat));
    const isAcross = ({ start, end }: Part) => start < beat && beat < end;
    const part = cutBefore ?? own.find(isAcross) ?? own.findLast(({ start }) => start < beat);
    if (!part) return;
    const place = placeIn(root, beat);
    cuts.set(place, stands || cuts.get(place) === true);
    if (cutBefore) {
      parts.delete(cutBefore.id);
      put({ ...cutBefore, id: clip.id, clip });
      return;
    }
    put(show(part, { end: Math.min(part.end, beat), settings: { ...part.settings, fadeOutSeconds: 0 } }, heard));
    put(show(part, { id: clip.id, clip, start: beat, settings: { ...part.settings, fadeInSeconds: 0 } }, heard));
    return;
  }
  if (!stands) return;
  if (deed.kind === "made") {
    put(deed.part);
    return;
  }
  const [first, last] = [own.find(({ isThere }) => isThere), own.findLast(({ isThere }) => isThere)];
  for (const part of own) {
    switch (deed.kind) {
      case "kept":
        put({ ...deed.part, root: deed.root });
        break;
      case "place":
        put({ ...part, trackId: deed.trackId, at: deed.at });
        break;
      case "turn":
        // What has been trimmed off before may be there again: it is of the same seconds that go backwards then.
        put(turned(part, (own[0]!.start + own.at(-1)!.end) / 2));
        break;
      case "slip":
        put({ ...part, sound: part.sound + deed.seconds });
        break;
      case "gone":
      case "back":
        put({ ...part, isThere: deed.kind === "back" });
        break;
      case "end":
        if (deed.beat <= part.start) put({ ...part, end: part.start });
        else if (part === last || part.end > deed.beat) put(show(part, { end: deed.beat }, deed.heard));
        break;
      case "start":
        if (deed.beat >= part.end) put({ ...part, start: part.end });
        else if (part === first || part.start < deed.beat) put(show(part, { start: deed.beat }, deed.heard));
        break;
      case "set": {
        const { fadeInSeconds, fadeOutSeconds } = part.settings;
        const inner = { ...(part !== first && { fadeInSeconds }), ...(part !== last && { fadeOutSeconds }) };
        put({ ...part, settings: { ...part.settings, ...deed.settings, ...inner } });
      }
    }
  }
}

const turnedAbout = ({ sound, direction, pace }: Line, middle: number): Line => {
  return { sound: sound + 2 * direction * pace * middle, direction: direction > 0 ? -1 : 1, pace };
};

const soundAt = ({ sound, direction, pace }: Line, beat: number) => sound + direction * pace * beat;

function isInSound(part: Part): boolean {
  const sounds = [part.start, part.end].map((beat) => soundAt(part, beat));
  return (
    Math.min(...sounds) > -1e-6 &&
    Math.max(...sounds) < (knownDuration(part.clip.asset) ?? Number.POSITIVE_INFINITY) + 1e-6
  );
}

const soundOf = ({ audioState, lengthBeats, contentOffsetBeats }: ClipRecord): AudioClipStateV1 =>
  audioState ?? {
    ...createAudioClipState({ durationSeconds: lengthBeats }),
    sourceStartSeconds: contentOffsetBeats,
  };

/** The second of its sound with which a clip begins. */
function firstSoundOf(clip: ClipRecord): number {
  const sound = soundOf(clip);
  return sound.reversed ? sourceWindowEnd(sound) : sound.sourceStartSeconds;
}

function settingsOf(clip: ClipRecord): Settings {
  const {
    sourceStartSeconds: _start,
    sourceDurationSeconds: _duration,
    reversed: _reversed,
    ...settings
  } = soundOf(clip);
  return settings;
}

function partOf(clip: ClipRecord, { tempo }: Pick<World, "tempo">): Part {
  const { id, trackId, startBeat, lengthBeats, audioState } = clip;
  const direction = audioState?.reversed ? -1 : 1;
  const pace = audioState ? audioBeatsToSeconds(1, tempo) : 1;
  return {
    id,
    root: id,
    clip,
    isThere: true,
    trackId,
    at: 0,
    start: startBeat,
    end: startBeat + lengthBeats,
    sound: firstSoundOf(clip) - direction * pace * startBeat,
    direction,
    pace,
    settings: settingsOf(clip),
  };
}

/** All of it was trimmed off. The part before it may have been drawn out over its place since. */
const isEmpty = ({ start, end }: Part): boolean => isUpTo(end, start);

/** By the ids of their clips. */
function runsOf({ parts, cuts }: World): Runs {
  const order = new Map([...parts.keys()].map((id, index) => [id, index]));
  const shown = [...parts.values()]
    .filter((part) => !isEmpty(part))
    .sort((one, other) => order.get(one.root)! - order.get(other.root)! || one.start - other.start);
  const isAlike = (one: Part, other: Part) =>
    one.trackId === other.trackId &&
    isAt(one.at, other.at) &&
    one.direction === other.direction &&
    isSameTime(one.sound, other.sound) &&
    one.settings.gainDb === other.settings.gainDb;
  // Who undoes a cut gets all of the clip back, also what others have deleted since.
  const isJoined = (run: readonly Part[], part: Part) =>
    run[0]!.root === part.root &&
    isAt(run.at(-1)!.end, part.start) &&
    cuts.get(placeIn(part.root, part.start)) === false &&
    run.at(-1)!.keptAs === part.keptAs &&
    (!part.isThere || isAlike(run[0]!, part));
  const runs: [Part, ...Part[]][] = [];
  for (const part of shown) {
    const run = runs.at(-1);
    if (run && isJoined(run, part)) run.push(part);
    else if (part.isThere) runs.push([part]);
  }
  return new Map(runs.map((run) => [run[0].id, run]));
}

/** The clip as the run has it. */
function clipOf(run: Run, clip: ClipRecord): ClipRecord {
  const [first, last] = [run[0], run.at(-1)!];
  const [from, to] = [soundAt(first, first.start), soundAt(first, last.end)];
  const [startBeat, lengthBeats] = [first.start + first.at, last.end - first.start];
  const placed = { ...clip, trackId: first.trackId, startBeat, lengthBeats };
  if (!clip.audioState) return { ...placed, contentOffsetBeats: Math.max(0, from) };
  const audioState = withFittingFades({
    ...first.settings,
    fadeOutSeconds: last.settings.fadeOutSeconds,
    sourceStartSeconds: Math.min(from, to),
    sourceDurationSeconds: Math.abs(to - from),
    reversed: first.direction < 0,
  });
  return { ...placed, audioState };
}

function isSameClip(run: Run, clip: ClipRecord): boolean {
  const own = clipOf(run, clip);
  const [one, other] = [soundOf(own), soundOf(clip)];
  return (
    own.trackId === clip.trackId &&
    isAt(own.startBeat, clip.startBeat) &&
    isAt(own.startBeat + own.lengthBeats, clip.startBeat + clip.lengthBeats) &&
    isSameTime(one.sourceStartSeconds, other.sourceStartSeconds) &&
    isSameTime(sourceWindowEnd(one), sourceWindowEnd(other)) &&
    one.reversed === other.reversed &&
    one.gainDb === other.gainDb &&
    isSameTime(one.fadeInSeconds, other.fadeInSeconds) &&
    isSameTime(one.fadeOutSeconds, other.fadeOutSeconds)
  );
}

/** What the operations do, one after the other, and does it in the world. */
function deedsOf(world: World, found: EngineProjectSnapshot, ops: readonly ProjectOperation[]): readonly Deed[] {
  const deeds: Deed[] = [];
  const add = (deed: Deed) => {
    deeds.push(deed);
    doAgain(world, deed, true);
  };
  const unheard = turnsForCuts(ops);
  let before = found;
  let index = 0;
  while (index < ops.length) {
    const op = ops[index]!;
    const count = unheard.has(op) ? 1 : countAtOnce(ops, index, unheard);
    const after = afterOps(before, ops.slice(index, index + count));
    const [was, is] = [clipsById(before), clipsById(after)];
    const [previous, next] = [ops[index - 1], ops[index + count]];
    before = after;
    index += count;
    if (unheard.has(op)) continue;
    const runs = runsOf(world);
    const clip = op.type === "clip.split" ? is.get(op.createdClipId) : undefined;
    const cut = op.type === "clip.split" ? runs.get(op.clipId) : undefined;
    if (op.type === "clip.split" && clip && cut) {
      const { root, at, direction } = cut[0];
      const heard = previous !== undefined && unheard.has(previous) && ({ heard: direction > 0 ? -1 : 1 } as const);
      add({ ...about(cut), root, kind: "cut", beat: op.splitBeat - at, clip, ...heard });
      continue;
    }
    for (const id of was.keys()) {
      const run = is.has(id) ? undefined : runs.get(id);
      if (run) add({ ...about(run), kind: "gone" });
    }
    for (const [id, clip] of is) {
      const earlier = was.get(id);
      const part = world.parts.get(id);
      if (earlier === clip) continue;
      if (!earlier && !part) {
        add(makingOf(partOf(clip, world), world, op.type === "clip.create" && doesNothing(next)));
        continue;
      }
      const run = earlier ? runs.get(id) : part && ([part] as const);
      if (!run) continue;
      if (!earlier) add({ ...about(run), kind: "back" });
      for (const deed of changesOf(run, clip)) add(deed);
    }
  }
  return deeds;
}

/** A cut that was undone and done again comes as a shorter clip and a new one with its end. */
function withCuts(found: EngineProjectSnapshot, ops: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const madeIds = new Set(ops.flatMap((op) => (op.type === "clip.create" ? (op.clip.id ?? []) : [])));
  const made = madeIds.size > 0 ? afterOps(found, ops).clips.filter(({ id }) => madeIds.has(id)) : [];
  const cuts = new Map<string, ProjectOperation>();
  let reached = found;
  for (const clip of made.toSorted((one, other) => other.startBeat - one.startBeat)) {
    const { id: createdClipId, startBeat: splitBeat } = clip;
    const source = reached.clips.find(
      ({ trackId, startBeat, lengthBeats }) =>
        trackId === clip.trackId && startBeat < splitBeat && splitBeat < startBeat + lengthBeats,
    );
    if (!source) continue;
    const cut = { type: "clip.split", clipId: source.id, splitBeat, createdClipId } as const;
    const after = afterOps(reached, [cut]);
    const end = findClip(after, createdClipId);
    const isSame =
      end &&
      end.audioState?.reversed === clip.audioState?.reversed &&
      haveSameContent(end, clip) &&
      isAt(end.lengthBeats, clip.lengthBeats) &&
      isSameTime(firstSoundOf(end), firstSoundOf(clip));
    if (!isSame) continue;
    cuts.set(createdClipId, cut);
    reached = after;
  }
  return [...cuts.values(), ...ops.filter((op) => op.type !== "clip.create" || !cuts.has(op.clip.id!))];
}

/** How many operations, from that one on, each change another clip: thousands may be moved together. */
function countAtOnce(ops: readonly ProjectOperation[], start: number, unheard: ReadonlySet<ProjectOperation>): number {
  const changed = new Set<string>();
  for (const op of ops.slice(start)) {
    const isChange = op.type === "clip.update" || op.type === "clip.move" || op.type === "clip.delete";
    if (!isChange || unheard.has(op) || changed.has(op.clipId)) break;
    changed.add(op.clipId);
  }
  return Math.max(1, changed.size);
}

const about = (run: Run) => ({ root: run[0].root, ids: run.map(({ id }) => id) });

/** A new clip can be what somebody has kept of a recording that others had deleted or trimmed meanwhile. */
function makingOf(part: Part, world: World, isKnownPart: boolean): Deed {
  const all = [...world.parts.values()].filter(({ clip }) => haveSameContent(clip, part.clip));
  for (const source of all) {
    const kept = keptOf(source, part);
    const isInPlace =
      isAt(kept.at, source.at) && part.trackId === source.trackId && part.direction === source.direction;
    if (!isKnownPart && !isInPlace) continue;
    const isHidden = all.every(
      (other) =>
        other.root !== source.root ||
        !other.isThere ||
        isEmpty(other) ||
        isUpTo(kept.end, other.start) ||
        isUpTo(other.end, kept.start),
    );
    if (isHidden) return { ...about([source]), kind: "kept", part: kept };
  }
  return { root: part.id, ids: [], kind: "made", part };
}

/** The part in the beats of its source. */
function keptOf(source: Part, part: Part): Omit<Part, "root"> {
  const beats = [part.start, part.end].map(
    (beat) => (soundAt(part, beat) - source.sound) / (source.direction * source.pace),
  );
  const [start, end] = [Math.min(...beats), Math.max(...beats)];
  const { sound, direction } = part.direction === source.direction ? source : turnedAbout(source, (start + end) / 2);
  const { root: _root, ...fields } = part;
  return { ...fields, at: part.start - start, start, end, sound, direction, keptAs: part.id };
}

function changesOf(run: Run, clip: ClipRecord): readonly Deed[] {
  const own = about(run);
  const deeds: Deed[] = [];
  const { at, trackId, start, settings: found } = run[0];
  const { end, settings: foundLast } = run.at(-1)!;
  const middle = (start + end) / 2;
  let line: Line = run[0];
  if (line.direction < 0 !== soundOf(clip).reversed) {
    deeds.push({ ...own, kind: "turn" });
    line = turnedAbout(line, middle);
  }
  const [first, last] = [clip.startBeat - at, clip.startBeat - at + clip.lengthBeats];
  const slip = firstSoundOf(clip) - soundAt(line, first);
  let moved = at;
  let heard: { readonly heard?: Direction } = {};
  if (!isSameTime(slip, 0)) {
    const asHeard = turnedAbout(line, middle);
    const shown = turnedAbout(asHeard, (first + last) / 2);
    const isTrimmed = !!clip.audioState && isAt(first, start) !== isAt(last, end);
    if (isTrimmed && isSameTime(firstSoundOf(clip), soundAt(shown, first))) heard = { heard: asHeard.direction };
    else if (isAt(first, start) && isAt(last, end)) deeds.push({ ...own, kind: "slip", seconds: slip });
    else moved -= slip / (line.direction * line.pace);
  }
  if (!isAt(moved, at) || clip.trackId !== trackId) {
    deeds.push({ ...own, kind: "place", trackId: clip.trackId, at: moved });
  }
  const [from, to] = [first + at - moved, last + at - moved];
  if (!isAt(from, start)) deeds.push({ ...own, kind: "start", beat: from, ...heard });
  if (!isAt(to, end)) deeds.push({ ...own, kind: "end", beat: to, ...heard });
  const was: Readonly<Record<string, unknown>> = { ...found, fadeOutSeconds: foundLast.fadeOutSeconds };
  const set = Object.entries(settingsOf(clip)).filter(([name, value]) => !valuesEqual(was[name], value));
  if (set.length > 0) deeds.push({ ...own, kind: "set", settings: Object.fromEntries(set) });
  return deeds;
}

type Clips = Readonly<Record<string, ClipRecord>>;

export interface TurnedEdits {
  /** The clips that change, as they are and as they would be. */
  readonly from: Clips;
  readonly to: Clips;
  /** How many clips stay as they are, since others have changed the same. */
  readonly leftCount: number;
}

/** Whether others have changed what the edits have, or written in these clips. */
export function haveOthersChanged(
  history: ClipHistory,
  ids: readonly string[],
  writtenByOthers: readonly string[],
): boolean {
  const rootsBehind = (edits: readonly string[]) =>
    new Set(history.edits.flatMap(({ id, roots }) => (edits.includes(id) ? [...roots] : [])));
  const own = rootsBehind(editsBehind(history, ids));
  return (
    !own.isDisjointFrom(rootsOf(history, writtenByOthers)) ||
    history.edits.some(({ isOwn, roots, joined, turns }) => {
      return !isOwn && !own.isDisjointFrom(roots.union(joined).union(rootsBehind(turns)));
    })
  );
}

/** Whether the last of these edits has left them undone: who turns them over does them again. */
export function wereOff(history: ClipHistory, ids: readonly string[]): boolean {
  const last = history.edits.findLastIndex(({ id }) => ids.includes(id));
  return areOff({ ...history, edits: history.edits.slice(0, last + 1) }, ids);
}

/** Whether others can be told of an undo or redo that changes nothing: it names its edits. */
export const canBeTold = (history: ClipHistory, ids: readonly string[]): boolean => {
  const { length } = editsBehind(history, ids);
  return length > 0 && length <= MOST_NAMED;
};

export function areOff(history: ClipHistory, ids: readonly string[]): boolean {
  const off = editsOff(history);
  const edits = editsBehind(history, ids);
  return edits.length > 0 && edits.every((id) => off.has(id));
}

/** The clips that others had deleted, and that are there again because of these edits. */
export function broughtBackBy(history: ClipHistory, ids: readonly string[]): ReadonlySet<string> {
  const behind = editsBehind(history, ids);
  const deeds = history.edits.flatMap((edit) => (behind.includes(edit.id) ? edit.deeds : []));
  return new Set(deeds.flatMap((deed) => (deed.kind === "back" ? deed.ids : [])));
}

/** The clips without the edits, or with them again. Undefined where that can't be told. */
export function turnEdits(
  history: ClipHistory,
  live: EngineProjectSnapshot,
  ids: readonly string[],
): TurnedEdits | undefined {
  const [behind, off] = [editsBehind(history, ids), editsOff(history)];
  const isRedo = wereOff(history, ids);
  // Others may have taken some of them back already.
  const standing = behind.filter((id) => off.has(id) === isRedo);
  const turns = standing.length > 0 ? standing : behind;
  const edits = history.edits.filter(({ id }) => turns.includes(id));
  const deeds = edits.flatMap((edit) => edit.deeds);
  // Some may be too old to be known.
  if (edits.length < turns.length || deeds.length === 0 || deeds.some(({ kind }) => kind === "made")) return undefined;
  if (edits.some(({ hasDoneMore }) => hasDoneMore)) return undefined;
  const [present, reached] = [worldOf(history), worldOf(history, turns)];
  const was = runsOf(present);
  const clips = clipsById(live);
  if (!isLike(was, clips, [...was.keys()])) return undefined;
  const left = new Set(deeds.flatMap(({ kind, root }) => (kind === "cut" ? [] : root)));
  for (const part of reached.parts.values()) {
    const was = present.parts.get(part.id);
    if ((part.isThere || was?.isThere) && !valuesEqual(part, was)) left.delete(part.root);
  }
  const shownCount = leaveShown(present, reached);
  const is = runsOf(reached);
  const beginning = new Set(is.values().map(([part]) => part.id));
  const apart = deeds.filter(
    (deed) =>
      deed.kind === "cut" && reached.cuts.get(placeIn(deed.root, deed.beat)) === false && beginning.has(deed.clip.id),
  );
  const shownIn = new Map([...was].flatMap(([id, run]) => run.map((part) => [part.id, clips.get(id)!] as const)));
  const notesOf = (run: Run) => {
    const holders = new Map(run.map((part) => [shownIn.get(part.id) ?? history.gone.get(part.id) ?? part.clip, part]));
    const [[first] = [], ...others] = holders;
    const joined = others.reduce(
      (notes, [{ ravoscript }, part]) => mergeNotes(part.clip.ravoscript, notes, ravoscript, history.meter),
      first!.ravoscript,
    );
    const known = holders.keys().filter((clip) => clip === clips.get(clip.id) || clip === history.gone.get(clip.id));
    return withNotesHeard(joined, [...known], clips, history.meter);
  };
  const [from, to]: Record<string, ClipRecord>[] = [{}, {}];
  for (const id of new Set([...was.keys(), ...is.keys()])) {
    const [clip, run] = [clips.get(id), is.get(id)];
    if (run && clip && isSameClip(run, clip)) continue;
    if (clip) from![id] = clip;
    if (!run) continue;
    const known = clip ?? history.gone.get(id) ?? reached.parts.get(id)!.clip;
    const found = { ...clipOf(run, known), ravoscript: notesOf(run) };
    const isPossible = found.startBeat >= 0 && findTrack(live, found.trackId) !== undefined;
    if (!isPossible || !run.every((part) => isInSound(part))) return undefined;
    to![id] = found;
  }
  return { from: from!, to: to!, leftCount: shownCount + left.size + apart.length };
}

/**
 * Each part that was cut off a clip has all of its notes: who deletes or transposes all in one of them means only what is heard
 * there. So where the joined notes lack some of a part, its own hold from its start to that of the next one.
 */
function withNotesHeard(joined: string, parts: readonly ClipRecord[], live: ClipsById, meter: string): string {
  const merged = linesOf(joined);
  const lines = parts.reduce((all, part, index) => {
    // In one that has gone, nobody could take notes back since.
    if (!live.has(part.id)) return all;
    const from = part.contentOffsetBeats;
    const to = parts[index + 1]?.contentOffsetBeats ?? from + part.lengthBeats;
    const isOfPart = (line: string) => {
      const { notes, chords } = parseRavoScript(line, meter);
      return [...notes, ...chords].some(({ startBeats }) => isUpTo(from, startBeats) && !isUpTo(to, startBeats));
    };
    const own = linesOf(part.ravoscript).filter(isOfPart);
    return new Set(own).isSubsetOf(new Set(all)) ? all : [...all.filter((line) => !isOfPart(line)), ...own];
  }, merged);
  return lines === merged ? joined : normalizeRavoScript(lines.join("\n"), meter);
}

/** What comes back of a clip doesn't where another part of it plays that stays. Answers of how many parts that is so. */
function leaveShown(present: World, { parts }: World): number {
  let count = 0;
  const ofSameRecording = Map.groupBy(parts.values(), ({ root }) => root);
  for (const part of parts.values()) {
    const was = present.parts.get(part.id);
    if (!part.isThere || (was?.isThere && was.start <= part.start && was.end >= part.end)) continue;
    let { start, end } = part;
    for (const { id } of ofSameRecording.get(part.root)!) {
      const other = parts.get(id)!;
      const isStaying = other !== part && other.isThere && !isEmpty(other) && present.parts.get(id)?.isThere;
      if (!isStaying || isUpTo(other.end, start) || isUpTo(end, other.start)) continue;
      if (isUpTo(other.start, start)) start = other.end;
      else end = other.start;
    }
    if (start === part.start && end === part.end) continue;
    count += 1;
    parts.set(part.id, { ...part, start, end: Math.max(start, end) });
  }
  return count;
}
