import { type ResourceLimits, type Transferable, Worker } from "node:worker_threads";
import type { AudioHostError } from "@corvane/agent/audioEngine";
import { errorMessage } from "@corvane/sound-catalog";
import { threadFile } from "../../threadFile.ts";
import { HostError } from "../hostError.ts";
import { closeLibraryGate, type LibraryGate, withLibraryGate } from "./loadLibrary.ts";

/** What a thread does when it is asked. Values and answers must be of kinds that can go from thread to thread. */
export type Tasks = Record<string, (input: never, signal: AbortSignal) => unknown>;

type InputOf<Task> = Task extends (input: infer Input, signal: AbortSignal) => unknown ? Input : never;
type AnswerOf<Task> = Task extends (...input: never[]) => infer Answer ? Awaited<Answer> : never;

export type ThreadRequest = { id: number; task: string; input: unknown } | { cancel: number };
export type ThreadReply = { id: number; answer: unknown } | { id: number; error: AudioHostError } | { news: unknown };

interface ThreadOptions<News> {
  workerData?: unknown;
  transferList?: Transferable[];
  resourceLimits?: ResourceLimits;
  /** What the thread tells without having been asked. */
  onNews?: (news: News) => void;
  /** The thread has ended by itself. */
  onEnd?: (reason: string) => void;
}

/**
 * Asks another thread for things.
 *
 * ```ts
 * const thread = new Thread<FileTasks>(new URL("./fileThread.ts", import.meta.url));
 * const { peakCount } = await thread.ask("probe", file, signal);
 * ```
 */
export class Thread<Served extends Tasks, News = never> {
  readonly #worker: Worker;
  readonly #libraryGate: LibraryGate;
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #end: string | null = null;

  constructor(file: URL, { onNews, onEnd, ...options }: ThreadOptions<News> = {}) {
    const { made, gate } = withLibraryGate(() => new Worker(threadFile(file), options));
    this.#worker = made;
    this.#libraryGate = gate;
    this.#worker.on("message", (reply: ThreadReply) => {
      if ("news" in reply) onNews?.(reply.news as News);
      else this.#settle(reply);
    });
    const end = (reason: string) => {
      if (this.#finish(reason)) onEnd?.(reason);
    };
    this.#worker.on("error", (error) => end(errorMessage(error)));
    this.#worker.on("exit", (code) => end(`A thread has ended with code ${code}.`));
  }

  /** How much it has been asked for and not yet answered. */
  get taskCount(): number {
    return this.#pending.size;
  }

  get hasEnded(): boolean {
    return this.#end !== null;
  }

  async ask<Name extends keyof Served & string>(
    task: Name,
    input: InputOf<Served[Name]>,
    signal?: AbortSignal,
    transferList?: Transferable[],
  ): Promise<AnswerOf<Served[Name]>> {
    signal?.throwIfAborted();
    if (this.#end !== null) throw new HostError("runtime_error", this.#end, false);
    const id = ++this.#lastId;
    const pending = Promise.withResolvers<unknown>();
    this.#pending.set(id, pending);
    this.#tell({ id, task, input }, transferList);
    const cancel = () => this.#tell({ cancel: id });
    signal?.addEventListener("abort", cancel);
    try {
      return (await pending.promise) as AnswerOf<Served[Name]>;
    } finally {
      signal?.removeEventListener("abort", cancel);
    }
  }

  /** What it was asked for fails only once it does nothing more. */
  async stop(): Promise<void> {
    this.#end ??= "The thread was stopped.";
    await closeLibraryGate(this.#libraryGate);
    await this.#worker.terminate();
    this.#refuseAll(this.#end);
  }

  /** False when it had ended already. */
  #finish(reason: string): boolean {
    if (this.#end !== null) return false;
    this.#end = reason;
    this.#refuseAll(reason);
    return true;
  }

  #refuseAll(reason: string) {
    for (const { reject } of this.#pending.values()) reject(new HostError("runtime_error", reason, false));
    this.#pending.clear();
  }

  #tell(request: ThreadRequest, transferList?: Transferable[]) {
    this.#worker.postMessage(request, transferList);
  }

  #settle(reply: Exclude<ThreadReply, { news: unknown }>) {
    const pending = this.#pending.get(reply.id);
    this.#pending.delete(reply.id);
    if ("answer" in reply) pending?.resolve(reply.answer);
    else pending?.reject(new HostError(reply.error.code, reply.error.message, reply.error.recoverable));
  }
}
