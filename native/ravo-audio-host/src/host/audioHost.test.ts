import { mkdirSync, readdirSync, statSync } from "node:fs";
import { open } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type {
  AudioEngineCommand,
  InputCaptureStopPayload,
  SidecarDiagnostics,
  SidecarEvent,
} from "@corvane/agent/audioEngine";
import { expect, onTestFinished, test, vi } from "vitest";
import { onsetOf } from "../engine/testing/measure.ts";
import { planOf, region, synthNote, trackOf } from "../engine/testing/plans.ts";
import { CONFIG, RATE } from "../engine/testing/playing.ts";
import { joined } from "../files/soundSource.ts";
import { writeSound } from "../files/soundWriter.ts";
import { startAudioHost } from "./audioHost.ts";
import type { StartedTake, StoppedTake } from "./capture/inputCapture.ts";
import type { OpenCard } from "./device/soundCards.ts";
import { until } from "./testing/client.ts";
import { makeFolders } from "./testing/program.ts";
import { readLeft } from "./testing/readLeft.ts";
import { StandInCards } from "./testing/standInCards.ts";

/**
 * The plan is installed and the transport started under the same fence, which ties the start to
 * that plan.
 */
const fence = { rendererEpoch: "page-1", audioGeneration: 1 };

/**
 * Starts a host whose card is open and configured, as the tests expect it. The buffer of 256
 * frames set here is the one that later latencies and placement offsets are worked out from.
 */
async function hostWith(cards: StandInCards) {
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const folders = makeFolders();
  const events: SidecarEvent[] = [];
  const host = startAudioHost({
    cards,
    folders: { samples: [folders.samples], outputs: [folders.outputs], plans: [folders.plans] },
    isMuted: false,
    onEvent: (event) => events.push(event),
    onFailure: (reason) => expect.fail(reason),
    onShutdown: () => {},
  });
  // Also runs after a test that has called stop itself, so the host has to bear being stopped
  // twice.
  onTestFinished(() => host.stop());
  // Being async, it turns an error that serve throws at once into a rejection, so tests can treat
  // both kinds of failure alike.
  const ask = async <Reply = SidecarDiagnostics>(type: string, members = {}) =>
    (await host.serve(type, members, "req-1")) as Reply;
  await ask("open_device", { bufferFrames: 256 });
  await ask("configure", { config: CONFIG });
  // Counts per host: the first batch is number 1, and each further one is higher by one.
  let sequence = 0;
  const send = (...commands: AudioEngineCommand[]) =>
    ask("command_batch", { batch: { version: 4, sequence: ++sequence, commands } });
  const stop = () => host.stop();
  // Starts at beat 0 each time, so a test can play the same plan again from its beginning.
  const play = async (plan: object) => {
    await ask("install_playback_plan", { plan, ...fence, sessionId: "session" });
    await send({ type: "set_transport", playing: true, positionBeats: 0, planFence: fence });
  };
  return { ask, send, play, stop, folders, events };
}

// The card has played silence before the music, so both sounds are lined up by their first audible
// frame. If that is frame 5,000 of what was heard and frame 10 of the render, frame 0 of the
// render belongs at 4,990.
test("what comes out of the card is what a render writes, to the bit", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, play, folders } = await hostWith(cards);
  const plan = planOf([trackOf(1, [synthNote(60, 0, 1), synthNote(64, 1, 1), synthNote(67, 2, 1)])]);
  await play(plan);
  // More than the 1.4 s compared below must have been played, or the part cut out of it would be
  // too short.
  await until(async () => ((await ask("diagnostics")).transportSeconds ?? 0) > 2);
  const outputFilePath = join(folders.outputs, "render.wav");
  await ask("render_offline", { config: CONFIG, durationSeconds: 1.5, playbackPlan: plan, outputFilePath });

  const rendered = await readLeft(outputFilePath);
  const heard = joined(cards.played);
  const start = onsetOf(heard) - onsetOf(rendered);
  const length = 1.4 * RATE;
  expect(heard.subarray(start, start + length)).toEqual(rendered.subarray(0, length));
});

