/**
 * Tracks are also rendered far out of view. Who comes into their list with Tab goes to one that can be seen: the song
 * would be scrolled to tracks that nobody has looked for. Answers how to stop.
 */
export function enterInView(list: HTMLElement, view: Element): () => void {
  function onKeyDown({ key, target }: KeyboardEvent) {
    if (key !== "Tab" || list.contains(target as Node)) return;
    const seen = view.getBoundingClientRect();
    const hidden = [...list.querySelectorAll<HTMLElement>("[data-track-id]")].filter((track) => {
      const { top, bottom, left, right } = track.getBoundingClientRect();
      return bottom <= seen.top || top >= seen.bottom || right <= seen.left || left >= seen.right;
    });
    for (const track of hidden) track.inert = true;
    // By then the browser has moved the focus.
    setTimeout(() => {
      for (const track of hidden) track.inert = false;
    });
  }
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
