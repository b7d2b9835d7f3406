/** Gives the focus to a part of the page as a whole. No control in it has it yet: Space goes on playing. */
export function goOnAt(place: HTMLElement): void {
  place.tabIndex = -1;
  // Until it is pressed, and not only until it loses the focus: a menu that was opened there hands that back to it.
  place.addEventListener("pointerdown", () => place.removeAttribute("tabindex"), { once: true, capture: true });
  place.focus();
}
