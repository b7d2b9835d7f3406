import { availableParallelism } from "node:os";
import { MessageChannel } from "node:worker_threads";
import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import { logError, logInfo } from "../../log.ts";
import { Thread } from "../../threads/thread.ts";
import { Turns } from "../../turns.ts";
import type { EngineLink } from "../engineLink.ts";
import type { LiveDiagnostics } from "../liveEngine.ts";
import type { LivePlans } from "../livePlans.ts";
import { newCounters } from "./trackShare.ts";
import type { TrackThreadData } from "./trackThread.ts";

/** Half of the cores are for everything else: the engine itself, the studio's page, the system. */
const MAX_HELPERS = Math.min(3, Math.floor(availableParallelism() / 2) - 1);

/** Above this load, a single thread has dropouts now and then, and tracks are shared out. */
const MAX_LOAD = 0.6;

/** How soon sharing is tried again: tracks can go to other threads only while nothing is heard. */
const RETRY_MS = 1000;

/** New tracks go to the engine's own thread. After this many, all tracks are shared out anew. */
const MAX_NEWCOMERS = 16;

/** Has several threads play a project that is too large for one. */
export class TrackSharing {
  readonly #engine: EngineLink;
  readonly #plans: LivePlans;
  readonly #config: AudioEngineConfig;
  readonly #onFailure: (reason: string) => void;
  readonly #helpers: Thread<Record<never, never>, "ready">[] = [];
  readonly #turns = new Turns();
  #isNeeded = false;
  #sharedIds: ReadonlySet<number> = new Set();
  #timer: NodeJS.Timeout | undefined;
  #hasStopped = false;

  constructor(engine: EngineLink, plans: LivePlans, config: AudioEngineConfig, onFailure: (reason: string) => void) {
    this.#engine = engine;
    this.#plans = plans;
    this.#config = config;
    this.#onFailure = onFailure;
  }

  /** To be called with every report of the engine's load. */
  watch({ playing, processUtilization = 0 }: Pick<LiveDiagnostics, "playing" | "processUtilization">): void {
    if (this.#isNeeded || !playing || processUtilization < MAX_LOAD) return;
    this.#isNeeded = true;
    this.consider();
  }

  /** To be called whenever a plan has taken over. */
  consider(delayMs = 0): void {
    if (!this.#isNeeded || MAX_HELPERS < 1 || this.#hasStopped) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#turns
        .take(() => this.#share())
        .catch((error) => {
          if (!this.#hasStopped) logError(`The tracks are not shared out: ${error.message}`);
        });
    }, delayMs).unref();
  }

  async stop(): Promise<void> {
    this.#hasStopped = true;
    clearTimeout(this.#timer);
    await Promise.all(this.#helpers.map((helper) => helper.stop()));
  }

  async #share() {
    const { groups, trackIds } = await this.#plans.group(MAX_HELPERS);
    const ids = new Set(groups.length > 0 ? trackIds : []);
    const newcomers = trackIds.filter((id) => !this.#sharedIds.has(id)).length;
    const isShared = this.#sharedIds.size > 0;
    if (isShared === ids.size > 0 && (!isShared || newcomers <= MAX_NEWCOMERS)) return;
    while (this.#helpers.length < groups.length) await this.#addHelper();
    if (!(await this.#plans.share(groups))) return this.consider(RETRY_MS);
    this.#sharedIds = ids;
    this.#isNeeded = groups.length > 0;
    logInfo(`${trackIds.length} tracks are played by ${1 + groups.length} threads.`);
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
    await start.promise;
    isAtWork = true;
    this.#helpers.push(helper);
    await this.#engine.ask("addHelper", { port: port1, counters }, undefined, [port1]);
  }
}
