/*
 * Checks a source file and copies it under a random name into the staging folder. The caller owns
 * the copy and must dispose of it. A failed copy is removed here.
 */
import { randomUUID } from "node:crypto";
import { type FileHandle, mkdir, open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { openChecked, readBounded } from "./sources.ts";

export interface StagedFile {
  path: string;
  dispose(): Promise<void>;
}

/** Makes a private copy of a file, which nobody changes while it is imported. */
export async function stageSource(
  absolutePath: string,
  stagingDir: string,
  maxBytes: number,
  extension: string,
): Promise<StagedFile> {
  const { file } = await openChecked(absolutePath, maxBytes, "import");
  const path = join(stagingDir, `${randomUUID()}.${extension}`);
  // Swallows its errors, so a failed removal doesn't hide why the copy failed.
  const dispose = () => rm(path, { force: true }).catch(() => {});
  try {
    await stageCopy(file, path, maxBytes);
    return { path, dispose };
  } catch (error) {
    await dispose();
    throw error;
  } finally {
    await file.close();
  }
}

async function stageCopy(source: FileHandle, path: string, maxBytes: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  // "wx" refuses an existing file, and the handle closes before dispose can run.
  await using staged = await open(path, "wx", 0o600);
  await readBounded(source, maxBytes, (chunk) => staged.writeFile(chunk));
}
