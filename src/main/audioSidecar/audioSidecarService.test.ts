/*
 * Runs the audio sidecar service against real processes: mostly the native host, and small shell
 * scripts where a start must fail. Signals bring about what can't be asked for: SIGKILL stands for
 * a crash, SIGSTOP for a host that is alive but silent. Where long waits matter, only the timers
 * in question are faked, so that processes and pipes go on in real time. The events and log
 * records that `openService` collects show what pages and logs are told. The tests cover start and
 * shutdown, restart with replay, time limits, large requests, cancellation and failed starts.
 */
import { existsSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type AudioEngineConfig,
  playbackPlanSimpleSynthClip as plan,
  type SidecarAnalyzeOfflineRequest,
  type SidecarRestartedPayload,
} from "@corvane/agent";
import { expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import type { AudioSidecarService } from "./audioSidecarService.ts";
import { openService } from "./testing/openService.ts";

const config: AudioEngineConfig = {
  version: 4,
  sampleRate: 48_000,
  blockSize: 128,
  maxTracks: 256,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
};
const envelope = { rendererEpoch: "page-1", audioGeneration: 1, sessionId: "session" };
/**
 * Signal 0 delivers nothing and only tests whether the process exists; if it doesn't, `kill`
 * throws.
 */
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

/**
 * Ten minutes of sound to work through: the tests need the request to be still unanswered when
 * they kill the host, cancel or shut down.
 */
const analysis: SidecarAnalyzeOfflineRequest = {
  config,
  setupBatch: { version: 4, sequence: 1, commands: [] },
  playbackPlan: plan,
  target: { kind: "mix" },
  rangeStartSeconds: 0,
  rangeEndSeconds: 600,
};

it.each(["socket", "stdio"] as const)("starts one host for all who ask, and leaves none behind (%s)", async (mode) => {
  const { service, userDataPath } = openService({ transportMode: mode });
  // Neither call waits for the other, so both find no host yet and have to share one start.
  const [version, diagnostics] = await Promise.all([service.ensureStarted(), service.getDiagnostics()]);
  expect([version.backendMode, diagnostics.deviceOpen]).toEqual(["native", false]);
  const pid = service.host.processId!;

  // Not awaited yet, since the next line needs a shutdown that is still going on.
  const end = service.shutdown();
  await expect(service.getVersion()).rejects.toMatchObject({ code: "shutdown_in_progress" });
  await end;
  expect(isRunning(pid)).toBe(false);
  // Whatever the service puts in its data directory while it runs, it must be gone again.
  expect(readdirSync(userDataPath)).toEqual([]);
});

it("gives a new host what the one that was killed had", async () => {
  const { service, events, records } = openService({ restartPolicy: { baseDelayMs: 10 } });
  await service.openDevice({ bufferFrames: 512 });
  await service.configure(config);
  await service.installPlaybackPlan(plan, envelope);

  // A request that was under way isn't repeated at the new host; its caller gets the exit as an
  // error.
  const unanswered = service.analyzeOffline("inspect-1", analysis);
  process.kill(service.host.processId!, "SIGKILL");
  await expect(unanswered).rejects.toThrow("ravo-audio-host exited unexpectedly (signal SIGKILL)");
  const own = () => events.filter(({ event }) => event.startsWith("sidecar_"));
  // The first event tells of the exit, the second of the restart, which comes only after the
  // replay.
  await vi.waitFor(() => expect(own()).toHaveLength(2));

  const replayed: SidecarRestartedPayload["replayed"] = { device: true, configure: true, playbackPlan: true };
  expect(own().map(({ payload }) => payload)).toEqual([
    { generation: 1, recoverable: true, attempt: 1, maxAttempts: 5, retryInMs: 10 },
    { generation: 2, replayed },
  ]);
  const diagnostics = await service.getDiagnostics();
  expect(diagnostics).toMatchObject({ deviceOpen: true, bufferFrames: 512, configured: true });
  // The host's generation is 2 by now, while the plan keeps the 1 it was installed with in
  // `envelope`.
  expect(diagnostics.playbackPlanPreparedGeneration).toBe(1);
  expect(records.map(({ event, attributes }) => [event, attributes])).toEqual([
    ["audio.host.spawned", { generation: 1 }],
    ["audio.host.exited", { generation: 1, signal: "SIGKILL" }],
    ["audio.host.spawned", { generation: 2 }],
    ["audio.host.restarted", { generation: 2 }],
  ]);
});

it("replaces a host that has been silent for too long", async () => {
  const { service, records } = openService({ restartPolicy: { baseDelayMs: 10 } });
  await service.ensureStarted();
  // Only intervals are faked. The restart delay is a timeout and must pass in real time, or no new
  // host would come.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  try {
    // The stopped process still exists, so no exit is reported and only its silence can give it
    // away.
    process.kill(service.host.processId!, "SIGSTOP");
    const unanswered = service.getDiagnostics();
    unanswered.catch(() => {});
    // After 14 seconds the host must still be left alone; the fifteenth brings the end.
    await vi.advanceTimersByTimeAsync(14_000);
    expect(service.host.isProcessAlive).toBe(true);
    vi.advanceTimersByTime(1000);
    await expect(unanswered).rejects.toMatchObject({ code: "sidecar_exited" });
  } finally {
    vi.useRealTimers();
  }
  // A new host has answered, and no device is open because none had been opened before.
  expect((await service.getDiagnostics()).deviceOpen).toBe(false);
  expect(records.at(-1)?.event).toBe("audio.host.restarted");
});

