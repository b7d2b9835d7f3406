/*
 * Sends plans and measurements through the native audio host and checks the numbers that come
 * back. The first test renders single tracks to a file of floats and reads the samples: cut
 * recordings must join without a click or a dip, and a synth must follow its level. The second
 * measures the peak of a clip's source through a stubbed desktop bridge that registers a WAV file
 * with a real client, then swaps the analyzer for a stub to see how a long source is split.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type AudioEngineCommandBatch,
  type PlaybackPlan,
  type PlaybackPlanTrack,
  type ProjectSampleRegistration,
  playbackPlanSimpleSynthClip,
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
  type SampleBuffer,
} from "@corvane/agent";
import { buildAgentProjectSnapshot } from "@corvane/page/project/read";
import { crossfadeTo, testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { SidecarClient } from "../host/client/sidecarClient.ts";
import { buildAudioEngineConfig } from "../host/commands/engineConfig.ts";
import { NativeHostTransport } from "../host/testing/nativeHostTransport.ts";
import { analyzeSelectedSourcePeak } from "./analysis/analyzeSelectedSourcePeak.ts";
import type { PlaybackClipRecord } from "./playbackProjectSnapshot.ts";
import { playbackClipRecord } from "./project/playbackClipRecord.ts";
import { buildAudioRegionLanes } from "./regions/audioRegionLanes.ts";
import { type SharedMultiTrackPlayer, setSharedMultiTrackPlayer } from "./sharedMultiTrackPlayer.ts";
import { synthInstrumentProgram } from "./synth/engineSynthPatch.ts";
import { projectState } from "./testing/projectState.ts";
import { wavFile } from "./testing/wavFile.ts";

const RATE = 8000;
/**
 * One second of a sine with amplitude 0.5 that advances by 1/13 radian per frame.
 */
const TONE = Array.from({ length: RATE }, (_, frame) => Number((0.5 * Math.sin(frame / 13)).toFixed(3)));
/**
 * The slope of 0.5 * sin(frame / 13) peaks at 0.5 / 13, about 0.0385 per frame. A larger jump
 * between neighbours can't come from the tone itself.
 */
const STEEPEST_STEP = 0.5 / 13;

const CONFIG = buildAudioEngineConfig(RATE);
type Track = Pick<PlaybackPlanTrack, "instrument" | "eventLanes"> & { readonly trackId?: string };

const buffer: SampleBuffer = {
  id: 7,
  usage: "clip",
  channels: [TONE],
  sampleRate: RATE,
  frameCount: RATE,
  loopStartFrame: null,
  loopEndFrame: null,
};

/** The host holds a second of a steady tone as buffer 7. */
const setupBatch: AudioEngineCommandBatch = {
  version: 4,
  sequence: 1,
  commands: [
    { type: "register_sample_buffer", buffer },
    { type: "set_transport", playing: true, positionSeconds: 0 },
  ],
};

const planOf = (track: Track): PlaybackPlan => ({
  ...playbackPlanSimpleSynthClip,
  tracks: [{ trackId: "track", engineTrackId: 1, gain: 1, pan: 0, mute: false, solo: false, effects: [], ...track }],
});

/**
 * Voice ids start again at 1 with each call, and whatever the asset, the buffer is the one that
 * the setup batch registers.
 */
const lanesOf = (clips: readonly PlaybackClipRecord[]) => {
  let voiceId = 0;
  return buildAudioRegionLanes({ clips, tempoBpm: 120, nextVoiceId: () => ++voiceId, bufferIdOf: () => 7 });
};

