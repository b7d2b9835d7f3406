import { spawn } from "node:child_process";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

// A thread reads hundreds of small modules when it starts. In one file they take half the time.

/** Beside a bundle: what it was made of. */
export interface BundleParts {
  readonly files: readonly { readonly path: string; readonly size: number; readonly modifiedMs: number }[];
}

/** Set by the program's launcher. Without it, threads read their modules one by one. */
const folder = process.env.RAVO_AUDIO_HOST_BUNDLES;

/** The system and the studio have enough to do when they start. */
const MAKE_AFTER_MS = 10_000;

const making = new Set<string>();

/**
 * The file to start a thread from: the bundle with all its modules, if that is there and up to date, else its own
 * module.
 */
export function threadFile(module: URL): URL {
  if (!folder) return module;
  const source = fileURLToPath(module);
  const bundle = join(folder, `${source.split(/[\\/]/).at(-1)}.mjs`);
  if (isUpToDate(bundle)) return pathToFileURL(bundle);
  if (!making.has(source)) {
    making.add(source);
    setTimeout(() => make(source, bundle), MAKE_AFTER_MS).unref();
  }
  return module;
}

function isUpToDate(bundle: string): boolean {
  try {
    const { files }: BundleParts = JSON.parse(readFileSync(`${bundle}.json`, "utf8"));
    return files.every(({ path, size, modifiedMs }) => {
      const found = statSync(path);
      return found.size === size && found.mtimeMs === modifiedMs;
    });
  } catch {
    return false;
  }
}

/**
 * Makes the bundle for the next start. If that fails, for instance because the folder belongs to somebody else, nothing
 * is lost. The bundler keeps 80 MB for as long as its process runs, so it gets a process of its own.
 */
function make(source: string, bundle: string) {
  const maker = fileURLToPath(new URL("./makeBundle.ts", import.meta.url));
  const options = { stdio: "ignore", windowsHide: true } as const;
  const child = spawn(process.execPath, [maker, source, bundle], options).on("error", () => {});
  child.unref();
  // The bundler must not outlive this program.
  process.once("exit", () => child.kill());
}
