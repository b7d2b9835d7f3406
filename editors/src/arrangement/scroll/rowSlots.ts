/** A rendered row of a virtual list, which is reused for other rows as the list scrolls. */
export interface RowSlot {
  readonly id: number;
  readonly trackId: string;
  /**
   * The user has used this row, which may hold state of its track (an open menu, a gesture, a download): it isn't
   * reused.
   */
  readonly isTouched: boolean;
}

/** Slots that stay rendered out of view, to be reused for the next rows. */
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
