/*
 * Starts the whole program as a process of its own and speaks to it as the studio does, over its
 * standard streams or a socket. Tests that play go through bringUp first, which opens the device
 * and configures the engine at the device's rate, then install a plan, and only then start the
 * transport. Answers that must succeed are asked for with client.get, and refusals are looked at
 * with client.ask. What the program tells unasked gathers in client.events, where until waits for
 * it.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import {
  assertEngineAbiSupported,
  assertProtocolVersionSupported,
  buildAuthHandshakeLine,
  checkHostEffectLayout,
  isSidecarOfflineAnalysisResult,
  playbackPlanRestartRegression,
  playbackPlanSimpleSynthClip,
  type SidecarDiagnostics,
} from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { descriptorOf } from "./effects/testing/descriptorOf.ts";
import { levelAt, peakOf } from "./effects/testing/sound.ts";
import { planOf, synthNote, trackOf } from "./engine/testing/plans.ts";
import { CONFIG } from "./engine/testing/playing.ts";
import { writeSound } from "./files/soundWriter.ts";
import { TONE_FILES } from "./files/testing/soundFiles.ts";
import { Client, until } from "./host/testing/client.ts";
import { connectTo, makeFolders, startOnStreams, startProgram } from "./host/testing/program.ts";
import { readLeft } from "./host/testing/readLeft.ts";

/**
 * Also serves as a count of frames: RATE frames are one second of sound.
 */
const RATE = 48_000;
/**
 * Goes both into a plan's envelope and into the planFence of set_transport, so that the start
 * belongs to the plan installed before it.
 */
const fence = { rendererEpoch: "page-1", audioGeneration: 1 };
const envelope = { ...fence, sessionId: "session" };
const setupBatch = { version: 4, sequence: 1, commands: [] };

/** As the studio's page does before anything sounds. */
async function bringUp(client: Client): Promise<SidecarDiagnostics> {
  const version = await client.get("version");
  assertEngineAbiSupported(version);
  assertProtocolVersionSupported(version);
  // Nothing may open the device before the page asks for it.
  expect((await client.get("request_diagnostics")).deviceOpen).toBe(false);
  await client.get("open_device", { bufferFrames: 256 });
  // The rate is read only once the device is open, and configure takes it over. That is why
  // engineSampleRate must equal sampleRate below.
  const { sampleRate } = await client.get("request_diagnostics");
  await client.get("configure", { config: { ...CONFIG, sampleRate } });
  const diagnostics = await client.get("request_diagnostics");
  expect(diagnostics).toMatchObject({ engineReady: true, deviceOpen: true, configured: true, bufferFrames: 256 });
  expect(diagnostics).toMatchObject({ sampleRate, engineSampleRate: sampleRate, requestedSampleRate: null });
  checkHostEffectLayout(diagnostics.effectLayout!, sampleRate);
  // Where null isn't a value, the page ignores the whole record.
  const empty = [...JSON.stringify(diagnostics).matchAll(/"(\w+)":null/g)].map(([, name]) => name);
  // The pattern above goes by the name alone, at any depth of the record. Another name that is
  // null stays in the list, and the failed comparison shows it.
  const mayBeEmpty = ["lastError", "error", "requestedSampleRate", "playbackPlanLastReplace", "takeStart"];
  expect(empty.filter((name) => !mayBeEmpty.includes(name))).toEqual([]);
  return diagnostics;
}

/**
 * The host refuses a sequence that isn't greater than the last one accepted, so a test that has
 * sent a batch before must pass a higher number.
 */
async function play(client: Client, sequence = 1): Promise<void> {
  const commands = [{ type: "set_transport", playing: true, positionBeats: 0, planFence: fence }];
  const result = await client.get("command_batch", { batch: { version: 4, sequence, commands } });
  expect(result).toEqual({ sequence, acceptedCommands: 1, executedCommands: 1, droppedCommands: 0 });
}

/**
 * The exit event may have passed already, and waiting for it then would never end. An exitCode of
 * 0 is returned at once, since ?? goes on only from null, which it is while the process runs.
 */
