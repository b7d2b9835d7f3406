/*
 * Runs a whole agent conversation against a scripted model and checks that the exported audio can
 * be heard. The data at the top describes a song in four parts, and a list of steps turns it into
 * tool calls, with later steps drawing on results of earlier ones. The test starts model, service,
 * studio and page, joins them through stubs, asks for the song and lets the steps play out. It
 * then looks at the outcome of the tool calls, the closing words and the loudness of each bar in
 * the WAV file.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { recordingSlice } from "@corvane/editors/recording";
import { acquireSharedPlayback, releaseSharedPlayback } from "@corvane/editors/transport";
import { signInStudio, startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { expect, it, vi } from "vitest";
import { isChatToolPart } from "../session/chatMessage.ts";
import { getMediaRequestRegistry } from "./media/requests/mediaRequestRegistry.ts";
import { startStudio } from "./media/testing/startStudio.ts";
import type { ToolResultEnvelope } from "./results/toolResultEnvelope.ts";
import { openAgentChat } from "./testing/agentTurn.ts";
import { type ModelCall, type ModelStep, startSongModel } from "./testing/songModel.ts";

const BARS = 16;
/**
 * Bars count from 1, as in the written notes, so lookups and offsets below subtract 1 first.
 */
const bars = Array.from({ length: BARS }, (_, bar) => bar + 1);
/**
 * Four bars of harmony that repeat: bar 5 gives (5 - 1) % 4 = 0 and so starts again with A1 under
 * A3 C4 E4. Both lists need the same length and order, or bass and chords drift apart.
 */
const [ROOTS, CHORDS] = [
  ["A1", "F1", "C2", "G1"],
  ["A3 C4 E4", "F3 A3 C4", "G3 C4 E4", "G3 B3 D4"],
];
/**
 * Beats count from 1 within the bar and may be fractions, while the length is in beats: a chord at
 * beat 1 with length 4 fills its bar.
 */
const note = (pitch: string, bar: number, beat: number, length: number, velocity = 90) =>
  `N: ${pitch} @${bar}:${beat} → ${length} ~${velocity}`;

/** Each part of the song: its sound, its level and its notes. */
const PARTS = [
  {
    trackName: "Drums",
    sound: "Noise Sweep",
    mix: { volumeDb: -4 },
    notes: bars.flatMap((bar) => [1, 2, 3, 4].map((beat) => note(beat % 2 ? "C2" : "C4", bar, beat, 0.5, 110))),
  },
  {
    trackName: "Bass",
    sound: "Sub Bass",
    mix: { volumeDb: -8 },
    notes: bars.flatMap((bar) => [1, 2.5, 4].map((beat) => note(ROOTS[(bar - 1) % 4]!, bar, beat, 1))),
  },
  {
    trackName: "Chords",
    sound: "Wide Pad",
    mix: { volumeDb: -14, pan: -0.3 },
    notes: bars.flatMap((bar) => CHORDS[(bar - 1) % 4]!.split(" ").map((pitch) => note(pitch, bar, 1, 4, 70))),
  },
  {
    trackName: "Melody",
    sound: "Detuned Lead",
    mix: { volumeDb: -10, pan: 0.3 },
    notes: bars.slice(0, 8).flatMap((bar) => ["E5", "C5", "D5"].map((pitch, at) => note(pitch, bar, 1 + at, 1))),
  },
];
/**
 * Clips are created, inspected and edited in separate steps, so the name is derived here alone:
 * "Bass" always gives "Bass part".
 */
const clipOf = ({ trackName }: { trackName: string }) => ({ trackName, clipName: `${trackName} part` });
const call = (name: ModelCall["name"], input: object = {}): ModelCall => ({ name, input });
/**
 * Values come as pairs of beat and value, with beats counted from 0 over the whole song. The bass
 * fade from beat 56 to 64 thus covers bars 15 and 16.
 */
const lane = (id: number, trackId: string | null, target: object, ...values: [number, number][]) => ({
  op: "create_lane",
  lane: { id: testId(id), trackId, target, points: values.map(([timeBeats, value]) => ({ timeBeats, value })) },
});

