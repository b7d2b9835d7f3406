import { useLayoutEffect, useRef, useState } from "react";

export interface StaleEditOptions {
  /** An edit was refused: the notes aren't as they were. */
  readonly onStale?: () => void;
}

/** One editor for as long as the view is there, which always tells the newest handler. */
export function useStaleEditor<Editor>(create: (onStale: () => void) => Editor, { onStale }: StaleEditOptions): Editor {
  const latest = useRef(onStale);
  useLayoutEffect(() => {
    latest.current = onStale;
  });
  const [editor] = useState(() => create(() => latest.current?.()));
  return editor;
}
