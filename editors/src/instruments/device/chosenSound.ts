import type { HistoryGesture } from "@corvane/page/project/core";
import type { DeviceUpdates } from "@corvane/page/project/read";
import type { DeviceKind, TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";

/** What a track gets when a sound is chosen for it. `persistDeviceEdit` takes it as it is. */
export interface ChosenSound {
  readonly presetId: string;
  readonly deviceKind?: DeviceKind;
  readonly instrumentSource?: TrackInstrumentSourceUpdate;
}

/**
 * Gives a track another sound, or changes the one that it has. Ends when the track has it. What had to be fetched first
 * comes with the gesture in whose place it is undone.
 */
export type ChangeSound = (change: DeviceUpdates, gesture?: HistoryGesture) => Promise<unknown>;
