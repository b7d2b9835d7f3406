// A sound may take a while to arrive: its samples are copied into the project first. Only what was chosen last for a track
// may change it, from whichever view it was chosen.

import { sessionStore } from "@corvane/page/session";
import type { DeviceKind, TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";

/** What a track gets when a sound is chosen for it. `persistDeviceEdit` takes it as it is. */
export interface SoundChoice {
  readonly presetId: string;
  readonly deviceKind?: DeviceKind;
  readonly instrumentSource?: TrackInstrumentSourceUpdate;
}

const newestChoices = new Map<string, symbol>();

/** Answers how to find out, after every wait, whether the choice still counts. */
export function beginSoundChoice(trackId: string): () => boolean {
  const choice = Symbol(trackId);
  const { projectId } = sessionStore.getState();
  newestChoices.set(trackId, choice);
  return () => newestChoices.get(trackId) === choice && sessionStore.getState().projectId === projectId;
}