it.each<[string, number, (service: AudioSidecarService) => Promise<unknown>[]]>([
  [
    "song",
    1_200_000,
    (service) => {
      // 600 seconds of sound, for which the host may be silent for 1,200,000 ms, twice as long as
      // the song plays.
      const request = { config, playbackPlan: plan, durationSeconds: 600 };
      return [service.renderOfflineToPcmFile(request), service.analyzeOffline("mix", analysis)];
    },
  ],
  [
    "recording",
    300_000,
    (service) => {
      const file = { absolutePath: "long.mp3", format: "mp3" } as const;
      return [
        service.probeSampleFile({ ...file, peaksPath: "peaks.json" }),
        service.previewLoadFile({ ...file, previewId: "preview", sizeBytes: 1, modifiedMs: 1 }),
      ];
    },
  ],
])("gives a long %s as much time as it takes a slow computer", async (_, waitedMs, ask) => {
  const { service } = openService({ restartPolicy: { baseDelayMs: 10 } });
  await service.ensureStarted();
  const host = service.host.processId!;
  // Only timeouts are faked here, so the intervals that look for a silent host don't move along
  // with the clock and can't end it early.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    process.kill(host, "SIGSTOP");
    const asked = ask(service);
    const unanswered = asked.map((each) => expect(each).rejects.toMatchObject({ code: "sidecar_exited" }));
    // Each request must have set its time limit before the clock moves, or the wait wouldn't count
    // against it.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThanOrEqual(asked.length));
    await vi.advanceTimersByTimeAsync(waitedMs);
    // The requests now fail with `sidecar_exited`. Had a time limit ended one of them earlier, it
    // would have been rejected before this and with another code.
    process.kill(host, "SIGKILL");
    await Promise.all(unanswered);
  } finally {
    vi.useRealTimers();
  }
});

it("takes the answer that was on its way when the computer fell asleep", async () => {
  const { service } = openService();
  await service.ensureStarted();
  const host = service.host.processId!;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    process.kill(host, "SIGSTOP");
    const diagnostics = service.getDiagnostics();
    // The single timer is the time limit of the request.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    // What is due after a sleep is called at once, before anything is read.
    vi.advanceTimersToNextTimer();
    // The host can answer only now, after the limit has gone off. The request must still be open
    // then, so the first expiry alone may not reject it.
    process.kill(host, "SIGCONT");
    expect((await diagnostics).deviceOpen).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});

it("sends what is too long for a line through files, which last as long as the request", async () => {
  const { service, userDataPath } = openService();
  const [track] = plan.tracks;
  const [lane] = track.eventLanes;
  // 600 copies of one note, with ids of their own, make the plan too long for a line.
  const events = Array.from({ length: 600 }, (_, index) => ({
    ...lane.events[0],
    eventId: `note-${index}`,
    voiceId: index + 1,
  }));
  const long = { ...plan, tracks: [{ ...track, eventLanes: [{ ...lane, events }] }] };
  await service.configure(config);
  expect(await service.installPlaybackPlan(long, envelope)).toMatchObject({ outcome: "prepared" });

  const hardCut = { mode: "hard_cut" } as const;
  const request = { config, playbackPlan: long, durationSeconds: 1, tailPolicy: hardCut };
  const rendered = await service.renderOffline({ ...request, outputFormat: "pcm_f32le" });
  // One second at 48,000 frames, two channels and 4 bytes a sample: 384,000 bytes. The hard cut
  // adds no tail.
  expect(rendered).toMatchObject({ outputEncoding: "base64", outputByteLength: 48_000 * 2 * 4 });
  // Sound in the output shows that the notes reached the host through the file.
  expect(rendered.peakOutput).toBeGreaterThan(0.01);

  // As many tracks as no line holds, and one that must be silent.
  const commands = Array.from({ length: 1000 }, (_, slot) => ({
    type: "set_track_params" as const,
    trackId: track.engineTrackId,
    mute: true,
    rampMs: slot / 3,
  }));
  const muted = await service.renderOfflineToPcmFile({
    ...request,
    playbackPlan: plan,
    setupBatch: { version: 4, sequence: 1, commands },
  });
  // All 1000 commands have arrived, so none was lost on the way through the file.
  expect(muted.response.appliedCommands).toBe(1000);
  expect(existsSync(muted.pcmPath)).toBe(true);
  // The input files are gone once their requests are answered.
  expect(readdirSync(join(userDataPath, "audio-playback-plan-input"))).toEqual([]);
  // The one left is the PCM file whose path the caller was given. The render that came back as
  // base64 has left none.
  expect(readdirSync(join(userDataPath, "audio-offline-renders"))).toHaveLength(1);
});

