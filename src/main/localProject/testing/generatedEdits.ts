/*
 * Turns three small random numbers into one project operation. A wish holds no ids, because what
 * exists is known only when its turn comes: `makeEdit` looks the target up in the snapshot it is
 * given, so a list of wishes still makes sense after some of them are dropped. The first number
 * chooses the operation, the second the track, clip or lane, and the third the value. The result
 * is undefined when the target is lacking.
 */
import { currentInsertOrder, type EngineProjectSnapshot, type ProjectOperation } from "@corvane/project-ops";
import * as fc from "fast-check";

/** What to do, to which of the project's parts, and with which value. */
export type EditWish = readonly [kind: number, which: number, value: number];

/**
 * The limits are inclusive: kinds run from 0 to 27, and 27 is the default case of the switch. A
 * new case needs a higher limit here, or it is never drawn.
 */
export const editWishes: fc.Arbitrary<EditWish> = fc.tuple(fc.nat(27), fc.nat(5), fc.nat(5));

/**
 * The edit that is wished for, as long as the project has something to edit. There are few values, so that edits get into
 * each other's way.
 */
export function makeEdit(
  { tracks, clips, automationLanes = [] }: EngineProjectSnapshot,
  [kind, which, value]: EditWish,
  newId: () => string,
): ProjectOperation | undefined {
  // Nothing has a remainder of the number zero, so an empty list gives nothing.
  const track = tracks[which % tracks.length];
  const clip = clips[which % clips.length];
  const lane = automationLanes[which % automationLanes.length];
  // Stays undefined without a track, so `onTrack && …` below gives undefined in place of an
  // operation.
  const onTrack = track && { trackId: track.id };
  // Carries the version that the clip has in this snapshot. An edit made from an older snapshot
  // thus names an older version.
  const onClip = clip && { clipId: clip.id, expectedVersion: clip.version };
  const startBeat = value * 2;
  switch (kind) {
    case 0:
      return onTrack && { type: "clip.create", clip: { id: newId(), ...onTrack, startBeat, lengthBeats: 2 } };
    case 1:
      return onClip && { type: "clip.content.replace", ...onClip, ravoscript: `N: C${value} @1:1 → 1` };
    case 2:
      return onClip && { type: "clip.move", ...onClip, startBeat };
    case 3:
      // One beat in is the middle of a clip from case 0, which is 2 beats long. A clip that case
      // 22 has cut to 1 beat gets its very end as the split point.
      return onClip && { type: "clip.split", ...onClip, splitBeat: clip.startBeat + 1, createdClipId: newId() };
    case 4:
      return onClip && { type: "clip.delete", ...onClip };
    case 5: {
      const ids = { id: newId(), initialClipId: newId() };
      return { type: "track.create", track: { ...ids, name: `Track ${value}`, ravoscript: "N: C4 @1:1 → 1" } };
    }
    case 6:
      return (
        onTrack && { type: "track.update", ...onTrack, updates: { name: `Track ${value}`, version: track.version } }
      );
    case 7:
      return onTrack && { type: "track.delete", ...onTrack, expectedVersion: track.version };
    case 8:
      return onTrack && { type: "effect.add", ...onTrack, kind: value % 2 ? "delay" : "reverb" };
    case 9:
      // Names the delay whether or not the track has one; case 8 adds it for odd values.
      return onTrack && { type: "effect.setParams", ...onTrack, effectInstanceId: "delay", params: { wet: value / 5 } };
    case 10:
      return { type: "automation.lane.create", lane: { id: newId(), trackId: null, target: GAIN, points: [] } };
    case 11:
      return lane && { type: "automation.point.add", laneId: lane.id, point: { timeBeats: value, value: 0 } };
    case 12:
      return lane && { type: "automation.lane.delete", laneId: lane.id };
    case 13: {
      // Built before the check for a track. Spreading undefined adds nothing, and the next line
      // then drops the unfinished target.
      const target = { kind: "effectInstance", ...onTrack!, effectInstanceId: "delay", param: "wet" } as const;
      return onTrack && { type: "automation.lane.create", lane: { id: newId(), ...onTrack, target, points: [] } };
    }
    case 14:
      return onTrack && { type: "effect.remove", ...onTrack, effectInstanceId: value % 2 ? "delay" : "reverb" };
    case 15: {
      // The order is turned round in a new array, so the snapshot stays as it is. A track without
      // inserts gives no edit.
      const effectInstanceIds = track && currentInsertOrder(track).toReversed();
      return effectInstanceIds?.length ? { type: "effect.reorder", ...onTrack!, effectInstanceIds } : undefined;
    }
    case 16:
      return onTrack && { type: "device.setParam", ...onTrack, path: KNOBS[value % KNOBS.length]!, value: value / 10 };
    case 17: {
      // The track's other instrument settings are copied along, so that the update changes just
      // the tone.
      const instrumentSource = { ...track?.instrumentSource, tone: value / 10 };
      return onTrack && { type: "track.update", ...onTrack, updates: { instrumentSource } };
    }
    case 18:
      // Copies start at beats 20 to 40, beyond the beats 0 to 10 where cases 0 and 2 put clips.
      return onClip && { type: "clip.duplicate", sourceClipId: clip.id, newClipId: newId(), startBeat: 20 + value * 4 };
    case 19: {
      // Pairs the id of each clip or lane on the track with a new one for its copy. Lanes of the
      // master have a null `trackId` and are left out; without a track nothing matches, and no ids
      // are used up.
      const copiesOf = (all: readonly { readonly id: string; readonly trackId: string | null }[]) =>
        Object.fromEntries(all.filter(({ trackId }) => trackId === track?.id).map(({ id }) => [id, newId()]));
      const copies = { clipIds: copiesOf(clips), automationLaneIds: copiesOf(automationLanes) };
      return onTrack && { type: "track.duplicate", sourceTrackId: track.id, newTrackId: newId(), ...copies };
    }
    case 20:
      return lane && { type: "automation.lane.setEnabled", laneId: lane.id, enabled: value % 2 > 0 };
    case 21: {
      // Here the value chooses the track to go to, which may be the one that the clip is already
      // on.
      const trackId = tracks[value % tracks.length]?.id;
      return onClip && trackId ? { type: "clip.transfer", ...onClip, trackId } : undefined;
    }
    case 22:
      return onClip && { type: "clip.resize", ...onClip, lengthBeats: 1 + value };
    case 23:
      // Sent without an expected version, unlike the move, split, resize and delete of a clip.
      return onClip && { type: "clip.update", clipId: clip.id, patch: { name: `Clip ${value}` } };
    case 24:
      // Stays within the list: value 5 with three tracks gives index 2.
      return onTrack && { type: "track.reorder", ...onTrack, toIndex: value % tracks.length };
    case 25:
      return onTrack && { type: "device.assign", ...onTrack, ...INSTRUMENTS[value % INSTRUMENTS.length] };
    case 26:
      return { type: "project.update", updates: { name: `Song ${value}` } };
    default:
      return { type: "project.update", updates: { tempo: 100 + value } };
  }
}

/**
 * Value 4 picks the second path, as 4 % 3 is 1, and sets it to 0.4.
 */
const KNOBS = ["instrument.synth.oscA.level", "instrument.synth.sub.level", "instrument.synth.oscB.level"];
const INSTRUMENTS = [
  { deviceKind: "synth", instrumentId: "Saw Wave" },
  { deviceKind: "drums", instrumentId: "Tr808", presetId: "Tr808:default" },
] as const;
const GAIN = { kind: "master", param: "gain" } as const;
