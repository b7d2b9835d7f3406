/*
 * Tests the sampled instrument from the choice of samples to the commands and registrations that a
 * faked host receives. Reading a sample's shape is mocked, so no files are needed, and most
 * samples count as one second long. Instruments share one registry of buffers, which is emptied
 * after each test. Live notes are checked by the order of their commands, and loading by what
 * happens when samples are slow, missing or damaged.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { sessionSlice, sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, test, vi } from "vitest";
import { fetchInstalledSampleShape } from "../library/index.ts";
import { MultisampledInstrument, sampleBufferRegistry, takeUnusedSidecarSampleAssets } from "./index.ts";
import { instrumentOf, routeToHost } from "./testing/instrument.ts";

// Only these two functions are replaced; the rest of the library stays real. Vitest moves this
// call ahead of the imports, so the sampler gets the mocks as well.
vi.mock("../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

const SECOND = { length: 48_000, sampleRate: 48_000 };

beforeEach(() => {
  // Set anew each time, since a test may leave another answer behind.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue(SECOND);
  for (const level of ["warn", "info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // The registry outlives a single test. Emptying it and starting its numbers again lets tests
  // expect buffer 1.
  sampleBufferRegistry.invalidate();
  sampleBufferRegistry.resetAllocator();
});

describe("which samples sound", () => {
  // The expectations below name these by index, which is also the name of their file: the first is
  // 0.wav.
  const samples = [
    { keyLow: 0, keyHigh: 60, velocityLow: 0, velocityHigh: 63, midiNote: 40 },
    { keyLow: 0, keyHigh: 60, velocityLow: 64, velocityHigh: 127, midiNote: 41 },
    { keyLow: 50, keyHigh: 60, velocityLow: 64, velocityHigh: 100, midiNote: 55 },
    { keyLow: 64, keyHigh: 70, velocityLow: 20, velocityHigh: 90, midiNote: 66 },
    { keyLow: 64, keyHigh: 70, velocityLow: 20, velocityHigh: 90, midiNote: 66, articulation: "short" },
    { keyLow: 0, keyHigh: 127, articulation: "release" },
  ];
  // In the second case, samples 1 and 2 both fit; their roots 41 and 55 lie 9 and 5 from key 50,
  // so 2 comes first. In the third, key 63 is 3 away from the zones that end at 60 but 1 from
  // those that begin at 64. In the fourth, 127 is above the limit of 90, so a single sample
  // sounds.
  it.each([
    ["the edges of a zone belong to it", { pitch: 60, velocity: 63 }, [0]],
    ["layers that fit sound together, the nearest root first", { pitch: 50, velocity: 64 }, [2, 1]],
    ["between two zones the nearer one sounds", { pitch: 63, velocity: 64 }, [3]],
    ["beyond all velocities the nearest one sounds, alone", { pitch: 64, velocity: 127 }, [3]],
    ["short notes have samples of their own", { pitch: 64, velocity: 64, durationBeats: 0.5 }, [4]],
    ["or else the sustained ones", { pitch: 40, velocity: 1, durationBeats: 0.1 }, [0]],
    ["a key that goes up has only its own", { pitch: 64, velocity: 64, release: true as const }, [5]],
  ])("%s", async (_, note, expected) => {
    const layers = (await instrumentOf(samples)).captureSamplerPlanLayersForNote(note);
    expect(layers.map(({ sampleUrl }) => sampleUrl)).toEqual(expected.map((index) => `${index}.wav`));
  });

  it("gives a pad its key, and takes it back", async () => {
    const kit = await instrumentOf([{ keyLow: 0, keyHigh: 127 }], "percussion");
    const asset = { assetId: "kick", contentHash: "hash", byteLength: 1, durationSeconds: 4 };
    kit.setInstrumentSource(normalizeTrackInstrumentSource({ drumPads: { 36: { asset, label: "Kick" } } }));
    // The neighbouring keys show that the pad takes over its own key and no others.
    expect([35, 36, 37].map((pitch) => kit.userSampleAssetIdForNote({ pitch }))).toEqual([
      undefined,
      "kick",
      undefined,
    ]);
    // The pad sounds for the 4 seconds of its asset, not for the quarter beat of the note.
    expect(kit.samplerPlanOneShot({ pitch: 36, durationBeats: 0.25 })).toEqual({
      seconds: 4,
      exclusiveClasses: new Set(),
    });
    // A source without pads has to clear the one set before, not add to it.
    kit.setInstrumentSource(normalizeTrackInstrumentSource());
    expect(kit.userSampleAssetIdForNote({ pitch: 36 })).toBeUndefined();
  });

  it("plays both halves of a split sample, each on its side, and loops at the decoded rate", async () => {
    const split = { channelLayout: "stereoSplit", leftUrl: "l.wav", rightUrl: "r.wav", rightPan: 0.5 };
    const loop = { sampleRate: 44_100, loopStartFrame: 441, loopEndFrame: 99_999 };
    const layersOf = async (sample: object) =>
      (await instrumentOf([sample])).captureSamplerPlanLayersForNote({ pitch: 72 });
    // Frames are counted at 44,100 but the decoded sample has 48,000 a second, so 441 becomes 480.
    // The end would land near 108,842 and is cut to the sample's 48,000 frames. The left half
    // takes the right one's pan with its sign turned, and an octave above the root doubles the
    // rate.
    expect(await layersOf({ ...split, ...loop })).toMatchObject([
      { sampleUrl: "l.wav", layer: { pan: -0.5, playbackRate: 2, loopStartFrame: 480, loopEndFrame: 48_000 } },
      { sampleUrl: "r.wav", layer: { pan: 0.5 } },
    ]);
    expect(await layersOf({ sampleRate: 44_100, startFrame: 441 })).toMatchObject([{ layer: { startFrame: 480 } }]);
    const short = { loopStartFrame: 0, loopEndFrame: 31 };
    // The length of a loop is judged as it is played. At twice the rate, 31 frames pass in the
    // time of 15.5 and the loop is dropped; with the root at 96 the rate is 0.25, they last as
    // long as 124, and it stays.
    expect(await layersOf(short)).toMatchObject([{ layer: { loopEndFrame: null } }]);
    expect(await layersOf({ ...short, midiNote: 96 })).toMatchObject([{ layer: short }]);
  });

  it("lets drums go round only where they fade, and nothing else end by itself", async () => {
    const loop = { loopStartFrame: 24_000, loopEndFrame: 48_000 };
    // In SoundFont units this decay is 10 seconds and the sustain level 100 dB down, so the sound
    // falls by 10 dB a second.
    const fading = { midiNote: 81, ...loop, generators: { volEnvDecay: 1200 * Math.log2(10), volEnvSustain: 1000 } };
    const samples = [fading, { midiNote: 60, ...loop }];
    const kit = await instrumentOf(samples, "percussion");
    const heard = [81, 60].map((pitch) => [
      kit.captureSamplerPlanLayersForNote({ pitch })[0].layer.loopEndFrame,
      kit.samplerPlanOneShot({ pitch })?.seconds,
    ]);
    // The fading drum keeps its loop and gets 6 seconds, in which it falls by 60 dB. The other
    // doesn't fade, so it loses its loop and lasts the one second of its sample.
    expect(heard).toEqual([
      [48_000, expect.closeTo(6, 1)],
      [null, 1],
    ]);
    // The same samples outside percussion keep their loops and have no end of their own, since
    // there the key decides.
    const vibraphone = await instrumentOf(samples, "chromaticPercussion");
    expect(vibraphone.samplerPlanOneShot({ pitch: 60 })).toBeUndefined();
    expect(vibraphone.captureSamplerPlanLayersForNote({ pitch: 60 })).toMatchObject([{ layer: loop }]);
  });

  it("plays a sound of the user's wherever the host can reach", async () => {
    const asset = { assetId: "voice", contentHash: "hash", byteLength: 1 };
    const instrument = MultisampledInstrument.forProjectSample("UserSample-voice:default", {
      asset,
      label: "Voice",
      rootMidiNote: 20,
    });
    await instrument.load();
    // Key 92 is 72 semitones above the root, six octaves or 64 times the rate, and still within
    // reach; 93 is not.
    expect([20, 92, 93].map((pitch) => instrument.isOutsideSampleRange(pitch))).toEqual([false, false, true]);
    const samplerSample = { asset, label: "Voice", rootMidiNote: 21 };
    instrument.setInstrumentSource(normalizeTrackInstrumentSource({ samplerSample }));
    // A root one key higher moves the limit along to 93, so 94 is now the first key without
    // layers.
    expect(instrument.isOutsideSampleRange(93)).toBe(false);
    expect(await instrument.ensureSamplerPlanLayersForNote({ pitch: 94 })).toEqual([]);
  });
});

/**
 * Takes the commands out of the list, so each call tells only of what came since the last one.
 */
