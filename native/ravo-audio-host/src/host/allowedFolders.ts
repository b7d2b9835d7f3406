import { realpath } from "node:fs/promises";
import { basename, delimiter, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import {
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
} from "@corvane/agent/audioEngine";
import { invalidRequest } from "./hostError.ts";

/** Where the studio lets this program read samples and plans, and write what it renders and records. */
export interface AllowedFolders {
  samples: readonly string[];
  outputs: readonly string[];
  plans: readonly string[];
}

export function allowedFoldersOf(environment: NodeJS.ProcessEnv): AllowedFolders {
  const folders = (name: string) => (environment[name] ?? "").split(delimiter).filter((path) => path !== "");
  return {
    samples: folders(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV),
    outputs: folders(RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV),
    plans: folders(RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV),
  };
}

/** The file's real path, which is the one to open: a link could lead elsewhere by then. */
export async function allowedInput(path: string, folders: readonly string[]): Promise<string> {
  const file = await realpath(path).catch(() => {
    throw invalidRequest(`There is no file "${path}".`);
  });
  return await assertAllowed(path, file, folders);
}

/** The file needn't be there yet, but its folder must be. */
export async function allowedOutput(path: string, folders: readonly string[]): Promise<string> {
  const folder = await realpath(dirname(resolve(path))).catch(() => {
    throw invalidRequest(`There is no folder for "${path}".`);
  });
  return await assertAllowed(path, join(folder, basename(path)), folders);
}

async function assertAllowed(path: string, file: string, folders: readonly string[]): Promise<string> {
  for (const folder of folders) {
    const inside = relative(await realpath(folder).catch(() => resolve(folder)), file);
    // A name may begin with two dots.
    const isOutside = inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside);
    if (inside !== "" && !isOutside) return file;
  }
  throw invalidRequest(`"${path}" lies outside the folders that the audio host may use.`);
}
