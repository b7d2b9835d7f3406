// Standard error is for people: the studio takes a line with "info" for information, any other for an error.

export function logInfo(message: string): void {
  process.stderr.write(`[ravo-audio-host][info] ${oneLine(message)}\n`);
}

export function logError(message: string): void {
  process.stderr.write(`[ravo-audio-host][error] ${oneLine(message)}\n`);
}

function oneLine(message: string): string {
  return message.replaceAll(/\s*\n\s*/g, " ");
}
