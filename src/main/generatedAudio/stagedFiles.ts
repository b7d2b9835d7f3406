import { constants, type Stats } from "node:fs";
import { type FileHandle, lstat, open, realpath, rm, unlink } from "node:fs/promises";
import { resolve } from "node:path";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";

// Files and folders below a root that nothing may lead out of, whatever lies there.

/** Windows has no such flag. */
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;

interface StagedFile extends AsyncDisposable {
  readonly handle: FileHandle;
  readonly byteLength: number;
}

/** Fails, with the given message, for anything but a file. */
export async function openStagedFile(path: string, unsafeMessage: string): Promise<StagedFile> {
  const handle = await open(path, constants.O_RDONLY | NO_FOLLOW);
  try {
    const status = await handle.stat();
    if (!status.isFile()) throw new Error(unsafeMessage);
    return { handle, byteLength: status.size, [Symbol.asyncDispose]: () => handle.close() };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

/** Answers the directory's real path. */
export async function assertContainedDirectory(root: string, path: string): Promise<string> {
  assertBelow(resolve(root), resolve(path), "Generated-audio staging directory escaped its root");
  if (!isRealDirectory(await lstat(path))) throw new Error("Generated-audio staging directory is unsafe");
  const [realRoot, realPath] = await Promise.all([realpath(root), realpath(path)]);
  assertBelow(realRoot, realPath, "Generated-audio staging directory escaped its root");
  return realPath;
}

/** Removes whatever has this path. A link goes, and what it leads to stays. */
export async function removeEntry(root: string, path: string): Promise<void> {
  const escaped = "Generated-audio cleanup path escaped its root";
  if (resolve(path) === resolve(root)) throw new Error(escaped);
  assertBelow(resolve(root), resolve(path), escaped);
  const status = await lstat(path).catch(unlessMissing);
  if (!status) return;
  await assertContainedDirectory(root, root);
  if (!isRealDirectory(status)) return unlink(path);
  await rm(await assertContainedDirectory(root, path), { recursive: true, force: true });
}

/** `lstat` says of a link that it is no directory. */
export const isRealDirectory = (status: Stats): boolean => status.isDirectory();

function assertBelow(root: string, path: string, message: string): void {
  if (!isPathContainedInRoot(root, path)) throw new Error(message);
}

function unlessMissing(error: NodeJS.ErrnoException): null {
  if (error.code === "ENOENT") return null;
  throw error;
}
