import { AUDIO_IO_SAMPLE_RATES, type AudioDeviceInfo, type OpenedDevice } from "@corvane/agent/audioEngine";
import type { CardKind, SoundCards } from "./soundCards.ts";

/** Whatever the system plays through, or listens to, right now. */
export const SYSTEM_ID = "default";
export const SYSTEM_NAMES = { output: "Current system output", input: "Current system input" };

/** What there is to choose from. `open` is what plays already. */
export async function listDevices(
  cards: SoundCards,
  kind: CardKind,
  open: OpenedDevice | undefined,
): Promise<AudioDeviceInfo[]> {
  const names = (await cards.list()).filter((card) => card.kind === kind).map(({ id }) => id);
  const describe = (id: string, name: string): AudioDeviceInfo => ({
    id,
    name,
    isDefault: id === SYSTEM_ID,
    // The cards don't say. Any of these may be asked for, and what comes of it is reported.
    supportedSampleRates: [...AUDIO_IO_SAMPLE_RATES],
    currentSampleRate: kind === "output" && open?.deviceId === id ? open.sampleRate : null,
  });
  if (names.length === 0) return [];
  return [describe(SYSTEM_ID, SYSTEM_NAMES[kind]), ...names.map((name) => describe(name, name))];
}
