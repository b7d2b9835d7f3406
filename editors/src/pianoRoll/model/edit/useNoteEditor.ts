import { useLatest } from "@corvane/page/ui";
import { useState } from "react";

export interface NoteEditorOptions {
  /** Tells the user why an edit was refused, or what became of it: `SELECTION_STALE_MESSAGE`, for example. */
  readonly onMessage?: (message: string) => void;
}

export type TellUser = (message: string) => void;

/** One editor for as long as the view is there, which always tells the newest handler. */
export function useNoteEditor<Editor>(create: (tell: TellUser) => Editor, { onMessage }: NoteEditorOptions): Editor {
  const latest = useLatest(onMessage);
  const [editor] = useState(() => create((message) => latest.current?.(message)));
  return editor;
}