test("another device takes the place of one that is gone, and the music goes on", async () => {
  const cards = new StandInCards(["speakers", "headphones"]);
  const { ask, play } = await hostWith(cards);
  const open = { deviceId: "headphones", bufferFrames: 256 };
  expect(await ask("open_device", open)).toMatchObject({ deviceId: "headphones", deviceName: "headphones" });
  // Asking for the device that is open already opens nothing: the list below still has two
  // entries.
  await ask("open_device", open);
  expect(cards.opened).toEqual(["speakers", "headphones"]);

  await play(planOf([trackOf(1, [synthNote(60, 0, 600)])]));
  // Taken off the list before the card stops, so the host can't simply open the headphones again
  // and has to fall back on the default device.
  cards.outputs = ["speakers"];
  cards.isStuck = true;
  const lost = await until(async () => {
    const diagnostics = await ask("diagnostics");
    return diagnostics.lastError?.code === "device_lost" ? diagnostics : undefined;
  });
  // The error stays while the replacement is already playing, and the replacement takes over the
  // buffer size that was asked for.
  expect(lost).toMatchObject({ deviceOpen: true, deviceId: "default", playing: true, bufferFrames: 256 });
  const { transportSeconds = 0 } = lost;
  // The playing flag alone could be stale; another second on the transport shows that the new card
  // really draws sound.
  await until(async () => ((await ask("diagnostics")).transportSeconds ?? 0) > transportSeconds + 1);

  // It stays until the one that is wanted is back.
  await ask("open_device", open);
  // Speakers, headphones, and the speakers again as the replacement. Asking for the missing
  // headphones adds no fourth.
  expect(cards.opened).toHaveLength(3);
  cards.outputs = ["speakers", "headphones"];
  expect(await ask("open_device", open)).toMatchObject({ deviceId: "headphones" });
  expect(await ask("diagnostics")).toMatchObject({ lastError: null, playing: true });
});

// Unlike in the test before, nobody asks again here: the host itself has to notice that the
// headphones are listed once more.
test("a card that was lost is used again as soon as it is back, and nothing is said to be wrong any more", async () => {
  const cards = new StandInCards(["speakers", "headphones"]);
  const { ask, play } = await hostWith(cards);
  const isLost = async () => (await ask("diagnostics")).lastError?.code === "device_lost";
  await ask("open_device", { deviceId: "headphones" });
  await play(planOf([trackOf(1, [synthNote(60, 0, 600)])]));
  cards.outputs = ["speakers"];
  cards.isStuck = true;
  await until(isLost);
  cards.outputs = ["speakers", "headphones"];
  await until(async () => !(await isLost()));
  expect(await ask("diagnostics")).toMatchObject({ deviceId: "headphones", lastError: null, playing: true });

  // This one is back at once.
  cards.isStuck = true;
  // The headphones are still listed this time, so they are opened again directly. That is why they
  // stand twice at the end of the list below, with no speakers between.
  await until(isLost);
  await until(async () => !(await isLost()));
  expect(cards.opened).toEqual(["speakers", "headphones", "speakers", "headphones", "headphones"]);
});

// Note 69 is the A of 440 Hz. If the engine went on rendering for 48,000 frames a second while the
// card plays 96,000, it would sound at 880 Hz.
test("a device of another rate changes the speed of nothing", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, send, play } = await hostWith(cards);
  await send({ type: "set_master", gain: 0.5 });
  await play(planOf([trackOf(1, [synthNote(69, 0, 600)])]));
  const opened = await ask("open_device", { sampleRate: 96_000 });
  expect(opened).toMatchObject({ sampleRate: 96_000, requestedSampleRate: 96_000 });
  // Forgets what was played at the old rate; of the new blocks, only the last 500 are measured.
  cards.played = [];
  await until(() => cards.played.length > 1000);
  const sound = joined(cards.played.slice(-500));
  // Counts the steps from zero or below to above zero, one for each period. The first sample never
  // counts, as it has none before it.
  const rises = sound.reduce((count, sample, frame) => count + (sample > 0 && sound[frame - 1] <= 0 ? 1 : 0), 0);
  // Rises per frame times frames per second: 440 rises in 96,000 frames are 440 Hz. A precision of
  // -1 lets the result be off by less than 5 Hz.
  expect((rises * 96_000) / sound.length).toBeCloseTo(440, -1);
  expect(await ask("diagnostics")).toMatchObject({ engineSampleRate: 96_000, playing: true, configured: true });

  // After a reset there is no plan left to carry over, so the change back to 48,000 must not bring
  // the old music back.
  await send({ type: "reset" });
  await ask("open_device", { sampleRate: 48_000 });
  expect(await ask("diagnostics")).toMatchObject({ engineSampleRate: 48_000, playing: false, tracks: [] });
});

