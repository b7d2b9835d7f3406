/*
 * Renders a small song offline through the native host and checks at which frames sound begins.
 * The song becomes a snapshot, the snapshot an export request, and the renderer registers the
 * request's samples, has the host write a file and reads that back. The samples come from one file
 * with two short bursts, so the expected onsets follow from beats and tempo. That file and the
 * folders open to the host are set up before the tests.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type AudioEngineCommand,
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
} from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";
import { type AutomationLaneRecord, entityVersion } from "@corvane/project-ops";
import { testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { SidecarClient } from "../host/client/sidecarClient.ts";
import { NativeHostTransport } from "../host/testing/nativeHostTransport.ts";
import { fetchInstalledSampleShape } from "../library/index.ts";
import { instrumentOf } from "../sampler/testing/instrument.ts";
import { buildExportRenderRequest, type ExportRenderRequest } from "./offline/buildExportRenderRequest.ts";
import type { PlaybackProjectSnapshot } from "./playbackProjectSnapshot.ts";
import { buildPlaybackProjectSnapshot } from "./project/buildPlaybackProjectSnapshot.ts";
import { notesAt, playerOf } from "./testing/plannedSong.ts";
import { ownedState, projectState } from "./testing/projectState.ts";
import { wavFile } from "./testing/wavFile.ts";

// Only these two functions are replaced; the rest of the library stays as it is.
vi.mock("../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

const RATE = 48_000;
/**
 * A beat lasts 60 * 48000 / 107 = 26915.9 frames. Places in the song thus mostly fall between two
 * frames, which the comparison of onsets has to allow for.
 */
const TEMPO = 107;
/**
 * The numbers match those given to testTrack in the song below.
 */
const [SYNTH, PIANO, DRUMS, AUDIO] = [1, 2, 3, 4].map((number) => uuid("a", number)) as [
  string,
  string,
  string,
  string,
];