/**
 * Filled by a step of the song once the tracks exist; a step that asks for an id before that would
 * throw.
 */
let tracks: { trackId: string; name: string }[];
const idOf = (trackName: string) => tracks.find(({ name }) => name === trackName)!.trackId;

/**
 * A step receives the results of the step before it, in the order of its calls, so moving a call
 * also moves the index that reads its result. The melody is written for 8 bars with 3 notes each,
 * which is why the duplication expects 24 notes in beats 0 to 32.
 */
const SONG: readonly ModelStep[] = [
  () => [call("inspect_project", { includeCapabilities: true }), call("inspect_tracks")],
  () => [
    call("update_tasks", { tasks: [{ content: "Write the song", status: "in_progress" }] }),
    call("edit_project", { updates: { name: "Night drive", tempo: 120, key: "A", scale: "minor" } }),
    call("edit_tracks", { operations: PARTS.map(({ trackName }) => ({ op: "create", trackName })) }),
    call("edit_arrangement", {
      operations: PARTS.map((part) => ({ op: "create", ...clipOf(part), startBeat: 0, lengthBeats: BARS * 4 })),
    }),
  ],
  () => PARTS.map((part) => call("inspect_clip", { ...clipOf(part), includeRavoscript: true })),
  (clips) =>
    PARTS.map((part, index) =>
      call("edit_ravoscript", {
        ...clipOf(part),
        baseSnapshot: clips[index].data.baseSnapshot,
        operations: [{ op: "replace_all", text: part.notes.join("\n") }],
      }),
    ),
  (edits) => [
    call("transform_midi", {
      ...clipOf(PARTS[3]!),
      baseSnapshot: edits[3].data.baseSnapshot,
      operations: [
        {
          op: "duplicate_range",
          target: { kind: "beat_range", startBeat: 0, endBeat: 32, expectedNoteCount: 24 },
          offsetBeats: 32,
        },
      ],
    }),
    call("inspect_tracks"),
  ],
  ([, { data }]) => {
    // Kept outside the step, because several later ones need the ids and get only the results of
    // their predecessor.
    tracks = data.tracks;
    return tracks.map(({ trackId }) => call("inspect_device", { trackId, includeInstrumentCatalog: true }));
  },
  ([{ data }]) =>
    PARTS.map(({ trackName, sound }) => {
      // The catalog of the first inspected device serves all parts. A label that isn't in it makes
      // the destructuring throw, so a renamed sound stops the script here.
      const { name } = data.instrumentCatalog.find(({ label }: { label?: string }) => label === sound);
      const short = { attackMs: 1, decayMs: 120, sustain: 0, releaseMs: 60 };
      return call("edit_device", {
        trackId: idOf(trackName),
        operations: [
          { op: "assign", instrumentId: name },
          ...(trackName === "Drums" ? [{ op: "apply_patch", patch: { amp: { envelope: short } } }] : []),
        ],
      });
    }),
  () => [
    call("edit_tracks", { operations: PARTS.map(({ trackName, mix }) => ({ op: "update", trackName, ...mix })) }),
    call("inspect_effect_chain", { trackId: idOf("Melody"), includeParams: true }),
    call("inspect_automation", { includeTargets: true }),
  ],
  () => [
    call("edit_effect_chain", {
      trackId: idOf("Melody"),
      operations: [
        { op: "add", kind: "delay" },
        { op: "add", kind: "reverb", presetId: "Plate" },
        { op: "set_params", effectInstanceId: "delay", params: { wet: 0.2 } },
      ],
    }),
    call("edit_automation", {
      operations: [
        lane(
          901,
          idOf("Chords"),
          { kind: "instrument", trackId: idOf("Chords"), param: "filter.cutoffHz" },
          [0, 400],
          [32, 6000],
        ),
        lane(902, idOf("Bass"), { kind: "track", trackId: idOf("Bass"), param: "volume" }, [56, -8], [64, -40]),
      ],
    }),
  ],
  () => [call("inspect_export_readiness", { formatHint: "wav" }), call("inspect_assets"), call("inspect_transport")],
  () => [call("request_media_action", { action: "export_mix" })],
  () => [call("update_tasks", { tasks: [{ content: "Write the song", status: "completed" }] })],
  () => "Your song is ready.",
];

