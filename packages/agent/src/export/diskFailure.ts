const FULL = "The disk is full, so nothing was exported. Free some space, or choose a folder on another disk.";
const READ_ONLY = "The chosen folder can't be written to. Choose another one.";
const GONE =
  "The chosen folder is no longer there, so nothing was exported. Connect its disk again, or choose another folder.";
const TOO_LONG = "The name is too long, so nothing was exported. Export again, and choose a shorter one.";

const MESSAGES = new Map([
  ["ENOSPC", FULL],
  ["EDQUOT", FULL],
  ["ENOENT", GONE],
  ["EROFS", READ_ONLY],
  ["EACCES", READ_ONLY],
  ["EPERM", READ_ONLY],
  ["ENAMETOOLONG", TOO_LONG],
]);

/** For the user, where they can do something about a file that couldn't be written; by the system's code. */
export const diskFailureMessage = (code: string | undefined): string | undefined => MESSAGES.get(code ?? "");
