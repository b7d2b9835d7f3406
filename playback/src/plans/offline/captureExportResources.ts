/*
 * Collects every sample that a render of the song needs and gives each a buffer in the export's
 * space. Recordings in clips come first, then the samplers of the tracks, then the samples inside
 * synthesizers, one group after the other. The result maps tracks and recordings to buffer ids,
 * while the space keeps the registrations behind those ids. A sample that can't be had ends the
 * capture with an error, so no song is exported with a part silently gone.
 */
import { getSynthCuratedSource, type SynthSampleReference } from "@corvane/sound-catalog";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import { MultisampledInstrument } from "../../sampler/instrument/multisampledInstrument.ts";
import { collectPlaybackAudioAssets } from "../../sampler/projectAudio/projectAudioAssets.ts";
import { curatedSynthSampleUrl } from "../../sampler/synth/curatedSynthSamples.ts";
import { type CapturedResources, type CapturedSampler, projectAudioKey } from "../build/capturedResources.ts";
import { tracksWithAutomatedDynamics } from "../build/planAutomation.ts";
import { type EngineTrackRouting, type InstrumentPlayer, isSamplerRouting } from "../build/planRouting.ts";
import { PlaybackPlanSamplerBufferError } from "../build/playbackPlanSamplerBufferError.ts";
import type { PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { captureSampler } from "../samples/captureSampler.ts";
import { instrumentName } from "../samples/missingInstruments.ts";
import { oscillatorSampleBuffers } from "../samples/oscillatorSamples.ts";
import type { ExportSampleSpace } from "./exportSampleSpace.ts";

interface ExportCapture {
  readonly project: PlaybackProjectSnapshot;
  readonly notesByTrack: NotesByTrack;
  readonly routings: readonly EngineTrackRouting[];
  readonly player: InstrumentPlayer;
  readonly space: ExportSampleSpace;
}

export async function captureExportResources(capture: ExportCapture): Promise<CapturedResources> {
  const { project, notesByTrack, space } = capture;
  const projectAudioBufferIds = new Map<string, number>();
  for (const { asset } of collectPlaybackAudioAssets(project, () => 0)) {
    // The content's hash is part of the key, so a recording whose content has changed isn't taken
    // for its former self.
    const key = projectAudioKey(project.projectId, asset.assetId, asset.contentHash);
    // Registered for a clip at first. If an instrument below uses the same recording, the space
    // widens the usage and keeps the buffer.
    projectAudioBufferIds.set(key, await space.projectAsset(asset, "clip"));
  }
  return {
    projectAudioBufferIds,
    samplerByTrack: await captureSamplers(capture),
    synthSampleBufferIdsByTrack: await captureOscillators(project, notesByTrack, space),
  };
}

/**
 * Goes through the tracks with a sampler and gathers what their notes need. The player is read and
 * not changed here: loading is the caller's task.
 */
async function captureSamplers({ project, notesByTrack, routings, player, space }: ExportCapture) {
  const automatedDynamics = tracksWithAutomatedDynamics(project);
  const samplers = new Map<string, CapturedSampler>();
  for (const { trackId, presetId } of routings.filter(isSamplerRouting)) {
    const notes = notesByTrack[trackId] ?? [];
    // Has to come before the look at the node. The samplers of silent tracks weren't prepared, so
    // they would fail the test below although nobody hears them.
    if (notes.length === 0) continue;
    const node = player.getTrackState(trackId)?.node;
    // The node may be missing, of another kind or half loaded. The first note goes into the error;
    // there is one, since empty tracks were skipped.
    if (!(node instanceof MultisampledInstrument) || !node.isLoaded) {
      throw new PlaybackPlanSamplerBufferError(trackId, notes[0]!, "sampler_node_missing");
    }
    const { instrumentId } = node;
    const captured = await captureSampler({
      instrument: node,
      presetId,
      notes,
      isDynamicsAutomated: automatedDynamics.has(trackId),
      // Called for a sample that a note needs. Recordings of the project and files of an
      // instrument take different ways into the space, but both end in a buffer id with the asset
      // id registered for it.
      async handleOf({ projectAsset, bufferKey, sampleUrl, shape, layer }, note) {
        const { loopStartFrame, loopEndFrame } = layer;
        const bufferId = projectAsset
          ? await space.projectAsset(projectAsset, "instrument")
          : await space.instrumentSample({
              instrumentId,
              presetId,
              bufferKey,
              sampleUrl,
              shape,
              loopStartFrame,
              loopEndFrame,
            });
        // Undefined can come from an instrument's file alone, when it isn't on this computer or
        // can't be read.
        if (bufferId !== undefined) return { bufferId, assetId: space.assetIdForBufferId(bufferId) };
        throw new PlaybackPlanSamplerBufferError(trackId, note, "buffer_not_registered", instrumentId);
      },
      // Like an unregistered buffer, this reaches the user as an instrument that lacks the sample
      // for a note, not as one that failed to load.
      noLayerError: (note) => new PlaybackPlanSamplerBufferError(trackId, note, "no_sample_layer", instrumentId),
    });
    samplers.set(trackId, captured);
  }
  return samplers;
}

/**
 * Why a song can't be exported whose track lacks its instrument: it plays on without the track, but its file must not.
 */
export async function instrumentMissingError(
  { tracksById }: Pick<PlaybackProjectSnapshot, "tracksById">,
  { trackId, presetId }: Pick<EngineTrackRouting, "trackId" | "presetId">,
): Promise<Error> {
  const track = tracksById[trackId]?.name ?? trackId;
  // The name has to be awaited, which makes this a promise of an error. It is returned, not
  // thrown, so that a list of missing instruments can use its message.
  const instrument = await instrumentName(presetId);
  return new Error(
    `“${instrument}” isn't downloaded, so “${track}” can't be exported. Download it in the track's list of sounds first.`,
  );
}

/**
 * Throws a plain error with a finished message, which the export's handling of sampler errors
 * leaves as it is.
 */
const captureOscillators = (
  project: PlaybackProjectSnapshot,
  notesByTrack: NotesByTrack,
  space: ExportSampleSpace,
): Promise<CapturedResources["synthSampleBufferIdsByTrack"]> =>
  oscillatorSampleBuffers(project, notesByTrack, async (reference, trackId) => {
    const bufferId = await oscillatorBuffer(reference, space);
    if (bufferId !== undefined) return bufferId;
    const track = project.tracksById[trackId]?.name ?? trackId;
    throw new Error(
      `A sample of the synthesizer on “${track}” isn't on this computer, so it can't be exported. Check your connection, then export again.`,
    );
  });

/**
 * Undefined covers a reference of another kind, a curated source that isn't known, and a file that
 * can't be found. The caller turns all of them into one message.
 */
async function oscillatorBuffer(
  reference: SynthSampleReference,
  space: ExportSampleSpace,
): Promise<number | undefined> {
  if (reference.kind === "projectAsset") return space.projectAsset(reference.asset, "instrument");
  const curated = reference.kind === "curated" ? getSynthCuratedSource(reference.sourceId) : null;
  const sampleUrl = curated && curatedSynthSampleUrl(curated.id);
  return sampleUrl
    ? space.instrumentSample({ ...CURATED_SYNTH_SAMPLE_OWNER, bufferKey: curated.id, sampleUrl })
    : undefined;
}

/**
 * One fixed owner for all tracks. Two synthesizers with the same curated sample thus ask for the
 * same identity and share a buffer.
 */
export const CURATED_SYNTH_SAMPLE_OWNER = { instrumentId: "SynthOscillator", presetId: "synth-v2" } as const;
