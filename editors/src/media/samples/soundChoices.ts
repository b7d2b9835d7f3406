// What a user chooses for a track's sound may take a while to arrive: a preset with samples, a dropped file. What
// arrives after something newer was chosen must not take its place, from whichever view that was.

import { sessionStore } from "@corvane/page/session";

export interface SoundChoice {
  /** To be asked once, when it has arrived: whether it may still be heard. In another project it may not. */
  settle(): boolean;
  /** Nothing came of it, so it stands in nobody's way. */
  withdraw(): void;
}

interface PendingChoice {
  readonly slot: string | null;
}

const choicesByTrack = new Map<string, readonly PendingChoice[]>();

/** A sample is for one slot of the track's instrument; without a slot, the choice is for the whole sound. */
export function beginSoundChoice(trackId: string, slot: string | null = null): SoundChoice {
  const choice: PendingChoice = { slot };
  const { projectId } = sessionStore.getState();
  const choices = () => choicesByTrack.get(trackId) ?? [];
  const keep = (isKept: (other: PendingChoice, index: number) => boolean) =>
    choicesByTrack.set(trackId, choices().filter(isKept));
  choicesByTrack.set(trackId, [...choices(), choice]);
  return {
    settle() {
      const place = choices().indexOf(choice);
      const isOutdated = choices()
        .slice(place + 1)
        .some((newer) => newer.slot === null || slot === null || newer.slot === slot);
      // What this one has replaced need not be known any more.
      if (!isOutdated) keep((other, index) => index >= place || (slot !== null && other.slot !== slot));
      return !isOutdated && sessionStore.getState().projectId === projectId;
    },
    withdraw: () => void keep((other) => other !== choice),
  };
}
