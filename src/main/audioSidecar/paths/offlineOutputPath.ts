import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { confinePath, type PathPolicy } from "./confinement.ts";

/** What the audio host renders and decodes. Nothing in it outlives the studio's next start. */
export const OFFLINE_RENDER_DIR_NAME = "audio-offline-renders";

export class OfflineOutputPathError extends Error {
  override readonly name = "OfflineOutputPathError";
}

const POLICY: PathPolicy = { subject: "offline output path", PathError: OfflineOutputPathError };

export function resolveOfflineOutputAllowedRoots(userDataPath: string): string[] {
  return [resolve(userDataPath, OFFLINE_RENDER_DIR_NAME)];
}

/** The file's real path, which is the one to use. */
export function assertOfflineOutputPathAllowed(path: string, roots: readonly string[]): string {
  return confinePath(path, roots, POLICY);
}

/** A new name; the file is made by whoever writes it. The start-up sweep knows these prefixes. */
export function allocateOfflineRenderOutputPath(
  userDataPath: string,
  { prefix = "render", extension = "wav" }: { prefix?: "render" | "listening" | "export"; extension?: string } = {},
): string {
  const roots = resolveOfflineOutputAllowedRoots(userDataPath);
  mkdirSync(roots[0], { recursive: true });
  return assertOfflineOutputPathAllowed(join(roots[0], `${prefix}-${randomUUID()}.${extension}`), roots);
}
