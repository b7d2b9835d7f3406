/** From there, the keys go on to the track's clips and controls. */
export function focusTrackName(trackId: string): void {
  const row = document.querySelector(`.track-header[data-track-id="${trackId}"]`);
  row?.querySelector<HTMLElement>(".track-name")?.focus({ preventScroll: true });
}
