/*
 * Runs each MIDI task in a thread of its own and checks the answer against a schema before handing
 * it on. Reads and imports go through ask, which lines up requests for the same file, takes a
 * slot, and then sends either the facts in the cache or the freshly loaded bytes. Facts that come
 * back with an answer are remembered for the next request. Summaries share the slots but pass by
 * the turns and the cache.
 */
import { Worker } from "node:worker_threads";
import type {
  ImportAttachmentRequest,
  MidiAttachmentImport,
  MidiAttachmentReading,
  MidiAttachmentSummary,
  ReadAttachmentRequest,
} from "@corvane/agent-contracts";
import type { MidiFileFacts } from "@corvane/midi-shared";
import type { z } from "zod";
import {
  errorMessageSchema,
  type InvalidSelection,
  type MidiWorkerTask,
  parseMessageSchema,
  readMessageSchema,
  summaryMessageSchema,
} from "./midiWorkerMessages.ts";
import { createSlots } from "./slots.ts";

export const MIDI_READ_TIMEOUT_MS = 60_000;
export const MIDI_READ_MAX_CONCURRENT = 2;
export const MIDI_READ_CACHE_ENTRIES = 2;
export const MIDI_READ_CACHE_TTL_MS = 120_000;
/**
 * Counted for each file, not for the whole cache. At 8 bytes a number, 64 MiB holds 8,388,608 of
 * them. A file above this is still answered, but its facts aren't kept.
 */
export const MIDI_READ_CACHE_MAX_NOTE_BYTES = 64 * 1024 * 1024;
const WORKER_PATH = new URL("./midiSummaryWorker.ts", import.meta.url);

export class MidiWorkerTimeoutError extends Error {
  override readonly name = "MidiWorkerTimeoutError";

  constructor() {
    super("The MIDI worker timed out");
  }
}

export interface MidiFileSource {
  /** The same for the same content. */
  readonly key: string;
  /**
   * Called once the work has its slot, and not at all while the facts for the key are remembered.
   */
  readonly load: () => Promise<Uint8Array>;
}

export interface MidiFileWorker {
  summarize(bytes: Uint8Array): Promise<MidiAttachmentSummary>;
  read(
    source: MidiFileSource,
    request: ReadAttachmentRequest,
  ): Promise<{ reading: MidiAttachmentReading } | InvalidSelection>;
  parse(
    source: MidiFileSource,
    request: ImportAttachmentRequest,
  ): Promise<{ parsed: MidiAttachmentImport } | InvalidSelection>;
}

interface MidiFileWorkerOptions {
  readonly workerPath?: URL;
  readonly timeoutMs?: number;
  readonly maxConcurrent?: number;
  readonly cacheEntries?: number;
  readonly cacheTtlMs?: number;
}

/** Reads MIDI files in threads of their own, and remembers for a while what was in the last ones. */
export function midiFileWorker({
  workerPath = WORKER_PATH,
  timeoutMs = MIDI_READ_TIMEOUT_MS,
  maxConcurrent = MIDI_READ_MAX_CONCURRENT,
  cacheEntries = MIDI_READ_CACHE_ENTRIES,
  cacheTtlMs = MIDI_READ_CACHE_TTL_MS,
}: MidiFileWorkerOptions = {}): MidiFileWorker {
  const runInSlot = createSlots(maxConcurrent);
  const runInTurn = createTurns();
  const cache = createFactsCache(cacheEntries, cacheTtlMs);
  const run = <Schema extends z.ZodType>(task: MidiWorkerTask, schema: Schema) =>
    runInWorker(workerPath, task, (answer) => decodeAnswer(answer, schema), timeoutMs);

  /** One after the other for each file, so that the second finds what the first has read. */
  function ask<Outcome>(
    { key, load }: MidiFileSource,
    schema: z.ZodType<{ outcome: Outcome; facts?: MidiFileFacts }>,
    taskOf: (content: { bytes: Uint8Array } | { facts: MidiFileFacts }) => MidiWorkerTask,
  ): Promise<Outcome> {
    // The cache is asked when the work starts, not when it is requested. Asked earlier, it would
    // miss what the request before this one is still reading.
    const work = async () => {
      const known = cache.use(key);
      const { outcome, facts } = await run(taskOf(known ? { facts: known } : { bytes: await load() }), schema);
      if (!known && facts) cache.remember(key, facts);
      return outcome;
    };
    // The turn comes before the slot. The other way round, two requests for one file could take
    // both slots while one of them merely waits for the other.
    return runInTurn(key, () => runInSlot(work));
  }

  return {
    async summarize(bytes) {
      const { summary } = await runInSlot(() => run({ task: "summarize", bytes }, summaryMessageSchema));
      return summary;
    },
    read: (source, request) =>
      ask(source, readMessageSchema, (content) =>
        "facts" in content ? { task: "render", ...content, request } : { task: "read", ...content, request },
      ),
    parse: (source, request) =>
      ask(source, parseMessageSchema, (content) =>
        "facts" in content ? { task: "render-import", ...content, request } : { task: "import", ...content, request },
      ),
  };
}

