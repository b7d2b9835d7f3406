// Standard error is for people: the studio takes a line with "info" for information, any other for an error.

import { writeSync } from "node:fs";

const STANDARD_ERROR = 2;

export function logInfo(message: string): void {
  process.stderr.write(`[ravo-audio-host][info] ${oneLine(message)}\n`);
}

export function logError(message: string): void {
  process.stderr.write(`[ravo-audio-host][error] ${oneLine(message)}\n`);
}

// For threads that never come back to Node's own loop, which would write it down.

export function logInfoAtOnce(message: string): void {
  writeSync(STANDARD_ERROR, `[ravo-audio-host][info] ${oneLine(message)}\n`);
}

export function logErrorAtOnce(message: string): void {
  writeSync(STANDARD_ERROR, `[ravo-audio-host][error] ${oneLine(message)}\n`);
}

function oneLine(message: string): string {
  return message.replaceAll(/\s*\n\s*/g, " ");
}