/** Renders one track in the audio host. */
function startRenderer() {
  const folder = mkdtempSync(join(tmpdir(), "plans-"));
  const outputFilePath = join(folder, "sound.f32");
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The folder is in the environment just while the client and its transport are constructed, so
  // this must come before them.
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV, folder);
  const client = new SidecarClient({ transport: new NativeHostTransport() });
  vi.unstubAllEnvs();

  // Renders of one renderer share the output file: await one before starting the next, or its
  // samples are overwritten.
  return async (track: Track): Promise<Float32Array> => {
    const answer = await client.renderOffline({
      config: CONFIG,
      setupBatch,
      playbackPlan: planOf(track),
      durationSeconds: 1,
      tailPolicy: { mode: "hard_cut" },
      outputFormat: "pcm_f32le",
      outputFilePath,
    });
    if (!answer.ok) throw new Error(answer.error.message);
    // Node may hand out a view into a larger shared buffer. Without the slice, the floats could
    // include foreign bytes or start at an unaligned offset.
    const { buffer: bytes, byteOffset, byteLength } = readFileSync(outputFilePath);
    const bothSides = new Float32Array(bytes.slice(byteOffset, byteOffset + byteLength));
    // Left and right alternate, so the even indices are one side.
    return bothSides.filter((_, index) => index % 2 === 0);
  };
}

test("what is planned is heard", async () => {
  const render = startRenderer();

  // A recording that was cut sounds as if it were whole, with and without a crossfade over the cut.
  const asset = { ...testAsset, sampleRate: RATE, durationSeconds: 1 };
  // At 8000 Hz this is frame 3298.96, so the cut falls between two frames.
  const cut = 0.41237;
  for (const crossfade of [{}, crossfadeTo(2, 0.1)]) {
    // At 120 bpm a beat lasts half a second, so beat 2 * cut is the very second at which the first
    // clip's source range ends.
    const clips = [
      testAudioClip(1, { sourceStartSeconds: 0, sourceDurationSeconds: cut, ...crossfade }, { asset }),
      testAudioClip(2, { sourceStartSeconds: cut, sourceDurationSeconds: 1 - cut }, { asset, startBeat: 2 * cut }),
    ].map((clip) => playbackClipRecord(clip, 120));
    const sound = await render({ instrument: { kind: "audio" }, eventLanes: lanesOf(clips) });
    // Leaves out 50 ms at either end, where the sound starts and stops, so that the cut is what
    // gets judged.
    const middle = sound.subarray(400, 7600);
    // The shifted view pairs every sample with the one before it.
    const steps = middle.subarray(1).map((sample, index) => Math.abs(sample - middle[index]!));
    expect(Math.max(...steps)).toBeLessThan(STEEPEST_STEP * 1.05);
    // The tone repeats about every 82 frames, so a block of 400 holds several crests. A block
    // whose peak strays from 0.5 betrays a dip or a bump, which the check of steps could miss.
    for (let from = 0; from < middle.length; from += 400) {
      expect(Math.max(...middle.subarray(from, from + 400))).toBeCloseTo(0.5, 2);
    }
  }

  const { eventLanes } = playbackPlanSimpleSynthClip.tracks[0]!;
  const peakAt = async (levelDb: number) =>
    Math.max(...(await render({ instrument: synthInstrumentProgram("Sine Wave", { levelDb }, 120), eventLanes })));
  const full = await peakAt(0);
  // Were both renders close to silence, the ratio below would prove nothing.
  expect(full).toBeGreaterThan(0.05);
  // 10 ** (-6 / 20) is 0.5012.
  expect((await peakAt(-6)) / full).toBeCloseTo(0.5012, 2);
});

