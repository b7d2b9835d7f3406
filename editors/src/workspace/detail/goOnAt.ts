/** Gives the focus to a part of the page as a whole. No control in it has it yet: Space goes on playing. */
export function goOnAt(place: HTMLElement): void {
  place.tabIndex = -1;
  place.addEventListener("blur", () => place.removeAttribute("tabindex"), { once: true });
  place.focus();
}
