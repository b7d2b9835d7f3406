import { parseMeterInfo, reencodeRavoscriptForTimeSignature } from "@corvane/midi-shared";
import type { EngineProjectSnapshot, HistoryMeter } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";

/** Where a mutation's entry in the operation log keeps the meter on its two sides. */
export const HISTORY_METER_METADATA_KEY = "__historyMeter";

type Metadata = Readonly<Record<string, unknown>>;

/** One text for each time signature, however it was typed. */
export function normalizeHistoryMeter(timeSignature: string | null | undefined): string {
  return parseMeterInfo(timeSignature).timeSignature;
}

export function historyMeterOf(before: EngineProjectSnapshot, after: EngineProjectSnapshot): HistoryMeter {
  return {
    before: normalizeHistoryMeter(before.project.timeSignature),
    after: normalizeHistoryMeter(after.project.timeSignature),
  };
}

export function withHistoryMeter(metadata: Metadata | undefined, meter: HistoryMeter): Metadata {
  return { ...metadata, [HISTORY_METER_METADATA_KEY]: meter };
}

export function readHistoryMeter(metadata: Metadata | undefined): HistoryMeter | undefined {
  const stored = metadata?.[HISTORY_METER_METADATA_KEY];
  if (!isRecord(stored)) return undefined;
  const { before, after } = stored;
  return typeof before === "string" && typeof after === "string" ? { before, after } : undefined;
}

/** The notes as they are written in another meter, each at its beat. */
export function reencodeNotes(ravoscript: string, from: string, to: string): string {
  const hasNotes = from !== to && ravoscript.trim() !== "";
  return hasNotes ? reencodeRavoscriptForTimeSignature(ravoscript, from, to) : ravoscript;
}
