/** On a value that was clicked, until the field is there in which it is typed. */
export const AWAITS_TYPING = "data-awaits-typing";

/** Whether a key is meant for that field: the browser gives it to the field once that is open. Space plays. */
export const isTypedAhead = (event: Pick<KeyboardEvent, "key" | "target" | "ctrlKey" | "metaKey">): boolean =>
  event.target instanceof Element &&
  event.target.hasAttribute(AWAITS_TYPING) &&
  (event.ctrlKey || event.metaKey ? /^v$/i : /^(\S|Backspace|Delete)$/).test(event.key);
