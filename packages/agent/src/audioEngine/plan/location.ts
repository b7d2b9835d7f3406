/** Where in a plan a message points: `track "t1" clip "c1" event "e1"`, as far as the parts are known. */
export function formatPlanLocation({
  trackId,
  clipId,
  eventId,
}: {
  trackId?: string;
  clipId?: string;
  eventId?: string;
}): string {
  return Object.entries({ track: trackId, clip: clipId, event: eventId })
    .filter(([, id]) => id)
    .map(([part, id]) => `${part} "${id}"`)
    .join(" ");
}
