import { messageOf, withFullStop } from "@corvane/page/log";
import { outlastsStudio } from "./takes/keptMidiTakes.ts";

export const UNSAVED_TAKE =
  "The take couldn't be saved. It is kept: open another project and this one again to bring it back.";

/** For a take that the store has refused. Notes have an id, by which they are kept. */
export function unsavedTakeError(cause: unknown, notesId?: string): Error {
  const reason = messageOf(cause, "");
  const text =
    notesId === undefined || outlastsStudio(notesId) ? UNSAVED_TAKE : `The take couldn't be saved. ${KEPT_IN_PAGE}`;
  return new Error(reason ? `${withFullStop(reason)} ${text}` : text, { cause });
}

/** For what the browser has no room for either. */
export const KEPT_IN_PAGE =
  "It is kept only until Corvane is closed: make room on your disk, then open another project and this one again.";
