import { existsSync, rmSync, writeFileSync } from "node:fs";
import type { ServiceDatabase } from "./openDatabase.ts";

const SPARE_BYTES = 128 * 1024;

const spareFileOf = ({ name }: ServiceDatabase): string => `${name}.spare`;

/** Said by the database, or by the system for any other file. */
const FULL_CODES = new Set<unknown>(["SQLITE_FULL", "ENOSPC", "EDQUOT"]);

export const isDiskFull = (error: unknown): boolean => FULL_CODES.has((error as { code?: unknown } | undefined)?.code);

const READ_ONLY_CODE = /^(SQLITE_READONLY.*|EROFS|EACCES|EPERM)$/;

export const isWriteRefused = (error: unknown): boolean =>
  READ_ONLY_CODE.test(String((error as { code?: unknown } | undefined)?.code));

/** Holds a little of the disk for what has to be written on a full one, too. */
export function holdSpareRoom(db: ServiceDatabase): void {
  if (db.memory || existsSync(spareFileOf(db))) return;
  try {
    writeFileSync(spareFileOf(db), Buffer.alloc(SPARE_BYTES, 1));
  } catch (error) {
    rmSync(spareFileOf(db), { force: true });
    console.warn("No room is held for a full disk:", error);
  }
}

/** Answers whether the work found room. */
export function writeWithSpareRoom(db: ServiceDatabase, work: () => void): boolean {
  for (const makesRoom of [true, false]) {
    try {
      work();
      return true;
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      if (makesRoom) rmSync(spareFileOf(db), { force: true });
    }
  }
  return false;
}
