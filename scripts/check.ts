// Types, lint, import directions and licences, side by side: meant to be run while writing.
import { spawn } from "node:child_process";
import { findForbiddenImports } from "./check-imports.ts";
import { areNoticesCurrent } from "./makeNotices.ts";

/**
 * Resolves to false on failure and doesn't reject, so that Promise.all waits for every check.
 * Output is held back and shown in one piece, only when the command fails.
 */
function run(label: string, command: string, ...args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    // On Windows, npm's commands are .cmd files, which need a shell.
    const child = spawn(command, args, { stdio: ["ignore", "pipe", "pipe"], shell: process.platform === "win32" });
    let output = "";
    child.stdout.on("data", (data) => (output += data));
    child.stderr.on("data", (data) => (output += data));
    child.on("error", (error) => (output += `${error.message}\n`));
    // Unlike "exit", "close" comes after both pipes have ended, so the output is complete.
    child.on("close", (code) => {
      if (code !== 0) console.error(`${label}:\n${output}`);
      resolve(code === 0);
    });
  });
}

const projects = ["tsconfig.packages.json", "tsconfig.json", "tsconfig.page.json", "tsconfig.page-tests.json"];
const results = await Promise.all([
  ...projects.map((project) => {
    // What was found in order is looked at again only where something has changed.
    const known = `node_modules/.cache/types/${project}.tsbuildinfo`;
    // Each project has its own file, as the compilers run at the same time and would overwrite
    // each other's state.
    return run(`Types (${project})`, "tsc", "--project", project, "--incremental", "--tsBuildInfoFile", known);
  }),
  run("Lint", "biome", "check", "--error-on-warnings", "--max-diagnostics=50"),
]);

/**
 * This and the notices are checked synchronously in this process, after the commands have ended.
 */
const faults = findForbiddenImports();
if (faults.length) console.error(`Imports:\n${faults.join("\n")}\n`);

const hasNotices = areNoticesCurrent();
if (!hasNotices) console.error("The packages have changed: run `node scripts/makeNotices.ts`.");

const passed = results.every(Boolean) && faults.length === 0 && hasNotices;
console.log(passed ? "Types, lint and imports are in order." : "Some checks failed.");
process.exit(passed ? 0 : 1);