async function exitOf(child: ChildProcess): Promise<unknown> {
  return child.exitCode ?? (await once(child, "exit"))[0];
}

test("plays a plan, renders it as it was heard, and measures it", async () => {
  const { client, folders, child } = startOnStreams();
  await bringUp(client);
  const plan = playbackPlanSimpleSynthClip;
  const { revisionId } = plan;
  // The plan is only prepared here. The event that it was applied is looked for after the
  // transport has started.
  expect(await client.get("install_playback_plan", { plan, ...envelope })).toEqual({
    outcome: "prepared",
    ...fence,
    revisionId,
  });
  await play(client);
  const isWellOnItsWay = ({ transportSeconds = 0 }: SidecarDiagnostics) => transportSeconds > 1;
  await until(() => client.events.diagnostics?.some(isWellOnItsWay));
  expect(client.events.playback_plan_applied).toEqual([
    { ...envelope, revisionId, continuity: { continued: 0, retriggered: 0, released: 0, started: 0 } },
  ]);

  // What comes later may tell of the note's end.
  const end = client.events.diagnostics!.findIndex(isWellOnItsWay) + 1;
  // The slice ends just after the first record beyond 1 s: found at index 7, it keeps 0 to 7.
  // Records from before the start aren't playing and drop out.
  const seen = client.events.diagnostics!.slice(0, end).filter(({ playing }) => playing);
  const clocks = seen.map(({ scheduleClockSeconds = 0 }) => scheduleClockSeconds);
  // Holds only if each clock is later than the one before: 0.1, 0.2, 0.2 would lose its repeat in
  // the set, and 0.2, 0.1 would be turned round by the sort.
  expect(clocks).toEqual([...new Set(clocks)].sort((a, b) => a - b));
  expect(seen.at(-1)).toMatchObject({
    playbackPlanAppliedGeneration: 1,
    lastCommandBatchSequence: 1,
    droppedCommandCount: 0,
    activePlaybackSynthVoiceCount: 1,
  });

  const outputFilePath = join(folders.outputs, "render-1.wav");
  const request = { config: { ...CONFIG, maxTracks: 0 }, durationSeconds: 1, playbackPlan: plan, outputFilePath };
  // With a hard cut nothing follows the second asked for, so frameCount is exactly RATE.
  const rendered = await client.get("render_offline", { ...request, tailPolicy: { mode: "hard_cut" } });
  expect(rendered).toMatchObject({ outputEncoding: "file", outputFilePath, frameCount: RATE, channels: 2 });
  const left = await readLeft(outputFilePath);
  // Compares the live peak with that of the last tenth of the render, frames 43,200 to 48,000.
  // With 0 digits the ratio may be off by less than 0.5, as the two don't cover the same moments.
  expect(seen.at(-1)!.peakOutput / peakOf(left, 0.9 * RATE, RATE)).toBeCloseTo(1, 0);
  // Middle C has 261.6256 Hz. The level at 300 Hz beside it is the measure for comparison: noise
  // would be about as strong at both.
  const [note, beside] = [261.6256, 300].map((hz) => levelAt(left, hz, RATE, RATE / 2, RATE));
  expect(note).toBeGreaterThan(100 * beside);

  const trackId = plan.tracks[0].trackId;
  const clipId = plan.tracks[0].eventLanes[0].clipId;
  // The range begins 0.5 s into the plan, which gives 24,000 frames of warm-up, and lasts 1 s,
  // which gives 48,000 measured frames.
  const range = { rangeStartSeconds: 0.5, rangeEndSeconds: 1.5 };
  for (const target of [{ kind: "clip", trackId, clipId }, { kind: "track", trackId }, { kind: "mix" }]) {
    const members = { config: CONFIG, setupBatch, playbackPlan: plan, target, ...range };
    const result = await client.get("analyze_offline", members);
    expect(isSidecarOfflineAnalysisResult(result)).toBe(true);
    expect(result).toMatchObject({
      ...target,
      warmupFrameCount: RATE / 2,
      measuredFrameCount: RATE,
      tailFrameCount: 0,
      // The note goes on after the range, and isn't cut off.
      warnings: [],
    });
  }

  // The render and the three analyses ran while the plan was playing, and must not have stopped
  // it.
  expect((await client.get("request_diagnostics")).playing).toBe(true);
  await client.get("shutdown");
  expect(await exitOf(child)).toBe(0);
});

