import { parentPort, receiveMessageOnPort, workerData } from "node:worker_threads";
import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import { collectGarbageAlone } from "../device/collectGarbage.ts";
import { describeError } from "../hostError.ts";
import type { ThreadReply, ThreadRequest } from "../threads/thread.ts";
import { ENGINE_PLACE, SOUND_PRIORITY, setRealTime, setThreadPriority } from "../threads/threadPriority.ts";
import { LiveEngine } from "./liveEngine.ts";
import { reportTrackFailure } from "./reportTrackFailure.ts";
import { newsCount, type SoundRing, waitForNews } from "./soundRing.ts";
import { warmUp } from "./warmUp.ts";

export interface EngineThreadData {
  ring: SoundRing;
  config: AudioEngineConfig;
}

/** The studio's displays move smoothly with some fifteen looks a second. */
const REPORT_MS = 66;
/** While nothing moves. */
const IDLE_REPORT_MS = 264;
/**
 * Describing a large project takes as long as several blocks, so a report may be put off for this long while the ring
 * runs low.
 */
const LATE_REPORT_MS = 4 * REPORT_MS;

const { ring, config }: EngineThreadData = workerData;
const now = () => performance.now();
const live = new LiveEngine(ring, config, { now, onTrackFailure: reportTrackFailure });
const port = parentPort!;
const tell = (reply: ThreadReply) => port.postMessage(reply);

setThreadPriority(SOUND_PRIORITY);
// The first call takes longer than there is time later.
setRealTime(null);
collectGarbageAlone();
warmUp(config);
run();

/**
 * Waits for the ring's news counter in place of Node's event loop, which would wake up too late for a buffer of a few
 * ms.
 */
function run(): never {
  let reportedAt = 0;
  let wasPlaying = false;
  let wasAtRest = true;
  for (;;) {
    const seen = newsCount(ring);
    // One request at a time: several long ones in a row would drain the ring.
    const request = receiveMessageOnPort(port);
    if (request) answer(request.message);
    // What it does at rest may take long, and others must have their turns then.
    const isAtRest = live.isAtRest();
    if (isAtRest !== wasAtRest) setRealTime(isAtRest ? null : ENGINE_PLACE);
    wasAtRest = isAtRest;
    const isReady = live.play();
    const isDue = now() - reportedAt >= (live.isIdle ? IDLE_REPORT_MS : REPORT_MS) || live.isPlaying !== wasPlaying;
    if (live.isOpen && isDue && (isReady || now() - reportedAt >= LATE_REPORT_MS)) {
      reportedAt = now();
      wasPlaying = live.isPlaying;
      tell({ news: live.describe() });
    }
    if (isReady && !request && !live.useRest()) waitForNews(ring, seen, live.patienceMs);
  }
}

function answer(request: ThreadRequest) {
  if ("cancel" in request) return;
  const { id, task, input } = request;
  try {
    const serve = live[task as keyof LiveEngine] as (input: unknown) => unknown;
    tell({ id, answer: serve.call(live, input) });
  } catch (error) {
    tell({ id, error: describeError(error) });
  }
}
