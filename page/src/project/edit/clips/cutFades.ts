import type { AudioClipStateV1, ClipRecord, ProjectOperation } from "@corvane/project-ops";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";

/** Less makes no difference to the ear, such as the end of a fade that only keeps a cut from clicking. */
const HEARD_FADE_SECONDS = 0.1;

type Piece = { readonly audioState?: AudioClipStateV1 | null };

/** A fade always goes all the way between silence and the full level. One that is cut does so in less time, or not at all. */
export function isFadeCut({ audioState }: ClipRecord, pieces: readonly Piece[]): boolean {
  if (!audioState) return false;
  return (["fadeInSeconds", "fadeOutSeconds"] as const).some((fade) => {
    const longest = Math.max(...pieces.map((piece) => piece.audioState?.[fade] ?? 0));
    return audioState[fade] - longest > HEARD_FADE_SECONDS;
  });
}

/** Once clips were placed where others lay: these may be gone, also out of sight, or have lost the fade that was covered. */
export function tellOfCoveredClips(
  ops: readonly ProjectOperation[],
  placedIds: readonly string[],
  before: ReadonlyMap<string, ClipRecord>,
): void {
  const [gone, ...more] = ops.flatMap((op) =>
    op.type === "clip.delete" && !placedIds.includes(op.clipId) ? (before.get(op.clipId) ?? []) : [],
  );
  if (gone) {
    const [what, them] = more.length === 0 ? [`“${gone.name}” is`, "it"] : [`${more.length + 1} clips are`, "them"];
    postHistoryNotice({
      type: "info",
      message: `${what} gone, since a clip was put over ${them}. Undo brings ${them} back.`,
    });
  }
  const pieces = ops.flatMap((op) => (op.type === "clip.create" && !placedIds.includes(op.clip.id) ? [op.clip] : []));
  const isCovered = ops.some((op) => {
    if (op.type !== "clip.update" || placedIds.includes(op.clipId) || !op.patch.audioState) return false;
    const clip = before.get(op.clipId);
    return clip !== undefined && isFadeCut(clip, [op.patch, ...pieces]);
  });
  if (!isCovered) return;
  const message = "A fade is gone or shorter now, since a clip covers part of it. Undo brings it back.";
  postHistoryNotice({ type: "info", message });
}
