import {
  PLAYBACK_PLAN_MAX_DURATION_BEATS,
  PLAYBACK_PLAN_MIN_DURATION_BEATS,
  type PlaybackEventLane,
  type PlaybackSamplerEvent,
} from "@corvane/agent";
import { requireStablePlaybackKey } from "@corvane/page/project/read";
import type { SamplerPlanNote } from "../../sampler/instrument/multisampledInstrument.ts";
import type { SamplerPlanLayer } from "../../sampler/instrument/noteLayers.ts";
import { planNoteVelocity } from "../../sampler/noteValues.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";
import { eventDurationBeats, type LaneNotes, noteEventId, type PlanNote } from "./laneNotes.ts";
import { type NoteSound, type SoundOfNote, samplerLayerNoteKey } from "./noteSounds.ts";
import { createVoiceGroupAllocator } from "./voiceGroups.ts";

export const SAMPLER_PLAN_LAYERS_PER_VOICE_GROUP = 32;
export const RELEASE_SAMPLE_HOLD_SECONDS = 0.12;

interface SamplerTrack {
  readonly engineTrackId: number;
  readonly tempoBpm: number;
  /** The automation turns this knob, and the host adds what it says to each note. */
  readonly isDynamicsAutomated: boolean;
}

type Sounds = ReadonlyMap<string, NoteSound>;

interface BuiltLanes extends SamplerTrack {
  readonly lanes: PlaybackEventLane[];
  readonly sounds: Sounds;
  /** Nothing of them is missing. */
  readonly isComplete: boolean;
}

/** What was built of a track's notes is kept for as long as they sound the same. */
const builtLanes = new WeakMap<readonly LaneNotes[], BuiltLanes>();

export async function samplerLanes(
  lanes: readonly LaneNotes[],
  track: SamplerTrack,
  soundOf: SoundOfNote,
): Promise<PlaybackEventLane[]> {
  const last = builtLanes.get(lanes);
  const known = last && isSameTrack(last, track) ? last : undefined;
  const sounds = new Map<string, NoteSound>();
  // What is missing has to be asked for each time, so that it is heard as soon as it is there.
  for (const [key, note] of differentNotes(lanes)) {
    const sound = await soundOf(samplerPlanNote(note, track.isDynamicsAutomated));
    // A sampler answers with the same layers until anything about it or its samples changes, and then with others for
    // every note: the first tells it for all.
    const isFirst = sounds.size === 0;
    if (isFirst && known?.isComplete && sound.attack === known.sounds.get(key)?.attack) return known.lanes;
    sounds.set(key, sound);
  }
  if (known && sounds.entries().every(([key, sound]) => isSameSound(sound, known.sounds.get(key)!))) return known.lanes;
  const built = buildLanes(lanes, track, sounds);
  const isComplete = sounds.values().every((sound) => sound.isComplete);
  // An offline render never has complete sounds, and must not push out what the song plays.
  if (isComplete || !last?.isComplete) builtLanes.set(lanes, { ...track, lanes: built, sounds, isComplete });
  return built;
}

const isSameSound = (one: NoteSound, other: NoteSound): boolean =>
  one.attack === other.attack &&
  one.release === other.release &&
  one.oneShot?.seconds === other.oneShot?.seconds &&
  `${one.oneShot?.exclusiveClasses}` === `${other.oneShot?.exclusiveClasses}`;

const isSameTrack = (one: SamplerTrack, other: SamplerTrack): boolean =>
  one.engineTrackId === other.engineTrackId &&
  one.tempoBpm === other.tempoBpm &&
  one.isDynamicsAutomated === other.isDynamicsAutomated;

export const samplerPlanNote = (
  { pitch, velocity, durationBeats }: Pick<PlanNote, "pitch" | "velocity" | "durationBeats">,
  isDynamicsAutomated: boolean,
): SamplerPlanNote => ({
  pitch,
  velocity,
  durationBeats,
  ...(isDynamicsAutomated && { dynamics: "automated" }),
});

const differentNotes = rememberPerOwner((lanes: readonly LaneNotes[]): ReadonlyMap<string, PlanNote> => {
  const notes = new Map<string, PlanNote>();
  for (const lane of lanes) {
    for (const note of lane.notes) {
      const key = samplerLayerNoteKey(note);
      if (!notes.has(key)) notes.set(key, note);
    }
  }
  return notes;
});

