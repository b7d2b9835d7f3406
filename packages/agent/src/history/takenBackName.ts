import { clientOpIdSchema } from "@corvane/project-ops";

const TAKES_BACK = ":takes-back:";

/**
 * The client operation id of an undo or redo. It names the edit, since other devices can't always see what is taken back or done
 * again. An undo in between may never have been sent.
 */
export function idTakingBack(id: string, taken: string): string {
  const [edit = taken] = editsTakenBackBy(taken);
  const named = `${id}${TAKES_BACK}${edit}`;
  return clientOpIdSchema.safeParse(named).success ? named : id;
}

/** None where it is another edit, or an undo of earlier versions. */
export const editsTakenBackBy = (clientOpId: string): readonly string[] => clientOpId.split(TAKES_BACK).slice(1);
