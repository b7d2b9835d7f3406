import type { KeyboardEvent } from "react";

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * The arrow keys of a radio group or a list of tabs: they press the next enabled one and focus it, round and round.
 * Only the chosen one is in the tab order.
 */
export function handleChoiceKeys(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  const choices = [
    ...event.currentTarget.querySelectorAll<HTMLButtonElement>(
      ":is([role=radio], [role=tab]):not(:disabled, [aria-disabled=true])",
    ),
  ];
  const current = choices.indexOf(document.activeElement as HTMLButtonElement);
  if (!step || choices.length === 0) return;
  event.preventDefault();
  event.stopPropagation();
  const next = choices.at((current + step) % choices.length)!;
  next.click();
  next.focus();
}

/** The value whose button takes part in the tab order: the chosen one, else the first that can be chosen. */
export function reachableValue<Value>(
  options: readonly { readonly value: Value; readonly disabled?: boolean }[],
  chosen: Value,
): Value | undefined {
  const enabled = options.filter(({ disabled }) => !disabled);
  return (enabled.find(({ value }) => value === chosen) ?? enabled[0])?.value;
}
