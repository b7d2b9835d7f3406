/*
 * Reads and changes the user's sound settings through the page's bridge, and lists the devices.
 * Answers pass through one unwrapping step, which makes null of a missing bridge, a refusal or
 * absent data; the device lists turn that into an empty list. A bridge call that rejects isn't
 * caught here, so its error reaches the caller.
 */
import type { AudioDeviceInfo, AudioIoPreferences, AudioSidecarIpcResult } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { isFiniteNumber, isRecord } from "@corvane/sound-catalog";

// Which sound devices there are, and which of them the user wants. All of it lies with the main process.

const audioHostBridge = () => desktopBridge()?.audioSidecar ?? null;

/**
 * Looks the bridge up anew on each call, so the answer follows the page's present state.
 */
export const hasAudioHostBridge = (): boolean => audioHostBridge() !== null;

export async function listAudioOutputDevices(): Promise<AudioDeviceInfo[]> {
  return devicesOf(await audioHostBridge()?.listOutputDevices());
}

export async function listAudioInputDevices(): Promise<AudioDeviceInfo[]> {
  return devicesOf(await audioHostBridge()?.listInputDevices());
}

/**
 * Null means that nothing could be read, not that the user has chosen nothing.
 */
export async function loadAudioIoPreferences(): Promise<AudioIoPreferences | null> {
  return dataOf(await audioHostBridge()?.getAudioIoPreferences());
}

/** Answers all preferences, as they are after the change. */
export async function saveAudioIoPreferences(patch: Partial<AudioIoPreferences>): Promise<AudioIoPreferences | null> {
  return dataOf(await audioHostBridge()?.setAudioIoPreferences(patch));
}

export interface OutputIoPreferences extends Pick<AudioIoPreferences, "bufferFrames" | "sampleRate"> {
  deviceId: AudioIoPreferences["outputDeviceId"];
}

/**
 * The output's share of the preferences, with the device under the shorter name. A null field
 * inside it is passed on as it is.
 */
export async function readOutputIoPreferences(): Promise<OutputIoPreferences | null> {
  const preferences = await loadAudioIoPreferences();
  if (!preferences) return null;
  const { outputDeviceId: deviceId, bufferFrames, sampleRate } = preferences;
  return { deviceId, bufferFrames, sampleRate };
}

/** Null for an entry that names no device. */
export function readAudioDeviceRecord(value: unknown): AudioDeviceInfo | null {
  if (!isRecord(value) || typeof value.id !== "string" || typeof value.name !== "string") return null;
  const { id, name, isDefault, supportedSampleRates, currentSampleRate } = value;
  // Only a true boolean marks the default device: the text "true" gives false. Rates that aren't
  // finite numbers are dropped one by one, so [48000, "fast"] leaves [48000].
  return {
    id,
    name,
    isDefault: isDefault === true,
    supportedSampleRates: Array.isArray(supportedSampleRates) ? supportedSampleRates.filter(isFiniteNumber) : [],
    currentSampleRate: isFiniteNumber(currentSampleRate) ? currentSampleRate : null,
  };
}

function devicesOf(result: AudioSidecarIpcResult | undefined): AudioDeviceInfo[] {
  const answer = dataOf(result);
  // An answer of another shape reads as no devices, and one bad entry doesn't cost the others.
  if (!isRecord(answer) || !Array.isArray(answer.devices)) return [];
  return answer.devices.map(readAudioDeviceRecord).filter((device) => device !== null);
}

const dataOf = <Data>(result: AudioSidecarIpcResult<Data> | undefined): Data | null =>
  result?.ok ? (result.data ?? null) : null;