/** A thread for one task: it ends by itself once it has answered. */
export function runInWorker<Answer>(
  workerPath: URL,
  task: MidiWorkerTask,
  decode: (answer: unknown) => Answer,
  timeoutMs: number,
): Promise<Answer> {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  const worker = new Worker(workerPath, { workerData: task });
  // Runs from the thread's start, so waiting for a slot or loading the file doesn't count. The
  // promise is rejected first, and the exit that the ending causes changes nothing any more.
  const timer = setTimeout(() => {
    reject(new MidiWorkerTimeoutError());
    void worker.terminate();
  }, timeoutMs);
  worker.once("message", (answer) => {
    clearTimeout(timer);
    // An error thrown out of this listener would not reach the caller, so it is turned into a
    // rejection.
    try {
      resolve(decode(answer));
    } catch (error) {
      reject(error);
    }
  });
  worker.on("error", reject);
  // After an answer this rejection has no effect, as the promise is settled. It matters for a
  // thread that ends without a word, even with code 0, which would otherwise leave the caller
  // waiting.
  worker.once("exit", (code) => {
    clearTimeout(timer);
    reject(new Error(`The MIDI worker exited with code ${code}`));
  });
  return promise;
}

function decodeAnswer<Schema extends z.ZodType>(answer: unknown, schema: Schema): z.output<Schema> {
  const expected = schema.safeParse(answer);
  if (expected.success) return expected.data;
  // Data is undefined when the answer isn't an error message either, and then the general text is
  // used.
  const failure = errorMessageSchema.safeParse(answer).data;
  throw new Error(failure?.error ?? "The MIDI worker returned an invalid result");
}

/**
 * Chains the work for each key. What is stored settles without failing, so a failed run doesn't
 * stop the next, while the caller gets the run itself with its result or error.
 */
function createTurns() {
  const lastRuns = new Map<string, Promise<void>>();
  return <Result>(key: string, work: () => Promise<Result>): Promise<Result> => {
    const run = (lastRuns.get(key) ?? Promise.resolve()).then(work);
    const forget = () => {
      // A later run may have taken the place. Deleting its entry would let a third start beside
      // it.
      if (lastRuns.get(key) === ended) lastRuns.delete(key);
    };
    const ended: Promise<void> = run.then(forget, forget);
    lastRuns.set(key, ended);
    return run;
  };
}

/**
 * Relies on a Map keeping the order of insertion: the first key is the next to go.
 */
function createFactsCache(maxEntries: number, ttlMs: number) {
  /** The one used longest ago first. */
  const entries = new Map<string, { facts: MidiFileFacts; timer: NodeJS.Timeout }>();

  function drop(key: string): void {
    clearTimeout(entries.get(key)?.timer);
    entries.delete(key);
  }

  return {
    use(key: string): MidiFileFacts | undefined {
      const entry = entries.get(key);
      if (!entry) return undefined;
      // Put in again to move it to the end. Its timer runs on, so use saves an entry from being
      // pushed out but doesn't lengthen its life.
      entries.delete(key);
      entries.set(key, entry);
      return entry.facts;
    },
    remember(key: string, facts: MidiFileFacts): void {
      // Also stops the old timer, which would otherwise drop the new entry too early.
      drop(key);
      const noteBytes = facts.parts.reduce((sum, { notes }) => sum + notes.byteLength, 0);
      if (noteBytes > MIDI_READ_CACHE_MAX_NOTE_BYTES) return;
      // Without unref the timer would keep the process alive until it fires.
      entries.set(key, { facts, timer: setTimeout(drop, ttlMs, key).unref() });
      for (const oldest of entries.keys()) {
        if (entries.size <= maxEntries) return;
        drop(oldest);
      }
    },
  };
}
