/*
 * Checks that an undo's operation id leads back to the full ids of the edits it names, and that
 * the ids built here stay within 128 characters.
 */
import { expect, it } from "vitest";
import { editsTakenBackBy, idTakingBack } from "./takenBackName.ts";

const ids = Array.from({ length: 20 }, (_, index) => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`);
const key = "11111111-0000-4000-8000-000000000000";

// Nine edits, `slice(3, 12)`, are the most that are all named; `slice(3)` holds 17, so just the
// first is left.
it.each([
  ["all edits of a gesture", idTakingBack(key, ids.slice(3, 12)), ids.slice(3, 12)],
  ["the first of more than it has room for", idTakingBack(key, ids.slice(3)), ids.slice(3, 4)],
  [
    "what the undo was about that it undoes",
    idTakingBack(key, [idTakingBack("undo", ids.slice(3, 5))]),
    ids.slice(3, 5),
  ],
  ["the same once it is forced", `${idTakingBack(key, ids.slice(3, 5))}:force`, ids.slice(3, 5)],
  ["none where it is an edit", key, []],
  ["none where nothing is taken back", idTakingBack(key, []), []],
])("names %s", (_, clientOpId, named) => {
  expect(editsTakenBackBy(clientOpId, ids)).toEqual(named);
  expect(clientOpId.length).toBeLessThanOrEqual(128);
});