// Machines with fewer cores play everything on one.
test.runIf(availableParallelism() >= 4)(
  "shares out a song that is too large for one core before it is played",
  async () => {
    const { client, child, folders } = startOnStreams();
    let said = "";
    // Standard output carries only the protocol, so what the program logs has to be read from
    // standard error.
    child.stderr!.on("data", (data) => (said += data));
    await bringUp(client);
    // Six reverbs on each of 40 tracks make 240, which is meant to be more than one core can do in
    // time.
    const effects = Array.from({ length: 6 }, () => descriptorOf("reverb", { wet: 0.1 }));
    const plan = planOf(Array.from({ length: 40 }, (_, index) => trackOf(index + 1, [synthNote(60, 0)], { effects })));
    const planFilePath = join(folders.plans, "plan.json");
    writeFileSync(planFilePath, JSON.stringify(plan));
    await client.get("install_playback_plan", { planFilePath, ...envelope });
    // With 4 cores one more thread is expected, with 6 two, and with 8 or more three. Without a
    // match the left side is undefined, which would never equal 0: another reason why the test
    // needs 4 cores.
    await until(
      () => said.match(/Another thread plays/g)?.length === Math.min(3, Math.floor(availableParallelism() / 2) - 1),
    );
    await play(client);
    await until(() => client.events.diagnostics?.some(({ playing, peakOutput }) => playing && peakOutput > 0));
  },
);

test("over a socket, only who knows the token is served", async () => {
  const folders = makeFolders();
  const path = join(folders.elsewhere, "sockets", "host.sock");
  const token = "5a9c0a3e-8a44-4a3e-9d6b-0d8a7a1c2b3d";
  const child = startProgram(["--socket", path, "--parent-pid", String(process.pid)], folders, {
    RAVO_AUDIO_HOST_AUTH_TOKEN: token,
  });
  // The first line has the right form but a token that differs in one character, the second isn't
  // a handshake at all.
  for (const line of [buildAuthHandshakeLine(token.replace("5", "6")), "nonsense\n"]) {
    const stranger = await connectTo(path);
    // The request follows in the same write, so it has arrived by the time the handshake is
    // refused. It must get no answer.
    stranger.write(`${line}{"id":"req-1","type":"version"}\n`);
    // toArray resolves only when the stream ends, so this also checks that the host closes the
    // connection.
    expect(Buffer.concat(await stranger.toArray()).toString()).toBe('{"type":"auth","ok":false}\n');
  }

  const socket = await connectTo(path);
  socket.write(buildAuthHandshakeLine(token));
  // The reply to the handshake is read before the client is made, which would otherwise get it
  // among its answers.
  const [reply] = await once(socket, "data");
  expect(JSON.parse(reply)).toEqual({ type: "auth", ok: true });
  const client = new Client(socket, socket);
  expect((await client.get("version")).backendMode).toBe("native");
  // The program ends with a connection only if something was asked on it, as version was here. The
  // strangers' connections have closed without ending it.
  socket.end();
  expect(await exitOf(child)).toBe(0);
  // A studio that was killed can't remove it.
  expect(existsSync(path)).toBe(false);
});

test("a socket in a folder that others control is refused", async () => {
  const folders = makeFolders();
  const link = join(folders.elsewhere, "link");
  symlinkSync(folders.outputs, link);
  const open = join(folders.elsewhere, "open");
  mkdirSync(open);
  // The mode is set in a step of its own because the umask would take bits away from one given to
  // mkdir.
  chmodSync(open, 0o777);
  for (const folder of [link, open]) {
    // The token is given because the program would fail without one too, and the exit code
    // wouldn't tell the two apart.
    const child = startProgram(["--socket", join(folder, "host.sock")], folders, { RAVO_AUDIO_HOST_AUTH_TOKEN: "t" });
    expect(await exitOf(child)).toBe(1);
  }
});