const summary = (commands: AudioEngineCommand[]) =>
  commands.splice(0).map((command) => {
    if (command.type === "note_on") return `on ${command.layer.voiceId} ${command.layer.voiceScope}`;
    return command.type === "note_off" ? `off ${command.voiceId} ${command.voiceScope}` : command.type;
  });

describe("notes that are played live", () => {
  // Samples are registered before any key is struck, so commands follow at once and tests can read
  // them without waiting.
  async function playing(...args: Parameters<typeof instrumentOf>) {
    const instrument = await instrumentOf(...args);
    const host = routeToHost(instrument);
    await instrument.preloadSidecarSampleAssets();
    return { instrument, ...host };
  }

  it("end with their keys, once, and then their release samples sound", async () => {
    const { instrument, commands } = await playing([{}, { articulation: "release", releaseGainScale: 0.5 }]);
    instrument.triggerAttack(60, 0.5, "track:live:60");
    instrument.triggerRelease(60, "track:live:60");
    instrument.triggerRelease(60, "track:live:60");
    // The third command is the release sample, after the note's own on and off. The repeated
    // release above adds nothing.
    const release = commands[2] as Extract<AudioEngineCommand, { type: "note_on" }>;
    expect(release).toEqual({ type: "note_on", layer: expect.objectContaining({ holdDurationMs: 120 }) });
    // The sample's own scale of 0.5 accounts for one factor; the velocity of 0.5 leaves 0.25, for
    // 0.125 in all.
    expect(release.layer.gain).toBeCloseTo(0.5 ** 3);
    expect(summary(commands)).toEqual(["on 32 monitor", "off 32 monitor", "on 64 playback"]);
  });

  it("on drums sound to their end, unless another of their class is struck", async () => {
    const { instrument, commands } = await playing(
      [
        { midiNote: 42, generators: { exclusiveClass: 1 } },
        { midiNote: 46, generators: { exclusiveClass: 1, volEnvRelease: 5000 } },
        { midiNote: 38 },
      ],
      "percussion",
    );
    // Only now, because loading the instrument above runs on real time.
    vi.useFakeTimers();
    for (const pitch of [46, 38]) {
      instrument.triggerAttack(pitch, 1, `track:live:${pitch}`);
      instrument.triggerRelease(pitch, `track:live:${pitch}`);
    }
    // The sample asks for a release of 5000 timecents, about 18 seconds. A drum that is cut off by
    // its class gets 20 ms instead.
    expect(commands[0]).toMatchObject({ layer: { envelope: { releaseMs: 20 } } });
    instrument.triggerAttack(42, 1, "track:live:42");
    // Letting go of both keys sent nothing. Key 42 shares its class with 46, so voice 32 ends
    // before the new one begins, while 38 has no class and goes on.
    expect(summary(commands)).toEqual(["on 32 monitor", "on 64 monitor", "off 32 monitor", "on 96 monitor"]);
    // No command ends these voices; they stop being counted once their one-second samples have had
    // time to run out.
    vi.advanceTimersByTime(2100);
    expect(instrument.getRuntimeDiagnostics().activeVoiceCount).toBe(0);
  });

  it("leave room for others", async () => {
    const { instrument, commands } = await playing([{ keyLow: 0, keyHigh: 127 }]);
    for (let note = 0; note < 11; note++) instrument.triggerAttack(60, 1, `track:live:${note}`);
    // Voice numbers go up by 32, so 352 is the eleventh. One key holds ten voices, and the oldest
    // makes way.
    expect(summary(commands).slice(-2)).toEqual(["off 32 monitor", "on 352 monitor"]);
    for (let note = 0; note < 400; note++) instrument.triggerAttack(note % 60, 1, `track:live:more-${note}`);
    // Spread over 60 keys, the 400 notes give none more than 7, so the limit per key stays out of
    // it. With the ten voices from before they would make 410; 384 may sound, and 26 are turned
    // away.
    expect(instrument.getRuntimeDiagnostics()).toMatchObject({ activeVoiceCount: 384, rejectedNoteOnCount: 26 });
    routeToHost(instrument, 2);
    // Going over to another host first ends every voice in the old one, whose commands these are.
    expect(summary(commands).filter((text) => text.startsWith("off"))).toHaveLength(384);
  });

  it("wait for their samples as long as the key is held", async () => {
    const instrument = await instrumentOf([{ keyLow: 0, keyHigh: 127 }]);
    const { commands, registerSampleAsset } = routeToHost(instrument);
    // Keeps the registration open, so that both keys are struck while no sample is ready.
    const answer = Promise.withResolvers<{ ok: true; decoded: true }>();
    registerSampleAsset.mockReturnValue(answer.promise);
    for (const pitch of [60, 62]) instrument.triggerAttack(pitch, 1, `track:live:${pitch}`);
    instrument.triggerRelease(60, "track:live:60");
    answer.resolve({ ok: true, decoded: true });
    await vi.waitFor(() => expect(commands).toHaveLength(1));
    // The rate is that of two semitones above the root, so it was key 62 that sounded. Key 60 went
    // up during the wait and is left out.
    expect(commands).toMatchObject([{ type: "note_on", layer: { playbackRate: 2 ** (2 / 12), bufferId: 1 } }]);

    // The host's buffers count as gone, so the next key has to register its sample again. The
    // voice that still held an old buffer is ended before the new one starts.
    sampleBufferRegistry.invalidate();
    instrument.triggerAttack(64, 1, "track:live:64");
    await vi.waitFor(() => expect(commands).toHaveLength(3));
    expect(summary(commands)).toEqual(["on 32 monitor", "off 32 monitor", "on 64 monitor"]);
  });
});

