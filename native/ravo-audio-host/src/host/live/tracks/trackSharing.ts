import { availableParallelism } from "node:os";
import { setTimeout } from "node:timers/promises";
import { MessageChannel } from "node:worker_threads";
import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import type { PlanTasks } from "../../jobs/planThread.ts";
import { logError } from "../../log.ts";
import { Thread } from "../../threads/thread.ts";
import type { EngineLink } from "../engineLink.ts";
import type { LiveDiagnostics } from "../liveEngine.ts";
import { newCounters } from "./trackShare.ts";
import type { TrackThreadData } from "./trackThread.ts";

/** Half of the cores are for everything else: the engine itself, the studio's page, the system. */
const MAX_HELPERS = Math.min(3, Math.floor(availableParallelism() / 2) - 1);

/** When the engine needs more of a core, a single thread has dropouts now and then, and tracks are shared out. */
const MAX_CORE_SHARE = 0.75;

/** The most that a plan waits for new threads. On a busy machine they may take longer to start. */
const MAX_WAIT_MS = 3000;

/** Has several threads play a project that is too large for one. */
export class TrackSharing {
  readonly #engine: EngineLink;
  readonly #plans: Thread<PlanTasks>;
  readonly #config: AudioEngineConfig;
  readonly #onFailure: (reason: string) => void;
  readonly #helpers: Thread<Record<never, never>, "ready">[] = [];
  /** Over once all helpers are at work. */
  #start: Promise<unknown> | null = null;
  #isTooMuch = false;
  #sharedIds: ReadonlySet<string> = new Set();
  #hasStopped = false;

  constructor(
    engine: EngineLink,
    plans: Thread<PlanTasks>,
    config: AudioEngineConfig,
    onFailure: (reason: string) => void,
  ) {
    this.#engine = engine;
    this.#plans = plans;
    this.#config = config;
    this.#onFailure = onFailure;
  }

  /** To be called with every report of the engine. True when the tracks are to be shared out because of it. */
  isOverloaded({ playing, coreShare }: Pick<LiveDiagnostics, "playing" | "coreShare">): boolean {
    if (this.#isTooMuch || !playing || coreShare < MAX_CORE_SHARE) return false;
    this.#isTooMuch = true;
    return true;
  }

  /** To be called when a project is left: how much it took says nothing of the next one. */
  forgetLoad(): void {
    this.#isTooMuch = false;
  }

  /**
   * To be called before a plan takes over: the tracks of a large one go to their threads before it is ever played. While
   * something is heard, the engine goes on alone, and they do so after it.
   */
  async share(config: AudioEngineConfig): Promise<void> {
    if (MAX_HELPERS < 1 || this.#hasStopped) return;
    const request = { config, threads: MAX_HELPERS, isTooMuch: this.#isTooMuch, sharedIds: this.#sharedIds };
    const answer = await this.#plans.ask("group", request);
    if (!answer) return;
    const { groups, trackIds } = answer;
    this.#sharedIds = new Set(trackIds);
    this.#isTooMuch = groups.length > 0;
    const isAtRest = await this.#engine.ask("share", groups);
    if (groups.length === 0) return;
    this.#start ??= Promise.all(Array.from({ length: MAX_HELPERS }, () => this.#addHelper())).catch((error) => {
      if (!this.#hasStopped) logError(`The tracks are not shared out: ${error.message}`);
    });
    if (isAtRest) await Promise.race([this.#start, setTimeout(MAX_WAIT_MS, undefined, { ref: false })]);
  }

  async stop(): Promise<void> {
    this.#hasStopped = true;
    await Promise.all(this.#helpers.map((helper) => helper.stop()));
  }

  async #addHelper() {
    const { port1, port2 } = new MessageChannel();
    const counters = newCounters();
    const workerData: TrackThreadData = { line: { port: port2, counters }, config: this.#config };
    const start = Promise.withResolvers<void>();
    let isAtWork = false;
    const helper = new Thread<Record<never, never>, "ready">(new URL("./trackThread.ts", import.meta.url), {
      workerData,
      transferList: [port2],
      onNews: () => start.resolve(),
      // Without one that never began, the engine goes on alone; one that plays for it can't be done without.
      onEnd: (reason) => (isAtWork ? this.#onFailure(reason) : start.reject(new Error(reason))),
    });
    this.#helpers.push(helper);
    await start.promise;
    isAtWork = true;
    await this.#engine.ask("addHelper", { port: port1, counters }, undefined, [port1]);
  }
}
