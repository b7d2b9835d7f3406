import type { GeneratedAudioJobResult, GeneratedAudioPromotion, GeneratedAudioPromotionOutcome } from "@corvane/agent";
import { joinRunning } from "../audioFiles/joinRunning.ts";
import { getLocalProjectRepository } from "../localProject/index.ts";
import { type GenerationSurroundings, generateAndStage } from "./generateAndStage.ts";
import type { GeneratedAudioJob, GeneratedAudioOrder, GeneratedAudioReadyJob } from "./generatedAudioJob.ts";
import {
  NOT_COMMITTED,
  promoteGeneratedAudioJob,
  reconcileGeneratedAudioJob,
  UNKNOWN,
} from "./promoteGeneratedAudio.ts";
import { cancelled } from "./soundGenerationFailure.ts";

const SHUTDOWN_SETTLEMENT_TIMEOUT_MS = 6000;

type GeneratedJob = Extract<GeneratedAudioJobResult, { ok: true }>["data"];

/** Whose call of a tool it is: pages choose their ids without knowing of each other. */
type Invocation = Pick<GeneratedAudioOrder, "sessionId" | "invocationId">;

const invocationKey = ({ sessionId, invocationId }: Invocation) => `${sessionId}:${invocationId}`;

/** Generates sounds for the agent's tools, and puts those that are wanted into the project. */
export class GeneratedAudioService {
  readonly #surroundings: GenerationSurroundings;
  readonly #activeRequests = new Map<string, AbortController>();
  readonly #jobsByInvocation = new Map<string, string>();
  readonly #readyJobs = new Map<string, GeneratedAudioReadyJob>();
  readonly #activeWork = new Set<Promise<unknown>>();
  readonly #promotionFlights = new Map<string, Promise<GeneratedAudioPromotionOutcome>>();
  #initialization: Promise<void> | null = null;
  #isShuttingDown = false;

  constructor(surroundings: GenerationSurroundings) {
    this.#surroundings = surroundings;
  }

