// Puts a thread's modules into one file: node makeBundle.ts <module> <bundle>.
import { mkdirSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";
import { putFile } from "./files/putFile.ts";
import { RENDER_PRIORITY, setThreadPriority } from "./host/threads/threadPriority.ts";
import type { BundleParts } from "./threadFile.ts";

/** What is used of the bundler. */
interface Bundler {
  rolldown(options: {
    input: string;
    platform: "node";
    plugins: { name: string; transform(code: string, id: string): { code: string; map: null } | undefined }[];
  }): Promise<{
    generate(options: { format: "esm"; codeSplitting: false }): Promise<{
      output: readonly { readonly code: string; readonly moduleIds: readonly string[] }[];
    }>;
  }>;
}

/** It comes with the project's tools and isn't needed for the program to run. */
const BUNDLER: string = "rolldown";

const QUIET_MS = 60_000;

const [source, bundle] = process.argv.slice(2);

const startedAt = Date.now();
mkdirSync(dirname(bundle), { recursive: true });
setThreadPriority(RENDER_PRIORITY);
const { rolldown }: Bundler = await import(BUNDLER);
const made = await rolldown({
  input: source,
  platform: "node",
  plugins: [
    {
      name: "places",
      // Modules look for files beside themselves, not beside the bundle.
      transform(code, id) {
        if (!code.includes("import.meta.url")) return;
        return { code: code.replaceAll("import.meta.url", JSON.stringify(pathToFileURL(id).href)), map: null };
      },
    },
  ],
});
const [{ code, moduleIds }] = (await made.generate({ format: "esm", codeSplitting: false })).output;
const files = moduleIds
  .filter((path) => !path.startsWith("\0"))
  .map((path) => ({ path, size: statSync(path).size, modifiedMs: statSync(path).mtimeMs }));
// Somebody who works on the modules may have changed one of them since it was read.
if (files.every(({ modifiedMs }) => modifiedMs < startedAt - QUIET_MS)) {
  await putFile(bundle, code);
  // The bundle is used only once this list of its parts is there.
  await putFile(`${bundle}.json`, JSON.stringify({ files } satisfies BundleParts));
}
