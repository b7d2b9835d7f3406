import { pageLogger } from "@corvane/page/log";
import { warnReleaseSampleUnavailable } from "../../sampler/hostSamples/releaseSampleWarning.ts";
import type {
  MultisampledInstrument,
  SamplerOneShot,
  SamplerPlanNote,
  SamplerPlanReleaseNote,
} from "../../sampler/instrument/multisampledInstrument.ts";
import type { SamplerPlanLayer } from "../../sampler/instrument/noteLayers.ts";
import { planNoteVelocity } from "../../sampler/noteValues.ts";
import type { CapturedSampler } from "./capturedResources.ts";
import { PlaybackPlanSamplerBufferError, samplerBufferFailureOf } from "./playbackPlanSamplerBufferError.ts";

type Layers = readonly SamplerPlanLayer[];

/** What a sampler plays for a note. */
export interface NoteSound {
  readonly attack: Layers;
  /** What sounds as the key goes up. */
  readonly release: Layers;
  /** For a note that sounds to its end, however short it is written. */
  readonly oneShot?: SamplerOneShot;
  /** Nothing of it is missing. */
  readonly isComplete: boolean;
}

export type SoundOfNote = (note: SamplerPlanNote) => NoteSound | Promise<NoteSound>;

/** The same for notes that sound alike. */
export const samplerLayerNoteKey = (note: SamplerPlanNote): string =>
  `${note.pitch}:${planNoteVelocity(note)}:${note.release ? "release" : (note.durationBeats ?? "")}`;

const NO_LAYERS: Layers = Object.freeze([]);
const SILENCE: NoteSound = Object.freeze({ attack: NO_LAYERS, release: NO_LAYERS, isComplete: false });

/** What a build of a plan has found missing. It asks for none of it twice. */
export interface MissingSamples {
  readonly releaseKeys: Set<string>;
  /** By asset id, the tracks that play it. Without it, a missing sample of the user's fails the track. */
  readonly userSamples?: Map<string, Set<string>>;
}

/** Lets the host hold what the notes play. */
export const liveSounds =
  (trackId: string, instrument: MultisampledInstrument, missing: MissingSamples): SoundOfNote =>
  async (note) => {
    const attack = await attackLayers(trackId, instrument, note, missing);
    if (attack.length === 0) return SILENCE;
    const releaseNote = instrument.samplerPlanReleaseNote(note);
    const release = releaseNote ? await releaseLayers(trackId, instrument, releaseNote, missing) : NO_LAYERS;
    return {
      attack,
      release: release ?? NO_LAYERS,
      oneShot: instrument.samplerPlanOneShot(note),
      isComplete: release !== null,
    };
  };

async function attackLayers(
  trackId: string,
  instrument: MultisampledInstrument,
  note: SamplerPlanNote,
  { userSamples }: MissingSamples,
): Promise<Layers> {
  const known = userSamples?.size ? userSamples.get(instrument.userSampleAssetIdForNote(note) ?? "") : undefined;
  if (known) {
    known.add(trackId);
    return NO_LAYERS;
  }
  try {
    return await instrument.ensureSamplerPlanLayersForNote(note);
  } catch (cause) {
    const assetId = instrument.userSampleAssetIdForNote(note);
    const reason = assetId ? "user_sample_unavailable" : samplerBufferFailureOf(cause);
    const error = new PlaybackPlanSamplerBufferError(trackId, note, reason, instrument.instrumentId, assetId);
    if (!userSamples || !assetId) throw error;
    userSamples.set(assetId, new Set([trackId]));
    pageLogger.warn(
      `[buildPlaybackPlanFromProject] Leaving notes silent until their user sample is available: ${error.message}`,
    );
    return NO_LAYERS;
  }
}

/** Null when it is missing. */
async function releaseLayers(
  trackId: string,
  instrument: MultisampledInstrument,
  release: SamplerPlanReleaseNote,
  { releaseKeys }: MissingSamples,
): Promise<Layers | null> {
  const assetKey = instrument.samplerPlanReleaseAssetKey(release);
  const key = `${trackId}:${assetKey}`;
  if (releaseKeys.has(key)) return null;
  try {
    return await instrument.ensureSamplerPlanLayersForNote(release);
  } catch (error) {
    releaseKeys.add(key);
    warnReleaseSampleUnavailable(assetKey, error);
    return null;
  }
}

/** The sounds of an offline render, for which the instruments were asked before. */
export const capturedSounds =
  (trackId: string, { layersByNoteKey, oneShotsByNoteKey }: CapturedSampler): SoundOfNote =>
  (note) => {
    const key = samplerLayerNoteKey(note);
    const attack = layersByNoteKey.get(key);
    if (!attack) throw new PlaybackPlanSamplerBufferError(trackId, note, "buffer_not_registered");
    const release = layersByNoteKey.get(samplerLayerNoteKey({ ...note, release: true })) ?? NO_LAYERS;
    return { attack, release, oneShot: oneShotsByNoteKey.get(key), isComplete: false };
  };
