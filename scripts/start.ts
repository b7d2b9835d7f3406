// Builds the page when its sources have changed, and then becomes the studio.
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { buildPage } from "./buildPage.ts";

// A link or a file that is opened from elsewhere starts the studio in another folder.
process.chdir(join(import.meta.dirname, ".."));
buildPage();

// npm has left the folder in which the user named a file.
const startFolder = process.env.INIT_CWD ?? process.cwd();
const args = process.argv.slice(2).map((arg) => {
  const path = resolve(startFolder, arg);
  return !arg.startsWith("-") && existsSync(path) ? path : arg;
});
process.argv.splice(2, args.length, ...args);

await import("../src/main/main.ts");
