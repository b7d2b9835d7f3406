import { accessSync, constants, existsSync, globSync, readlinkSync, statfsSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage } from "@corvane/sound-catalog";

export const FAILURE_TITLE = "Corvane Studio could not start";

interface StartupFailure {
  error: unknown;
  userDataPath: string;
  /** What the folder holds, where that isn't everything. */
  content?: string;
}

export const startupFailureMessage = (failure: StartupFailure): string => paragraphs(whatFailed(failure));

export const startupUpdateMessage = (failure: StartupFailure, version: string): string =>
  paragraphs([
    ...whatFailed(failure),
    `Corvane Studio ${version} is available and may fix this. Install it now? ` +
      "Corvane Studio downloads the update, then restarts.",
  ]);

/** `siteUrl` is empty where no web site is set. */
export function startupUpdateFailedMessage(
  failure: StartupFailure,
  { version, installError, siteUrl }: { version: string; installError: unknown; siteUrl: string },
): string {
  const site = URL.parse(siteUrl)?.host;
  const advice = site ? ` Download the latest version from ${site}.` : "";
  return paragraphs([
    ...whatFailed(failure),
    `Corvane Studio ${version} could not be installed (${errorMessage(installError)}).${advice}`,
  ]);
}

function whatFailed({ error, userDataPath, content = "Everything you make is" }: StartupFailure): string[] {
  const deadLink = findDeadLink(userDataPath);
  if (deadLink) {
    return [
      `${content} kept in a folder that isn’t there now: ${deadLink}`,
      "If that is on a disk of its own, connect the disk, then open Corvane Studio again.",
    ];
  }
  // Such an error often says something else, such as that there is no such folder.
  const locked = isReadOnly(userDataPath) ? userDataPath : findReadOnlyDatabase(userDataPath);
  if (locked) {
    const kind = locked === userDataPath ? "folder" : "file";
    return [
      `${content} kept in a ${kind} that Corvane Studio may not write to: ${locked}`,
      `Check who may change this ${kind}, and that its disk isn’t write-protected, then open Corvane Studio again.`,
    ];
  }
  return [
    `Error: ${errorMessage(error)}`,
    `Data folder: ${userDataPath}`,
    isFull(userDataPath)
      ? "The disk with this folder is full. Make room on it, then open Corvane Studio again."
      : "If the error names this folder, check that it exists and that security software or folder protection lets " +
        "Corvane Studio write to it, then open Corvane Studio again.",
  ];
}

/** So much the studio needs for a start. What fails without it mostly doesn't say so. */
const NEEDED_BYTES = 1024 * 1024;

function isFull(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < NEEDED_BYTES;
  } catch {
    return false;
  }
}

/** Who moves the folder to another disk leaves a link in its place. */
function findDeadLink(folder: string): string | undefined {
  if (existsSync(folder) || dirname(folder) === folder) return undefined;
  try {
    return `${folder} leads to ${readlinkSync(folder)}`;
  } catch {
    return findDeadLink(dirname(folder));
  }
}

/** A folder that isn't there yet would be made in the nearest one that is. */
function isReadOnly(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return false;
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    return isMissing ? dirname(folder) !== folder && isReadOnly(dirname(folder)) : true;
  }
}

/** A studio that was once started as root leaves files that only root may change. */
const findReadOnlyDatabase = (folder: string): string | undefined =>
  globSync("*.db{,-wal,-shm}", { cwd: folder })
    .map((name) => join(folder, name))
    .find(isReadOnly);

const paragraphs = (texts: string[]): string => texts.join("\n\n");
