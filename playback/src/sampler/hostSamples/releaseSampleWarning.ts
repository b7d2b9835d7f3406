import { pageLogger } from "@corvane/page/log";

const warned = new Set<string>();

/** Says it once for each sample: a note can do without the sound of its key going up. */
export function warnReleaseSampleUnavailable(key: string, failure: unknown): void {
  if (warned.has(key)) return;
  warned.add(key);
  pageLogger.warn(`[MultisampledInstrument] release sample ${key} is not available; notes play without it`, failure);
}
