import { type FileHandle, unlink } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import { type FileId, isSameId, statusAt, usableId } from "./exactFile.ts";
import { reportTrustedExportError } from "./exportErrors.ts";

const UNLINK_ATTEMPTS = 3;
const UNLINK_RETRY_MS = 50;

/**
 * "not_owned": something else stands there, or nobody can tell. "kept": it couldn't be removed. "stuck": the system says
 * that it is removed, and yet it is there.
 */
type RemovalOutcome = "not_owned" | "kept" | "stuck" | "removed";

/** Removes a file only if it is the one that the handle holds. The handle is closed, unless the file is kept. */
export async function unlinkOwned(path: string, owner: FileHandle): Promise<RemovalOutcome> {
  const end = async (outcome: RemovalOutcome) => {
    await owner.close().catch(() => {});
    return outcome;
  };
  for (let attempt = 1; ; attempt++) {
    const owned = await ownedIdentity(path, owner);
    if (!owned) return end("not_owned");
    try {
      await unlink(path);
    } catch (error) {
      reportTrustedExportError("transaction-unlink", error);
      if (attempt === UNLINK_ATTEMPTS) return "kept";
      await setTimeout(UNLINK_RETRY_MS * attempt);
      continue;
    }
    await owner.close().catch(() => {});
    const left = await statusAt(path);
    return left && isSameId(left, owned) ? "stuck" : "removed";
  }
}

export async function ownedIdentity(path: string, owner: FileHandle): Promise<FileId | null> {
  const held = await owner.stat({ bigint: true }).catch(() => null);
  const found = await statusAt(path);
  if (!held || !found?.isFile()) return null;
  const id = usableId(found);
  return id && isSameId(id, held) ? id : null;
}
