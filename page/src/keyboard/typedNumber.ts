let typed = "";
let typedOn: EventTarget | null = null;

const ENDINGS = ["Enter", "Backspace", "Escape"];

/**
 * Whether a key goes on with a number that was typed on a pressed fader or knob. These take none, but nobody means the
 * song's clips with the Enter or Backspace behind it.
 */
export function isForTypedNumber({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (target !== typedOn) typed = "";
  typedOn = target;
  const isTyping = typed !== "" && ENDINGS.includes(key);
  const isDigit = !ctrlKey && !metaKey && !altKey && /^[\d.,-]$/.test(key);
  if (isDigit && target instanceof Element && target.matches("[role=slider], [role=spinbutton]")) typed += key;
  else typed = key === "Backspace" ? typed.slice(0, -1) : "";
  return isTyping;
}
