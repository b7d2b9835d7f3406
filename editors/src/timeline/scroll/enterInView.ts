/**
 * Tracks are also rendered far out of view. Who comes into their list with Tab goes to one that can be seen: the song
 * would be scrolled to tracks that nobody has looked for. Who comes back there with Shift goes to the chosen one. Answers
 * how to stop.
 */
export function enterInView(list: HTMLElement, view: Element): () => void {
  function onKeyDown({ key, shiftKey }: KeyboardEvent) {
    // Not where the key was pressed: a menu that it closed has handed the focus back, maybe to a track that is cut off.
    if (key !== "Tab" || list.contains(document.activeElement)) return;
    const seen = view.getBoundingClientRect();
    // What keeps its place while the rest is scrolled covers this much.
    const coveredLeft = seen.left + (Number.parseFloat(getComputedStyle(view).scrollPaddingLeft) || 0);
    const tracks = [...list.querySelectorAll<HTMLElement>("[data-track-id]")].map((track) => {
      const { top, bottom, left, right } = track.getBoundingClientRect();
      const isHidden = bottom <= seen.top || top >= seen.bottom || right <= coveredLeft || left >= seen.right;
      const isWhole = top >= seen.top && bottom <= seen.bottom && left >= coveredLeft && right <= seen.right;
      return { track, isHidden, isWhole };
    });
    const hasWhole = tracks.some(({ isWhole }) => isWhole);
    const shown = tracks.filter((each) => (hasWhole ? each.isWhole : !each.isHidden));
    const chosen = shiftKey ? shown.filter(({ track }) => track.matches("[data-selected]")) : [];
    const entered = chosen.length > 0 ? chosen : shown;
    const hidden = tracks.filter((each) => !entered.includes(each)).map(({ track }) => track);
    for (const track of hidden) track.inert = true;
    // By then the browser has moved the focus.
    setTimeout(() => {
      for (const track of hidden) track.inert = false;
    });
  }
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
