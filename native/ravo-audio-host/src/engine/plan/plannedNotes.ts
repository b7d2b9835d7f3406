import type {
  PlaybackAudioRegionEvent,
  PlaybackEventLane,
  PlaybackPlanEvent,
  PlaybackSamplerEvent,
  PlaybackSynthEvent,
} from "@corvane/agent/audioEngine";
import type { SamplerLayer } from "../../sampler/samplerVoice.ts";
import { eventId } from "./eventId.ts";

interface PlannedSynthSound {
  readonly kind: "synth";
  readonly pitchMidi: number;
  readonly frequencyHz: number;
  /** From 0 to 1. */
  readonly velocity: number;
}

interface PlannedSample {
  readonly kind: "sampler";
  readonly bufferId: number;
  readonly layer: SamplerLayer;
  /** True for the sound of a key that is let go. It is only played from its beginning, never from its middle. */
  readonly isRelease: boolean;
}

export type PlannedSound = PlannedSynthSound | PlannedSample;

/**
 * A track's notes in the order of their start, in frames of the timeline. Lists of numbers go from thread to thread at
 * no cost, and of the sounds there are far fewer than notes.
 */
export interface PlannedNotes {
  readonly starts: Float64Array;
  readonly ends: Float64Array;
  readonly ids: Float64Array;
  /** For each note, the place of its sound in `palette`. */
  readonly sounds: Uint16Array | Uint32Array;
  readonly palette: readonly PlannedSound[];
}

export const NO_NOTES: PlannedNotes = {
  starts: new Float64Array(0),
  ends: new Float64Array(0),
  ids: new Float64Array(0),
  sounds: new Uint16Array(0),
  palette: [],
};

type NoteEvent = PlaybackSynthEvent | PlaybackSamplerEvent;

export function planNotes(lanes: readonly PlaybackEventLane[], frameAt: (beat: number) => number): PlannedNotes {
  const notes = lanes
    .flatMap(({ events, startBeat, contentOffsetBeats }) =>
      events.filter(isNote).map((event) => ({ event, beat: event.startBeats + startBeat - contentOffsetBeats })),
    )
    .sort((a, b) => a.beat - b.beat);

  const palette: PlannedSound[] = [];
  const places = new Map<string, number>();
  const ordinals = new Map<string, number>();
  const planned: PlannedNotes = {
    starts: new Float64Array(notes.length),
    ends: new Float64Array(notes.length),
    ids: new Float64Array(notes.length),
    sounds: new Uint32Array(notes.length),
    palette,
  };
  for (const [index, { event, beat }] of notes.entries()) {
    const start = frameAt(beat);
    planned.starts[index] = start;
    planned.ends[index] = Math.max(start + 1, frameAt(beat + event.durationBeats));

    const ordinal = ordinals.get(event.key) ?? 0;
    ordinals.set(event.key, ordinal + 1);
    planned.ids[index] = eventId(event.key, ordinal);

    const sound = soundOf(event);
    const name = JSON.stringify(sound);
    const place = places.get(name) ?? palette.push(sound) - 1;
    places.set(name, place);
    planned.sounds[index] = place;
  }
  return planned;
}

function isNote(event: PlaybackPlanEvent): event is Exclude<PlaybackPlanEvent, PlaybackAudioRegionEvent> {
  return event.kind !== "audioRegion";
}

function soundOf(event: NoteEvent): PlannedSound {
  if (event.kind === "synth") {
    const { pitch, frequencyHz, velocity } = event;
    return { kind: "synth", pitchMidi: pitch, frequencyHz, velocity: velocity / 127 };
  }
  const { bufferId, releaseOf, playbackRate, velocity, gain, velocityShare, startFrame, pan } = event;
  const { leftPan, rightPan, loopStartFrame, loopEndFrame, envelope, filter, modulation } = event;
  return {
    kind: "sampler",
    bufferId,
    isRelease: releaseOf !== undefined,
    layer: {
      playbackRate,
      velocity,
      gain,
      velocityShare,
      startFrame,
      pan,
      leftPan,
      rightPan,
      loopStartFrame,
      loopEndFrame,
      envelope,
      filter,
      modulation,
    },
  };
}
