import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { CHAT_TURN_AUDIO_MAX_SECONDS } from "@corvane/agent-contracts";
import { isRecord, whenFree } from "@corvane/sound-catalog";
import { attachmentNotFound } from "./chatAttachmentErrors.ts";

// The listening copies on the disk: an MP3 for each asset, and beside it a small file that says what it was made from.
// The MP3's time of change is that of its last use.

export const CHAT_LISTENING_CACHE_DIR_NAME = "chat-listening";
export const CHAT_LISTENING_CACHE_MAX_BYTES = 512 * 1024 * 1024;
/** How the copies are made. Others are made anew. */
const CHAT_LISTENING_PROFILE = "v1";
const UUID_PATTERN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const chatListeningCacheDir = (userDataPath: string): string =>
  join(userDataPath, CHAT_LISTENING_CACHE_DIR_NAME);

export interface ListeningCopyMeta {
  readonly profile: typeof CHAT_LISTENING_PROFILE;
  /** Of the file that it was made from. */
  readonly contentHash: string;
  readonly sentSeconds: number;
  readonly totalSeconds: number;
}

export interface ListeningCopy {
  readonly mp3Path: string;
  readonly meta: ListeningCopyMeta;
}

function cacheFiles(cacheDir: string, assetId: string): { mp3Path: string; metaPath: string } {
  if (!UUID_PATTERN.test(assetId)) throw attachmentNotFound();
  const stem = join(cacheDir, `${assetId.toLowerCase()}.${CHAT_LISTENING_PROFILE}`);
  return { mp3Path: `${stem}.mp3`, metaPath: `${stem}.json` };
}

function isCacheMeta(value: unknown): value is ListeningCopyMeta {
  if (!isRecord(value)) return false;
  const { profile, contentHash, sentSeconds, totalSeconds } = value;
  return (
    profile === CHAT_LISTENING_PROFILE &&
    typeof contentHash === "string" &&
    Number.isFinite(sentSeconds) &&
    Number.isFinite(totalSeconds) &&
    (sentSeconds as number) > 0 &&
    (sentSeconds as number) <= CHAT_TURN_AUDIO_MAX_SECONDS &&
    (totalSeconds as number) >= (sentSeconds as number)
  );
}

/** Null for a copy that isn't there, isn't whole or was made from another content. One that is there counts as used. */
export async function readListeningCopy(
  cacheDir: string,
  assetId: string,
  contentHash: string,
  now: Date,
): Promise<ListeningCopy | null> {
  const { mp3Path, metaPath } = cacheFiles(cacheDir, assetId);
  try {
    const meta: unknown = JSON.parse(await readFile(metaPath, "utf8"));
    if (!isCacheMeta(meta) || meta.contentHash !== contentHash) return null;
    await utimes(mp3Path, now, now);
    return { mp3Path, meta };
  } catch {
    return null;
  }
}

/** Takes over a finished MP3. Without its meta file a copy doesn't count, so that file goes first and comes last. */
export async function commitListeningCopy(
  cacheDir: string,
  assetId: string,
  finishedMp3Path: string,
  copied: Omit<ListeningCopyMeta, "profile">,
): Promise<ListeningCopy> {
  const { mp3Path, metaPath } = cacheFiles(cacheDir, assetId);
  const { contentHash, sentSeconds, totalSeconds } = copied;
  const meta: ListeningCopyMeta = { profile: CHAT_LISTENING_PROFILE, contentHash, sentSeconds, totalSeconds };
  await mkdir(cacheDir, { recursive: true });
  await rm(metaPath, { force: true });
  await whenFree(() => rename(finishedMp3Path, mp3Path));
  await writeFile(`${metaPath}.partial`, JSON.stringify(meta));
  await whenFree(() => rename(`${metaPath}.partial`, metaPath));
  return { mp3Path, meta };
}

/** The asset's own file is gone. */
export async function removeListeningCacheFiles(cacheDir: string, assetId: string): Promise<void> {
  if (!UUID_PATTERN.test(assetId)) return;
  const names = await readdir(cacheDir).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return [];
    throw error;
  });
  const own = names.filter((name) => name.startsWith(`${assetId.toLowerCase()}.`));
  await Promise.all(own.map((name) => rm(join(cacheDir, name), { force: true })));
}

interface CachedFiles {
  readonly paths: string[];
  size: number;
  usedAtMs: number;
}

/** Removes the copies that were used longest ago until the others fit. */
export async function enforceListeningCacheCap(
  cacheDir: string,
  maxBytes: number,
  keptAssetIds: ReadonlySet<string>,
): Promise<void> {
  const groups = await listCachedFiles(cacheDir);
  let total = groups.values().reduce((sum, { size }) => sum + size, 0);
  const oldestFirst = [...groups].sort(([, first], [, second]) => first.usedAtMs - second.usedAtMs);
  for (const [assetId, { paths, size }] of oldestFirst) {
    if (total <= maxBytes) return;
    if (keptAssetIds.has(assetId)) continue;
    await Promise.all(paths.map((path) => rm(path, { force: true }).catch(() => {})));
    total -= size;
  }
}

async function listCachedFiles(cacheDir: string): Promise<Map<string, CachedFiles>> {
  const groups = new Map<string, CachedFiles>();
  for (const name of await readdir(cacheDir).catch(() => [])) {
    const [assetId = ""] = name.split(".", 1);
    const path = join(cacheDir, name);
    const status = UUID_PATTERN.test(assetId) ? await stat(path).catch(() => null) : null;
    if (!status?.isFile()) continue;
    const group = groups.get(assetId) ?? { paths: [], size: 0, usedAtMs: 0 };
    group.paths.push(path);
    group.size += status.size;
    group.usedAtMs = Math.max(group.usedAtMs, status.mtimeMs);
    groups.set(assetId, group);
  }
  return groups;
}
