import { mergeNotes } from "./mergedNotes.ts";

/** What an edit has made of a clip's notes. */
export interface NotesEdit {
  readonly id: string;
  readonly found: string;
  readonly left: string;
  /** The earlier edits that it takes back, where it is an undo or redo. */
  readonly takesBack: readonly string[];
  /** What it has changed of notes that were deleted meanwhile, as they were before: they came back with it. */
  readonly broughtBack?: readonly string[];
}

/**
 * The notes that a clip would have, had the `undone` edits never been made: what they had found, with all that was done since on
 * top, but for what was taken back itself. The edits follow each other; nothing where none of the undone ones is among them.
 */
export function notesWithout(
  edits: readonly NotesEdit[],
  undone: readonly string[],
  meter: string,
): string | undefined {
  const asked = edits.flatMap(({ id }, place) => (undone.includes(id) ? place : []));
  if (asked.length === 0) return undefined;
  const { gone, undos } = findGone(edits, asked);
  // An undo since may have taken back what came before.
  const startOf = (first: number): number => {
    const start = Math.min(first, ...undos.flatMap(({ place, earliest }) => (place > first ? earliest : [])));
    return start < first ? startOf(start) : first;
  };
  const first = startOf(Math.min(...asked));
  let reached = edits[first]!.found;
  for (let place = first; place < edits.length; place++) {
    if (gone.has(place)) continue;
    // One after the other, those of a long evening would take seconds.
    const { found, broughtBack = [] } = edits[place]!;
    const kind = kindOf(edits[place]!);
    const isAlike = (edit: NotesEdit | undefined) => edit && !edit.broughtBack && kindOf(edit) === kind;
    while (!gone.has(place + 1) && isAlike(edits[place + 1])) place += 1;
    // Without the deletion they are there, and it has only changed them.
    const present = reached.split("\n");
    const base = [found, ...broughtBack.filter((line) => present.includes(line))].join("\n");
    reached = mergeNotes(base, edits[place]!.left, reached, meter, { takesBack: "theirs" });
  }
  return reached;
}

/**
 * Only edits of one kind are put on top together: a note that one has deleted and a new one of the next would count as one note that
 * was changed, and the new one would go with it.
 */
function kindOf({ found, left }: NotesEdit): "adding" | "deleting" | "changing" {
  const linesOf = (text: string) => new Set(text.split("\n").filter(Boolean));
  const [before, after] = [linesOf(found), linesOf(left)];
  if (before.isSubsetOf(after)) return "adding";
  return after.isSubsetOf(before) ? "deleting" : "changing";
}

/** The last of the edits that is neither an undo nor taken back. */
export function findLastStanding<Edit extends NotesEdit>(edits: readonly Edit[]): Edit | undefined {
  const { gone } = findGone(edits, []);
  return edits.findLast((_, place) => !gone.has(place));
}

interface Undo {
  readonly place: number;
  /** The place of the first edit that it takes back. */
  readonly earliest: number;
}

/** The places of the `undone` edits, of those that others of them have taken back, and of these. */
function findGone(edits: readonly NotesEdit[], undone: readonly number[]) {
  const places = new Map(edits.map(({ id }, place) => [id, place]));
  const gone = new Set(undone);
  const undos: Undo[] = [];
  for (const [place, { takesBack }] of [...edits.entries()].reverse()) {
    const taken = gone.has(place) ? [] : takesBack.flatMap((id) => places.get(id) ?? []);
    if (taken.length === 0) continue;
    for (const each of [place, ...taken]) gone.add(each);
    undos.push({ place, earliest: Math.min(...taken) });
  }
  return { gone, undos };
}