describe("samples in the host", () => {
  it("are registered once for all tracks that play the preset", async () => {
    const tracks = [await instrumentOf([{}]), await instrumentOf([{}])];
    const hosts = tracks.map((track) => routeToHost(track));
    // Both tracks ask at the same time, so the second has to join a registration that is still
    // under way rather than begin its own.
    const layers = await Promise.all(tracks.map((track) => track.ensureSamplerPlanLayersForNote({ pitch: 60 })));
    expect(layers.map(([{ bufferId }]) => bufferId)).toEqual([1, 1]);
    expect(hosts.flatMap(({ registerSampleAsset }) => registerSampleAsset.mock.calls)).toEqual([
      [
        expect.objectContaining({
          absolutePath: "/samples/0.wav",
          format: "wav",
          sampleRate: 48_000,
          usage: "instrument",
        }),
      ],
    ]);
    // The first track made the registration, but the second still plays the sample, so it isn't
    // unused. Only with no tracks left is its id handed out.
    expect(takeUnusedSidecarSampleAssets(tracks.slice(1))).toEqual([]);
    expect(takeUnusedSidecarSampleAssets([])).toEqual([hosts[0].registerSampleAsset.mock.calls[0][0].assetId]);
  });

  it("may lack a release sample or one of the user's, but nothing else", async () => {
    // Binding returns the way to undo it, which runs when this test ends, so no other test sees
    // the session.
    onTestFinished(composeStoreSlices(sessionSlice).bind());
    sessionStore.setState({ projectId: "project" });
    const instrument = await instrumentOf([{}, { articulation: "release" }, { midiNote: 80 }]);
    const asset = { assetId: "lost", contentHash: "hash", byteLength: 1 };
    instrument.setInstrumentSource(normalizeTrackInstrumentSource({ drumPads: { 36: { asset, label: "Lost" } } }));
    const { registerSampleAsset } = routeToHost(instrument);
    const lost = new Set(["1.wav", "lost"]);
    registerSampleAsset.mockImplementation(async (registration) => {
      // Cuts off "/samples/", which is 9 characters long, and leaves the file name.
      const name = "kind" in registration ? registration.projectAssetId : registration.absolutePath.slice(9);
      // 2.wav is accepted but comes back as not decoded, another way to fail than the two lost
      // ones.
      return lost.has(name) ? { ok: false, error: { message: "gone" } } : { ok: true, decoded: name !== "2.wav" };
    });
    await instrument.preloadSidecarSampleAssetsForNotes([{ pitch: 60 }, { pitch: 36 }]);
    // Only 0.wav is registered. The release sample and the user's are lost, and no note here needs
    // 2.wav.
    expect(instrument.collectRegisteredSidecarSampleHandles()).toHaveLength(1);
    expect(console.warn).toHaveBeenCalledWith(
      expect.stringContaining("user sample lost is not available; its notes stay silent until it is"),
    );
    // Preloading puts up with the lost pad, but asking for its layers fails, as there is no buffer
    // to name.
    await expect(instrument.ensureSamplerPlanLayersForNote({ pitch: 36 })).rejects.toThrow(
      "sampler_buffer_not_registered",
    );
    // Without a list of notes the sample at key 80 is needed too, and an ordinary sample may not
    // be missing.
    await expect(instrument.preloadSidecarSampleAssets()).rejects.toMatchObject({
      name: "SidecarSampleAssetError",
      reason: "not_installed",
    });
  });

  it("count for nothing when the host has begun anew meanwhile", async () => {
    const instrument = await instrumentOf([{}]);
    const { registerSampleAsset } = routeToHost(instrument);
    registerSampleAsset.mockImplementationOnce(async () => {
      // The registry is emptied while the host is still at work, so its success belongs to a state
      // that is over and must not be recorded.
      sampleBufferRegistry.invalidate();
      return { ok: true, decoded: true };
    });
    const registered = instrument.preloadSidecarSampleAssets();
    await expect(registered).rejects.toThrow(
      "sidecar sample registration became stale for Test_Test_default_sample-0_main",
    );
    expect(sampleBufferRegistry.size).toBe(0);
  });
});

