/** What a list has rendered for one row. */
export interface RowSlot {
  readonly id: number;
  readonly trackId: string;
  /** It may hold something that belongs to this track: an open menu, a gesture, a download that is under way. */
  readonly isTouched: boolean;
}

/** They wait out of view for the next rows, which mostly come one by one. */
const SPARE_SLOTS = 3;

/**
 * Gives the slots of rows that have left the view to those that come: to show another track in them takes half the time
 * that a new row takes. Answers the same slots when nothing changes.
 */
export function fillRowSlots(
  slots: readonly RowSlot[],
  wanted: readonly string[],
  isThere: (trackId: string) => boolean,
): readonly RowSlot[] {
  const [shown, needed] = [new Set(slots.map(({ trackId }) => trackId)), new Set(wanted)];
  const coming = wanted.filter((trackId) => !shown.has(trackId));
  let spare = 0;
  let hasChanged = coming.length > 0;
  const kept = slots.flatMap((slot) => {
    if (needed.has(slot.trackId)) return slot;
    if (!slot.isTouched) {
      const trackId = coming.shift();
      if (trackId !== undefined) return { ...slot, trackId };
      if (isThere(slot.trackId) && spare < SPARE_SLOTS) {
        spare += 1;
        return slot;
      }
    }
    hasChanged = true;
    return [];
  });
  if (!hasChanged) return slots;
  const firstNew = Math.max(-1, ...slots.map(({ id }) => id)) + 1;
  return [...kept, ...coming.map((trackId, index) => ({ id: firstNew + index, trackId, isTouched: false }))];
}
