/*
 * Starts the engine's worker thread and links the caller to it in two ways: requests go as
 * messages, while sound and the counter that wakes the thread go through a ring that both sides
 * hold.
 */
import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import { Thread } from "../threads/thread.ts";
import type { EngineThreadData } from "./engineThread.ts";
import type { LiveDiagnostics, LiveEngine } from "./liveEngine.ts";
import { newSoundRing, type SoundRing, tellNews } from "./soundRing.ts";

/**
 * The worker looks these methods up by name on its `LiveEngine`. Only this type limits which of
 * them can be asked for.
 */
type EngineTasks = Pick<
  LiveEngine,
  | "open"
  | "close"
  | "configure"
  | "applyBatch"
  | "prepareTracks"
  | "setPlan"
  | "isAtRest"
  | "addHelper"
  | "share"
  | "addSample"
  | "removeSample"
  | "setCalibration"
  | "describe"
  | "beginTake"
  | "endTake"
>;
type Ask = Thread<EngineTasks>["ask"];

/** The engine in a thread of its own, and the ring that it fills. */
export interface EngineLink {
  readonly ring: SoundRing;
  /** Done between two blocks, in the order of the calls. */
  readonly ask: Ask;
  stop(): Promise<void>;
}

export function startEngine(
  config: AudioEngineConfig,
  options: { onNews: (diagnostics: LiveDiagnostics) => void; onEnd: (reason: string) => void },
): EngineLink {
  const ring = newSoundRing();
  const workerData: EngineThreadData = { ring, config };
  const thread = new Thread<EngineTasks, LiveDiagnostics>(new URL("./engineThread.ts", import.meta.url), {
    workerData,
    ...options,
  });
  return {
    ring,
    ask(task, input, signal, transferList) {
      const answer = thread.ask(task, input, signal, transferList);
      // The thread sleeps on the ring's counter, not on its port, so without this a request could
      // lie there until something else wakes it. It follows the message so that the woken thread
      // finds one.
      tellNews(ring);
      return answer;
    },
    stop: () => thread.stop(),
  };
}
