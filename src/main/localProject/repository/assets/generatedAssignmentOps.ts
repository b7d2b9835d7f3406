import { randomUUID } from "node:crypto";
import type {
  AudioClipGeneratedAudioTarget,
  GeneratedAudioTarget,
  SynthOscillatorGeneratedAudioTarget,
} from "@corvane/agent-contracts";
import {
  type AudioClipStateV1,
  applyProjectOperations,
  audioWindowLengthBeats,
  clipsOverlap,
  DEFAULT_INSTRUMENT,
  type EngineProjectSnapshot,
  findTrack,
  firstAvailableDisplayName,
  migrateLegacyAudioClipState,
  type ProjectOperation,
  type ProjectTempo,
  type TrackRecord,
} from "@corvane/project-ops";
import {
  defaultOscillatorParams,
  defaultSynthPatchForPreset,
  descriptiveGeneratedSampleName,
  type GeneratedAssetProvenance,
  inferDeviceKindFromAssignment,
  isVersionedSynthPatch,
  mergeSynthPatch,
  normalizeSynthPatch,
  type ProjectAssetReference,
  type SynthPatch,
} from "@corvane/sound-catalog";
import { readMutationBasis } from "../edits/preparedMutation.ts";
import type { LocalProjectStore } from "../store.ts";

/** A generated sound and the place in the project that it is for. */
export interface GeneratedSound {
  readonly projectId: string;
  readonly asset: ProjectAssetReference;
  readonly provenance: GeneratedAssetProvenance;
  readonly target: GeneratedAudioTarget;
  /** For an oscillator: the note at which the sound has its own pitch. */
  readonly rootMidiNote?: number;
  /** For a clip. */
  readonly lengthBeats?: number;
}

/** What puts the sound to use in the project as it is now. */
export function buildGeneratedAssignmentOps(store: LocalProjectStore, sound: GeneratedSound): ProjectOperation[] {
  const { snapshot } = readMutationBasis(store, sound.projectId);
  const track = findTrack(snapshot, sound.target.trackId);
  if (track) return [useOn(track, sound, snapshot)];
  // Its track was deleted while the sound was made, and it may have cost money: it gets one of its own. With another id,
  // or undoing the deletion would find the track there, and leave its instrument and effects lost.
  const trackId = randomUUID();
  const creation = createTrackFor(sound, trackId, snapshot);
  const { snapshot: after } = applyProjectOperations(snapshot, [creation]);
  return [creation, useOn(findTrack(after, trackId)!, sound, after)];
}

function createTrackFor(
  { target, provenance }: GeneratedSound,
  id: string,
  { tracks }: EngineProjectSnapshot,
): ProjectOperation {
  const isClip = target.kind === "audioClip";
  const wanted = isClip ? target.clipName : descriptiveGeneratedSampleName(provenance.prompt) || "Generated Sample";
  const name = firstAvailableDisplayName(
    wanted,
    tracks.map((track) => track.name),
  );
  const device = isClip ? ({ trackKind: "audio" } as const) : DEFAULT_INSTRUMENT;
  return { type: "track.create", track: { id, name, ...device } };
}

function useOn(track: TrackRecord, sound: GeneratedSound, snapshot: EngineProjectSnapshot): ProjectOperation {
  const { target } = sound;
  return target.kind === "synthOscillator"
    ? playOnOscillator(track, sound, target)
    : placeClip(track, sound, target, snapshot);
}

function playOnOscillator(
  track: TrackRecord,
  { asset, provenance, rootMidiNote = 60 }: GeneratedSound,
  { oscillator }: SynthOscillatorGeneratedAudioTarget,
): ProjectOperation {
  const { trackKind = "midi", presetId, instrumentId } = track;
  const deviceKind =
    track.deviceKind ?? inferDeviceKindFromAssignment({ presetId, instrumentId: instrumentId || "Sine Wave" });
  if (trackKind !== "midi" || deviceKind !== "synth") {
    throw new Error("Generated one-shot target is no longer a Synth track");
  }
  const patch = effectiveSynthPatchForAssignment(track);
  const { lastSampleSource, ...settings } = patch[oscillator];
  const displayName = descriptiveGeneratedSampleName(provenance.prompt);
  const source = {
    mode: "sample",
    sampleRef: { kind: "projectAsset", asset, ...(displayName && { displayName }) },
    rootMidiNote,
    pitchTracking: true,
    playbackMode: "oneShot",
  } as const;
  // An oscillator that is off, or turned all the way down, would leave the new sound unheard.
  const level = settings.level || defaultOscillatorParams().level;
  const synthPatch = { ...patch, [oscillator]: { ...settings, enabled: true, level, source } };
  return {
    type: "track.update",
    trackId: track.id,
    updates: { instrumentSource: { ...track.instrumentSource, synthPatch } },
  };
}

/** All that the track's synthesizer plays now, whatever of it is stored. */
export function effectiveSynthPatchForAssignment(track: TrackRecord): SynthPatch {
  const presetId = track.presetId || track.instrumentId;
  const { synthPatch: stored, synthVoice } = track.instrumentSource ?? {};
  if (isVersionedSynthPatch(stored)) return normalizeSynthPatch(stored);
  const baseline = defaultSynthPatchForPreset(presetId, synthVoice);
  return stored ? mergeSynthPatch(baseline, stored) : baseline;
}

function placeClip(
  track: TrackRecord,
  { asset, provenance, lengthBeats }: GeneratedSound,
  { clipId, clipName, startBeat }: AudioClipGeneratedAudioTarget,
  { project: { tempo }, clips }: EngineProjectSnapshot,
): ProjectOperation {
  if (track.trackKind !== "audio") throw new Error("Audio candidate acceptance requires an audio track");
  if (lengthBeats === undefined || !Number.isFinite(lengthBeats)) {
    throw new Error("Audio candidate assignment requires lengthBeats");
  }
  const playedAt = (bpm: ProjectTempo) =>
    migrateLegacyAudioClipState({ asset, contentOffsetBeats: 0, lengthBeats }, bpm);
  const others = clips.filter(({ trackId }) => trackId === track.id).sort((a, b) => a.startBeat - b.startBeat);
  /** Others may have taken the place while the sound was made, and it may have cost money: it goes behind them. */
  const freeStart = (state: AudioClipStateV1) =>
    others.reduce((start, other) => {
      const isTaken = clipsOverlap(start, audioWindowLengthBeats(state, tempo), other.startBeat, other.lengthBeats);
      return isTaken ? other.startBeat + other.lengthBeats : start;
    }, startBeat);
  // When the song was made faster meanwhile, the sound takes more beats than were kept free for it.
  const whole = "generationTempoBpm" in provenance ? playedAt(provenance.generationTempoBpm) : undefined;
  const states = [whole, playedAt(tempo)].flatMap((state) => state ?? []);
  const audioState = states.find((state) => freeStart(state) === startBeat) ?? states[0];
  if (!audioState) throw new Error("Audio candidate assignment could not resolve source-time state");
  return {
    type: "clip.create",
    clip: {
      id: clipId,
      trackId: track.id,
      name: firstAvailableDisplayName(
        clipName,
        others.map(({ name }) => name),
      ),
      ravoscript: "",
      startBeat: freeStart(audioState),
      lengthBeats: audioWindowLengthBeats(audioState, tempo),
      contentOffsetBeats: 0,
      asset,
      audioState,
    },
  };
}
