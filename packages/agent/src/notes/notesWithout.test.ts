/*
 * Undoes the first of three chained edits and expects the last text, as a later edit had already
 * deleted the undone note.
 */
import { expect, it } from "vitest";
import { notesWithout } from "./notesWithout.ts";

it("keeps a new note where another person has deleted one of the undone edit beside it", () => {
  const [own, undone, added] = ["N: C4 @1:1 → 1", "N: D2 @7:1 → 1", "N: G6 @7:1 → 1"];
  const texts = [[own], [own, undone], [own, undone, added], [own, added]].map((lines) => lines.join("\n"));
  // Four texts give three edits, each finding what the one before left.
  const edits = texts.slice(1).map((left, place) => ({ id: `${place}`, found: texts[place]!, left, takesBack: [] }));
  expect(notesWithout(edits, ["0"], "4/4")).toBe(texts[3]);
});