  /** Settles what the last process left. Whoever comes after a failure tries again. */
  initialize(): Promise<void> {
    this.#initialization ??= this.#initializeOnce().catch((error) => {
      this.#initialization = null;
      throw error;
    });
    return this.#initialization;
  }

  async #initializeOnce(): Promise<void> {
    const { staging } = this.#surroundings;
    for (const manifest of await staging.listAssigningJobs()) {
      await reconcileGeneratedAudioJob({ staging, repo: getLocalProjectRepository() }, manifest);
      const { jobId } = manifest;
      if (await this.#readAssigning(jobId)) this.#jobsByInvocation.set(invocationKey(manifest), jobId);
    }
  }

  /** One sound at a time for each invocation: a new request takes the place of the last. */
  generate(order: GeneratedAudioOrder): Promise<GeneratedJob> {
    return this.#working(this.#runInvocation(order));
  }

  async #runInvocation(order: GeneratedAudioOrder): Promise<GeneratedJob> {
    const key = invocationKey(order);
    this.#activeRequests.get(key)?.abort();
    const request = new AbortController();
    this.#activeRequests.set(key, request);
    try {
      if (!(await this.#isOpen())) throw new Error("Generated-audio service is shutting down");
      return (await this.#reuseAssigningJob(key)) ?? (await this.#generate(order, request.signal));
    } catch (error) {
      throw request.signal.aborted ? cancelled() : error;
    } finally {
      if (this.#activeRequests.get(key) === request) this.#activeRequests.delete(key);
    }
  }

  /** A sound that may be in the project already isn't generated again. One that still waits is given up. */
  async #reuseAssigningJob(key: string): Promise<GeneratedJob | null> {
    const jobId = this.#jobsByInvocation.get(key);
    if (!jobId) return null;
    const manifest = await this.#readAssigning(jobId);
    if (manifest) return { jobId, generationKind: manifest.generationKind, heardAudio: false };
    this.#forget(key, jobId);
    await this.#discard(jobId);
    return null;
  }

  async #generate(order: GeneratedAudioOrder, signal: AbortSignal): Promise<GeneratedJob> {
    const job = await generateAndStage(this.#surroundings, order, signal);
    const { jobId, generationKind } = job;
    if (signal.aborted) {
      await this.#discard(jobId);
      throw cancelled();
    }
    this.#readyJobs.set(jobId, job);
    this.#jobsByInvocation.set(invocationKey(order), jobId);
    return { jobId, generationKind, heardAudio: false };
  }

  /** Never fails. Whoever asks for the same job meanwhile gets the same answer. */
  async promote(
    promotion: GeneratedAudioPromotion & Pick<Invocation, "sessionId">,
  ): Promise<GeneratedAudioPromotionOutcome> {
    if (!(await this.#isOpen().catch(() => false))) return UNKNOWN;
    const key = `${promotion.projectId}:${promotion.sessionId}:${promotion.jobId}`;
    return joinRunning(this.#promotionFlights, key, () => this.#working(this.#promoteOnce(promotion)));
  }

  async #promoteOnce({
    projectId,
    sessionId,
    jobId,
    runBinding,
  }: Parameters<GeneratedAudioService["promote"]>[0]): Promise<GeneratedAudioPromotionOutcome> {
    const ready = this.#readyJobs.get(jobId);
    const job = ready ?? (await this.#readAssigning(jobId));
    if (job?.projectId !== projectId || job.sessionId !== sessionId) return NOT_COMMITTED;
    // From here on it can't be cancelled.
    this.#readyJobs.delete(jobId);
    const outcome = await this.#settle(job, runBinding);
    if (await this.#readAssigning(jobId)) return outcome;
    if (ready && !outcome.ok && outcome.outcome === "unknown_retryable") this.#readyJobs.set(jobId, ready);
    else this.#forget(invocationKey(job), jobId);
    return outcome;
  }

  async #settle(
    job: GeneratedAudioJob,
    runBinding: GeneratedAudioPromotion["runBinding"],
  ): Promise<GeneratedAudioPromotionOutcome> {
    const { staging } = this.#surroundings;
    try {
      return await promoteGeneratedAudioJob({ staging, repo: getLocalProjectRepository() }, job, runBinding);
    } catch (error) {
      console.debug("[generated-audio] A sound could not be promoted:", error);
      if (await this.#readAssigning(job.jobId)) return UNKNOWN;
      await this.#discard(job.jobId);
      return NOT_COMMITTED;
    }
  }

  /** What is on its way into the project isn't touched. */
  cancelInvocation(invocation: Invocation): void {
    const key = invocationKey(invocation);
    this.#activeRequests.get(key)?.abort();
    const jobId = this.#jobsByInvocation.get(key);
    if (!jobId || !this.#readyJobs.has(jobId)) return;
    this.#forget(key, jobId);
    void this.#discard(jobId);
  }

  /** Generations end at once; a sound on its way into the project gets there. */
  async shutdown(): Promise<void> {
    this.#isShuttingDown = true;
    for (const request of this.#activeRequests.values()) request.abort();
    const readyIds = [...this.#readyJobs.keys()];
    this.#readyJobs.clear();
    this.#jobsByInvocation.clear();
    try {
      await Promise.all(readyIds.map((jobId) => this.#discard(jobId)));
      await this.#settleActiveWork();
    } finally {
      await this.#surroundings.staging.close();
    }
  }

  async #settleActiveWork(): Promise<void> {
    const { promise: timeout, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(
      () => reject(new Error("Generated-audio shutdown timed out")),
      SHUTDOWN_SETTLEMENT_TIMEOUT_MS,
    );
    try {
      await Promise.race([Promise.allSettled(this.#activeWork), timeout]);
    } finally {
      clearTimeout(timer);
    }
  }

  /** It may have begun to shut down while the last process's work was being settled. */
  async #isOpen(): Promise<boolean> {
    if (!this.#isShuttingDown) await this.initialize();
    return !this.#isShuttingDown;
  }

  async #working<Result>(work: Promise<Result>): Promise<Result> {
    this.#activeWork.add(work);
    try {
      return await work;
    } finally {
      this.#activeWork.delete(work);
    }
  }

  #readAssigning(jobId: string) {
    return this.#surroundings.staging.readAssigning(jobId).catch(() => null);
  }

  #forget(key: string, jobId: string): void {
    this.#readyJobs.delete(jobId);
    if (this.#jobsByInvocation.get(key) === jobId) this.#jobsByInvocation.delete(key);
  }

  /** What can't be removed now is at the next start. */
  #discard(jobId: string): Promise<void> {
    return this.#surroundings.staging.deleteJob(jobId).catch(() => {});
  }
}
