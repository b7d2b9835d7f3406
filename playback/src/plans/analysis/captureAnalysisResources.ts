/*
 * Collects the audio that a measurement will play, from three sources: recordings in clips,
 * samplers that play notes, and synth oscillators that read samples. Each source puts its samples
 * into the shared `AnalysisResourceCapture` and gives back the logical buffer ids under which the
 * plan builder finds them. Nothing is registered with the host here. What can't be captured ends
 * the measurement with an error that says whether trying again may help, since a level measured
 * without one of the parts would be misleading.
 */
import { instrumentBaseId } from "@corvane/page/appState";
import { getSynthCuratedSource, isSyntheticPresetId, type SynthSampleReference } from "@corvane/sound-catalog";
import { AudioAnalysisPortError, audioAnalysisCanceled } from "../../host/analysis/audioAnalysisPortError.ts";
import { instrumentInstallService } from "../../library/installs/instrumentInstallService.ts";
import { MultisampledInstrument } from "../../sampler/instrument/multisampledInstrument.ts";
import { collectPlaybackAudioAssets } from "../../sampler/projectAudio/projectAudioAssets.ts";
import { curatedSynthSampleUrl } from "../../sampler/synth/curatedSynthSamples.ts";
import { type CapturedSampler, projectAudioKey } from "../build/capturedResources.ts";
import { tracksWithAutomatedDynamics } from "../build/planAutomation.ts";
import { DEFAULT_PRESET_ID, isSamePreset } from "../build/planRouting.ts";
import { collectNotesByTrack } from "../notes/collectNotesByTrack.ts";
import { CURATED_SYNTH_SAMPLE_OWNER } from "../offline/captureExportResources.ts";
import type { PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { captureSampler } from "../samples/captureSampler.ts";
import { missingInstrumentStatus } from "../samples/missingInstruments.ts";
import { oscillatorSampleBuffers } from "../samples/oscillatorSamples.ts";
import type { SharedMultiTrackPlayer } from "../sharedMultiTrackPlayer.ts";
import { type AnalysisResourceCapture, IDENTITY_SEPARATOR } from "./analysisResourceCapture.ts";

export type AnalysisPlayer = Pick<SharedMultiTrackPlayer, "prepareTrack" | "getTrackState">;
/** Whether anybody still waits for the measurement. */
export type IsCurrent = () => boolean;

/**
 * Called after waits, as the answer may have changed during them. It throws, so a canceled
 * measurement unwinds as a failed one does, and a lease that is already open gets closed on the
 * way.
 */
export function assertAnalysisCurrent(isCurrent: IsCurrent): void {
  if (!isCurrent()) throw audioAnalysisCanceled();
}

/**
 * `retryable` tells whether the same request may succeed later: a running download may finish, but
 * a kind of sample that can't be resolved here stays that way.
 */
export const analysisFailed = (message: string, retryable: boolean): AudioAnalysisPortError =>
  new AudioAnalysisPortError("AUDIO_ANALYSIS_FAILED", message, { retryable });

export function captureAnalysisProjectAudio(
  project: PlaybackProjectSnapshot,
  capture: AnalysisResourceCapture,
): ReadonlyMap<string, number> {
  const { projectId } = project;
  // The key joins project, asset and content hash, so the plan builder has to form it with the
  // same `projectAudioKey` to find the buffer.
  return new Map(
    collectPlaybackAudioAssets(project, () => 0).map(({ asset }) => [
      projectAudioKey(projectId, asset.assetId, asset.contentHash),
      capture.addProjectAsset(projectId, asset, "clip").logicalBufferId,
    ]),
  );
}

/**
 * Needs a player that can load instruments, because the layers are read from the live instrument.
 * The steps are: choose the tracks, refuse missing instruments, load the rest, then capture each
 * for just the notes its track plays.
 */
export async function captureAnalysisSamplers(
  project: PlaybackProjectSnapshot,
  player: AnalysisPlayer,
  capture: AnalysisResourceCapture,
  isCurrent: IsCurrent = () => true,
): Promise<ReadonlyMap<string, CapturedSampler>> {
  const notesByTrack = collectNotesByTrack(project);
  // Audio tracks, synth presets and tracks without notes are left out, so an instrument that isn't
  // downloaded stops the measurement only if notes are to be played on it.
  const tracks = project.trackIds.flatMap((trackId) => {
    const { name, isAudioTrack, presetId = DEFAULT_PRESET_ID } = project.tracksById[trackId]!;
    const notes = notesByTrack[trackId] ?? [];
    return isAudioTrack || isSyntheticPresetId(presetId) || notes.length === 0
      ? []
      : { trackId, name, presetId, notes };
  });
  // Done for the chosen tracks before any of them is prepared, so that a missing instrument is
  // reported at once and by name, without waiting for the others to load.
  for (const { name, presetId } of tracks) {
    const status = missingInstrumentStatus(presetId);
    if (status) throw analysisInstrumentUnavailableError(name, presetId, status);
  }
  // A track that can't be prepared has no sampler afterwards.
  await Promise.allSettled(
    tracks.map(({ trackId, presetId }) => player.prepareTrack(trackId, presetId, { notifyLoadFailure: false })),
  );
  assertAnalysisCurrent(isCurrent);

  const automatedDynamics = tracksWithAutomatedDynamics(project);
  const samplers = new Map<string, CapturedSampler>();
  for (const { trackId, name, presetId, notes } of tracks) {
    // `allSettled` keeps the reason of a failed load to itself, so the failure shows only here:
    // the node is absent, of another class or not loaded.
    const node = player.getTrackState(trackId)?.node;
    if (!(node instanceof MultisampledInstrument) || !node.isLoaded) {
      throw analysisInstrumentUnavailableError(name, presetId);
    }
    // The node may hold another preset by the time it is read, and its layers would then belong to
    // a sound that the snapshot doesn't ask for. A new attempt prepares the track again, hence
    // retryable.
    if (!isSamePreset(node.presetId, presetId)) {
      throw analysisFailed(`Audio analysis track "${name}" does not match its captured preset.`, true);
    }
    const { instrumentId } = node;
    const captured = await captureSampler({
      instrument: node,
      presetId,
      notes,
      isDynamicsAutomated: automatedDynamics.has(trackId),
      // A layer made from the user's own file goes in as a project asset, other layers as
      // instrument samples. The release flag goes along with both, as the plan can later do
      // without release samples but not without the others.
      handleOf({ projectAsset, bufferKey, sampleUrl, sourceAssetId, shape, layer }, { release }) {
        const { loopStartFrame, loopEndFrame } = layer;
        // The leading word keeps these identities apart from those of oscillator samples, which
        // begin with `curated-synth`.
        const identity = ["sampler", instrumentId, presetId, bufferKey, sampleUrl, sourceAssetId];
        const sample = { instrumentId, presetId, bufferKey, sampleUrl, shape, loopStartFrame, loopEndFrame };
        const { logicalAssetId, logicalBufferId } = projectAsset
          ? capture.addProjectAsset(project.projectId, projectAsset, "instrument", release)
          : capture.addInstrumentSample({ identity: identity.join(IDENTITY_SEPARATOR), ...sample }, release);
        return { assetId: logicalAssetId, bufferId: logicalBufferId };
      },
      noLayerError: () =>
        analysisFailed(`Audio analysis could not capture sampler resources for track "${name}".`, true),
    });
    samplers.set(trackId, captured);
  }
  return samplers;
}

/**
 * Shows the name from the install record, or the base id of the preset if there is no record. Only
 * the status "installing" gives a retryable error; another status, or none, asks for the download.
 */
function analysisInstrumentUnavailableError(trackName: string, presetId: string, status?: string) {
  const id = instrumentBaseId(presetId);
  const instrument = instrumentInstallService.getInstallRecord(id)?.displayName ?? id;
  const track = `Audio analysis track "${trackName}" uses the "${instrument}" instrument, which is`;
  return status === "installing"
    ? analysisFailed(`${track} still downloading. Try again when the download finishes.`, true)
    : analysisFailed(`${track} not downloaded. It needs to be downloaded before the track can be measured.`, false);
}

/**
 * The notes are passed along with the project, and each sample reference found comes back through
 * the callback as the number of its logical buffer.
 */
export const captureAnalysisSynthSamples = (project: PlaybackProjectSnapshot, capture: AnalysisResourceCapture) =>
  oscillatorSampleBuffers(project, collectNotesByTrack(project), (reference) =>
    addOscillatorSample(reference, project.projectId, capture),
  );

/**
 * Project assets and curated sources lead to something the host can load. The other kinds throw,
 * so the measurement fails instead of going on with an oscillator that has no sample.
 */
function addOscillatorSample(
  reference: SynthSampleReference,
  projectId: string,
  capture: AnalysisResourceCapture,
): number {
  switch (reference.kind) {
    case "projectAsset":
      return capture.addProjectAsset(projectId, reference.asset, "instrument").logicalBufferId;
    case "curated": {
      const source = getSynthCuratedSource(reference.sourceId);
      const sampleUrl = source && curatedSynthSampleUrl(source.id);
      // Covers both an id that the catalog doesn't know and a source for which there is no URL.
      if (!sampleUrl) throw analysisFailed("Audio analysis could not resolve a curated synth sample source.", true);
      const { contentHash, byteLength, relativePath } = source.asset;
      // Content hash and length are part of the identity, so a source whose file has changed under
      // the same id isn't taken for the old one.
      return capture.addInstrumentSample({
        identity: ["curated-synth", source.id, contentHash, byteLength, relativePath].join(IDENTITY_SEPARATOR),
        ...CURATED_SYNTH_SAMPLE_OWNER,
        bufferKey: source.id,
        sampleUrl,
        loopStartFrame: null,
        loopEndFrame: null,
      }).logicalBufferId;
    }
    case "embedded":
      throw analysisFailed("Audio analysis cannot resolve a user-library sample blob on a track.", false);
    default:
      throw analysisFailed("Audio analysis cannot resolve a legacy synth sample source.", false);
  }
}
