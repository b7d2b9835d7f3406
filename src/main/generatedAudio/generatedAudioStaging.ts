/*
 * Keeps generated sounds on disk under one root and holds their total size within a fixed byte
 * budget. A job first reserves an upper estimate in memory, then its delivered file is written,
 * then the measured size of the normalised file replaces the estimate, and at last a manifest
 * marks it as being assigned. Changes to a job run through one promise queue, so each budget check
 * still holds when its write happens. After a restart the counts are rebuilt from the folders that
 * have a valid manifest and a normalised sound.
 */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { SOUND_GENERATION_TARGET_SAMPLE_RATE, soundGenerationBoundsFor, whenFree } from "@corvane/sound-catalog";
import {
  type GeneratedAudioAssigningJobManifest,
  type GeneratedAudioOrder,
  jobIdSchema,
  parseGeneratedAudioAssigningJobManifest,
} from "./generatedAudioJob.ts";
import { assertContainedDirectory, isRealDirectory, openStagedFile, removeEntry } from "./stagedFiles.ts";

const GENERATED_AUDIO_MAX_TOTAL_STAGING_BYTES = 256 * 1024 * 1024;
/**
 * Bounds the manifest on writing and on reading, and is part of each reservation, so that a sound
 * that fits its estimate still has room for its manifest.
 */
const GENERATED_AUDIO_MANIFEST_MAX_BYTES = 16 * 1024;
export const BUDGET_EXHAUSTED_MESSAGE = "Generated-audio in-flight byte budget exhausted";

const WAV_HEADER_BYTES = 44;
const FLOAT32_BYTES = 4;

/**
 * The files of generated sounds, each job's in a folder of its own, from the sound's arrival until it is in the project
 * or given up. Only what may be in the project already, and so has a manifest, outlives the process.
 */
export class GeneratedAudioStaging {
  readonly userDataPath: string;
  readonly root: string;
  /** What each job takes up, or may come to take up. */
  readonly #jobBytes = new Map<string, number>();
  /**
   * Settles when the last work handed in has ended. It never rejects, since #inTurn swallows
   * failures on this copy.
   */
  #queue: Promise<unknown> = Promise.resolve();
  #initialization: Promise<void> | null = null;
  #isClosing = false;

  constructor(userDataPath: string) {
    this.userDataPath = userDataPath;
    this.root = join(userDataPath, "generated-audio-staging");
  }

