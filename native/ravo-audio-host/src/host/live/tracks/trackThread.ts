/*
 * Plays a group of tracks on a thread of its own and leaves their sound in shared memory, block by
 * block. Once warmed up, it reports that it is ready and enters a loop without end: it carries out
 * the waiting messages, renders the blocks that were ordered, then sleeps until the counter of
 * orders changes. A start message brings the engine's state and the memory to fill. Answers go
 * back through the port, and a counter wakes whoever waits for them.
 */
import { parentPort, receiveMessageOnPort, workerData } from "node:worker_threads";
import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import type { AudioEngine } from "../../../engine/engine.ts";
import { BLOCK_FRAMES } from "../../../engine/parts.ts";
import type { StereoBlock } from "../../../engine/stereoBlock.ts";
import type { Track } from "../../../engine/track/track.ts";
import { collectGarbage } from "../../device/collectGarbage.ts";
import { logInfoAtOnce } from "../../log.ts";
import type { ThreadReply } from "../../threads/thread.ts";
import { ENGINE_PLACE, SOUND_PRIORITY, setRealTime, setThreadPriority } from "../../threads/threadPriority.ts";
import { engineFrom } from "../engineState.ts";
import { reportTrackFailure } from "../reportTrackFailure.ts";
import { warmUp } from "../warmUp.ts";
import type { HelperLine, HelperMessage } from "./trackHelper.ts";
import { ANSWERS, DONE, ORDERED, ORDERS, type SharedTrack, type TrackShare, tell } from "./trackShare.ts";

export interface TrackThreadData {
  line: HelperLine;
  config: AudioEngineConfig;
}

/** Notices that nothing has been ordered for long, and looks again. */
const MAX_SLEEP_MS = 1000;

const { line, config }: TrackThreadData = workerData;
const { port, counters } = line;
const now = () => performance.now();

let engine: AudioEngine | null = null;
let share: TrackShare = { tracks: [], sounding: new Int32Array(0) };
let leaving: readonly Track[] = [];
/**
 * Blocks rendered since the thread began. It is compared with the `ORDERED` counter, so a new
 * start or a rest must not set it back.
 */
let done = 0;
/** The current order: its first block, where it ends, and the frames rendered of it so far. */
let orderStart = 0;
let orderEnd = 0;
let orderFrames = 0;

warmUp(config);
setThreadPriority(SOUND_PRIORITY);
setRealTime(ENGINE_PLACE);
// `run` never returns, so the news has to go out before it, and after the warm-up, so that nobody
// counts on a thread that is still slow.
parentPort!.postMessage({ news: "ready" } satisfies ThreadReply);
run();

function run(): never {
  for (;;) {
    // Read before anything else: whatever is told after this changes the counter, and the wait
    // below then returns at once instead of sleeping through it.
    const seen = Atomics.load(counters, ORDERS);
    // Read before the messages: those that were sent before an order apply to its blocks.
    const ordered = Atomics.load(counters, ORDERED);
    // The loop never gives way to Node's event loop, so no message event would arrive; the port is
    // emptied by hand.
    for (let received = receiveMessageOnPort(port); received; received = receiveMessageOnPort(port)) {
      hear(received.message);
    }
    while (done < ordered) renderBlock(ordered);
    Atomics.wait(counters, ORDERS, seen, MAX_SLEEP_MS);
  }
}