test("a slow instrument goes on where the attempt before was given up", async () => {
  // The faked clock begins at nothing: what the tests before have read was read in its future.
  const lastRead = performance.now();
  vi.useFakeTimers();
  const slow = Promise.withResolvers<typeof SECOND>();
  vi.mocked(fetchInstalledSampleShape).mockReturnValueOnce(slow.promise);
  const loading = instrumentOf([{ url: "slow.wav" }]);
  // Besides catching up with the earlier reads, this leaves 15 seconds for the first attempt to be
  // given up and half a second for the next to begin.
  await vi.advanceTimersByTimeAsync(lastRead + 15_000 + 500);
  slow.resolve(SECOND);
  await loading;
  // A single read shows that the later attempt took up the one still pending.
  expect(fetchInstalledSampleShape).toHaveBeenCalledTimes(1);

  // The reset also clears the count of calls, so the three expected below all belong to the
  // damaged sample.
  vi.mocked(fetchInstalledSampleShape).mockReset().mockRejectedValue(new Error("damaged"));
  // The expectation is attached before the clock moves. Otherwise the promise could fail with
  // nobody listening, which counts as an unhandled rejection.
  const failure = expect(instrumentOf([{ url: "damaged.wav" }])).rejects.toMatchObject({
    message: "Failed to load instrument buffers for Test after 3 attempts",
    attemptCount: 3,
  });
  // Three attempts have two pauses between them, and all of that time has to pass before the
  // failure can arrive.
  await vi.advanceTimersByTimeAsync(250 + 750 + 2 * 120);
  await failure;
  expect(fetchInstalledSampleShape).toHaveBeenCalledTimes(3);
});