test("a file is listened to beside the project", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, send, folders } = await hostWith(cards);
  // None of the folder lists given to the host names this folder: a preview may be read from
  // outside them.
  const absolutePath = join(folders.elsewhere, "tone.wav");
  const tone = Float32Array.from({ length: RATE / 2 }, (_, frame) => Math.sin(frame / 20) / 2);
  await writeSound(absolutePath, { container: "wav", encoding: "int16", channels: 1, sampleRate: RATE }, [[tone]]);
  // The size and time given here aren't those of the file, and it is loaded all the same. Its RATE
  // / 2 frames make the 0.5 seconds expected below.
  const file = { previewId: "fb-1", absolutePath, format: "wav", sizeBytes: 1, modifiedMs: 1 };
  expect(await ask("preview_load_file", file)).toMatchObject({ previewId: "fb-1", durationSeconds: 0.5 });
  const timing = { tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, quantize: "now", loop: false } as const;
  expect(await send({ type: "preview_start", previewId: "fb-1", startId: 7, ...timing })).toMatchObject({
    droppedCommands: 0,
  });
  expect((await ask("diagnostics")).preview).toEqual({ startId: 7, state: "playing" });
  // Without a loop the preview has to end by itself and go back to idle, though no stop is sent.
  await until(async () => (await ask("diagnostics")).preview?.state === "idle");
  // No plan is playing, so whatever comes near the tone's peak of 0.5 must be the preview.
  expect(onsetOf(joined(cards.played), 0.4)).toBeGreaterThan(0);
});

// A click that the plan plays at 4 s is recorded through the loop. Once the delay has been taken
// into account, the take must put it at 4 s again.
test("a take lands where it was played", async () => {
  // The way out and in takes as long as the card's buffer.
  const cards = new StandInCards(["speakers"], { loopFrames: 256 });
  const { ask, play, folders } = await hostWith(cards);
  const absolutePath = join(folders.samples, "click.wav");
  const click = new Float32Array(RATE);
  click.fill(0.5, 0, 100);
  await writeSound(absolutePath, { container: "wav", encoding: "int24", channels: 1, sampleRate: RATE }, [[click]]);
  await ask("register_sample_asset", { assetId: "click", absolutePath, format: "wav", bufferId: 1, usage: "clip" });
  const clickSeconds = 4;
  // Without a declick the click keeps its hard edge, so its onset can be found to within a few
  // frames.
  const plan = planOf([trackOf(1, [region(1, clickSeconds, 1, { allowDeclickIn: false })])]);

  const record = async (recordingOffsetMs: number) => {
    await play(plan);
    const { transportStartSeconds } = await ask<StartedTake>("start_input_capture", { recordingOffsetMs });
    // Half a second more than the click needs, so that it is in the take before the stop, delay
    // included.
    await until(async () => ((await ask("diagnostics")).transportSeconds ?? 0) > clickSeconds + 0.5);
    const outputFilePath = join(folders.outputs, `take${recordingOffsetMs}.wav`);
    const take = await ask<InputCaptureStopPayload>("stop_input_capture", { outputFilePath });
    expect(take).toMatchObject({
      transportStartSeconds,
      outputFilePath,
      timingAvailable: true,
      channels: 1,
      sampleRate: RATE,
    });
    // The span on the transport must be as long as the sound itself, or the take would drift
    // against the music.
    expect(take.transportEndSeconds - take.transportStartSeconds).toBeCloseTo(take.durationSeconds, 6);
    const sound = await readLeft(outputFilePath);
    expect(sound).toHaveLength(take.frameCount);
    // Two beats last one second here. A take placed at beat 0.5 begins at 0.25 s; with the click
    // 3.75 s into its file, that makes 4 s.
    return { ...take, clickAt: take.placementBeat! / 2 + onsetOf(sound, 0.1) / RATE };
  };
  expect((await record(0)).clickAt).toBeCloseTo(clickSeconds, 4);
  // The offset moves the placement by just its own amount: 20 ms earlier turns 4 s into 3.98 s.
  expect((await record(-20)).clickAt).toBeCloseTo(clickSeconds - 0.02, 4);
});