function hear(message: HelperMessage) {
  switch (message.task) {
    case "start": {
      engine?.release();
      share = message.share;
      const ids = new Set(share.tracks.map(({ id }) => id));
      const plays = (id: number) => ids.has(id);
      engine = engineFrom(message.state, {
        now,
        plays,
        mixes: false,
        isShared: true,
        onTrackFailure: reportTrackFailure,
      });
      logInfoAtOnce(`Another thread plays ${ids.size} tracks.`);
      return;
    }
    case "rest":
      engine?.release();
      engine = null;
      return;
    case "skipBlocks":
      engine?.skipBlocks(message.blocks);
      return;
    case "applyBatch":
      engine?.applyBatch(message.batch);
      return;
    case "prepareTracks":
      engine?.prepareTracks(message.tracks);
      return;
    case "addSample":
      engine?.addSample(message.sample);
      return;
    case "removeSample":
      engine?.removeSample(message.id);
      return;
    case "clearMemory":
      return collectGarbage();
    case "setPlan":
      // Answered even without an engine, with undefined, since the one who asked may be waiting
      // for the counter.
      return answer(engine?.setPlan(message.plan, message.fence));
    case "describe":
      return answer(describe());
  }
}

/** Of the tracks that are played here. */
function describe() {
  if (!engine) return undefined;
  const diagnostics = engine.describe();
  const ids = share.tracks.map(({ id }) => id);
  return { ...diagnostics, tracks: diagnostics.tracks?.filter(({ trackId }) => ids.includes(trackId)) };
}

function answer(message: unknown) {
  // Posted before the counter rises, so that the one who wakes up finds the answer in the port.
  port.postMessage(message);
  tell(counters, ANSWERS);
}

function renderBlock(ordered: number) {
  // A new order fills the memory from its beginning again. With 8 blocks done and 12 ordered, it
  // covers blocks 8 to 11, and the engine is told to expect 4.
  if (done === orderEnd) {
    orderStart = done;
    orderEnd = ordered;
    orderFrames = 0;
    engine?.order(ordered - done);
  }
  // Without an engine a block still counts, as silence of full length, so that `done` keeps up
  // with the orders.
  const frames = engine?.renderBlock() ?? BLOCK_FRAMES;
  leaving = engine?.tracks.all.filter(({ isLeaving }) => isLeaving) ?? [];
  for (const [index, track] of share.tracks.entries()) {
    // One row of flags per block: with 3 tracks, the third block of an order has its flag for the
    // second track at 2 * 3 + 1 = 7.
    const place = (done - orderStart) * share.tracks.length + index;
    Atomics.store(share.sounding, place, handOver(track, frames) ? 1 : 0);
  }
  orderFrames += frames;
  done++;
  // Comes after the sound and the flags, so that whoever sees the new count finds the block
  // complete.
  Atomics.store(counters, DONE, done);
  Atomics.notify(counters, DONE);
}

/** False when the track can't be heard any more. */
function handOver(shared: SharedTrack, frames: number): boolean {
  // The present track overwrites what an earlier order left in `sound`, or writes silence there if
  // there is none. Leaving ones are added on top, so they must come second.
  const track = engine?.tracks.find(shared.id);
  put(shared, track, frames, false);
  let isSounding = track?.isSounding === true;
  // One that was taken away fades out, perhaps while another has its number already.
  for (const other of leaving) {
    if (other.id !== shared.id) continue;
    put(shared, other, frames, true);
    isSounding ||= other.isSounding;
  }
  return isSounding;
}

function put({ sound, returns }: SharedTrack, track: Track | undefined, frames: number, isAdded: boolean) {
  putBlock(sound, track?.sound, frames, isAdded);
  // Only tracks that give something to a bus are asked for it.
  if (track?.returns) {
    for (let bus = 0; bus < returns.length; bus++) putBlock(returns[bus], track.returns[bus], frames, isAdded);
  }
}

function putBlock({ left, right }: StereoBlock, sound: StereoBlock | undefined, frames: number, isAdded: boolean) {
  // Blocks of an order lie one behind the other: after two blocks of 100 frames, the third is
  // written from 200 on.
  for (let frame = 0, at = orderFrames; frame < frames; frame++, at++) {
    left[at] = (isAdded ? left[at] : 0) + (sound ? sound.left[frame] : 0);
    right[at] = (isAdded ? right[at] : 0) + (sound ? sound.right[frame] : 0);
  }
}
