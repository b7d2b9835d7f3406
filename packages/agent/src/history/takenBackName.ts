import { clientOpIdSchema } from "@corvane/project-ops";
import { shortHash } from "../audioEngine/plan/stableId.ts";

const TAKES_BACK = ":takes-back:";
/** For more of them, an id has no room. */
export const MOST_NAMED = 9;
/** A revert that is forced after a conflict has this behind its id. */
const FORCED_KEY_END = ":force";

/**
 * The client operation id of an undo or redo. It names the edits, the oldest first, since other devices can't always see what is taken
 * back or done again. An undo in between may never have been sent. Of more than there is room for, it names the first.
 */
export function idTakingBack(id: string, taken: readonly string[]): string {
  const names = [...new Set(taken.flatMap(namesOf))];
  if (names.length === 0) return id;
  const named = `${id}${TAKES_BACK}${names.slice(0, names.length > MOST_NAMED ? 1 : undefined).join(".")}`;
  return clientOpIdSchema.safeParse(named + FORCED_KEY_END).success ? named : id;
}

const namesOf = (clientOpId: string): readonly string[] => {
  const named = namesTakenBackBy(clientOpId);
  return named.length > 0 ? named : [shortHash(clientOpId)];
};

const namesTakenBackBy = (clientOpId: string): readonly string[] =>
  clientOpId.split(TAKES_BACK)[1]?.replace(FORCED_KEY_END, "").split(".") ?? [];

/** As far as they are among the known ones, their ids. None where it is another edit, or an undo of earlier versions. */
export function editsTakenBackBy(clientOpId: string, known: readonly string[]): readonly string[] {
  const names = namesTakenBackBy(clientOpId);
  if (names.length === 0) return names;
  const ids = new Map(known.map((id) => [shortHash(id), id]));
  return names.map((name) => ids.get(name) ?? name);
}