// Three late blocks are waited for and nothing is lost. With five, two blocks of 128 frames are
// given up, and silence takes their place so that the rest stays where it belongs.
test("a take is whole when the input is late, and says so when it lost sound", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, play, folders } = await hostWith(cards);
  await play(planOf([trackOf(1, [synthNote(60, 0, 600)])]));
  await until(async () => ((await ask("diagnostics")).transportSeconds ?? 0) > 0.5);
  const record = async (lateBlocks: number) => {
    const { takeFilePath } = await ask<StartedTake>("start_input_capture");
    const grow = (bytes: number) => until(() => statSync(takeFilePath).size > bytes);
    // Lets some sound be written before the delay and much more after it, so that the gap lies
    // inside the take.
    await grow(10_000);
    cards.lateBlocks = lateBlocks;
    await grow(100_000);
    const outputFilePath = join(folders.outputs, `late${lateBlocks}.wav`);
    const { missingFrames, lastGapSeconds } = await ask<StoppedTake>("stop_input_capture", { outputFilePath });
    const sound = await readLeft(outputFilePath);
    // Counts the frames that end a run of 128 zeros. A run of exactly 128 counts once, one of 256
    // would count 129 times; so a result of 2 with 256 frames missing means two separate gaps of
    // one block.
    const silentBlocks = sound.filter(
      (_, frame) => frame >= 127 && sound.subarray(frame - 127, frame + 1).every((s) => s === 0),
    );
    // The last zero in the file is taken for the end of the last gap, which works only while the
    // input itself holds no later zero.
    const gapEnd = sound.lastIndexOf(0) / RATE;
    return { missingFrames, silentBlocks: silentBlocks.length, isGapFound: lastGapSeconds! > gapEnd - 0.001 };
  };
  expect(await record(3)).toMatchObject({ missingFrames: 0, silentBlocks: 0 });
  expect(await record(5)).toEqual({ missingFrames: 256, silentBlocks: 2, isGapFound: true });
});

// Follows a take over a full disk: the sound before the break must stay readable, the music must
// play on, and a stop that fails must leave the take there for a second try.
test("a take that can't be written to its end says so at once, and keeps what there is", async () => {
  const cards = new StandInCards(["speakers"], { loopFrames: 128 });
  const { ask, play, folders } = await hostWith(cards);
  await play(planOf([trackOf(1, [synthNote(60, 0, 600)])]));
  const { takeFilePath } = await ask<StartedTake>("start_input_capture");
  await until(() => statSync(takeFilePath).size > 50_000);
  // While it grows, it can be listened to already.
  expect((await readLeft(takeFilePath)).some((sample) => Math.abs(sample) > 0.01)).toBe(true);

  // Opened only to get at the prototype that file handles share, as Node exports no class for
  // them.
  const file = await open(takeFilePath);
  // Taken before the spy is set, since the mock still needs the real write.
  const { write } = Object.getPrototypeOf(file);
  const full = Object.assign(new Error("disk quota exceeded"), { code: "EDQUOT" });
  // Set on the prototype, so it also reaches the handle that the take is already being written
  // with.
  const writing = vi.spyOn(Object.getPrototypeOf(file), "write").mockImplementation(function (this: never, ...part) {
    // The disk takes a part of what is written last.
    return write.call(this, part[0], part[1], 7, part[3]).then(() => Promise.reject(full));
  });
  await file.close();
  // A quota that is used up has a code of its own, EDQUOT, but is reported as a full disk.
  const { lastError } = await until(async () => {
    const diagnostics = await ask("diagnostics");
    return diagnostics.lastError && diagnostics;
  });
  expect(lastError).toMatchObject({
    code: "recording_cut",
    message: "The recording broke off: the disk is full. What was recorded until then is kept.",
  });
  // The stops below have to write again.
  writing.mockRestore();
  await until(async () => ((await ask("diagnostics")).transportSeconds ?? 0) > 5);

  // Where a folder stands, the take can't go.
  const stop = (outputFilePath: string) => ask<StoppedTake>("stop_input_capture", { outputFilePath });
  mkdirSync(join(folders.outputs, "folder"));
  // The failed stop must not use up the take: the next one, with a free path, still gets it.
  await expect(stop(join(folders.outputs, "folder"))).rejects.toMatchObject({ code: "output_unavailable" });
  const outputFilePath = join(folders.outputs, "take.wav");
  const take = await stop(outputFilePath);
  expect(take).toMatchObject({ isCut: true, timingAvailable: true });
  expect(await readLeft(outputFilePath)).toHaveLength(take.frameCount);
  // A header of 44 bytes, 3 bytes a frame and at most one byte of padding: 1,001 frames need 44 +
  // 3,003 + 1. The 7 bytes of the broken write are two frames and one byte, and that odd byte must
  // not count as sound.
  expect(statSync(outputFilePath).size).toBeLessThan(44 + 3 * take.frameCount + 2);
  // Neither the file that grew during the recording nor a half-written copy may stay behind.
  expect(readdirSync(folders.outputs).sort()).toEqual(["folder", "take.wav"]);
});

