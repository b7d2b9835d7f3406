import type { Dirent, Stats } from "node:fs";
import { opendir, realpath, stat } from "node:fs/promises";
import { isAbsolute, join, win32 } from "node:path";
import { classifyFileBrowserFileName, type FileBrowserEntry } from "@corvane/agent";
import { resolvePathWithinRoot } from "../localProject/assetFiles/assetPaths.ts";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { FileBrowserError, folderDenied, isPermissionError } from "./fileBrowserError.ts";

// The page names a file by its folder's id and the way from there. Whatever it sends, and wherever links lead, nothing
// outside the folder is listed or opened.

/** The names on the way; none for the root itself. */
export function parseRelPath(relPath: string): string[] {
  if (relPath.includes("\0")) throw new FileBrowserError("path_escape", "relPath must not contain NUL");
  if (isAbsolute(relPath) || win32.isAbsolute(relPath)) {
    throw new FileBrowserError("path_escape", "relPath must not be absolute");
  }
  const segments = relPath.split("/").filter((segment) => segment !== "" && segment !== ".");
  for (const segment of segments) {
    if (segment === "..") throw new FileBrowserError("path_escape", 'relPath must not contain ".."');
    if (segment.includes("\\")) throw new FileBrowserError("path_escape", 'relPath must use "/" separators');
    if (segment.startsWith(".")) throw new FileBrowserError("not_found", "Path does not exist");
  }
  return segments;
}

/** Null when there is no folder that can be read. */
export async function realFolder(path: string): Promise<string | null> {
  try {
    const real = await realpath(path);
    await (await opendir(real)).close();
    return real;
  } catch {
    return null;
  }
}

export async function readRootStatus(path: string): Promise<"available" | "missing"> {
  return (await realFolder(path)) === null ? "missing" : "available";
}

/** Where the way from the root really leads. */
export async function resolveSegments(realRoot: string, segments: readonly string[]): Promise<string> {
  if (segments.length === 0) return realRoot;
  const target = await realpath(joinWithin(realRoot, segments)).catch((error) => {
    throw isPermissionError(error) ? folderDenied(error) : new FileBrowserError("not_found", "Path does not exist");
  });
  if (isPathContainedInRoot(realRoot, target)) return target;
  throw new FileBrowserError("path_escape", "Path escapes folder");
}

function joinWithin(realRoot: string, segments: readonly string[]): string {
  try {
    return resolvePathWithinRoot(realRoot, segments.join("/"));
  } catch (cause) {
    throw new FileBrowserError("path_escape", "Path escapes folder", { cause });
  }
}

/** Hidden, or with a name that can't be told from a way of several. */
export const isShownName = (name: string): boolean => !name.startsWith(".") && !name.includes("\\");

/** Null for what the page can do nothing with. */
export function toBrowserEntry(name: string, relPath: string, type: Dirent | Stats): FileBrowserEntry | null {
  if (type.isDirectory()) return { name, relPath, kind: "dir" };
  const kind = type.isFile() ? classifyFileBrowserFileName(name) : null;
  return kind && { name, relPath, kind };
}

/** As what a link is shown: by its own name, if it leads to something within the root. */
export async function classifySymlink(
  realRoot: string,
  realParent: string,
  name: string,
  relPath: string,
): Promise<FileBrowserEntry | null> {
  try {
    const target = await realpath(join(realParent, name));
    return isPathContainedInRoot(realRoot, target) ? toBrowserEntry(name, relPath, await stat(target)) : null;
  } catch {
    return null;
  }
}
