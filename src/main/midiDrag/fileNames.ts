import { existsSync } from "node:fs";
import { join } from "node:path";

/** What no file name may hold on some system. */
export const FORBIDDEN_CHARACTERS = /[<>:"/\\|?*\u0000-\u001f]+/g;

const MOST_NAMESAKES = 999;

/** A name that a file can have on every system. */
export function sanitizeFileNameForFs(name: string): string {
  return name.replace(FORBIDDEN_CHARACTERS, "").replace(/\s+/g, " ").trim().replace(/\.+$/, "") || "file";
}

/** The path of a file that isn't there yet: "Bass.mid", else "Bass (2).mid" and so on. */
export function ensureUniquePath(folder: string, fileName: string): string {
  const [, base, extension] = /^(.*?)(\.[^.]*)?$/.exec(fileName)!;
  for (let number = 1; number <= MOST_NAMESAKES; number += 1) {
    const path = join(folder, number === 1 ? fileName : `${base} (${number})${extension ?? ""}`);
    if (!existsSync(path)) return path;
  }
  throw new Error(`There are already ${MOST_NAMESAKES} files called "${fileName}" in this folder.`);
}
