import { automationTargetStaticValue, laneContext, sampleAutomationValue } from "@corvane/editors/automation";
import { isInstrumentSourceModified } from "@corvane/editors/music";
import { beatsToBarBeat, resolveMeter } from "@corvane/midi-shared";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { isFadeCut } from "@corvane/page/project/edit";
import { trackDeviceKind } from "@corvane/page/project/read";
import {
  type AutomationLaneRecord,
  type ClipRecord,
  type EngineProjectSnapshot,
  findAutomationLane,
  findClip,
  findTrack,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";
import {
  type AutomationPoint,
  type AutomationTarget,
  INSTRUMENT_MACRO_FIELDS,
  INSTRUMENT_MACRO_KEYS,
  normalizeTrackInstrumentSource,
} from "@corvane/sound-catalog";
import { formerPlaces } from "./formerPlaces.ts";
import { faderLevel } from "./otherMix.ts";
import { countHeldNotes, countPlayedNotes } from "./overfullTracks.ts";
import { isSilentIn, silencedClips } from "./silencedClips.ts";
import { laneKey, lanesWithPointsWhere, movingLanes } from "./unheardValues.ts";

type State = EngineProjectSnapshot;

/** What an edit has taken or brought along though its call doesn't name it. */
export function unaskedChanges(receipt: ProjectMutationReceipt, after: State, before: State): string[] {
  const { ops, affected } = receipt;
  // A call that comes a second time changes nothing.
  if (after === before) return [];
  const asked = ops.filter(isAsked);
  return [
    ...retimedMusic(after, before),
    ...settingsAlone(after, before),
    ...cutFades(after, before),
    ...loopLeftBehind(after, before),
    ...pointsLeftBehind(ops, after, before),
    ...lanesThatMoveOnlyIn(after, before).flatMap((lane) => {
      const left = leftSetting(lane, after);
      // One that is only switched on is meant as it was drawn.
      const wasDrawn = before.automationLanes?.some(({ id, points }) => id === lane.id && points.length > 0);
      return left.length > 0 || wasDrawn ? left : valueBeforeFirstPoint(lane, valueSetFor(lane, after), after);
    }),
    ...changedStarts(after, before),
    ...movingLanes(after).flatMap((lane) => silenceBehindFade(lane, after, before)),
    ...lanesThatMoveOnlyIn(before, after).flatMap((lane) => valueWithoutLane(lane, after)),
    ...notesStruckAgain(receipt, after, before),
    ...[...new Set(affected.clipIds)].flatMap((id) => notesAtEdges(id, ops, after, before)),
    ...ops.flatMap((operation) => lostPoints(operation, ops, after, before)),
    ...asked.flatMap((operation) => [
      ...withPointsAsAdded(operation, before).flatMap((each) => [
        ...levelThatMoves(each, after, before),
        ...holdThatMoves(each, after, before),
        ...slopeThatEnds(each, after, before),
      ]),
      ...pointsTogether(operation, after),
      ...restOfJump(operation, ops, after, before),
      ...(operation.type === "device.assign" ? changedSound(operation.trackId, after, before) : []),
    ]),
  ];
}

/** After edits of single points, the whole lane may be written just as these were meant. */
function isAsked(operation: ProjectOperation, index: number, ops: readonly ProjectOperation[]): boolean {
  if (operation.type !== "automation.points.replace") return true;
  const isOfPoint = (op: ProjectOperation) => op.type.startsWith("automation.point.");
  return !ops.slice(0, index).some((op) => isOfPoint(op) && "laneId" in op && op.laneId === operation.laneId);
}

/** What another meter or tempo does to the music that is there. */
export const retimedMusic = (after: State, before: State): string[] => [
  ...movedBarLines(after, before),
  ...lostCrossfades(after, before),
];

function movedBarLines({ project }: State, { project: earlier, clips }: State): string[] {
  const [meter, former] = [project.timeSignature || "4/4", earlier.timeSignature || "4/4"];
  if (meter === former || !clips.some(({ ravoscript }) => ravoscript.trim())) return [];
  return [
    `Only the bar lines have moved: every note keeps its beat, so what was written in ${former} still goes in ${former}. The loop keeps its bars.`,
  ];
}

/** Who is asked for another key, or for tighter notes, may take these for settings that move the notes. */
function settingsAlone({ project }: State, { project: earlier, clips }: State): string[] {
  const isOther = (["key", "scale", "quantization"] as const).some(
    (name) => (project[name] ?? null) !== (earlier[name] ?? null),
  );
  if (!isOther || !clips.some(({ ravoscript }) => ravoscript.trim())) return [];
  return [
    "Key, scale and quantization are settings alone: every note stays as it is. If the music is to change, transpose, quantize or rewrite the notes, unless you have done so.",
  ];
}

function lostCrossfades(after: State, before: State): string[] {
  const lost = before.clips.flatMap(({ id, name, audioState }) => {
    const crossfade = audioState?.crossfadeToNext;
    if (!crossfade) return [];
    const [clip, next] = [findClip(after, id), findClip(after, crossfade.nextClipId)];
    // A cut hands it on to the second part.
    const isThere = after.clips.some(({ audioState: own }) => own?.crossfadeToNext?.nextClipId === next?.id);
    return clip && next && !isThere ? `"${name}" to "${next.name}", ${crossfade.durationSeconds} seconds` : [];
  });
  return lost.length > 0 ? [`These crossfades are gone, also when the clips meet again: ${lost.join("; ")}.`] : [];
}

/** Where a recording was cut inside a fade, what is left of it goes all the way in less time. */
function cutFades({ clips }: State, { clips: former }: State): string[] {
  const wholes = new Map(former.map((clip) => [clip.id, clip]));
  const added = clips.filter(({ id }) => !wholes.has(id));
  const cut = clips.flatMap((clip) => {
    const whole = wholes.get(clip.id);
    if (whole?.audioState?.sourceDurationSeconds === clip.audioState?.sourceDurationSeconds) return [];
    const pieces = [clip, ...added.filter(({ trackId }) => trackId === clip.trackId)];
    return whole && isFadeCut(whole, pieces) ? `"${clip.name}"` : [];
  });
  return cut.length > 0
    ? [`Cut inside a fade, which is shorter now, or gone, and sounds different: ${cut.join(", ")}. See audioState.`]
    : [];
}

/** Bars that are put in or taken out move the music on, and who practises a part of it would hear another one. */
function loopLeftBehind({ project, clips }: State, before: State): string[] {
  const { loopEnabled, loopStart, loopEnd } = project;
  if (!loopEnabled || typeof loopStart !== "number" || typeof loopEnd !== "number") return [];
  const isInLoop = ({ startBeat, lengthBeats }: ClipRecord) =>
    startBeat >= loopStart && startBeat + lengthBeats <= loopEnd;
  const left = clips.find((clip) => {
    const earlier = findClip(before, clip.id);
    return earlier && earlier.startBeat !== clip.startBeat && isInLoop(earlier) && !isInLoop(clip);
  });
  if (!left) return [];
  return [
    `The loop is on, and still plays beats ${loopStart} to ${loopEnd}, which "${left.name}" has left. If the loop is to go along, set loopStart and loopEnd.`,
  ];
}

/**
 * Automation belongs to the track: a drop or a fade that was made for a part of the song stays behind when that moves, a
 * copy goes without, and what takes the place gets it.
 */
function pointsLeftBehind(ops: readonly ProjectOperation[], after: State, before: State): string[] {
  const places = formerPlaces(ops, before);
  const copied = ops.flatMap((op) =>
    op.type === "clip.duplicate"
      ? [places.get(op.sourceClipId), findClip(after, op.newClipId)].flatMap((clip) => clip ?? [])
      : [],
  );
  const moved = after.clips.flatMap((clip) => {
    const former = places.get(clip.id);
    if (!former) return [];
    // In a clip that is only trimmed, the music stays where it was: its edges don't move the same way.
    const shift = clip.startBeat - former.startBeat;
    // Notes may lie a little beside their points. What mutes a cough has to meet it.
    const least = clip.audioState ? 0.05 : 1;
    const isMoved =
      shift * (shift + clip.lengthBeats - former.lengthBeats) >= least ** 2 || clip.trackId !== former.trackId;
    return isMoved || playsOtherSound(clip, findClip(before, clip.id)) ? [former, clip] : [];
  });
  const lanes = lanesWithPointsIn([...copied, ...moved], after);
  if (lanes.length === 0) return [];
  const names = lanes.map(({ id }) => `"${id}"`).join(", ");
  return [
    `Automation stays in its place when clips are moved, slipped, reversed, copied or deleted, and these lanes have points where the clips were or are now: ${names}. Unless you have done so, move or copy what belongs to the clips, and delete what was for deleted ones.`,
  ];
}

/** Automation that changes or silences a sound which was just put on its track. */
export const automationOfNewClips = (receipt: ProjectMutationReceipt, after: State, before: State): string[] => [
  ...silencedClips(receipt, after, before),
  ...pointsOfFormerClips(receipt, after, before),
];

/** What was drawn for a recording, as to mute a cough, also holds for the one that a file puts in its place. */
function pointsOfFormerClips({ ops }: ProjectMutationReceipt, after: State, before: State): string[] {
  const added = ops.flatMap((op) => (op.type === "clip.create" && findClip(after, op.clip.id)) || []);
  const lanes = lanesWithPointsIn(added, before).filter(({ trackId }) => trackId !== null);
  if (lanes.length === 0) return [];
  const names = lanes.map(({ id }) => `"${id}"`).join(", ");
  return [
    `These lanes have points where it lies now, and change its sound: ${names}. Delete what was for other clips.`,
  ];
}

const lanesWithPointsIn = (clips: readonly ClipRecord[], project: State): readonly AutomationLaneRecord[] =>
  lanesWithPointsWhere(project, (timeBeats, trackId) =>
    clips.some(
      (clip) =>
        (trackId === null || trackId === clip.trackId) &&
        timeBeats >= clip.startBeat &&
        timeBeats < clip.startBeat + clip.lengthBeats,
    ),
  );

/** In the same place: it was slipped or turned around. */
const playsOtherSound = (clip: ClipRecord, former: ClipRecord | undefined): boolean =>
  clip.startBeat === former?.startBeat &&
  clip.lengthBeats === former.lengthBeats &&
  (clip.audioState?.sourceStartSeconds !== former.audioState?.sourceStartSeconds ||
    clip.audioState?.reversed !== former.audioState?.reversed);

/** Where bars are taken out, the last of them would still be heard in the next ones: both parts of a cut play a held note. */
function notesStruckAgain({ ops, affected }: ProjectMutationReceipt, after: State, before: State): string[] {
  const meter = after.project.timeSignature || "4/4";
  const splitOff = new Set(ops.map((op) => op.type === "clip.split" && op.createdClipId));
  const parts = [...new Set(affected.clipIds)].flatMap((id) => {
    const [clip, earlier] = [findClip(after, id), findClip(before, id)];
    // A copy plays what its source did.
    const isCut = earlier ? earlier.contentOffsetBeats !== clip?.contentOffsetBeats : splitOff.has(id);
    if (!clip || !isCut || countHeldNotes(clip, meter) === 0) return [];
    return `"${clip.name}" (${beatsToBarBeat(clip.contentOffsetBeats, meter)} in its text)`;
  });
  if (parts.length === 0) return [];
  return [
    `Notes that are held over the cut are struck again at the start of ${parts.join(", ")}. If they belong to what came before alone, delete them there: those that begin before that place and end behind it. With bars from there on, inspect_clip has the ones of earlier bars as heldNotes.`,
  ];
}

/** A clip keeps the notes beyond its edges, also those of a part that was split off and deleted. */
function notesAtEdges(clipId: string, ops: readonly ProjectOperation[], after: State, before: State): string[] {
  const [clip, earlier] = [findClip(after, clipId), findClip(before, clipId)];
  const isSplit = ops.some((operation) => operation.type === "clip.split" && operation.clipId === clipId);
  if (!clip || isSplit || clip.ravoscript !== earlier?.ravoscript) return [];
  const [offset, was] = [clip.contentOffsetBeats, earlier.contentOffsetBeats];
  // Where only the front edge has moved, the notes stay in their place.
  const isShifted = offset !== was && Math.abs(offset - was - (clip.startBeat - earlier.startBeat)) > 1e-6;
  if (isShifted && clip.ravoscript.trim()) {
    return [
      `"${clip.name}" plays another part of its notes: from their beat ${offset} on, and no longer from ${was}. Without contentOffsetBeats a clip keeps its part.`,
    ];
  }
  const meter = after.project.timeSignature || "4/4";
  const count = countPlayedNotes(clip, meter) - countPlayedNotes(earlier, meter);
  if (count < 0) return [`"${clip.name}" no longer plays ${-count} of its notes, which lie beyond its edges now.`];
  const back = count > 0 ? [`"${clip.name}" plays ${count} of its notes again, which had been cut off.`] : [];
  const end = clip.contentOffsetBeats + clip.lengthBeats;
  const lengthBeats = Math.min(resolveMeter(meter).absoluteUnitsPerBar, clip.lengthBeats);
  const endsInSilence = countPlayedNotes({ ...clip, contentOffsetBeats: end - lengthBeats, lengthBeats }, meter) === 0;
  if (end - was - earlier.lengthBeats < 1e-6 || !endsInSilence || !clip.ravoscript.trim()) return back;
  return [
    ...back,
    `"${clip.name}" is longer, but ends in silence: a clip doesn't repeat its notes. If they are to go on, duplicate_range of transform_midi writes them again.`,
  ];
}

const pointsOfLane = (laneId: string, project: State): readonly AutomationPoint[] =>
  findAutomationLane(project, laneId)?.points ?? [];

const MAX_TOLD_POINTS = 32;

/** A bar alone is often meant, and the lane had others. */
function lostPoints(
  operation: ProjectOperation,
  ops: readonly ProjectOperation[],
  after: State,
  before: State,
): string[] {
  if (operation.type !== "automation.points.replace") return [];
  // Other edits of the same call may have taken single points away.
  const isNamed = (beat: number) =>
    ops.some((op) => "timeBeats" in op && op.laneId === operation.laneId && op.timeBeats === beat);
  const beats = operation.points.map(({ timeBeats }) => timeBeats);
  const [first, last] = [Math.min(...beats), Math.max(...beats)];
  const [kept, former] = [pointsOfLane(operation.laneId, after), pointsOfLane(operation.laneId, before)];
  const lost = former.filter(
    ({ timeBeats }) =>
      (timeBeats < first || timeBeats > last) &&
      !isNamed(timeBeats) &&
      !kept.some((point) => point.timeBeats === timeBeats),
  );
  if (beats.length === 0 || lost.length === 0) return [];
  const told = JSON.stringify(lost.slice(0, MAX_TOLD_POINTS));
  return [
    `Lane "${operation.laneId}" has lost ${lost.length} points before or behind the new ones. Add them again if they were to stay: ${told}`,
  ];
}

/** Who writes a lane anew mostly keeps the points that it had, and adds some. */
function withPointsAsAdded(operation: ProjectOperation, before: State): readonly ProjectOperation[] {
  if (operation.type !== "automation.points.replace") return [operation];
  const { laneId, points } = operation;
  const former = pointsOfLane(laneId, before);
  return points
    .filter((point) => !former.some(({ timeBeats }) => timeBeats === point.timeBeats))
    .map((point) => ({ type: "automation.point.add", laneId, point }));
}

/**
 * A lane stays level behind its last point, and between two of one value, until a point is there to go to. Who adds or moves
 * one may mean a jump, as for softer bars, and not a slope from far before it.
 */
function levelThatMoves(operation: ProjectOperation, after: State, before: State): string[] {
  if (operation.type !== "automation.point.add" && operation.type !== "automation.point.move") return [];
  const { laneId } = operation;
  const beat = beatOfPoint(operation);
  const [points, former] = [pointsOfLane(laneId, after), pointsOfLane(laneId, before)];
  const point = points.find(({ timeBeats }) => timeBeats === beat);
  const from = points.findLast(({ timeBeats }) => timeBeats < beat);
  if (!point || !from || from.curveToNext === "step" || from.value === point.value) return [];
  // A pumping bass moves with every beat.
  if (point.curveToNext !== "step" && beat - from.timeBeats < 2) return [];
  const index = former.findIndex(({ timeBeats, value }) => timeBeats === from.timeBeats && value === from.value);
  if (index < 0 || (former[index + 1] ?? from).value !== from.value) return [];
  return [
    `Lane "${laneId}" stayed at ${toShortNumber(from.value)} from beat ${from.timeBeats} on, and now moves evenly from there to ${toShortNumber(point.value)} at beat ${point.timeBeats}. If it is to stay until then, move_point with timeBeats ${from.timeBeats} and patch {curveToNext: "step"} holds it.`,
  ];
}

/**
 * Where a lane is held until it jumps, or until its first point, a new level on the way slides to where it goes there. One that
 * leaves the level as it was is where somebody lets a slide begin.
 */
function holdThatMoves(operation: ProjectOperation, after: State, before: State): string[] {
  if (operation.type !== "automation.point.add" || operation.point.curveToNext === "step") return [];
  const { laneId, point } = operation;
  const { timeBeats: beat, value } = point;
  const [points, former] = [pointsOfLane(laneId, after), pointsOfLane(laneId, before)];
  const held = former.findLast(({ timeBeats }) => timeBeats <= beat);
  const jump = former.find(({ timeBeats }) => timeBeats > beat);
  const index = points.findLastIndex((each) => each.timeBeats === beat && each.value === value);
  const [earlier, next] = [points[index - 1], points[index + 1]];
  if ((held && held.curveToNext !== "step") || !next || next.timeBeats !== jump?.timeBeats) return [];
  if (value === earlier?.value || value === next.value || next.timeBeats - beat < 2) return [];
  return [
    `Lane "${laneId}" now moves evenly from ${toShortNumber(value)} at beat ${beat} to ${toShortNumber(next.value)} at beat ${next.timeBeats}. If it is to stay at ${toShortNumber(value)} until then, move_point with timeBeats ${beat} and patch {curveToNext: "step"} holds it.`,
  ];
}

/**
 * A few bars of a swell that are to be lower: the first of their points also bends the way to it, and the last one keeps the lane
 * from going on.
 */
function slopeThatEnds(operation: ProjectOperation, after: State, before: State): string[] {
  if (operation.type !== "automation.point.add" || operation.point.curveToNext !== "step") return [];
  const { laneId, point } = operation;
  const beat = point.timeBeats;
  const [lane, former] = [findAutomationLane(after, laneId), findAutomationLane(before, laneId)];
  const from = former?.points.findLast(({ timeBeats }) => timeBeats <= beat);
  const to = former?.points.find(({ timeBeats }) => timeBeats > beat);
  // A movement that was recorded has its points close together.
  if (!lane || !former || !from || !to || from.value === to.value || to.timeBeats - from.timeBeats < 2) return [];
  const findStill = (one: AutomationPoint) =>
    lane.points.find(({ timeBeats, value }) => timeBeats === one.timeBeats && value === one.value);
  const start = findStill(from);
  // Whoever has made steps of the slope, or changes a point that was there, knows what comes before and after.
  if (from.timeBeats === beat || [from, start].some((each) => each?.curveToNext === "step")) return [];
  const track = former.trackId === null ? undefined : findTrack(before, former.trackId);
  const was = toShortNumber(sampleAutomationValue(former, beat, laneContext(former, track)));
  const way = `Lane "${laneId}" was on its way from ${toShortNumber(from.value)} at beat ${from.timeBeats} to ${toShortNumber(to.value)} at beat ${to.timeBeats}, and at ${was} at beat ${beat}.`;
  if (start && lane.points.findLast(({ timeBeats }) => timeBeats < beat) === start) {
    if (Math.abs(point.value - was) <= Math.abs(to.value - from.value) / 50) return [];
    return [
      `${way} What comes before the new point moves to it now. If it is to stay as it was, add_point with timeBeats ${Number((beat - 0.01).toFixed(3))} and value ${was} keeps it.`,
    ];
  }
  if (lane.points.find(({ timeBeats }) => timeBeats > beat) !== findStill(to)) return [];
  return [
    `${way} It now stays at ${toShortNumber(point.value)} until beat ${to.timeBeats}: if it is to go on as it did, move_point with timeBeats ${beat} and patch {value: ${was}, curveToNext: "linear"}.`,
  ];
}

const beatOfPoint = (operation: OperationOf<"automation.point.add" | "automation.point.move">): number =>
  operation.type === "automation.point.add"
    ? operation.point.timeBeats
    : (operation.patch.timeBeats ?? operation.timeBeats);

/**
 * A point that is added where another one is doesn't take its place. Who changes the value there later changes the first of
 * them, and the last one is what is heard from then on.
 */
function pointsTogether(operation: ProjectOperation, after: State): string[] {
  if (operation.type !== "automation.point.add" && operation.type !== "automation.point.move") return [];
  const { laneId } = operation;
  const beat = beatOfPoint(operation);
  const there = pointsOfLane(laneId, after).filter(({ timeBeats }) => timeBeats === beat);
  const values = there.map(({ value }) => toShortNumber(value));
  if (new Set(values).size < 2) return [];
  return [
    `Lane "${laneId}" has ${values.length} points at beat ${beat}, with the values ${values.join(", ")}: it comes to the first and goes on from the last. If there is to be one value, delete_point takes all of them away, and add_point sets it.`,
  ];
}

/**
 * Where a swell ends in a drop, there are two points at one beat, and an edit of one point names the beat alone. Moved without the
 * other, the drop would come before the swell; deleted with it, the swell would go on to the next point.
 */
function restOfJump(operation: ProjectOperation, ops: readonly ProjectOperation[], after: State, before: State) {
  if (operation.type !== "automation.point.move" && operation.type !== "automation.point.delete") return [];
  const { laneId, timeBeats: beat } = operation;
  const pointsThere = (state: State) => pointsOfLane(laneId, state).filter(({ timeBeats }) => timeBeats === beat);
  const [left, former] = [pointsThere(after), pointsThere(before)];
  const [first, last] = [former[0], former.at(-1)];
  if (!first || !last || first.value === last.value) return [];
  const had = `Lane "${laneId}" had ${former.length} points at beat ${beat}, and`;
  const moves = ops.filter(
    (op) => op.type === "automation.point.move" && op.laneId === laneId && op.timeBeats === beat,
  );
  if (operation.type === "automation.point.delete") {
    // Whoever has moved one of them, or put another in their place, knew them.
    if (left.length > 0 || moves.length > 0 || !findAutomationLane(after, laneId)) return [];
    return [`${had} delete_point took all of them. If one was to stay, add_point it again: ${JSON.stringify(former)}`];
  }
  // Another edit may have deleted the rest.
  const isLeft = left.some(({ value }) => value === last.value);
  if (beatOfPoint(operation) === beat || moves.length >= former.length || !isLeft) return [];
  // Moved later, it would come to lie before the first.
  const along = JSON.stringify({ ...last, timeBeats: beatOfPoint(operation) });
  return [
    `${had} move_point takes only the first: one with the value ${toShortNumber(last.value)} is still there. If it was to go along, delete_point it, and add_point ${along}.`,
  ];
}

/** Those of a new track, such as a copy, or of a deleted one change nothing that was heard. */
function lanesThatMoveOnlyIn(one: State, other: State): readonly AutomationLaneRecord[] {
  const moved = new Set(movingLanes(other).map((lane) => laneKey(lane, other)));
  const isThere = ({ trackId }: AutomationLaneRecord) => trackId === null || findTrack(other, trackId) !== undefined;
  return movingLanes(one).filter((lane) => isThere(lane) && !moved.has(laneKey(lane, one)));
}

/** A lane holds the value of its first point from the song's start on: a break that is to be muffled muffles all before it. */
function valueBeforeFirstPoint({ id, trackId, target, points }: AutomationLaneRecord, was: number, after: State) {
  const [first] = points;
  const near = settingOf(target, after)?.near ?? Math.abs(was) / 50;
  if (!first || Math.abs(first.value - was) <= near) return [];
  // A take may begin a touch before its beat, at which it is faded in.
  const isHeard = (clip: ClipRecord) =>
    (trackId === null || clip.trackId === trackId) && clip.startBeat + 0.5 < first.timeBeats;
  if (!after.clips.some(isHeard)) return [];
  return [
    `Lane "${id}" also holds ${toShortNumber(first.value)} before its first point, from the start of the song to beat ${first.timeBeats}, where it was ${toShortNumber(was)}. If what plays there is to stay as it was, add_point with timeBeats 0, value ${toShortNumber(was)} and curveToNext "step".${ofNewEffect(target, first.value)}`,
  ];
}

function ofNewEffect(target: AutomationTarget, value: number): string {
  if (target.kind !== "effect" && target.kind !== "effectInstance") return "";
  return value === 0 && ["wet", "mix"].includes(target.param)
    ? " If the effect was added for the later part alone, leave it so."
    : " An effect that was added for the later part alone needs a value there at which it isn't heard.";
}

/** A lane that begins later in the song has got another first point: a fade that is to set out lower takes all before it down. */
function changedStarts(after: State, before: State): string[] {
  const starts = new Map(movingLanes(before).map((lane) => [laneKey(lane, before), lane.points[0]!]));
  return movingLanes(after).flatMap((lane) => {
    const start = starts.get(laneKey(lane, after));
    return start && start.timeBeats > 0 ? valueBeforeFirstPoint(lane, start.value, after) : [];
  });
}

const LONG_REST_BEATS = 16;

/** A fade-out stays down to the song's end, also where the track, or a long take, was to play again. */
function silenceBehindFade(lane: AutomationLaneRecord, after: State, before: State): string[] {
  const { id, points } = lane;
  const end = points.at(-1)!;
  const isFallingFrom = (former: AutomationPoint | undefined, { value }: AutomationPoint) =>
    former !== undefined && former.curveToNext !== "step" && former.value > value;
  // Whoever lets it jump there means to mute what follows.
  if (!isFallingFrom(points.at(-2), end)) return [];
  const silenced = after.clips.flatMap((clip) => {
    const startBeat = Math.max(clip.startBeat, end.timeBeats);
    const rest = { ...clip, startBeat, lengthBeats: clip.startBeat + clip.lengthBeats - startBeat };
    // At the song's end, clips often go on for a little.
    const isHeardOn = startBeat === clip.startBeat || rest.lengthBeats >= LONG_REST_BEATS;
    const isSilenced =
      isHeardOn &&
      isSilentIn(lane, rest) &&
      findClip(before, clip.id) &&
      !before.automationLanes?.some((former) => isSilentIn(former, rest));
    return isSilenced ? [rest] : [];
  });
  if (silenced.length === 0) return [];
  const level = points.findLast((point, index) => point !== end && !isFallingFrom(points[index - 1], point))!.value;
  const names = silenced.slice(0, 5).map(({ name }) => `"${name}"`);
  const more = silenced.length > 5 ? `, and ${silenced.length - 5} more` : "";
  const startBeat = Math.min(...silenced.map((clip) => clip.startBeat));
  return [
    `Lane "${id}" stays silent behind its fade, so these clips are no longer heard there: ${names.join(", ")}${more}. If they are to play, move_point with timeBeats ${end.timeBeats} and patch {curveToNext: "step"}, and add_point with timeBeats ${startBeat} and value ${toShortNumber(level)}.`,
  ];
}

/** A lane takes the place of the fader or the pan: one that begins at 0 lifts a track that was mixed lower, or centres it. */
function leftSetting({ id, target, points }: AutomationLaneRecord, after: State): string[] {
  const { name, value, unit, near } = settingOf(target, after) ?? {};
  if (!value || points.some((point) => Math.abs(point.value - value) < near!)) return [];
  return [
    `Lane "${id}" has taken the place of the ${name}, which stands at ${value}${unit}: where that is to stay, its points have to say ${value}.`,
  ];
}

function settingOf(target: AutomationTarget, project: State) {
  const fader = (value: number | null | undefined) => ({ name: "fader", value, unit: " dB", near: 0.5 });
  if (target.kind === "master") return fader(project.project.masterVolumeDb);
  const track = target.kind === "track" ? findTrack(project, target.trackId) : undefined;
  if (target.kind !== "track" || !track) return undefined;
  if (target.param === "pan") return { name: "pan", value: Number((track.pan ?? 0).toFixed(2)), unit: "", near: 0.05 };
  // A track that was turned down wholly would be heard again, too.
  return fader(faderLevel(track.volume));
}

/** The fader's own level may be far from where the lane has held it. */
function valueWithoutLane(lane: AutomationLaneRecord, after: State): string[] {
  const { id, points } = lane;
  const value = toShortNumber(valueSetFor(lane, after));
  if (points.every((point) => toShortNumber(point.value) === value)) return [];
  return [`Lane "${id}" moves nothing now. What is set without it is heard again: ${value}, in the lane's unit.`];
}

/** In the lane's unit. */
function valueSetFor({ trackId, target }: AutomationLaneRecord, state: State): number {
  if (target.kind === "master") return state.project.masterVolumeDb ?? 0;
  return automationTargetStaticValue(target, trackId === null ? undefined : findTrack(state, trackId));
}

/** A fader keeps its place, which gives a level of many digits. */
const toShortNumber = (value: number): number => Number(value.toPrecision(4));

function changedSound(trackId: string, after: State, before: State): string[] {
  const [track, former] = [findTrack(after, trackId), findTrack(before, trackId)];
  if (!track || !former) return [];
  const instrumentSource = normalizeTrackInstrumentSource(former.instrumentSource);
  const presetId = former.presetId || former.instrumentId || "Sine Wave";
  const isSynth = trackDeviceKind(former) === "synth";
  const isChanged = isSynth && isInstrumentSourceModified({ deviceKind: "synth", presetId, instrumentSource });
  const { samplerSample: sample } = instrumentSource;
  const isSampleGone = sample && !track.instrumentSource?.samplerSample;
  const present = normalizeTrackInstrumentSource(track.instrumentSource);
  // Only another kind of instrument gets its own.
  const isOfOtherKind = !isSynth && trackDeviceKind(track) !== trackDeviceKind(former);
  const lost = INSTRUMENT_MACRO_KEYS.flatMap((key) => {
    const value = instrumentSource[key];
    const isLost = isOfOtherKind && value !== INSTRUMENT_MACRO_FIELDS[key].default && value !== present[key];
    return isLost ? `${key} ${toShortNumber(value)}` : [];
  });
  const moved = movingLanes(after).flatMap((lane) =>
    lane.trackId === trackId && lane.target.kind === "instrument" ? `${lane.target.param} (lane "${lane.id}")` : [],
  );
  return [
    ...(isChanged ? ["Whatever was changed in the former sound is gone, and only undo brings it back."] : []),
    ...(lost.length > 0
      ? [`Gone with the former instrument, and to be set again if that one comes back: ${lost.join(", ")}.`]
      : []),
    ...(isSampleGone ? [`The user's sample "${sample.label}" is gone, and only undo brings it back.`] : []),
    ...(moved.length > 0 ? [`The former sound's automation goes on and moves the new one: ${moved.join(", ")}.`] : []),
  ];
}
