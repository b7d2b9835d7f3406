// Builds the page when its sources have changed, and then becomes the studio.
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { buildPage } from "./buildPage.ts";
import { endWithNpm } from "./endWithNpm.ts";

// A link or a file that is opened from elsewhere starts the studio in another folder.
process.chdir(join(import.meta.dirname, ".."));
buildPage();
endWithNpm();

// npm has left the folder in which the user named a file.
const startFolder = process.env.INIT_CWD ?? process.cwd();
const args = process.argv.slice(2).map((arg) => {
  const path = resolve(startFolder, arg);
  return !arg.startsWith("-") && existsSync(path) ? path : arg;
});
process.argv.splice(2, args.length, ...args);

// The hosted service in small runs beside the studio, unless another one is named.
const isServiceNamed = Boolean(process.env.AGENT_API_BASE_URL || process.env.RAVO_API_BASE_URL);
const service = resolve("service", "src", "main.ts");
if (!isServiceNamed && existsSync(service)) process.env.RAVO_LOCAL_SERVICE = service;

await import("../src/main/main.ts");
