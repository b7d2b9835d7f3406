/*
 * Turns an audio file into a peak cache entry by way of the audio host. The host gets a path for a
 * temporary JSON file and is to write the peaks there, while its answer carries the channels, rate
 * and lengths; both are checked, joined and stored under the content hash. A caller that has the
 * file at hand starts this write directly. A caller that knows only a hash goes through the
 * regeneration, which looks in the cache first, then finds a collected asset with that content and
 * runs the same write. A map of running work for each of the two ways lets simultaneous requests
 * share one run.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import type { PeakCacheEntry, ProbeSampleFileOptions, SampleFilePeaks } from "@corvane/agent";
import { isAudioFileExtension } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import {
  getAudioSidecarService,
  inferProjectAssetExtension,
  resolveSampleAssetAllowedPath,
} from "../audioSidecar/index.ts";
import { statRegularFile } from "../localProject/assetFiles/assetFileStore.ts";
import { PROJECTS_DIR_NAME, resolvePathWithinRoot, resolveProjectRoot } from "../localProject/assetFiles/assetPaths.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { joinRunning } from "./joinRunning.ts";
import { AudioImportError } from "./mediaErrors.ts";
import {
  AUDIO_PEAK_CACHE_VERSION,
  parseSidecarPeakArrays,
  readPeakCacheEntry,
  resolvePeakCachePath,
  writePeakCacheEntry,
} from "./peakCache.ts";

/** Answers what the audio host says of a file, once its peaks lie at `peaksPath`. */
export type ProbeSampleFile = (options: ProbeSampleFileOptions) => Promise<unknown>;

const askAudioHost: ProbeSampleFile = (options) => getAudioSidecarService().probeSampleFile(options);

interface SoundFacts {
  channels: number;
  sampleRate: number;
  frameCount: number;
  durationSeconds: number;
}

interface PeakedFile {
  userDataPath: string;
  sourcePath: string;
  /** What the host is to read the file as, in lower case. */
  extension: string;
  contentHash: string;
  probeSampleFile?: ProbeSampleFile;
}

interface PeakedSound extends SoundFacts, SampleFilePeaks {
  isCutOff: boolean;
}

const peakWriteInflight = new Map<string, Promise<PeakedSound>>();
const peakRegenInflight = new Map<string, Promise<PeakCacheEntry | null>>();

/** Has the audio host look at a file, and keeps the outline of its sound. Whoever brings the same content meanwhile joins. */
export function writeAudioPeakCacheForFile(file: PeakedFile): Promise<PeakedSound> {
  return joinRunning(peakWriteInflight, peakWriteKey(file), () => writePeaks(file));
}

/**
 * The content decides, not the path: two files with the same hash share a running write, which
 * reads the first caller's `sourcePath`.
 */
const peakWriteKey = ({ userDataPath, contentHash }: PeakedFile) => `${userDataPath}:${contentHash}`;

async function writePeaks(file: PeakedFile): Promise<PeakedSound> {
  const { userDataPath, sourcePath, extension, contentHash, probeSampleFile = askAudioHost } = file;
  // The process id and a fresh UUID keep the name unique, so that two runs for the same content,
  // even in two processes, don't overwrite or remove each other's file.
  const peaksPath = `${resolvePeakCachePath(userDataPath, contentHash)}.${process.pid}.${randomUUID()}.peaks.json`;
  await mkdir(dirname(peaksPath), { recursive: true });
  try {
    const probe = await probeSampleFile({ absolutePath: sourcePath, format: extension, peaksPath });
    // `peakCount` is split off because it only serves to check the peak file; the other facts go
    // into both the cache entry and the result.
    const { peakCount, ...facts } = soundFactsOf(probe);
    const peaks = parseSidecarPeakArrays(await readPeaks(peaksPath));
    // If the parser gives nothing, the left side is `undefined` and this throws as well. With 800
    // peaks reported and 799 minimums in the file, nothing gets cached.
    if (peaks?.min.length !== peakCount) {
      throw new AudioImportError("Audio probe returned an invalid peak file", "probe_failed");
    }
    await writePeakCacheEntry(userDataPath, {
      version: AUDIO_PEAK_CACHE_VERSION,
      contentHash,
      ...peaks,
      ...facts,
      createdAt: Date.now(),
    });
    // `isCutOff` goes to the caller alone and isn't part of the cache entry. Anything but a
    // literal `true` counts as false.
    return { ...facts, ...peaks, isCutOff: isRecord(probe) && probe.isCutOff === true };
  } finally {
    // Runs after success and failure alike. A file that was never written is no error because of
    // `force`, and a failed removal is swallowed so that it can't replace the result or the error
    // on its way out.
    await rm(peaksPath, { force: true }).catch(() => {});
  }
}

