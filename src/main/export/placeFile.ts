import { type FileHandle, link, open, rename, unlink } from "node:fs/promises";
import { whenFree } from "@corvane/sound-catalog";
import {
  type ExportFileIdentity,
  fileMatches,
  matchesIdentity,
  openNoFollow,
  statusAt,
  verifyExactRegularFile,
} from "./exactFile.ts";
import { ExportDestinationError } from "./exportErrors.ts";

/** The ways in which a file system says that it makes no hard links. */
const UNSUPPORTED_HARD_LINK_CODES = ["EMLINK", "ENOSYS", "ENOTSUP", "EOPNOTSUPP", "EPERM", "EXDEV"];

/** Hears at once what stands at the target, and gets the handle that proves later that it is ours. */
export type Claim = (placed: { match: ExportFileIdentity; owner: FileHandle }) => void;

export interface Placement {
  from: string;
  source: ExportFileIdentity;
  to: string;
  /** What of an identity still holds under another name. */
  afterMove: (identity: ExportFileIdentity) => ExportFileIdentity;
  claim: Claim;
  /** Of the failure when the placed file isn't the source. */
  message: string;
}

/** Puts a file under another name, and never replaces what has that name. It may have its former name as well. */
export async function placeNoReplace(placement: Placement): Promise<void> {
  const { from, source, to, afterMove, claim, message } = placement;
  let match: ExportFileIdentity;
  try {
    const owner = await linkHeld(from, source, to);
    match = afterMove(source);
    claim({ match, owner });
  } catch (error) {
    if (error instanceof ExportDestinationError || !isUnsupportedHardLinkError(error)) throw error;
    match = await moveNoClobber(from, source, to, claim);
  }
  try {
    if (match.sha256 !== null) await verifyExactRegularFile(to, match, message);
    else if (!(await fileMatches(to, match))) throw new Error(message);
  } catch (error) {
    throw error instanceof ExportDestinationError ? error : new ExportDestinationError(message, "invalid_path", error);
  }
}

export function isUnsupportedHardLinkError(error: unknown, platform: NodeJS.Platform = process.platform): boolean {
  const { code = "" } = error as NodeJS.ErrnoException;
  if (code === "EEXIST") return false;
  return platform === "win32" || UNSUPPORTED_HARD_LINK_CODES.includes(code);
}

async function linkHeld(from: string, source: ExportFileIdentity, to: string): Promise<FileHandle> {
  const owner = await openNoFollow(from);
  try {
    await assertSource(owner, source);
    await link(from, to);
    return owner;
  } catch (error) {
    await owner.close().catch(() => {});
    throw error;
  }
}

/**
 * An empty file takes the name, which the whole one then replaces in one step. Of a copy, half would be left when the studio
 * is killed or the stick is pulled out, and it would pass for the song.
 */
async function moveNoClobber(
  from: string,
  source: ExportFileIdentity,
  to: string,
  claim: Claim,
): Promise<ExportFileIdentity> {
  const held = await openNoFollow(from);
  await assertSource(held, source).finally(() => held.close());
  const placeholder = await open(to, "wx", 0o600);
  await placeholder.close();
  try {
    await whenFree(() => rename(from, to));
  } catch (error) {
    if ((await statusAt(to))?.size === 0n) await unlink(to).catch(() => {});
    throw error;
  }
  const owner = await openNoFollow(to);
  const { dev, ino } = await owner.stat({ bigint: true });
  const match = { ...source, dev, ino };
  claim({ match, owner });
  return match;
}

async function assertSource(file: FileHandle, source: ExportFileIdentity) {
  const status = await file.stat({ bigint: true });
  if (matchesIdentity(status, source)) return status;
  throw new ExportDestinationError("The export source is unsafe.");
}
