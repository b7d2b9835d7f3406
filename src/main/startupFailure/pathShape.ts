/*
 * Describes a path by its form and by what exists of it. Kind and root come from the text alone,
 * by the rules of the given platform, not of the one that runs the code. The disk is only asked
 * through the probe passed in: first for the root, then for the path and its parents, going up.
 * One deadline covers all these questions.
 */
import { posix, win32 } from "node:path";
import { withinTimeout } from "./withinTimeout.ts";

export const PATH_PROBE_TIMEOUT_MS = 3000;

type PathKind = "posix" | "relative" | "extended" | "unc" | "drive";

/** Enough of a path to understand why it can't be used, and nothing of its text. */
interface PathShape {
  kind: PathKind;
  /** Null when there is no root, or when it didn't answer in time. */
  rootExists: boolean | null;
  /** How many folders at its end aren't there; null when that took too long to find out. */
  missingSegments: number | null;
  length: number;
  hasNonAscii: boolean;
  isOneDrive: boolean;
  isOutsideHome: boolean;
}

export type PathProbe = (path: string) => Promise<boolean>;

export interface PathSurroundings {
  platform: string;
  homeDirectory: string;
  exists: PathProbe;
}

export async function describePathShape(path: string, surroundings: PathSurroundings): Promise<PathShape> {
  const { platform, homeDirectory, exists } = surroundings;
  // Shared by all probes: if the root takes 2000 ms to answer, 1000 ms remain for the climb
  // through the parents.
  const deadline = Date.now() + PATH_PROBE_TIMEOUT_MS;
  const probe: TimedProbe = async (place) => {
    const timeLeft = deadline - Date.now();
    return timeLeft > 0 ? withinTimeout(exists(place), timeLeft) : null;
  };
  const root = pathRoot(path, platform);
  // The awaits run in this order. A root that doesn't answer uses up the time, so the count below
  // becomes null without another wait.
  return {
    kind: pathKind(path, platform),
    rootExists: root === null ? null : await probe(root),
    missingSegments: await countMissingSegments(path, platform, probe),
    length: path.length,
    hasNonAscii: /[^\x20-\x7e]/.test(path),
    isOneDrive: path.toLowerCase().includes("onedrive"),
    isOutsideHome: !homeDirectory || !isUnder(homeDirectory, path, platform),
  };
}

/** Windows takes what follows it as it stands, so a path can be longer than others. */
const EXTENDED_PREFIX = /^\\\\[?.]\\/;

export function pathKind(path: string, platform: string): PathKind {
  if (platform !== "win32") return path.startsWith("/") ? "posix" : "relative";
  // Must come before the next test, which would take \\?\ for a network path too.
  if (EXTENDED_PREFIX.test(path)) return "extended";
  if (/^[\\/]{2}[^\\/]/.test(path)) return "unc";
  return /^[a-z]:[\\/]/i.test(path) ? "drive" : "relative";
}

export function pathRoot(path: string, platform: string): string | null {
  switch (pathKind(path, platform)) {
    case "posix":
      return "/";
    case "drive":
      return `${path.slice(0, 2)}\\`;
    case "unc":
      return win32.parse(win32.normalize(path)).root || null;
    case "extended":
      return extendedRoot(path.replace(EXTENDED_PREFIX, ""));
    case "relative":
      return null;
  }
}

function extendedRoot(path: string): string | null {
  const share = /^unc\\([^\\]+)\\([^\\]+)/i.exec(path);
  // UNC\server\share\music becomes \\server\share\, the plain form of the same root.
  if (share) return `\\\\${share[1]}\\${share[2]}\\`;
  return /^[a-z]:/i.test(path) ? `${path.slice(0, 2)}\\` : null;
}

type TimedProbe = (path: string) => Promise<boolean | null>;

async function countMissingSegments(path: string, platform: string, probe: TimedProbe): Promise<number | null> {
  const { dirname } = platform === "win32" ? win32 : posix;
  let place = path;
  for (let missing = 0; ; missing += 1) {
    const exists = await probe(place);
    if (exists === null) return null;
    if (exists) return missing;
    const parent = dirname(place);
    // A root is its own parent, so the climb ends here and counts it as well: D:\Music without a
    // drive D: gives 2.
    if (parent === place) return missing + 1;
    place = parent;
  }
}

function isUnder(folder: string, path: string, platform: string): boolean {
  const isWindows = platform === "win32";
  const { relative, isAbsolute } = isWindows ? win32 : posix;
  const way = isWindows
    ? relative(folder.toLowerCase(), path.replace(EXTENDED_PREFIX, "").toLowerCase())
    : relative(folder, path);
  // A folder named "..data" is still inside, hence the separator after the dots. Between two
  // Windows drives the way is an absolute path, which means outside.
  return !/^\.\.([\\/]|$)/.test(way) && !isAbsolute(way);
}
