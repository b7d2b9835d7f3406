import {
  AUDIO_CLIP_BEAT_EPSILON,
  audioBeatsToSeconds,
  type ClipRecord,
  clampAudioClipState,
  knownDuration,
  type ProjectTempo,
  secondsToAudioBeats,
  sourceWindowEnd,
} from "@corvane/project-ops";
import { same } from "./fieldGroups.ts";

type Step = readonly [expected: ClipRecord, target: ClipRecord];

/**
 * The clip where a step's other side has it, but for what others have changed of its place since: a front that was trimmed
 * comes back also where the clip was moved or slipped. Undefined where they have changed the same, or left no content for it.
 * Turned around, what they have left of a clip plays what the whole does there.
 */
export function placeBesideOthers(current: ClipRecord, step: Step, tempo: ProjectTempo): ClipRecord | undefined {
  const hasSameSound = ({ asset, audioState }: ClipRecord) =>
    asset?.assetId === current.asset?.assetId && !audioState === !current.audioState;
  if (!step.every(hasSameSound)) return undefined;
  const [clip, [expected, target]] = inOneDirection(current, step, tempo);
  const mine = changesOfPlace(expected, target, tempo);
  if (mine.size === 0) return clip === current ? current : withinContent(clip, tempo);
  const theirs = changesOfPlace(expected, clip, tempo, mine);
  if (mine.keys().some((change) => theirs.has(change))) return undefined;

  const carry = (read: (clip: ClipRecord) => number) => {
    const [live, from, to] = [clip, expected, target].map(read) as [number, number, number];
    return same(live, from) ? to : live + to - from;
  };
  const sound = clip.audioState && {
    ...clip.audioState,
    sourceStartSeconds: carry(({ audioState }) => audioState!.sourceStartSeconds),
    sourceDurationSeconds: carry(({ audioState }) => audioState!.sourceDurationSeconds),
  };
  const placed = withinContent(
    {
      ...clip,
      startBeat: carry(({ startBeat }) => startBeat),
      lengthBeats: carry(({ lengthBeats }) => lengthBeats),
      contentOffsetBeats: carry(({ contentOffsetBeats }) => contentOffsetBeats),
      ...(sound && { audioState: sound }),
    },
    tempo,
  );
  return placed && changesOfPlace(clip, placed, tempo).size > 0 ? placed : undefined;
}

/**
 * The clip and the step as they are after the one of them that has turned the clip around. It was turned as a whole, or what there
 * was of it by itself: whatever leaves the fewest other changes.
 */
function inOneDirection(current: ClipRecord, step: Step, tempo: ProjectTempo): readonly [ClipRecord, Step] {
  const [expected, target] = step;
  const [live, from, to] = [current, expected, target].map(({ audioState }) => audioState?.reversed);
  if (live === from && from === to) return [current, step];
  const count = (one: ClipRecord, other: ClipRecord) => changesOfPlace(one, other, tempo).size;
  const turned = turnedWith(expected, expected);
  if (from === to) {
    const reached = turnedWith(target, target);
    const steps: Step[] = [[turnedWith(target, expected), reached], step, [turned, reached]];
    return [current, steps.sort(([one], [other]) => count(one, current) - count(other, current))[0]!];
  }
  if (live === to) return [current, step];
  const slip = (changesOfPlace(expected, current, tempo).get("slip") ?? 0) / secondsToAudioBeats(1, tempo);
  const [byItself, part] = [turnedWith(current, current), turnedWith(expected, current, from ? -slip : slip)];
  return [count(turned, byItself) < count(expected, current) ? byItself : part, [turned, target]];
}

/** A part of a clip as it is when all of that is turned around, and was slipped by some seconds before. */
function turnedWith(whole: ClipRecord, part: ClipRecord, slip = 0): ClipRecord {
  const [all, sound] = [whole.audioState!, part.audioState!];
  const sourceStartSeconds = all.sourceStartSeconds + (sourceWindowEnd(all) - sourceWindowEnd(sound)) + 2 * slip;
  return { ...part, audioState: { ...sound, sourceStartSeconds, reversed: !sound.reversed } };
}

