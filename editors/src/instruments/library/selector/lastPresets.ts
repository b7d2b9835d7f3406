import type { DeviceKind } from "@corvane/sound-catalog";
import { readStoredRecord, storeText } from "../../storedAnswers.ts";

const STORAGE_KEY = "ravo:last-preset-by-device";

/** What the user chose last for a device of this kind, on whichever track. */
export const readLastPreset = (deviceKind: DeviceKind): unknown => readStoredRecord(STORAGE_KEY)[deviceKind];

export function rememberLastPreset(deviceKind: DeviceKind, presetId: string): void {
  storeText(STORAGE_KEY, JSON.stringify({ ...readStoredRecord(STORAGE_KEY), [deviceKind]: presetId }));
}