// An earlier loss leaves device_lost standing. It must neither mark a new take as cut nor hide the
// error when the card goes again during that take.
test("a take whose card is gone says so, also when that card was lost before", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, play, folders } = await hostWith(cards);
  await play(planOf([trackOf(1, [synthNote(60, 0, 600)])]));
  // Waits until the host has opened a replacement, so the loss has been dealt with when this
  // returns.
  const loseCard = async () => {
    cards.isStuck = true;
    const count = cards.opened.length;
    await until(() => cards.opened.length > count);
  };
  await loseCard();
  await until(async () => (await ask("diagnostics")).lastError?.code === "device_lost");

  const { takeFilePath } = await ask<StartedTake>("start_input_capture");
  await until(() => statSync(takeFilePath).size > 20_000);
  const isCut = async () => (await ask("diagnostics")).lastError?.code === "recording_cut";
  expect(await isCut()).toBe(false);
  await loseCard();
  expect(await ask("diagnostics")).toMatchObject({
    lastError: {
      code: "recording_cut",
      message: "The recording broke off: the sound card is gone. What was recorded until then is kept.",
    },
  });
  const outputFilePath = join(folders.outputs, "take.wav");
  expect(await ask<StoppedTake>("stop_input_capture", { outputFilePath })).toMatchObject({ isCut: true });
  // The message belongs to the take and goes when the take is handed over.
  expect(await isCut()).toBe(false);
});

test("a take that is stopped soon after its card was unplugged says that sound is missing", async () => {
  const cards = new StandInCards(["speakers"]);
  const { ask, folders } = await hostWith(cards);
  const { takeFilePath } = await ask<StartedTake>("start_input_capture");
  await until(() => statSync(takeFilePath).size > 20_000);
  cards.isStuck = true;
  // Long enough for sound to be missing, but short enough that the host hasn't replaced the card
  // yet: only one was ever opened. The take must find the gap without being told of a loss.
  await pause(800);
  const outputFilePath = join(folders.outputs, "take.wav");
  expect(await ask<StoppedTake>("stop_input_capture", { outputFilePath })).toMatchObject({ isCut: true });
  expect(cards.opened).toHaveLength(1);
});

test("a take that nobody stops is kept, and an interrupted render isn't", async () => {
  const { ask, stop, folders } = await hostWith(new StandInCards(["speakers"]));
  const takes: string[] = [];
  // The second start comes without a stop for the first take, whose file must be kept as well.
  for (let count = 0; count < 2; count++) {
    const { takeFilePath } = await ask<StartedTake>("start_input_capture");
    takes.push(takeFilePath);
    await until(() => statSync(takeFilePath).size > 1000);
  }
  const playbackPlan = planOf([trackOf(1, [synthNote(60, 0, 600)])]);
  // Ten minutes of sound, so that the render is still running when the host stops.
  const render = { config: CONFIG, durationSeconds: 600, playbackPlan };
  const rendering = ask("render_offline", { ...render, outputFilePath: join(folders.outputs, "render.wav") });
  await until(() => readdirSync(folders.outputs).some((name) => name.endsWith(".partial")));
  // The rejection is awaited from before the stop begins, so it can't pass as unhandled.
  await Promise.all([expect(rendering).rejects.toThrow("stopped"), stop()]);
  expect(
    readdirSync(folders.outputs)
      .map((name) => join(folders.outputs, name))
      .sort(),
  ).toEqual(takes.sort());
  for (const take of takes) expect((await readLeft(take)).length).toBeGreaterThan(100);
});

