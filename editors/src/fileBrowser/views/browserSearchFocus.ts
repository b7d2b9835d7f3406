import { type RefObject, useEffect } from "react";

type SearchField = RefObject<HTMLInputElement | null>;

const fields: SearchField[] = [];
let isPending = false;

/** The field may not be there yet, when the browser only opens now: it then takes the focus as soon as it is. */
export function focusBrowserSearch(): void {
  isPending = !fields.toReversed().some(focusField);
}

export function useBrowserSearchFocusTarget(field: SearchField): void {
  useEffect(() => {
    fields.push(field);
    if (isPending) focusBrowserSearch();
    return () => void fields.splice(fields.lastIndexOf(field), 1);
  }, [field]);
}

function focusField({ current }: SearchField): boolean {
  current?.focus();
  current?.select();
  return current !== null;
}
