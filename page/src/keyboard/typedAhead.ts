/**
 * On a value that was clicked, until the field is there in which it is typed. On the whole page, "words" are awaited once the
 * first letter has come.
 */
export const AWAITS_TYPING = "data-awaits-typing";

/** Whether a key is meant for that field: the browser gives it to the field once that is open. Space plays, but between words. */
export function isTypedAhead({
  key,
  target,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, "key" | "target" | "ctrlKey" | "metaKey">): boolean {
  const awaiting = target instanceof Element ? target.closest(`[${AWAITS_TYPING}]`) : null;
  if (!awaiting) return false;
  if (ctrlKey || metaKey) return /^v$/i.test(key);
  return /^(\S|Backspace|Delete)$/.test(key) || (key === " " && awaiting.getAttribute(AWAITS_TYPING) === "words");
}
