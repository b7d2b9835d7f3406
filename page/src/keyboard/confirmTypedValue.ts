/** Fields take over what was typed when they lose the focus. Whoever leaves them with the page or the project means it, too. */
export function confirmTypedValue(): void {
  const { activeElement } = document;
  if (activeElement instanceof HTMLInputElement) activeElement.blur();
}