/** What hands do to the place of a clip. Each changes several of its fields, and shares these with others. */
type PlaceChange = "move" | "slip" | "front" | "end";

/**
 * The fewest changes that lead from the one state to the other, in beats. Several ways can be as short: then it is the one with
 * what is `wanted`, since others may have done that already.
 */
export function changesOfPlace(
  from: ClipRecord,
  to: ClipRecord,
  tempo: ProjectTempo,
  wanted: ReadonlyMap<PlaceChange, number> = new Map(),
): ReadonlyMap<PlaceChange, number> {
  const isReversed = from.audioState?.reversed;
  const [was, is] = [from, to].map((clip) => contentOf(clip, isReversed, tempo));
  const [start, first, last] = [to.startBeat - from.startBeat, is!.first - was!.first, is!.last - was!.last];
  const ways = [0, first, last, first - start].map((slip) => {
    const beats = { move: start - first + slip, slip, front: first - slip, end: last - slip };
    const changes = Object.entries(beats) as [PlaceChange, number][];
    return new Map(changes.filter(([, by]) => Math.abs(by) > AUDIO_CLIP_BEAT_EPSILON));
  });
  const fewest = Math.min(...ways.map(({ size }) => size));
  const shortest = ways.filter(({ size }) => size === fewest);
  const isWanted = ([change, by]: [PlaceChange, number]) =>
    Math.abs(by - (wanted.get(change) ?? 0)) < AUDIO_CLIP_BEAT_EPSILON;
  return shortest.find((way) => way.entries().some(isWanted)) ?? shortest[0]!;
}

/** From where to where the clip plays its notes or its sound, in beats. What is reversed begins with the end. */
export function contentOf(clip: ClipRecord, isReversed: boolean | undefined, tempo: ProjectTempo) {
  const { audioState, contentOffsetBeats, lengthBeats } = clip;
  // It may begin before the sound does, until it is brought within that.
  const start = audioState ? audioState.sourceStartSeconds * secondsToAudioBeats(1, tempo) : contentOffsetBeats;
  const end = start + (audioState ? secondsToAudioBeats(audioState.sourceDurationSeconds, tempo) : lengthBeats);
  return isReversed ? { first: -end, last: -start } : { first: start, last: end };
}

/** It begins with the song and its content at the earliest, and a sound ends with its file. Undefined where nothing is left. */
function withinContent(clip: ClipRecord, tempo: ProjectTempo): ClipRecord | undefined {
  const { startBeat, contentOffsetBeats, audioState, asset } = clip;
  const { first, last } = contentOf(clip, audioState?.reversed, tempo);
  const whole = secondsToAudioBeats((audioState && knownDuration(asset)) ?? Number.MAX_SAFE_INTEGER, tempo);
  const [earliest, latest] = audioState?.reversed ? [-whole, 0] : [0, whole];
  const front = Math.max(0, earliest - first, -startBeat);
  const end = Math.max(0, last - latest);
  const lengthBeats = last - first - front - end;
  if (lengthBeats < AUDIO_CLIP_BEAT_EPSILON) return undefined;
  if (front + end < AUDIO_CLIP_BEAT_EPSILON) return clip;
  const place = { startBeat: startBeat + front, lengthBeats };
  if (!audioState) return { ...clip, ...place, contentOffsetBeats: contentOffsetBeats + front };
  const sourceStartSeconds =
    audioState.sourceStartSeconds + audioBeatsToSeconds(audioState.reversed ? end : front, tempo);
  const sound = { sourceStartSeconds, sourceDurationSeconds: audioBeatsToSeconds(lengthBeats, tempo) };
  return { ...clip, ...place, audioState: clampAudioClipState({ ...audioState, ...sound }, asset) };
}
