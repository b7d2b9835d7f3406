// Builds the studio when its sources have changed, and then becomes it.
import { existsSync } from "node:fs";
import { getCompileCacheDir } from "node:module";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { buildPage } from "./buildPage.ts";
import { buildPrograms } from "./buildPrograms.ts";
import { endWithNpm } from "./endWithNpm.ts";

// A link or a file that is opened from elsewhere starts the studio in another folder.
process.chdir(join(import.meta.dirname, ".."));
buildPage();
const { studio, service } = buildPrograms();
endWithNpm();

// The service and the audio host keep their compiled code where this program does.
const compiled = getCompileCacheDir();
if (compiled) process.env.NODE_COMPILE_CACHE ??= dirname(compiled);

// npm has left the folder in which the user named a file.
const startFolder = process.env.INIT_CWD ?? process.cwd();
const args = process.argv.slice(2).map((arg) => {
  const path = resolve(startFolder, arg);
  return !arg.startsWith("-") && existsSync(path) ? path : arg;
});
process.argv.splice(2, args.length, ...args);

// The hosted service in small runs beside the studio, unless another one is named.
const isServiceNamed = Boolean(process.env.AGENT_API_BASE_URL || process.env.RAVO_API_BASE_URL);
if (!isServiceNamed) process.env.RAVO_LOCAL_SERVICE = service;

await import(pathToFileURL(studio).href);
