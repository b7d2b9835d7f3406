import { type DeviceKind, isRecord } from "@corvane/sound-catalog";
import { readStoredText, storeText } from "../../storedAnswers.ts";

const STORAGE_KEY = "ravo:last-preset-by-device";

/** What the user chose last for a device of this kind, on whichever track. */
export const readLastPreset = (deviceKind: DeviceKind): unknown => readAll()[deviceKind];

export function rememberLastPreset(deviceKind: DeviceKind, presetId: string): void {
  storeText(STORAGE_KEY, JSON.stringify({ ...readAll(), [deviceKind]: presetId }));
}

function readAll(): Readonly<Record<string, unknown>> {
  try {
    const stored: unknown = JSON.parse(readStoredText(STORAGE_KEY) ?? "null");
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}
