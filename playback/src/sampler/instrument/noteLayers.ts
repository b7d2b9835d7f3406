import {
  clampLayerGain,
  clampPlaybackRate,
  type PlaybackSamplerEvent,
  playbackRateWithinPlanBounds,
  type SamplerEnvelope,
  type SamplerFilter,
  type SamplerModulation,
} from "@corvane/agent";
import { clampNumber } from "@corvane/sound-catalog";
import type { InstrumentSampleEntry } from "../../library/index.ts";
import { sampleEnvelope, sampleFilter, sampleModulation } from "../sound/sampleEnvelope.ts";
import { computeSampleVoiceGain, dynamicsGain, resonanceGain, velocityShare } from "../sound/voiceGain.ts";
import { decodedFrame, type LoopFrames, loopFrames, NO_LOOP } from "./loopFrames.ts";
import type { SampleFile, SampleZone } from "./sampleZones.ts";
import type { Articulation } from "./selectZones.ts";

/** How a file sounds in a note, as the host takes it. */
interface LayerSound extends LoopFrames {
  readonly playbackRate: number;
  /** With the note's velocity in it. */
  readonly gain: number;
  /** For the host, which then changes the loudness by the velocity. */
  readonly velocityShare?: number;
  readonly startFrame: number;
  readonly pan: number;
  readonly envelope: SamplerEnvelope;
  readonly filter: SamplerFilter;
  readonly modulation?: SamplerModulation;
}

/** One file that a note plays. */
export interface NoteLayer {
  readonly file: SampleFile;
  readonly sound: LayerSound;
  /** How long there is something to hear, unless it goes on as long as the key is held. */
  readonly seconds: number;
  /** Of the samples of one class, only one sounds at a time. */
  readonly exclusiveClass?: number;
}

export interface StruckNote {
  readonly key: number;
  /** From 0 to 1, as is the knob. */
  readonly velocity: number;
  readonly dynamics: number | "automated";
  readonly articulation: Articulation;
}

const CUT_MS = 20;

/** None for a key that is too far from the sample's own. */
export function layersOfZone(
  { sample, files }: SampleZone,
  note: StruckNote,
  isPercussive: boolean,
): readonly NoteLayer[] {
  const playbackRate = zonePlaybackRate({ sample, files }, note.key);
  if (playbackRate === undefined) return [];
  const { generators } = sample;
  const pans = files.length > 1 ? splitStereoPans(sample) : [generators?.pan ?? 0];
  const exclusiveClass = Math.floor(generators?.exclusiveClass ?? 0);
  const envelope = sampleEnvelope(generators);
  const modulation = sampleModulation(generators);
  const common = {
    playbackRate,
    gain: layerGain(sample, note),
    ...(note.dynamics === "automated" && { velocityShare: velocityShare(generators?.velocityDepth) }),
    envelope: {
      ...envelope,
      // A struck note ends early only for another one of its class, and then at once: banks give hi-hats many seconds.
      ...(isPercussive && exclusiveClass > 0 && { releaseMs: CUT_MS }),
    },
    filter: sampleFilter(generators),
    ...(modulation && { modulation }),
  };
  return files.map((file, index) => {
    const { shape } = file;
    const ownStart = sample.articulation === "release" ? sample.releaseStartFrame : sample.startFrame;
    const startFrame = Math.max(0, Math.floor(decodedFrame(ownStart ?? 0, sample, shape)));
    const loop = loopFrames(sample, shape);
    // A struck note has to end by itself: it goes round only where it fades.
    const fades = loop.loopEndFrame !== null && envelope.sustain === 0;
    return {
      file,
      sound: { ...common, startFrame, pan: pans[index], ...(isPercussive && !fades ? NO_LOOP : loop) },
      seconds: fades
        ? envelopeSeconds(envelope)
        : Math.max(0, shape.length - startFrame) / shape.sampleRate / playbackRate,
      ...(exclusiveClass > 0 && { exclusiveClass }),
    };
  });
}

const envelopeSeconds = ({ delayMs, attackMs, holdMs, decayMs }: SamplerEnvelope): number =>
  (delayMs + attackMs + holdMs + decayMs) / 1000;

/** Nothing for a key that the user's own sample can't reach. Instruments go as far as they can, since they cover it. */
export function zonePlaybackRate({ sample, files }: SampleZone, key: number): number | undefined {
  const { scaleTuning = 100, coarseTune = 0, fineTune = 0 } = sample.generators ?? {};
  const semitones = ((key - sample.midiNote) * scaleTuning) / 100 + coarseTune + fineTune / 100;
  const rate = 2 ** (semitones / 12);
  return files[0].asset ? playbackRateWithinPlanBounds(rate) : clampPlaybackRate(rate);
}

const DEFAULT_RELEASE_GAIN = 0.5;

function layerGain(sample: InstrumentSampleEntry, { velocity, dynamics, articulation }: StruckNote): number {
  const { gainLinear, gainDb = 0, releaseGainScale, generators } = sample;
  const own = gainLinear === undefined ? 10 ** (gainDb / 20) : Math.max(0, gainLinear);
  const scale = articulation === "release" ? clampNumber(releaseGainScale, 0, 1, DEFAULT_RELEASE_GAIN) : 1;
  const asStruck = computeSampleVoiceGain({
    velocity,
    sampleGain: own * scale * resonanceGain(generators?.filterQDb),
    initialAttenuationCb: generators?.initialAttenuation,
    velocityDepthCb: generators?.velocityDepth,
  });
  if (dynamics === "automated") return clampLayerGain(asStruck);
  return clampLayerGain(asStruck * dynamicsGain(velocity, dynamics, velocityShare(generators?.velocityDepth)));
}

/** A half without a place of its own mirrors the other. Two without any go all the way to their sides. */
function splitStereoPans({ leftPan, rightPan, generators }: InstrumentSampleEntry): readonly [number, number] {
  const width = Math.abs(leftPan ?? rightPan ?? generators?.pan ?? 1);
  return [leftPan ?? -width, rightPan ?? width];
}

/** What a plan's event takes over from it. */
export type SamplerPlanLayer = LayerSound & Pick<PlaybackSamplerEvent, "bufferId">;
