import { statfsSync } from "node:fs";
import { errorMessage } from "@corvane/sound-catalog";

export const FAILURE_TITLE = "Corvane Studio could not start";

interface StartupFailure {
  error: unknown;
  userDataPath: string;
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

const whatFailed = ({ error, userDataPath }: StartupFailure): string[] => [
  `Error: ${errorMessage(error)}`,
  `Data folder: ${userDataPath}`,
  isFull(userDataPath)
    ? "The disk with this folder is full. Make room on it, then open Corvane Studio again."
    : "If the error names this folder, check that it exists and that security software or folder protection lets " +
      "Corvane Studio write to it, then open Corvane Studio again.",
];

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

const paragraphs = (texts: string[]): string => texts.join("\n\n");
