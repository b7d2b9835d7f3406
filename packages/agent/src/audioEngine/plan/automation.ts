/*
 * Checks the automation lanes of a plan against its tracks, effects and instruments, and gives
 * targets the text keys by which duplicates are found. For each lane the parameter's spec is found
 * first, then the track ids are compared, then the target is checked for repeats, and last the
 * points are held against the spec's range. The first fault throws; the plan is never changed.
 * Lane fields are read as typed, so their shape has to be checked beforehand.
 */
import {
  automationTargetIdentityKey,
  effectKindFromInstanceId,
  lookupParamSpec,
  type ParamSpec,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import type {
  PlaybackAutomationLane,
  PlaybackAutomationPoint,
  PlaybackAutomationTarget,
  PlaybackPlan,
  PlaybackPlanTrack,
} from "./playbackPlan.ts";

/** The same for two targets that move the same parameter. */
export function playbackAutomationTargetIdentityKey(target: PlaybackAutomationTarget): string {
  // Controller 1 on track "t1" gives "midi:t1:cc1"; the other kinds get their key from the
  // catalog.
  if (target.kind === "midi") return `midi:${target.trackId}:cc${target.controller}`;
  return automationTargetIdentityKey(target);
}

/** The kind in a track's effect slot, or nothing when the slot is empty. */
export function effectKindFromPlanTrack(track: PlaybackPlanTrack, slot: number): string | undefined {
  // An empty slot and an index past the end both end up as undefined here.
  const kind: unknown = track.effects[slot]?.kind;
  return typeof kind === "string" ? kind : undefined;
}

/** Fails when a lane moves what the plan doesn't have, moves it twice, or moves it out of its range. */
export function validatePlaybackPlanAutomationLanes(plan: PlaybackPlan): void {
  const tracks = new Map(plan.tracks.map((track) => [track.trackId, track]));
  const laneIds = new Set<string>();
  const targets = new Set<string>();
  for (const lane of plan.automationLanes ?? []) {
    const { laneId, target, points } = lane;
    if (laneIds.has(laneId)) throw new Error(`Duplicate automation laneId ${laneId}`);
    laneIds.add(laneId);

    // Runs before `assertLaneTrack`, which relies on it: the tracks of effect, instance,
    // instrument and midi targets have been looked up by then.
    const spec = specOfLane(lane, tracks);
    assertLaneTrack(lane, tracks);

    // An instance target and a slot target for the same effect get different keys, so that clash
    // shows only once instances are resolved to slots.
    const key = playbackAutomationTargetIdentityKey(target);
    if (targets.has(key)) throw new Error(`Duplicate automation target for lane ${laneId}`);
    targets.add(key);

    assertPoints(laneId, points, spec);
  }
}

/**
 * Null is allowed as a key so that a lane's trackId can be looked up as it is; no track is stored
 * under it, so the lookup fails as unknown.
 */
type Tracks = ReadonlyMap<string | null, PlaybackPlanTrack>;

function specOfLane({ laneId, trackId, target }: PlaybackAutomationLane, tracks: Tracks): ParamSpec {
  let effectKind: TrackEffectKind | undefined;
  let deviceKind: "synth" | "sampler" | undefined;

  if (target.kind === "effect") {
    const kind = effectKindFromPlanTrack(trackOf(laneId, trackId, target.trackId, tracks), target.slot);
    if (kind === undefined) throw new Error(`Automation lane ${laneId} targets empty effect slot ${target.slot}`);
    effectKind = effectKindFromInstanceId(kind);
  } else if (target.kind === "effectInstance") {
    const { effectInstanceId: id } = target;
    const { effects } = trackOf(laneId, trackId, target.trackId, tracks);
    // The id stands for a kind of effect, and one slot of that kind is enough. The target's own
    // slot is not looked at.
    effectKind = effectKindFromInstanceId(id);
    if (!effectKind) throw new Error(`Automation lane ${laneId} has unknown effectInstanceId ${id}`);
    if (!effects.some((effect) => effect?.kind === effectKind)) {
      throw new Error(`Automation lane ${laneId} targets uninstalled effectInstance ${id}`);
    }
  } else if (target.kind === "instrument" || target.kind === "midi") {
    // Looks up the target's track, not the lane's; `assertLaneTrack` catches a difference between
    // them afterwards.
    const { kind } = trackOf(laneId, target.trackId, target.trackId, tracks).instrument;
    if (kind === "audio") throw new Error(`Automation lane ${laneId} requires synth or sampler instrument`);
    deviceKind = kind;
  }

  // Track and master targets arrive with both kinds undefined.
  const spec = lookupParamSpec(target, { effectKind, deviceKind });
  if (!spec) throw new Error(`Unknown automation target for lane ${laneId}`);
  return spec;
}

function assertLaneTrack({ laneId, trackId, target }: PlaybackAutomationLane, tracks: Tracks) {
  if (target.kind === "master") {
    if (trackId !== null) throw new Error(`Master automation lane ${laneId} requires trackId null`);
    return;
  }
  if (trackId !== target.trackId) throw new Error(`Automation lane ${laneId} trackId must match target.trackId`);
  // Only track targets still need this lookup, as `specOfLane` did it for the others.
  if (target.kind === "track") trackOf(laneId, trackId, trackId, tracks);
}

/**
 * `trackId` is what gets looked up and `named` is what the message shows; they differ when a
 * lane's trackId is not its target's.
 */
function trackOf(laneId: string, trackId: string | null, named: string, tracks: Tracks): PlaybackPlanTrack {
  const track = tracks.get(trackId);
  if (!track) throw new Error(`Automation lane ${laneId} references unknown trackId ${named}`);
  return track;
}

/**
 * Numbers must be finite already, because NaN would pass each of these comparisons. An empty list
 * passes.
 */
function assertPoints(laneId: string, points: readonly PlaybackAutomationPoint[], { min, max }: ParamSpec) {
  let previous = -1;
  for (const { timeBeats, value } of points) {
    // Equal beats are fine, so 0, 4, 4 passes and a following 2 fails.
    if (timeBeats < previous) throw new Error(`Automation lane ${laneId} points must be sorted by timeBeats`);
    if (value < min || value > max) throw new Error(`Automation lane ${laneId} point value out of ParamSpec bounds`);
    previous = timeBeats;
  }
}