  /** Done once. After a failure, which may pass, whoever comes next tries again. */
  initialize(): Promise<void> {
    // Callers that come at the same time share one promise. Forgetting it on failure is what lets
    // the next caller try again.
    this.#initialization ??= this.#prepareRoot().catch((error) => {
      this.#initialization = null;
      throw error;
    });
    return this.#initialization;
  }

  async #prepareRoot(): Promise<void> {
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    // mkdir is content with a link to a folder, whereas lstat looks at the link itself, so a
    // linked root is refused.
    if (!isRealDirectory(await lstat(this.root))) throw new Error("Generated-audio staging root is unsafe");
  }

  reserveJob(jobId: string, order: Pick<GeneratedAudioOrder, "generationKind" | "request">): Promise<void> {
    return this.#inTurn(async () => {
      assertJobId(jobId);
      // A second reservation would overwrite the count of files that may already be there.
      if (this.#jobBytes.has(jobId)) throw new Error("Generated-audio job already exists");
      const byteLength = estimateReservationBytes(order);
      this.#assertWithinBudget(jobId, byteLength);
      this.#jobBytes.set(jobId, byteLength);
    });
  }

  /** Keeps the sound as it was delivered. Answers its path. */
  writeEncoded(jobId: string, bytes: Uint8Array): Promise<string> {
    return this.#inTurn(async () => {
      this.#assertReserved(jobId);
      // A folder that is already there is accepted at this point; the next line checks that it
      // really lies inside the root.
      await mkdir(this.#directory(jobId), { mode: 0o700 }).catch(unlessItExists);
      const path = join(await this.#containedDirectory(jobId), "encoded.wav");
      // With "wx" a second delivery for the same job fails instead of overwriting the first, and
      // flush has the bytes on disk before the path is answered.
      await writeFile(path, bytes, { flag: "wx", mode: 0o600, flush: true });
      return path;
    });
  }

  /** Where the audio host puts what it makes of the delivered sound. */
  normalizedPath(jobId: string): string {
    return join(this.#directory(jobId), "normalized.wav");
  }

  /** Keeps the normalised sound only. */
  finishReady(jobId: string): Promise<void> {
    return this.#inTurn(async () => {
      this.#assertReserved(jobId);
      const directory = await this.#containedDirectory(jobId);
      const byteLength = await this.#normalizedBytes(jobId);
      // Checked before anything is removed: when the sound is too large, both files and the old
      // reservation stay until the job is deleted.
      this.#assertWithinBudget(jobId, byteLength);
      await rm(join(directory, "encoded.wav"), { force: true });
      this.#jobBytes.set(jobId, byteLength);
    });
  }

  /**
   * Runs outside the queue, so it can be called from listAssigningJobs and still answers after
   * close.
   */
  async readAssigning(jobId: string): Promise<GeneratedAudioAssigningJobManifest> {
    await this.initialize();
    const manifest = await readManifest(await this.#containedDirectory(jobId));
    if (manifest.jobId !== jobId) throw new Error("Generated-audio manifest does not match its directory");
    return manifest;
  }

  /** From here on the job outlives the process. */
  writeAssigning(manifest: GeneratedAudioAssigningJobManifest): Promise<void> {
    return this.#inTurn(async () => {
      const { jobId } = manifest;
      const directory = await this.#containedDirectory(jobId);
      const text = JSON.stringify(parseGeneratedAudioAssigningJobManifest(manifest));
      const manifestBytes = Buffer.byteLength(text);
      if (manifestBytes > GENERATED_AUDIO_MANIFEST_MAX_BYTES) {
        throw new Error("Generated-audio manifest exceeds its byte bound");
      }
      // After finishReady the count is the size of the normalised sound; for a job without a count
      // it is measured. With 11,520,044 bytes of sound and a manifest of 1,000, the job then
      // counts 11,521,044.
      const byteLength = (this.#jobBytes.get(jobId) ?? (await this.#normalizedBytes(jobId))) + manifestBytes;
      this.#assertWithinBudget(jobId, byteLength);
      await writeManifest(directory, text);
      this.#jobBytes.set(jobId, byteLength);
    });
  }

  deleteJob(jobId: string): Promise<void> {
    return this.#inTurn(async () => {
      // The files go first. If that fails, the bytes are still taken up and stay counted.
      await removeEntry(this.root, this.#directory(jobId));
      this.#jobBytes.delete(jobId);
    });
  }

  /** What an earlier process has left unsettled. Everything else that lies there is removed. */
  async listAssigningJobs(): Promise<GeneratedAudioAssigningJobManifest[]> {
    await this.initialize();
    // Has to run before the first reservation of a process: it forgets all counts, and it removes
    // folders that have no manifest yet.
    this.#jobBytes.clear();
    const manifests: GeneratedAudioAssigningJobManifest[] = [];
    for (const name of await readdir(this.root).catch(() => [])) {
      try {
        const manifest = await this.readAssigning(name);
        const manifestBytes = await measure(join(this.#directory(name), "manifest.json"));
        // Measuring also proves that the normalised sound is there. A manifest without one throws
        // and ends in the removal below.
        this.#jobBytes.set(name, (await this.#normalizedBytes(name)) + manifestBytes);
        manifests.push(manifest);
      } catch {
        await removeEntry(this.root, join(this.root, name)).catch(() => {});
      }
    }
    return manifests;
  }

  /** Nothing is written any more once this has ended. */
  async close(): Promise<void> {
    // Set before waiting, so that nothing can join the queue any more and the promise awaited is
    // the last one.
    this.#isClosing = true;
    await this.#queue;
  }

  /** One after the other, so that nothing is counted or written between a check and what it allows. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#isClosing) return Promise.reject(new Error("Generated-audio staging is closing"));
    // Preparing the root comes before each piece of work. If it fails, the work isn't run and its
    // caller gets the error.
    const result = this.#queue.then(() => this.initialize()).then(work);
    // The caller sees the failure through result, while the queue goes on, so one failed job
    // doesn't block those behind it.
    this.#queue = result.catch(() => {});
    return result;
  }

  #directory(jobId: string): string {
    // The id becomes part of a path, so it is checked before it is joined; "../../project" is
    // refused here.
    assertJobId(jobId);
    return join(this.root, jobId);
  }

  #containedDirectory(jobId: string): Promise<string> {
    return assertContainedDirectory(this.root, this.#directory(jobId));
  }

  #normalizedBytes(jobId: string): Promise<number> {
    return measure(this.normalizedPath(jobId));
  }

  #assertReserved(jobId: string): void {
    assertJobId(jobId);
    if (!this.#jobBytes.has(jobId)) throw new Error("Generated-audio byte reservation is missing");
  }

  #assertWithinBudget(jobId: string, byteLength: number): void {
    // The job's own count is taken off first because the loop adds it again, so a new size
    // replaces the old one. Going from 19,925,036 to 30,000,000 adds 10,074,964.
    let total = byteLength - (this.#jobBytes.get(jobId) ?? 0);
    for (const bytes of this.#jobBytes.values()) total += bytes;
    if (total > GENERATED_AUDIO_MAX_TOTAL_STAGING_BYTES) throw new Error(BUDGET_EXHAUSTED_MESSAGE);
  }
}

/** Enough for the delivered sound, the normalised one and the manifest together. */
export function estimateReservationBytes({
  generationKind,
  request,
}: Pick<GeneratedAudioOrder, "generationKind" | "request">): number {
  const { maxOutputBytes, maxDurationSeconds } = soundGenerationBoundsFor(generationKind);
  // A request that names no length is counted at the longest its kind allows.
  let seconds = maxDurationSeconds;
  if ("durationMs" in request) seconds = request.durationMs / 1000;
  if ("durationSeconds" in request) seconds = request.durationSeconds;
  // Rounded up to whole seconds and kept between 1 and the maximum, so 12.5 counts as 13 and 0.2
  // as 1.
  const frames = Math.min(Math.max(Math.ceil(seconds), 1), maxDurationSeconds) * SOUND_GENERATION_TARGET_SAMPLE_RATE;
  const channels = generationKind === "one_shot" ? 1 : 2;
  const normalizedBytes = WAV_HEADER_BYTES + frames * channels * FLOAT32_BYTES;
  return maxOutputBytes + normalizedBytes + GENERATED_AUDIO_MANIFEST_MAX_BYTES;
}

function assertJobId(jobId: string): void {
  if (!jobIdSchema.safeParse(jobId).success) throw new Error("Generated-audio jobId is unsafe");
}

async function measure(path: string): Promise<number> {
  await using file = await openStagedFile(path, "Generated-audio staging file is unsafe");
  return file.byteLength;
}

async function readManifest(directory: string): Promise<GeneratedAudioAssigningJobManifest> {
  const unsafe = "Generated-audio manifest is unsafe";
  await using file = await openStagedFile(join(directory, "manifest.json"), unsafe);
  // The size is looked at before reading, so an oversized file is never loaded into memory.
  if (file.byteLength > GENERATED_AUDIO_MANIFEST_MAX_BYTES) throw new Error(unsafe);
  return parseGeneratedAudioAssigningJobManifest(JSON.parse(await file.handle.readFile("utf8")));
}

async function writeManifest(directory: string, text: string): Promise<void> {
  // Written under a name of its own and then renamed, so that manifest.json is either absent or
  // complete if the process ends midway.
  const unfinished = join(directory, `manifest.${randomUUID()}.tmp`);
  await writeFile(unfinished, text, { flag: "wx", mode: 0o600, flush: true });
  await whenFree(() => rename(unfinished, join(directory, "manifest.json")));
}

function unlessItExists(error: NodeJS.ErrnoException): void {
  if (error.code !== "EEXIST") throw error;
}
