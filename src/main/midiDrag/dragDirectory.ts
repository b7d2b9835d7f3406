import { chmodSync, lstatSync, mkdirSync } from "node:fs";

/** The temporary folder is everybody's: what stands there under our name may have been put there by someone else. */
export function prepareDragDirectory(directory: string): void {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const entry = lstatSync(directory);
  const isOurs = process.getuid === undefined || entry.uid === process.getuid();
  if (!entry.isDirectory() || !isOurs) throw new Error(`"${directory}" is not a folder of this user's own.`);
  chmodSync(directory, 0o700);
}