test("a clip's source is measured without what the clip does to it, wherever the clip is", async () => {
  const asset = { ...testAsset, sampleRate: RATE, durationSeconds: 1 };
  // The gain would take off 20 dB and the fade lasts as long as the clip, so either would show in
  // the result if it were applied.
  const state = { sourceStartSeconds: 0.2, sourceDurationSeconds: 0.5, gainDb: -20, fadeInSeconds: 0.5 };
  // At 120 bpm beat 9000 is 75 minutes in, far beyond the one second that the recording lasts.
  const clip = testAudioClip(1, { ...state, ...crossfadeTo(2, 0.1) }, { asset, startBeat: 9000 });
  const project = projectState([testTrack(1, { trackKind: "audio" })], [clip, testAudioClip(2, {}, { asset })]);
  const folder = mkdtempSync(join(tmpdir(), "peak-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const absolutePath = join(folder, "tone.wav");
  writeFileSync(absolutePath, wavFile(TONE, RATE));
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV, folder);
  const client = new SidecarClient({ transport: new NativeHostTransport() });
  vi.unstubAllEnvs();
  const closeAnalysisLease = vi.fn(async () => ({ ok: true }));
  const audioSidecar = {
    openAnalysisLease: async () => ({ ok: true, data: { leaseToken: "lease" } }),
    closeAnalysisLease,
    registerProjectSampleAsset: vi.fn(({ nativeAssetId, bufferId, usage }: ProjectSampleRegistration) =>
      client.registerSampleAsset({ assetId: nativeAssetId!, absolutePath, format: "wav", bufferId, usage }),
    ),
  };
  // The bridge has to be in place before the first measurement, which looks it up as a global.
  vi.stubGlobal("corvaneDesktop", { audioSidecar });
  onTestFinished(() => void vi.unstubAllGlobals());
  const port: Parameters<typeof analyzeSelectedSourcePeak>[2] = {
    async analyze(request) {
      const answer = await client.analyzeOffline(request);
      if (!answer.ok) throw new Error(answer.error.message);
      return answer.payload;
    },
  };
  onTestFinished(() => setSharedMultiTrackPlayer(null));
  const measure = (isCurrent?: () => boolean) =>
    analyzeSelectedSourcePeak(buildAgentProjectSnapshot(project, {}), clip, port, isCurrent);
  // No shared player has been set yet in this test. Once there is one, even an empty object will
  // do.
  await expect(measure()).rejects.toMatchObject({ code: "AUDIO_ANALYSIS_FAILED", retryable: true });
  setSharedMultiTrackPlayer({} as SharedMultiTrackPlayer);
  // The source's amplitude of 0.5 is 20 * log10(0.5) = -6.02 dB.
  expect(await measure()).toBeCloseTo(-6.02, 1);
  // Counts both calls so far: the one that was refused closed no lease.
  expect(closeAnalysisLease).toHaveBeenCalledOnce();

  // The host measures ten minutes at once.
  const peaks = [-12, -3, -40];
  const ranges: number[] = [];
  const long = testAudioClip(
    1,
    { sourceStartSeconds: 0, sourceDurationSeconds: 1500 },
    { asset: { ...asset, durationSeconds: 1500 } },
  );
  const stub: typeof port = {
    async analyze({ rangeEndSeconds }) {
      // Noted before answering, so that the length less one picks this call's peak.
      ranges.push(rangeEndSeconds);
      return { kind: "clip", content: { level: { samplePeak: { value: peaks[ranges.length - 1] } } } } as never;
    },
  };
  // The loudest of the pieces counts, not the last or the mean.
  expect(await analyzeSelectedSourcePeak(buildAgentProjectSnapshot(project, {}), long, stub)).toBe(-3);
  // 1500 seconds need three pieces of at most 600, and they come out equal rather than as 600, 600
  // and 300.
  expect(ranges).toEqual([500, 500, 500]);
  // The counts must start at zero again: isCurrent below reads the number of registrations.
  audioSidecar.registerProjectSampleAsset.mockClear();
  closeAnalysisLease.mockClear();

  // Whoever loses interest while it is measured gets nothing, and the recordings are let go.
  const isCurrent = () => audioSidecar.registerProjectSampleAsset.mock.calls.length < 1;
  // Interest is lost with the first registration, so the measurement is under way when it is
  // called off.
  await expect(measure(isCurrent)).rejects.toMatchObject({ code: "AUDIO_ANALYSIS_CANCELED" });
  expect(closeAnalysisLease).toHaveBeenCalledOnce();
});
