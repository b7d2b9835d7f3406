import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { isDatabaseGone } from "./databaseDamage.ts";
import { sqliteErrorCode } from "./sqliteErrors.ts";
import { getUserDataDirectory } from "./userDataDirectory.ts";

/** The last of each are the audio host's. */
const FULL_CODE = /^(SQLITE_FULL|ENOSPC|EDQUOT|disk_full)$/;
const READ_ONLY_CODE = /^(SQLITE_READONLY.*|EROFS|EACCES|EPERM|output_unavailable)$/;
const FULL = "Your disk is full, so this couldn’t be saved. Make room on it, then try again.";
const READ_ONLY =
  "The studio’s folder can’t be written to, so this couldn’t be saved. Check who may change it, then try again.";

const GONE =
  "The folder with your projects is gone, so this couldn’t be saved. If its disk was removed, connect it again, then restart the studio.";

const SENTENCES: readonly (readonly [code: RegExp, sentence: string])[] = [
  [FULL_CODE, FULL],
  [/^SQLITE_(CORRUPT|NOTADB)/, "The file that holds your projects is damaged, so this couldn’t be done."],
  [/^SQLITE_(IOERR|CANTOPEN)/, "Your disk doesn’t answer as it should, so this couldn’t be done. Please try again."],
];

/** What the disk refuses is no fault of the studio's, and only the user can mend it. Any other error stays as it is. */
export function withSentenceForPeople(error: unknown): unknown {
  const { code } = (error ?? {}) as { code?: unknown };
  const isRefused = isWriteRefused(error);
  const isGone = (isRefused || sqliteErrorCode(error) !== null) && isDatabaseGone();
  const sentence = isGone
    ? GONE
    : isRefused
      ? READ_ONLY
      : SENTENCES.find(([pattern]) => typeof code === "string" && pattern.test(code))?.[1];
  return sentence ? Object.assign(new Error(sentence, { cause: error }), { code }) : error;
}

/** The end of a sentence that says what couldn't be stored; null where that isn't the reason. */
export function whyNotStored(error: unknown): string | null {
  if (isDiskFull(error)) return "your disk is full. Make room on it, then try again.";
  if (!isWriteRefused(error)) return null;
  return isDatabaseGone()
    ? "the studio’s folder is gone. If its disk was removed, connect it again, then restart the studio."
    : "the studio’s folder can’t be written to. Check who may change it, then try again.";
}

/** The end of a sentence that says what couldn't be done with a file that the user has chosen; null for other reasons. */
export function whyNotRead(error: unknown): string | null {
  const { code, path } = (error ?? {}) as { code?: unknown; path?: unknown };
  if (typeof path !== "string" || isPathContainedInRoot(getUserDataDirectory(), path)) return null;
  if (code === "EACCES" || code === "EPERM")
    return "you may not open this file. Change its permissions, then try again.";
  if (code !== "ENOENT") return null;
  // Names from older systems can have letters in an encoding of their own: such files are listed, but not found.
  if (path.includes("\uFFFD")) return "its name has letters that can’t be read here. Rename the file, then try again.";
  return "this file is no longer there. If its disk was removed, connect it again.";
}

/** Wherever in the chain of causes it stands. */
export function isDiskFull(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code } = error as { code?: unknown };
  return (typeof code === "string" && FULL_CODE.test(code)) || isDiskFull(error.cause);
}

/**
 * Whether the studio's own folder can't be written to. Only by the error's own code: as a cause, it can also mean a program
 * that can't be started. Files of the user's that can't be read or written have the same codes, and paths elsewhere.
 */
export function isWriteRefused(error: unknown): boolean {
  const { code, syscall, path, dest = path } = (error ?? {}) as Record<string, unknown>;
  // Where a disk is read-only, a folder within a new one is said to have no place.
  const hasNoPlace = code === "ENOENT" && syscall === "mkdir";
  if (typeof code !== "string" || !(hasNoPlace || READ_ONLY_CODE.test(code))) return false;
  return typeof dest !== "string" || isPathContainedInRoot(getUserDataDirectory(), dest);
}