let folder: string;
let player: ReturnType<typeof playerOf>;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "song-"));
  writeFileSync(join(folder, "sample.wav"), wavFile(twoBursts(), RATE));
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV, folder);
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV, folder);
  vi.spyOn(console, "info").mockImplementation(() => {});
  // The shape has to agree with the file written above: one second at the same rate.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: RATE, sampleRate: RATE });
  // The piano's release must be over before the sample's second burst at 0.7 s, whereas the drums
  // play through it. The onsets expected below rest on this difference.
  const piano = await instrumentOf([{ keyLow: 0, keyHigh: 127, generators: { volEnvRelease: -6000 } }]);
  player = playerOf({ [PIANO]: piano, [DRUMS]: await instrumentOf([{ keyLow: 0, keyHigh: 127 }], "percussion") });
});
afterAll(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** A second of sound: it begins with one burst, and another comes after 0.7 s. */
const twoBursts = () =>
  Float32Array.from({ length: RATE }, (_, frame) => {
    // Each burst lasts 480 frames, or 10 ms, and starts at its full level of 0.5. The second
    // begins at frame 33600; a third would lie beyond the end.
    const since = frame % (0.7 * RATE);
    return since < 480 ? 0.5 * Math.cos(since / 8) : 0;
  });

/** In 6/8, where a bar has three quarter notes. */
function song(): PlaybackProjectSnapshot {
  // With three beats to a bar, the synthesizer's notes fall on beats 1 and 1 + 3 = 4. The piano's
  // first clip skips 3 beats of its content, so that its second note sounds at 2 + 3 - 3 = 2 and
  // its first not at all. The audio clip ends after 0.3 s, before the second burst.
  const clips = [
    testClip(1, { trackId: SYNTH, ravoscript: notesAt("1:1", "2:1"), startBeat: 1, lengthBeats: 8 }),
    // Begins with its second bar.
    testClip(2, {
      trackId: PIANO,
      ravoscript: notesAt("1:1", "2:1"),
      startBeat: 2,
      lengthBeats: 4,
      contentOffsetBeats: 3,
    }),
    testClip(3, { trackId: PIANO, ravoscript: notesAt("1:1"), startBeat: 6.5 }),
    testClip(4, { trackId: DRUMS, ravoscript: notesAt("1:1", "2:1"), startBeat: 0.5, lengthBeats: 8 }),
    testAudioClip(
      5,
      { sourceStartSeconds: 0, sourceDurationSeconds: 0.3 },
      { trackId: AUDIO, startBeat: 2.25, asset: { ...testAsset, sampleRate: RATE, durationSeconds: 1 } },
    ),
  ];
  // The step holds 0 dB up to beat 3, so the drum at 0.5 is at full level and the one at 3.5 is 12
  // dB lower.
  const quieter: AutomationLaneRecord = {
    id: "quieter",
    trackId: DRUMS,
    target: { kind: "track", trackId: DRUMS, param: "volume" },
    points: [
      { timeBeats: 0, value: 0, curveToNext: "step" },
      { timeBeats: 3, value: -12 },
    ],
    version: entityVersion(1),
  } as AutomationLaneRecord;
  const effects = { insertOrder: ["eq"], eq: { enabled: true, lowDb: -3 } } as const;
  const state = projectState(
    [
      testTrack(1, { presetId: "Sine Wave", effects }),
      testTrack(2, { presetId: "Test:default", pan: -0.5 }),
      testTrack(3, { presetId: "Test:default", effects }),
      testTrack(4, { trackKind: "audio" }),
    ],
    clips,
    [quieter],
  );
  const activeCompositionSettings = { ...state.activeCompositionSettings, tempo: TEMPO, timeSignature: "6/8" };
  return buildPlaybackProjectSnapshot({ ...state, activeCompositionSettings } as AppView, ownedState());
}

function startRenderer() {
  const client = new SidecarClient({ transport: new NativeHostTransport() });
  return async (request: ExportRenderRequest, commands: AudioEngineCommand[] = []) => {
    for (const registration of request.sampleRegistrations) {
      const { assetId, bufferId, usage } = registration;
      const file = { absolutePath: join(folder, "sample.wav"), format: "wav" as const };
      // A registration with a kind is given the test's file here; the others are passed on as they
      // are.
      const answer = await client.registerSampleAsset(
        "kind" in registration ? { assetId, bufferId, usage, ...file } : registration,
      );
      if (!answer.ok) throw new Error(answer.error.message);
    }
    const { config, playbackPlan, setupBatch, durationSeconds } = request;
    const outputFilePath = join(folder, "song.f32");
    // The caller's commands go ahead of the request's own, and the output path is the same for
    // each render.
    const answer = await client.renderOffline({
      config,
      playbackPlan,
      durationSeconds,
      outputFilePath,
      outputFormat: "pcm_f32le",
      setupBatch: { ...setupBatch, commands: [...commands, ...setupBatch.commands] },
      tailPolicy: { mode: "hard_cut" },
    });
    if (!answer.ok) throw new Error(answer.error.message);
    // The bytes are copied first, since a Buffer may be a view into a larger block of memory, and
    // its buffer would then hold more than the file.
    const both = new Float32Array(new Uint8Array(readFileSync(outputFilePath)).buffer);
    // Left and right samples alternate; the left ones are enough here.
    return both.filter((_, index) => index % 2 === 0);
  };
}

const beats = (count: number) => (count * 60 * RATE) / TEMPO;

/** Where sound begins after at least 50 ms of silence. */
function onsets(sound: Float32Array): number[] {
  const starts: number[] = [];
  // With this start, the first audible sample counts as an onset even at frame 0.
  let last = Number.NEGATIVE_INFINITY;
  for (const [frame, sample] of sound.entries()) {
    if (Math.abs(sample) < 1e-6) continue;
    // The gap is measured from the last audible sample, not from the last onset, so a long sound
    // counts once. Zero crossings within a burst are far shorter than these 2400 frames.
    if (frame - last > RATE / 20) starts.push(frame);
    last = frame;
  }
  return starts;
}

it("renders a song as it was written, each track alone and all of them together", async () => {
  const render = startRenderer();
  const project = song();
  const options = { player, masterOutputLimiter: false, resolveSamplePath: async () => join(folder, "sample.wav") };
  const expectOnsets = (sound: Float32Array, expected: readonly number[]) => {
    const found = onsets(sound);
    expect(found).toHaveLength(expected.length);
    // What fades in is still silent in its first sample.
    for (const [index, frame] of expected.entries()) expect(Math.abs(found[index]! - 1 - frame)).toBeLessThanOrEqual(1);
  };
  const stems = new Map<string, Float32Array>();
  for (const trackId of project.trackIds) {
    const stem = { ...project, trackIds: [trackId] };
    // One render has to end before the next begins, as they all write to the same file.
    stems.set(trackId, await render(await buildExportRenderRequest(stem, options)));
  }
  const again = 0.7 * RATE;
  expectOnsets(stems.get(SYNTH)!, [beats(1), beats(4)]);
  expectOnsets(stems.get(PIANO)!, [beats(2), beats(6.5)]);
  // Drums sound to their end, and the second one more softly.
  expectOnsets(stems.get(DRUMS)!, [beats(0.5), beats(0.5) + again, beats(3.5), beats(3.5) + again]);
  expectOnsets(stems.get(AUDIO)!, [beats(2.25)]);
  // Half a beat is about 13458 frames, which takes in the first burst of a drum but not its
  // second, 33600 frames later.
  const peak = (from: number) =>
    Math.max(...stems.get(DRUMS)!.subarray(Math.floor(beats(from)), Math.floor(beats(from + 0.5))));
  // 12 dB less is a factor of about 0.251.
  expect(peak(3.5) / peak(0.5)).toBeCloseTo(10 ** (-12 / 20), 2);

  const request = await buildExportRenderRequest(project, options);
  const mix = await render(request);
  // The mix must equal the sum of the stems, sample by sample. This holds only with the limiter
  // off, as it is in the options. A stem that is shorter than the mix counts as silent after its
  // end.
  const difference = mix.map((sample, frame) =>
    Math.abs(stems.values().reduce((sum, stem) => sum + (stem[frame] ?? 0), 0) - sample),
  );
  // Spreading a whole song into Math.max could exceed the number of arguments that a call can
  // take.
  expect(difference.reduce((most, each) => Math.max(most, each), 0)).toBeLessThan(1e-5);

  // The solo of a track that plays nothing silences the others, as it does while the song is played.
  const tracksById = { ...project.tracksById, [PIANO]: { ...project.tracksById[PIANO]!, solo: true } };
  // The piano stays among the tracks and loses only its clips; otherwise its solo would be gone as
  // well.
  const soloed = { ...project, tracksById, clipsByTrack: { ...project.clipsByTrack, [PIANO]: [] } };
  expectOnsets(await render(await buildExportRenderRequest(soloed, options)), []);

  const loop = { type: "set_loop_region", enabled: true, startBeats: 0, endBeats: 3 } as const;
  const drumsAlone = await buildExportRenderRequest({ ...project, trackIds: [DRUMS] }, options);
  // The drum at beat 0.5 returns at 3 + 0.5 = 3.5. Its next return, at beat 6.5, would come after
  // 3.64 s, later than the 3 s rendered here.
  const looped = await render({ ...drumsAlone, durationSeconds: 3 }, [loop]);
  expectOnsets(looped, [beats(0.5), beats(0.5) + again, beats(3.5), beats(3.5) + again]);
});

// Needs no renderer: building the request already fails once a sample has no path.
it("names an instrument that was removed while its track used it", async () => {
  await expect(buildExportRenderRequest(song(), { player, resolveSamplePath: async () => null })).rejects.toThrow(
    /^“Test” isn't downloaded, so “.+” can't be exported\. Download it in the track's list of sounds first\.$/,
  );
});