/** In dBFS, of a file in 32-bit floats at 120 beats a minute. */
function levelsOfBars(file: Buffer): number[] {
  // The chunk's name and its size take 4 bytes each before the samples begin.
  const start = file.indexOf("data") + 8;
  // Copied first, because a Buffer may be a view into a larger memory block: its own `buffer`
  // could hold foreign bytes, and floats need an aligned start.
  const samples = new Float32Array(Uint8Array.from(file.subarray(start)).buffer);
  // A bar of 4 beats lasts 2 seconds at 120 beats a minute, times 2 channels, times the sample
  // rate, which stands 12 bytes after the start of the "fmt " chunk. At 48000 Hz that is 192000
  // samples.
  const perBar = 2 * 2 * file.readUInt32LE(file.indexOf("fmt ") + 12);
  return bars.map((bar) => {
    const heard = samples.subarray((bar - 1) * perBar, bar * perBar);
    // The mean square, in decibels. A silent or absent bar sums to 0 and gives -Infinity, which
    // fails the check for loudness.
    return 10 * Math.log10(heard.reduce((sum, sample) => sum + sample ** 2, 0) / perBar);
  });
}

it("lets a model write, mix and export a song of 16 bars without a failed call", async () => {
  const model = await startSongModel(SONG);
  const service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  const account = await signInStudio(service);
  const studio = await startStudio();
  const page = await openStudioPage();
  const unbind = composeStoreSlices(transportSlice, recordingSlice).bind();
  Object.assign(globalThis.corvaneDesktop!, {
    localProject: { invoke: studio.invoke, on: () => () => {} },
    userPreferences: { get: async () => ({}) },
    mediaExport: {
      runWithChooser: (request: object) => studio.invoke("media-export/run-with-chooser", request),
      cancel: (request: object) => studio.invoke("media-export/cancel", request),
      onProgress: () => () => {},
    },
  });
  // Node has no database for downloaded instruments.
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  // Taken before the stub replaces it, or the stub would call itself without end.
  const { fetch } = globalThis;
  // The lookahead matches only the empty place before a leading slash: "/x" gets the service's
  // address in front, while a full address stays as it is.
  vi.stubGlobal("fetch", (address: string, init?: RequestInit) =>
    fetch(String(address).replace(/^(?=\/)/, service.url), init),
  );
  const registry = getMediaRequestRegistry();
  acquireSharedPlayback();
  transportStore.getState().setPlaybackReadiness("ready");
  try {
    const projectId = testId(9);
    await openProject(testProject(projectId, [], []));
    await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
    const chat = openAgentChat({
      serviceUrl: service.url,
      token: account.token(),
      projectId,
      chatId: crypto.randomUUID(),
    });
    // The export waits for a gesture that nobody makes here, so each change of the registry
    // answers the project's requests. It has to be subscribed before the question is asked.
    const stopChoosing = registry.subscribe(() => {
      for (const request of registry.listForProject(projectId)) void request.handleGesture("open_picker");
    });
    await chat.ask("Write me a song");
    stopChoosing();

    const parts = chat.chat.messages.flatMap((message) => message.parts as unknown as object[]).filter(isChatToolPart);
    // A call without any output counts as failed too.
    const failed = parts.filter(({ output }) => (output as ToolResultEnvelope | undefined)?.status !== "success");
    // Compared as text, so that a failure shows the input and output of the calls concerned.
    expect(failed.map(({ type, input, output }) => JSON.stringify([type, input, output]))).toEqual([]);

    // Only the last step says this, so the script has run to its end.
    expect(chat.said()).toBe("Your song is ready.");
    const levels = levelsOfBars(readFileSync(join(studio.folder, "Mix.wav")));
    for (const level of levels.slice(0, BARS)) expect(level).toBeGreaterThan(-45);
    // The bass fades out.
    expect(levels[BARS - 1]).toBeLessThan(levels[0]! - 3);
  } finally {
    releaseSharedPlayback();
    await page.close();
    unbind();
    await studio.stop();
    await stopServiceProgram(service);
    model.stop();
  }
});