// Another device or rate would break a running take and is refused. A new buffer size is accepted,
// but the card is opened with it only after the take.
test("a take goes on when somebody wants another device or sample rate, and another buffer waits for its end", async () => {
  const cards = new StandInCards(["speakers", "headphones"]);
  const { ask, folders } = await hostWith(cards);
  const { takeFilePath } = await ask<StartedTake>("start_input_capture");
  const changes = [{ deviceId: "headphones", bufferFrames: 256 }, { sampleRate: 44_100 }];
  for (const change of changes) await expect(ask("open_device", change)).rejects.toThrow("Stop the recording before");
  await ask("open_device", { bufferFrames: 128 });
  const { size } = statSync(takeFilePath);
  await until(() => statSync(takeFilePath).size > size + 1000);
  // The card still takes 256 frames at once, and has to find them.
  expect(cards.bufferFrames).toBe(256);
  // Two buffers in milliseconds: at 48,000 frames a second, 512 frames are about 10.7 ms. The
  // estimate must follow the buffer in use, not the 128 frames already asked for.
  expect((await ask("diagnostics")).estimatedOutputLatencyMs).toBeGreaterThan((2 * 256_000) / RATE);
  const stop = (name: string) =>
    ask<StoppedTake>("stop_input_capture", { outputFilePath: join(folders.outputs, name) });
  const take = await stop("take.wav");
  // The offset goes by the 256 frames that the card really had throughout this take.
  expect(take).toMatchObject({ isCut: false, placementOffsetSeconds: -256 / RATE });
  await ask("start_input_capture");
  expect(cards.bufferFrames).toBe(128);
  // It is missed all the same when it goes.
  cards.isStuck = true;
  // The first card, the same one opened again with 128 frames, and the replacement after the loss.
  await until(() => cards.opened.length === 3);
  expect(await stop("next.wav")).toMatchObject({ isCut: true, placementOffsetSeconds: -128 / RATE });
  // The change that was refused during the recording is accepted now that it has ended.
  expect(await ask("open_device", changes[0])).toMatchObject({ deviceId: "headphones" });
});

// Holds the microphone back while a start, a stop and another start are sent. They have to take
// effect in that order, though the first start can't finish yet.
test("a stop that comes while the microphone is still being opened ends that take, not the next one", async () => {
  const cards = new StandInCards(["speakers", "headphones"]);
  // Bound before the spy takes its place; otherwise the mock would call itself.
  const openCard = cards.open.bind(cards);
  const isAsked = Promise.withResolvers<void>();
  const isReady = Promise.withResolvers<void>();
  vi.spyOn(cards, "open").mockImplementation(async (request, ring) => {
    const card = await openCard(request, ring);
    const openInput: OpenCard["openInput"] = async (id, inputRing) => {
      isAsked.resolve();
      await isReady.promise;
      return card.openInput(id, inputRing);
    };
    return { ...card, openInput };
  });
  const { ask, folders } = await hostWith(cards);
  const started = ask<StartedTake>("start_input_capture");
  const outputFilePath = join(folders.outputs, "unwanted.wav");
  const stopped = ask<StoppedTake>("stop_input_capture", { outputFilePath });
  const next = ask<StartedTake>("start_input_capture");
  await isAsked.promise;
  // The take counts as running from the moment it is asked for, not only when the microphone is
  // open.
  await expect(ask("open_device", { deviceId: "headphones" })).rejects.toThrow("Stop the recording before");
  isReady.resolve();
  const [, , { takeFilePath }] = await Promise.all([started, stopped, next]);
  // The first take has gone to the path of the stop, and the second is still growing under its own
  // name.
  expect(readdirSync(folders.outputs).sort()).toEqual([basename(takeFilePath), "unwanted.wav"]);
  expect(await ask("stop_input_capture", { outputFilePath })).toMatchObject({ isCut: false });
});

test("a take that begins before the music does says so", async () => {
  const { ask, send, folders } = await hostWith(new StandInCards(["speakers"]));
  await ask("start_input_capture", { recordingOffsetMs: 0 });
  const { scheduleClockSeconds = 0 } = await ask("diagnostics");
  // The music is set to begin 2 s after this clock reading, and the take is running already.
  const timeSeconds = scheduleClockSeconds + 2;
  await send({ type: "set_transport", playing: true, positionBeats: 0, tempoBpm: 120, timeSeconds });
  await until(async () => (await ask("diagnostics")).playing);
  const outputFilePath = join(folders.outputs, "take.wav");
  const take = await ask<InputCaptureStopPayload>("stop_input_capture", { outputFilePath });
  // At 120 beats a minute 2 s are 4 beats. The take began before the clock was read, so it lies
  // still further ahead of beat 0.
  expect(take.placementBeat).toBeLessThan(-4);
  // What comes before beat 0, in seconds: a placement at beat -4.5 leaves 2.25 s to trim.
  expect(take.leadingTrimSeconds).toBeCloseTo(-take.placementBeat! / 2);
  await expect(ask("stop_input_capture", { outputFilePath })).rejects.toThrow("Nothing is being recorded");
});
