/*
 * Finds the imports in a source text with a pattern and judges each by its target. Relative ones
 * must stay inside their room; others must follow the order in ROOMS and be declared in a
 * package.json. The manifests are read once, on loading, relative to the working folder, so that
 * must be the root of the checkout.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
// As git names files, also on Windows.
import { join, normalize } from "node:path/posix";
import { ROOMS, roomOf } from "./rooms.ts";

/**
 * The first half takes static imports and re-exports, also over several lines, but stops at a
 * quote or semicolon; the second takes import() with a literal path.
 */
const IMPORT = /^\s*(?:import|export)\s(?:[^"'`;]*?\sfrom\s+)?["']([^"']+)["']|\bimport\(\s*["']([^"']+)["']\s*\)/gm;

interface Manifest {
  name: string;
  dependencies?: Record<string, string>;
  devDependencies?: Record<string, string>;
}

const manifest = (path: string): Manifest => JSON.parse(readFileSync(path, "utf8"));

/** Every import in the tree that goes against the order of the rooms, a line each. */
export function findForbiddenImports(): string[] {
  // Tracked and new files, without ignored ones. Git still lists a tracked file that was deleted
  // from the disk, hence existsSync below.
  const files = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "*.ts", "*.tsx", "*.mjs"], {
    encoding: "utf8",
  });
  return files
    .split("\n")
    .filter((file) => file && existsSync(file))
    .flatMap((file) => forbiddenImports(file, readFileSync(file, "utf8")));
}

const manifests = new Map(
  Object.keys(ROOMS)
    .filter((room) => existsSync(join(room, "package.json")))
    .map((room) => [room, manifest(join(room, "package.json"))]),
);
const roomByName = new Map([...manifests].map(([room, { name }]) => [name, room]));
const tools = manifest("package.json").devDependencies ?? {};

export function forbiddenImports(file: string, source: string): string[] {
  const room = roomOf(file);
  if (!room) return [];
  const forTests = /\.test\.tsx?$|\/testing\/|\/bench\//.test(file);
  const { dependencies, devDependencies } = manifests.get(room) ?? {};
  // Tests and benchmarks may also use the development packages of the room and of the root.
  const declared = { ...dependencies, ...(forTests && { ...tools, ...devDependencies }) };
  return Array.from(source.matchAll(IMPORT), ([, from, dynamic]) => from ?? dynamic)
    .map((target) => (target.startsWith(".") ? leavesRoom(room, file, target) : breaksOrder(room, target, declared)))
    .filter((fault) => fault !== undefined)
    .map((fault) => `${file}: ${fault}`);
}

function leavesRoom(room: string, file: string, target: string): string | undefined {
  // From packages/midi-shared/src/a.ts, "../../project-ops/src/a.ts" becomes
  // packages/project-ops/src/a.ts, which is outside the room.
  if (normalize(join(file, "..", target)).startsWith(`${room}/`)) return undefined;
  return `"${target}" reaches out of ${room}/; import another room by its package name`;
}

function breaksOrder(room: string, target: string, declared: Record<string, string>): string | undefined {
  if (target.startsWith("node:") || builtinModules.includes(target)) return undefined;
  const name = target.split("/", target.startsWith("@") ? 2 : 1).join("/");
  const other = roomByName.get(name);
  if (other && other !== room && !ROOMS[room].includes(other)) {
    const may = ROOMS[room].length ? `only ${ROOMS[room].join(", ")}` : "no other room";
    return `${room}/ may not import ${other}/: imports go up the list of rooms, never down (${room}/ may import ${may})`;
  }
  if (!(name in declared)) return `"${name}" is not among the dependencies in ${room}/package.json`;
  return undefined;
}