it("gives up an analysis from the moment it was asked for", async () => {
  const { service } = openService();
  const canceled = { code: "AUDIO_ANALYSIS_CANCELED" };
  // The expectation is attached at once, so that the rejection has a handler before anything is
  // awaited.
  const early = expect(service.analyzeOffline("early", analysis)).rejects.toMatchObject(canceled);
  // The first request holds its id although no host is running yet, so the same id is refused.
  const twice = expect(service.analyzeOffline("early", analysis)).rejects.toMatchObject({ code: "invalid_request" });
  expect(service.cancelAnalyzeOffline("early")).toEqual({ canceled: true, requestId: "early" });
  await Promise.all([early, twice]);

  await service.ensureStarted();
  const late = expect(service.analyzeOffline("late", analysis)).rejects.toMatchObject(canceled);
  // Waits until the request is with the host, so that this cancel takes the other path than the
  // early one.
  await vi.waitFor(() => expect(service.host.isAwaited("late")).toBe(true));
  service.cancelAnalyzeOffline("late");
  await late;
  // A finished request has given up its id, and there is nothing left to cancel.
  expect(service.cancelAnalyzeOffline("late").canceled).toBe(false);

  // Shutdown ends an open analysis with the same code as a cancel, not as a lost host.
  const last = expect(service.analyzeOffline("last", analysis)).rejects.toMatchObject(canceled);
  await service.shutdown();
  await last;
});

it("says why there is no host", async () => {
  const { service, records } = openService({ resolveBinaryPath: () => "/nowhere/ravo-audio-host" });
  await expect(service.getVersion()).rejects.toMatchObject({
    code: "binary_not_found",
    binaryPath: "/nowhere/ravo-audio-host",
    message: expect.stringContaining("npm"),
  });
  // The missing program is noticed before any process is started, so neither a start nor an exit
  // is recorded.
  expect(records).toEqual([]);
});

it.each(["socket", "stdio"] as const)("passes on why the system can't start the host (%s)", async (transportMode) => {
  const binaryPath = join(temporaryDirectory(), "host");
  // The file exists and may be executed, so it passes the check beforehand; the system fails to
  // start it because its interpreter doesn't exist.
  writeFileSync(binaryPath, "#!/nowhere/interpreter\n", { mode: 0o700 });
  const { service } = openService({ resolveBinaryPath: () => binaryPath, transportMode });
  await expect(service.getVersion()).rejects.toMatchObject({ code: "spawn_failed", binaryPath });
});

it("gives up on a host that always dies, until somebody asks for it again", async () => {
  const binaryPath = join(temporaryDirectory(), "host");
  writeFileSync(binaryPath, "#!/bin/sh\nexit 3\n", { mode: 0o700 });
  const { service, events, records } = openService({
    resolveBinaryPath: () => binaryPath,
    restartPolicy: { baseDelayMs: 1, maxAttempts: 2 },
  });
  // The first exit answers the request that started the host; the restarts after it go on without
  // a caller.
  await expect(service.getVersion()).rejects.toThrow("ravo-audio-host exited unexpectedly (code 3)");
  await vi.waitFor(() => expect(records.at(-1)?.event).toBe("audio.host.restart_failed"));
  // The generation stays 0 because none of these processes got as far as a started host. Three
  // exits make three events: two announce a restart, after 1 and 2 ms, and the last one gives up.
  const told = { generation: 0, maxAttempts: 2 };
  expect(events.map(({ payload }) => payload)).toEqual([
    { ...told, recoverable: true, attempt: 1, retryInMs: 1 },
    { ...told, recoverable: true, attempt: 2, retryInMs: 2 },
    { ...told, recoverable: false, attempt: 2, retryInMs: null },
  ]);
  expect(records[0]).toMatchObject({ event: "audio.host.exited", attributes: { generation: 0, exitCode: 3 } });

  // This second service only lends the path of the real host and isn't started.
  const installed = openService();
  // Overwriting keeps the file's mode, so it stays executable. `exec` puts the real host in the
  // shell's place, with the same process id and pipes.
  writeFileSync(binaryPath, `#!/bin/sh\nexec "${installed.service.host.resolvedBinaryPath}" "$@"\n`);
  // No restart is scheduled any more, so it is this request that brings the host back.
  expect((await service.getVersion()).backendMode).toBe("native");
});
