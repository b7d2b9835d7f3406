import { notesWrittenBy } from "@corvane/agent";
import type { ClipRecord, ProjectOperation } from "@corvane/project-ops";
import { doesNothing, leaveTrack } from "./idleOperation.ts";

// Somebody changes a note that another person deletes meanwhile: it is back then, as it was changed. Its former text goes before
// the clip's own, with an operation in between that does nothing. So whoever takes the deletion back knows that it is there.

export const tellBroughtBack = ({ id, trackId }: ClipRecord, notes: readonly string[]): readonly ProjectOperation[] =>
  notes.length === 0
    ? []
    : [{ type: "clip.content.replace", clipId: id, ravoscript: notes.join("\n") }, leaveTrack(trackId)];

const isTold = (ops: readonly ProjectOperation[], place: number): boolean => {
  const [op, next, last] = ops.slice(place, place + 3);
  return (
    doesNothing(next) &&
    last !== undefined &&
    op?.type === "clip.content.replace" &&
    notesWrittenBy(last)?.clipId === op.clipId
  );
};

/** The notes of the clip that came back with the operations. */
export function readBroughtBack(ops: readonly ProjectOperation[], clipId: string): readonly string[] | undefined {
  const told = ops.find((op, place) => notesWrittenBy(op)?.clipId === clipId && isTold(ops, place));
  return told && notesWrittenBy(told)!.text.split("\n");
}

/** The operations as they were before it was told. */
export const withoutBroughtBack = (ops: readonly ProjectOperation[]): readonly ProjectOperation[] =>
  ops.filter((_, place) => !isTold(ops, place) && !(place > 0 && isTold(ops, place - 1)));