test("ends with the studio", async () => {
  const folders = makeFolders();
  // Any process that stays alive will do. It isn't the real parent of the program, which therefore
  // goes only by whether the process id still answers.
  const studio = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  const child = startProgram(["--stdio", "--parent-pid", String(studio.pid)], folders);
  const client = new Client(child.stdout!, child.stdin!);
  // The program starts to watch the process before it reads its input, so after this answer the
  // watch is on.
  await client.get("version");
  // The test still holds the program's standard input open, so only the watch, which looks every
  // 500 ms, can end it.
  studio.kill("SIGKILL");
  expect(await exitOf(child)).toBe(0);
});

test("refuses what is wrong, and goes on with what is right", async () => {
  const { client, folders } = startOnStreams();
  const sound = join(folders.elsewhere, "tone.wav");
  const tone = Float32Array.from({ length: RATE }, (_, frame) => Math.sin(frame / 20) / 2);
  await writeSound(sound, { container: "wav", encoding: "int16", channels: 1, sampleRate: RATE }, [[tone]]);
  // By its name the link lies in the samples folder, but it leads to a file outside.
  const link = join(folders.samples, "link.wav");
  symlinkSync(sound, link);
  const secret = join(folders.elsewhere, "plan.json");
  writeFileSync(secret, JSON.stringify(playbackPlanSimpleSynthClip));

  // Broken JSON, an empty line, a list instead of an object and then a very long line: the
  // commands that follow must still be answered.
  client.send("{ broken\n\n[]\n");
  client.send(`{"id":"long","type":"version","text":"${"x".repeat(70_000)}"}\n`);
  const batch = (sequence: number, commands: object[] = []) => ({ batch: { version: 4, sequence, commands } });
  // Turns an answer into one string to compare. The cast only satisfies the types, as some of the
  // commands asked for don't exist.
  const code = async (type: string, members: object) => {
    const answer = await client.ask(type as "version", members);
    return answer.ok ? "ok" : `${answer.error.code}: ${answer.error.message}`;
  };
  expect(await code("make_coffee", {})).toBe("unknown_command: Unknown command make_coffee");
  // Every plain object inherits toString, so a careless lookup in a table of commands would find
  // it.
  expect(await code("toString", {})).toBe("unknown_command: Unknown command toString");
  expect(await code("command_batch", batch(1))).toBe(
    "invalid_request: command_batch requires configure before playback commands",
  );
  await client.get("configure", { config: CONFIG });
  // One below the lowest rate that is allowed.
  expect(await code("configure", { config: { ...CONFIG, sampleRate: 7999 } })).toBe(
    "invalid_request: sampleRate must be between 8000 and 192000",
  );
  // Sequences may leave gaps, even at the beginning: 57 is the first one accepted, and from then
  // on 1 is too low.
  expect(await code("command_batch", batch(57))).toBe("ok");
  expect(await code("command_batch", batch(1))).toBe(
    "invalid_request: batch.sequence 1 must be greater than last accepted 57",
  );
  // The sequence 58 is in order, so only the unknown command can be the reason for the refusal.
  expect(await code("command_batch", batch(58, [{ type: "explode" }]))).toBe(
    "unsupported_version: Invalid AudioEngineCommandBatch shape or ABI version",
  );

  const outside = /^invalid_request: .* lies outside the folders/;
  const sample = { assetId: "tone", format: "wav", bufferId: 7, usage: "clip" };
  for (const absolutePath of [sound, link, join(folders.samples, "..", "elsewhere", "tone.wav")]) {
    expect(await code("register_sample_asset", { ...sample, absolutePath })).toMatch(outside);
  }
  // Places to write to are held to the allowed folders as well, whichever command names them.
  const render = { config: CONFIG, durationSeconds: 1 };
  const outputFilePath = join(folders.elsewhere, "render.wav");
  expect(await code("render_offline", { ...render, outputFilePath })).toMatch(outside);
  expect(await code("stop_input_capture", { outputFilePath })).toMatch(outside);
  const listening = { inputFilePath: sound, format: "wav", maxSeconds: 600 };
  expect(await code("decode_listening_pcm", { ...listening, outputFilePath })).toMatch(outside);
  expect(await code("install_playback_plan", { ...envelope, planFilePath: secret })).toMatch(outside);
  expect(await code("install_playback_plan", { ...envelope, plan: {} })).toMatch(/^invalid_request: playback plan is/);
  expect(await code("unregister_sample_asset", { assetId: "tone" })).toMatch(/^unknown_asset/);
  expect(await code("start_input_capture", { recordingOffsetMs: 0 })).toMatch(/^input_unavailable/);

  const peaksPath = join(folders.elsewhere, "peaks.json");
  // The same file that can't be registered as a sample may be probed, decoded and listened to from
  // where it is.
  const probe = { absolutePath: sound, format: "wav", peaksPath };
  expect(await client.get("probe_sample_file", probe)).toMatchObject({ channels: 1, frameCount: RATE });
  const pcm = join(folders.outputs, "listening-1.f32");
  expect(await client.get("decode_listening_pcm", { ...listening, outputFilePath: pcm })).toMatchObject({
    frames: RATE,
  });
  expect(
    await client.get("preview_load_file", { ...probe, previewId: "fb-1", sizeBytes: 1, modifiedMs: 1 }),
  ).toMatchObject({ previewId: "fb-1", cached: false });
  rmSync(sound);
});

