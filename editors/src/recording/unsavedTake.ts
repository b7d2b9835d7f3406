import { messageOf, withFullStop } from "@corvane/page/log";

export const UNSAVED_TAKE = "The take couldn't be saved. It is kept, and comes back when the project is opened again.";

/** For a take that the store has refused. */
export function unsavedTakeError(cause: unknown): Error {
  const reason = messageOf(cause, "");
  return new Error(reason ? `${withFullStop(reason)} ${UNSAVED_TAKE}` : UNSAVED_TAKE, { cause });
}