function buildLanes(lanes: readonly LaneNotes[], track: SamplerTrack, sounds: Sounds): PlaybackEventLane[] {
  const nextVoiceGroup = createVoiceGroupAllocator(track.engineTrackId);
  const lengths = oneShotLengths(lanes, track.tempoBpm, sounds);
  return lanes
    .map(({ clip: _, notes, ...lane }) => ({
      ...lane,
      events: notes.flatMap((note) => {
        const sound = sounds.get(samplerLayerNoteKey(note))!;
        const durationBeats = lengths.get(note) ?? eventDurationBeats(note);
        return noteEvents(note, sound, durationBeats, nextVoiceGroup(), track.tempoBpm);
      }),
    }))
    .filter(({ events }) => events.length > 0);
}

function noteEvents(
  note: PlanNote,
  { attack, release }: NoteSound,
  durationBeats: number,
  voiceGroup: number,
  tempoBpm: number,
): PlaybackSamplerEvent[] {
  const eventId = noteEventId(note);
  const voiceId = voiceGroup * SAMPLER_PLAN_LAYERS_PER_VOICE_GROUP;
  const eventsOf = (
    layers: readonly SamplerPlanLayer[],
    id: string,
    firstVoiceId: number,
    fields: Pick<PlaybackSamplerEvent, "key" | "startBeats" | "durationBeats" | "releaseOf">,
  ) =>
    layers.map(
      (layer, index): PlaybackSamplerEvent => ({
        kind: "sampler",
        eventId: layers.length > 1 ? `${id}-L${index}` : id,
        pitch: note.pitch,
        velocity: planNoteVelocity(note),
        voiceId: firstVoiceId + index,
        ...fields,
        ...layer,
      }),
    );

  const { playbackKey: key, startBeats } = note;
  const attacks = eventsOf(attack, eventId, voiceId, { key, startBeats, durationBeats });
  if (attacks.length === 0 || release.length === 0) return attacks;
  const room = release.slice(0, SAMPLER_PLAN_LAYERS_PER_VOICE_GROUP - attacks.length);
  const releases = eventsOf(room, `${eventId}_rel`, voiceId + attacks.length, {
    key: requireStablePlaybackKey(`${key}_rel`),
    startBeats: startBeats + durationBeats,
    durationBeats: secondsToEventBeats(RELEASE_SAMPLE_HOLD_SECONDS, tempoBpm),
    releaseOf: attacks[0]!.eventId,
  });
  return [...attacks, ...releases];
}

const secondsToEventBeats = (seconds: number, tempoBpm: number): number =>
  Math.min(PLAYBACK_PLAN_MAX_DURATION_BEATS, Math.max(PLAYBACK_PLAN_MIN_DURATION_BEATS, (seconds * tempoBpm) / 60));

/** A struck note sounds to its end, or until another one of its class is struck: the closed hi-hat ends the open one. */
function oneShotLengths(lanes: readonly LaneNotes[], tempoBpm: number, sounds: Sounds): ReadonlyMap<PlanNote, number> {
  if (!sounds.values().some(({ oneShot }) => oneShot)) return new Map();
  const struck = lanes
    .flatMap(({ notes, startBeat, contentOffsetBeats }) =>
      notes.flatMap((note) => {
        const oneShot = sounds.get(samplerLayerNoteKey(note))?.oneShot;
        return oneShot ? { note, ...oneShot, beat: note.startBeats + startBeat - contentOffsetBeats } : [];
      }),
    )
    .sort((one, other) => other.beat - one.beat);
  const lengths = new Map<PlanNote, number>();
  /** By class: the earliest note that has been seen, and the one after it. */
  const next = new Map<number, { readonly beat: number; readonly after: number }>();
  for (const { note, seconds, exclusiveClasses, beat } of struck) {
    let end = Number.POSITIVE_INFINITY;
    for (const each of exclusiveClasses) {
      const later = next.get(each) ?? { beat: Number.POSITIVE_INFINITY, after: Number.POSITIVE_INFINITY };
      // Those that are struck together all sound.
      const following = later.beat > beat ? later.beat : later.after;
      next.set(each, { beat, after: following });
      end = Math.min(end, following);
    }
    const length = Math.min(secondsToEventBeats(seconds, tempoBpm), end - beat);
    lengths.set(note, Math.max(PLAYBACK_PLAN_MIN_DURATION_BEATS, length));
  }
  return lengths;
}
