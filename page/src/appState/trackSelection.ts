// Which tracks of the list are selected, as clicks and changes of the list make it.

export interface TrackListSelection {
  readonly orderedTrackIds: readonly string[];
  /**
   * Not necessarily in list order: a toggled or focused track is added at the end.
   */
  readonly selectedTrackIds: readonly string[];
  /** The track that editors show. */
  readonly focusedTrackId: string | null;
  /** Where a range begins. */
  readonly anchorId: string | null;
}

/**
 * With both held, shift wins.
 */
export interface SelectionModifiers {
  readonly shiftKey?: boolean;
  /** Ctrl, or Command on a Mac. */
  readonly toggleKey?: boolean;
}

/** The nearest selection that the list of tracks allows. */
export function normalizeTrackSelection(selection: TrackListSelection): TrackListSelection {
  const { orderedTrackIds } = selection;
  const listed = new Set(orderedTrackIds);
  const isListed = (id: string | null): id is string => id !== null && listed.has(id);
  const focusedTrackId = isListed(selection.focusedTrackId) ? selection.focusedTrackId : null;
  const surviving = selection.selectedTrackIds.filter(isListed);
  // The focused track always belongs to the selection. With a, b and c listed, a and x selected
  // and c focused, x is dropped and c added, which gives a, c.
  const selectedTrackIds =
    focusedTrackId === null || surviving.includes(focusedTrackId) ? surviving : [...surviving, focusedTrackId];
  // An anchor that is no longer selected moves to the focused track, or else to the first selected
  // one; it is null only when nothing is selected.
  const anchorId =
    selection.anchorId !== null && selectedTrackIds.includes(selection.anchorId)
      ? selection.anchorId
      : (focusedTrackId ?? selectedTrackIds[0] ?? null);
  return { orderedTrackIds, selectedTrackIds, focusedTrackId, anchorId };
}

export function clickTrackSelection(
  selection: TrackListSelection,
  clickedId: string,
  { shiftKey, toggleKey }: SelectionModifiers = {},
): TrackListSelection {
  // Normalized first, so that a range can't start from a track that has left the list.
  const current = normalizeTrackSelection(selection);
  const { orderedTrackIds } = current;
  // A track that isn't listed is selected alone, whatever keys are held.
  if (orderedTrackIds.includes(clickedId)) {
    if (shiftKey) {
      // The anchor stays put while the focus moves, so further shift-clicks pivot on it. With a,
      // b, c, d listed and the anchor on b, shift-clicking d selects b, c, d, and then a selects
      // a, b.
      const anchorId = current.anchorId ?? clickedId;
      const selectedTrackIds = trackRangeBetween(orderedTrackIds, anchorId, clickedId);
      return { orderedTrackIds, selectedTrackIds, focusedTrackId: clickedId, anchorId };
    }
    if (toggleKey) return toggled(current, clickedId);
  }
  return { orderedTrackIds, selectedTrackIds: [clickedId], focusedTrackId: clickedId, anchorId: clickedId };
}

function toggled(current: TrackListSelection, clickedId: string): TrackListSelection {
  const { orderedTrackIds, selectedTrackIds, focusedTrackId, anchorId } = current;
  if (!selectedTrackIds.includes(clickedId)) {
    return {
      orderedTrackIds,
      selectedTrackIds: [...selectedTrackIds, clickedId],
      focusedTrackId: clickedId,
      anchorId: anchorId ?? clickedId,
    };
  }
  const remaining = selectedTrackIds.filter((id) => id !== clickedId);
  // One track always stays selected.
  if (remaining.length === 0) {
    return { ...current, focusedTrackId: focusedTrackId ?? clickedId, anchorId: anchorId ?? clickedId };
  }
  // Removing the focused track passes the focus to a neighbour that is still selected; removing
  // another one leaves the focus alone. With a, c, d selected out of a to d, removing a focused c
  // moves it to d.
  const focus =
    focusedTrackId === clickedId
      ? nextSelectableTrackId(orderedTrackIds, clickedId, remaining)
      : (focusedTrackId ?? remaining[0]);
  return {
    orderedTrackIds,
    selectedTrackIds: remaining,
    focusedTrackId: focus,
    anchorId: anchorId !== null && remaining.includes(anchorId) ? anchorId : focus,
  };
}

/** The nearest candidate below the removed track, else the nearest above it. */
export function nextSelectableTrackId(
  orderedTrackIds: readonly string[],
  removedId: string,
  candidateIds: readonly string[],
): string | null {
  const isCandidate = (id: string) => candidateIds.includes(id);
  // For a removed track that isn't listed this is -1: the first slice is then the whole list and
  // the second is empty, so the topmost candidate is taken.
  const place = orderedTrackIds.indexOf(removedId);
  return (
    orderedTrackIds.slice(place + 1).find(isCandidate) ??
    orderedTrackIds.slice(0, Math.max(0, place)).findLast(isCandidate) ??
    candidateIds[0] ??
    null
  );
}

/** Both ends included. An end that isn't listed leaves the other one alone. */
export function trackRangeBetween(orderedTrackIds: readonly string[], one: string, other: string): readonly string[] {
  const places = [one, other].map((id) => orderedTrackIds.indexOf(id)).filter((place) => place >= 0);
  // The empty case is handled apart, since Math.min of nothing is Infinity. The ends may come in
  // either order.
  return places.length === 0 ? [] : orderedTrackIds.slice(Math.min(...places), Math.max(...places) + 1);
}

export const singleTrackSelection = (trackId: string | null) => ({
  selectedTrackIds: trackId ? [trackId] : [],
  anchorId: trackId,
});
