import type { SyntheticEvent } from "react";

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** For what lies over the notes and has presses of its own: otherwise they would also select, draw or erase there. */
export const KEEP_PRESSES = { onPointerDown: stop, onClick: stop, onDoubleClick: stop } as const;
