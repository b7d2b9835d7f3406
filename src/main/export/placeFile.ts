import { createHash } from "node:crypto";
import { type FileHandle, link, lstat, open } from "node:fs/promises";
import {
  chunksOf,
  type ExportFileIdentity,
  fileMatches,
  matchesIdentity,
  openNoFollow,
  verifyExactRegularFile,
  writeFully,
} from "./exactFile.ts";
import { ExportDestinationError } from "./exportErrors.ts";

/** The ways in which a file system says that it makes no hard links. */
const UNSUPPORTED_HARD_LINK_CODES = ["EMLINK", "ENOSYS", "ENOTSUP", "EOPNOTSUPP", "EPERM", "EXDEV"];

/** Hears at once what stands at the target, and gets the handle that proves later that it is ours. */
export type Claim = (placed: { match: ExportFileIdentity; complete: boolean; owner: FileHandle }) => void;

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

/** Puts a file under another name as well, and never replaces what has that name. */
export async function placeNoReplace(placement: Placement): Promise<void> {
  const { from, source, to, afterMove, claim, message } = placement;
  let match: ExportFileIdentity;
  try {
    const owner = await linkHeld(from, source, to);
    match = afterMove(source);
    claim({ match, complete: true, owner });
  } catch (error) {
    if (error instanceof ExportDestinationError || !isUnsupportedHardLinkError(error)) throw error;
    match = await copyNoClobber(from, source, to, claim);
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

async function copyNoClobber(
  from: string,
  source: ExportFileIdentity,
  to: string,
  claim: Claim,
): Promise<ExportFileIdentity> {
  const owner = await open(to, "wx", 0o600);
  // From here on there is something to take back.
  claim({ match: { ...source, ino: null, sha256: null }, complete: false, owner });
  const created = await owner.stat({ bigint: true });
  if (!created.isFile()) throw new ExportDestinationError("The export target is unsafe.");
  const placed = { ...source, dev: created.dev, ino: created.ino };
  claim({ match: placed, complete: false, owner });

  const sha256 = await copyExactly(from, source, owner);
  await owner.sync();
  const match = { ...placed, sha256 };
  claim({ match, complete: true, owner });
  return match;
}

async function copyExactly(from: string, source: ExportFileIdentity, output: FileHandle): Promise<string> {
  const changed = "The export source changed during copy";
  const input = await openNoFollow(from);
  try {
    const { ino } = await assertSource(input, source);
    const hash = createHash("sha256");
    let byteLength = 0;
    for await (const chunk of chunksOf(input)) {
      byteLength += chunk.length;
      if (byteLength > source.byteLength) throw new Error("The export source grew during copy");
      hash.update(chunk);
      await writeFully(output, chunk);
    }
    const sha256 = hash.digest("hex");
    const isSame = byteLength === source.byteLength && (source.sha256 ?? sha256) === sha256;
    const statuses = [await input.stat({ bigint: true }), await lstat(from, { bigint: true })];
    if (!isSame || !statuses.every((status) => matchesIdentity(status, { ...source, ino }))) throw new Error(changed);
    return sha256;
  } finally {
    await input.close().catch(() => {});
  }
}

async function assertSource(file: FileHandle, source: ExportFileIdentity) {
  const status = await file.stat({ bigint: true });
  if (matchesIdentity(status, source)) return status;
  throw new ExportDestinationError("The export source is unsafe.");
}
