import type { KeyboardEvent } from "react";

/** For number fields: the browser leaves a comma out, and takes 1,5 for 15. True when the key was one, and is done with. */
export function typesDecimalComma(event: KeyboardEvent): boolean {
  if (event.key !== "," || event.ctrlKey || event.metaKey) return false;
  event.preventDefault();
  document.execCommand("insertText", false, ".");
  return true;
}
