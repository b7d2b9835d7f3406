import { isRecord } from "@corvane/sound-catalog";

// How all cards read a tool's result, which an older program may have written.

export type ResultData = Readonly<Record<string, unknown>>;

export const recordOf = (value: unknown): ResultData | undefined => (isRecord(value) ? value : undefined);

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/** Undefined when there is nothing to read in it. */
export const presentText = (value: unknown): string | undefined =>
  (typeof value === "string" && value.trim()) || undefined;

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

/** "1 track", "2 tracks". */
export const countOf = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? "" : "s"}`;

/** The same for every mention of a track, so that it counts once. */
export function trackKeyOf(value: unknown): string | undefined {
  const record = recordOf(value);
  return presentText(record?.trackId) ?? presentText(record?.trackName) ?? presentText(record?.name);
}

export function clipKeyOf(value: unknown): string | undefined {
  const record = recordOf(value);
  const clipName = presentText(record?.clipName) ?? presentText(record?.name);
  const trackName = presentText(record?.trackName);
  return clipName && trackName ? `${trackName}/${clipName}` : clipName;
}

/** A result of a tool. An older one may hold anything, also a status that is no longer given. */
export const envelopeOf = (output: unknown): (ResultData & { readonly status: string }) | undefined => {
  const record = recordOf(output);
  return typeof record?.status === "string" ? (record as ResultData & { readonly status: string }) : undefined;
};