test("holds the samples that plans play, by their buffers", async () => {
  const { client, folders } = startOnStreams();
  await bringUp(client);
  const absolutePath = join(folders.samples, "tone.wav");
  const tone = Float32Array.from({ length: 4 * RATE }, (_, frame) => Math.sin(frame / 20) / 2);
  await writeSound(absolutePath, { container: "wav", encoding: "int24", channels: 1, sampleRate: RATE }, [[tone]]);

  const outputFilePath = join(folders.outputs, "render.f32");
  const playbackPlanFilePath = join(folders.plans, "plan.json");
  writeFileSync(playbackPlanFilePath, JSON.stringify(playbackPlanRestartRegression));
  const render = {
    config: CONFIG,
    durationSeconds: 1,
    outputFormat: "pcm_f32le",
    playbackPlanFilePath,
    outputFilePath,
  };
  // The plan's samples aren't there yet, and the render is refused rather than made without them.
  const tooEarly = await client.ask("render_offline", render);
  expect(tooEarly).toMatchObject({ ok: false, error: { code: "invalid_request" } });

  const buffers = [201, 202, 301];
  // Each buffer is registered twice with the same answer. Six registrations still leave three
  // buffers, as the count below shows.
  for (const bufferId of [...buffers, ...buffers]) {
    const registration = { assetId: `sample-${bufferId}`, absolutePath, format: "wav", bufferId, usage: "instrument" };
    // toEqual takes an undefined member for a missing one: the answer must not repeat usage.
    expect(await client.get("register_sample_asset", registration)).toEqual({
      registered: true,
      ...registration,
      usage: undefined,
      decoded: true,
      pendingInstall: false,
    });
  }
  expect((await client.get("diagnostics")).sampleBufferCount).toBe(3);
  expect((await client.get("render_offline", render)).peakOutput).toBeGreaterThan(0.01);
  const setupBatchFilePath = join(folders.plans, "batch.json");
  const silenced = { ...setupBatch, commands: [{ type: "set_master", gain: 0 }] };
  writeFileSync(setupBatchFilePath, JSON.stringify(silenced));
  // A peak of exactly 0 shows that the batch from the file was applied before the render, which
  // was audible without it.
  expect((await client.get("render_offline", { ...render, setupBatchFilePath })).peakOutput).toBe(0);
  const outside = { ...render, setupBatchFilePath: absolutePath };
  expect(await client.ask("render_offline", outside)).toMatchObject({ error: { code: "invalid_request" } });

  expect(await client.get("unregister_sample_asset", { assetId: "sample-202" })).toMatchObject({ unregistered: true });
  expect((await client.get("diagnostics")).sampleBufferCount).toBe(2);
});