function soundFactsOf(probe: unknown): SoundFacts & { peakCount: number } {
  const { channels, sampleRate, frameCount, durationSeconds, peakCount } = isRecord(probe) ? probe : {};
  const facts = { channels, sampleRate, frameCount, durationSeconds, peakCount };
  // An answer that isn't a record is read as `{}`, so its fields are `undefined` and fail here
  // like missing ones. A `peakCount` of 0 or 12.5 is refused too.
  const isValid = Object.values(facts).every((fact) => typeof fact === "number") && Number.isInteger(peakCount);
  if (isValid && (peakCount as number) >= 1) return facts as SoundFacts & { peakCount: number };
  throw new AudioImportError("Audio probe returned an invalid payload", "probe_failed");
}

async function readPeaks(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, "utf8"));
  } catch (cause) {
    throw new AudioImportError("Audio probe did not write a peak file", "probe_failed", { cause });
  }
}

interface MissingPeaks {
  repo: Pick<SqliteLocalProjectRepository, "findPresentCollectedAssetByContentHash">;
  userDataPath: string;
  contentHash: string;
  probeSampleFile?: ProbeSampleFile;
}

/** Makes the outline of a sound that some project has on this device, unless there is one. */
export function regeneratePeakCacheForContentHash(missing: MissingPeaks): Promise<PeakCacheEntry | null> {
  const { userDataPath, contentHash } = missing;
  return joinRunning(peakRegenInflight, contentHash, async () => {
    const entry = readPeakCacheEntry(userDataPath, contentHash);
    if (entry) return entry;
    // Whatever fails from here on becomes null, so callers can't tell a sound that no project has
    // from one that the host couldn't read; only the debug log shows the difference.
    try {
      return await regeneratePeaks(missing);
    } catch (error) {
      console.debug(`[audio-import] There are no peaks for ${contentHash}:`, error);
      return null;
    }
  });
}

/**
 * What remains in `missing` includes `probeSampleFile`, which is thus handed on to the write; if
 * it is undefined, the default there applies.
 */
async function regeneratePeaks({ repo, ...missing }: MissingPeaks): Promise<PeakCacheEntry | null> {
  const { userDataPath, contentHash } = missing;
  const asset = repo.findPresentCollectedAssetByContentHash(contentHash);
  if (!asset?.localRelativePath || !asset.contentHash) return null;
  const projectRoot = resolveProjectRoot(resolve(join(userDataPath, PROJECTS_DIR_NAME)), asset.projectId);
  const sourcePath = resolveSampleAssetAllowedPath(
    userDataPath,
    resolvePathWithinRoot(projectRoot, asset.localRelativePath),
  );
  // Downloaded sounds have no extension that says what they are.
  const extension = inferProjectAssetExtension(sourcePath, asset.mediaType);
  if (!isAudioFileExtension(extension)) return null;
  // The result isn't used. If this throws, the host isn't asked, and the caller's catch turns the
  // error into null.
  statRegularFile(sourcePath);
  await writeAudioPeakCacheForFile({ ...missing, sourcePath, extension });
  // Read back from the cache because the write returns the sound's facts without the entry's
  // version and creation time.
  return readPeakCacheEntry(userDataPath, contentHash);
}