test("a long file that is loaded to be listened to holds up nobody", async () => {
  const { client, folders } = startOnStreams();
  const absolutePath = join(folders.elsewhere, "long.mp3");
  // The first frame tells how short the sound is.
  const tone = readFileSync(TONE_FILES.find((file) => file.endsWith("mp3"))!).subarray(208);
  writeFileSync(absolutePath, Buffer.concat(Array.from({ length: 500 }, () => tone)));
  // Waits until the program is up, so that its start doesn't count as a hold-up.
  await client.get("version");
  /** The longest wait for an answer meanwhile, as a part of the whole. */
  const holdUpOf = async (previewId: string) => {
    const start = performance.now();
    // The number in the id becomes the time of change, 3 for "fb-3". Each try is thus a new file
    // to the program and is loaded anew, not taken from a cache.
    const file = { previewId, absolutePath, format: "mp3", sizeBytes: 1, modifiedMs: Number(previewId.slice(3)) };
    let isLoading = true;
    const loading = client.get("preview_load_file", file).finally(() => (isLoading = false));
    let longestMs = 0;
    // Asks one question after another for as long as the file loads, and keeps the longest wait.
    while (isLoading) {
      const asked = performance.now();
      await client.get("version");
      longestMs = Math.max(longestMs, performance.now() - asked);
    }
    expect(await loading).toMatchObject({ cached: false, durationSeconds: expect.any(Number) });
    expect((await loading).durationSeconds).toBeGreaterThan(100);
    // A longest wait of 50 ms in a load of 400 ms gives 0.125, which passes. With 150 ms it is
    // 0.375, and the next try follows.
    return longestMs / (performance.now() - start);
  };
  // A busy machine may hold up anybody now and then, but not whenever a file is loaded.
  let load = 0;
  await until(async () => (await holdUpOf(`fb-${++load}`)) < 0.3);
});

test("one analysis at a time, which can be given up, and so can a render", async () => {
  const { client, folders } = startOnStreams();
  // Ten minutes of sound, so that the work is still going on when the next lines arrive.
  const range = { rangeStartSeconds: 0, rangeEndSeconds: 600 };
  const playbackPlan = playbackPlanSimpleSynthClip;
  const members = { config: CONFIG, setupBatch, playbackPlan, target: { kind: "mix" }, ...range };
  const first = client.ask("analyze_offline", members, "inspect-1");
  // The second analysis is refused at once and doesn't wait for its turn.
  expect(await client.ask("analyze_offline", members)).toMatchObject({ error: { code: "AUDIO_ENGINE_BUSY" } });
  await client.get("cancel_analyze_offline", { requestId: "inspect-1" });
  expect(await first).toMatchObject({ ok: false });
  // Both lines may arrive together, before anything has begun.
  const second = client.ask("analyze_offline", members, "inspect-2");
  expect(await client.get("cancel_analyze_offline", { requestId: "inspect-2" })).toMatchObject({ canceled: true });
  expect(await second).toMatchObject({ error: { code: "canceled" } });
  // An analysis that was given up must leave the place free for the next one.
  const short = { ...members, rangeEndSeconds: 0.5 };
  expect(await client.ask("analyze_offline", short)).toMatchObject({ ok: true });

  const render = { config: CONFIG, playbackPlan, durationSeconds: 600, outputFilePath: join(folders.outputs, "a.wav") };
  const rendering = client.ask("render_offline", render, "export");
  // Despite its name the command also cancels a render, found by the id of its request.
  expect(await client.get("cancel_analyze_offline", { requestId: "export" })).toMatchObject({ canceled: true });
  expect(await rendering).toMatchObject({ error: { code: "canceled" } });
});
