import { velocityStemTopY } from "../../../timeline/grid/measures.ts";
import { usableLaneHeight } from "./hitTesting.ts";
import { type Notes, noteRectangle, type Point, type Rectangle, type RollView, xOfBeat } from "./rollView.ts";

export interface SelectedNotes {
  readonly selectedNoteIds: readonly string[];
  readonly anchorId: string | null;
}

interface SelectionModifiers {
  readonly shiftKey: boolean;
  /** Cmd, or Ctrl. */
  readonly toggleKey: boolean;
}

type HeldKeys = Pick<MouseEvent, "shiftKey" | "altKey" | "metaKey" | "ctrlKey">;

export const readSelectionModifiers = ({ shiftKey, metaKey, ctrlKey }: HeldKeys): SelectionModifiers => ({
  shiftKey,
  toggleKey: metaKey || ctrlKey,
});

interface GestureModifiers {
  /** The grid counts for nothing. */
  readonly bypassSnap: boolean;
  readonly copy: boolean;
}

export const readGestureModifiers = (keys?: HeldKeys | null): GestureModifiers => ({
  bypassSnap: Boolean(keys?.metaKey || keys?.ctrlKey),
  copy: Boolean(keys?.altKey),
});

/** Notes that start this much outside a range still belong to it. */
const RANGE_TOLERANCE_BEATS = 1e-9;

/** Shift selects from the anchor to the note, whatever their pitches. */
export function resolveClickSelection(
  notes: Notes,
  selection: SelectedNotes,
  clickedId: string,
  { shiftKey, toggleKey }: SelectionModifiers,
): SelectedNotes {
  const startOf = new Map(notes.map(({ id, startBeats }) => [id, startBeats]));
  const only = { selectedNoteIds: [clickedId], anchorId: clickedId };
  const clickedStart = startOf.get(clickedId);
  if (clickedStart === undefined) return only;
  const present = presentIds(selection.selectedNoteIds, startOf);
  const anchorId = anchorAmong(present, selection.anchorId);
  if (shiftKey) {
    const from = anchorId ?? clickedId;
    const ends = [startOf.get(from)!, clickedStart];
    const [first, last] = [Math.min(...ends) - RANGE_TOLERANCE_BEATS, Math.max(...ends) + RANGE_TOLERANCE_BEATS];
    const range = notes.filter(({ startBeats }) => startBeats >= first && startBeats <= last).map(({ id }) => id);
    return { selectedNoteIds: range.length > 0 ? range : [clickedId], anchorId: from };
  }
  if (!toggleKey) return only;
  if (!present.includes(clickedId)) {
    return { selectedNoteIds: [clickedId, ...present], anchorId: anchorId ?? clickedId };
  }
  const rest = present.filter((id) => id !== clickedId);
  return { selectedNoteIds: rest, anchorId: anchorAmong(rest, anchorId) };
}

export const marqueeRectangle = (grab: Point, pointer: Point): Rectangle => ({
  x: Math.min(grab.x, pointer.x),
  y: Math.min(grab.y, pointer.y),
  width: Math.abs(pointer.x - grab.x),
  height: Math.abs(pointer.y - grab.y),
});

/** Notes that the rectangle only touches aren't hit. */
export const noteMarqueeHits = (notes: Notes, marquee: Rectangle, view: RollView): readonly string[] =>
  idsWhere(notes, (note) => {
    const box = noteRectangle(note, view);
    return (
      box !== null &&
      marquee.width + marquee.height > 0 &&
      box.x < marquee.x + marquee.width &&
      box.x + box.width > marquee.x &&
      box.y < marquee.y + marquee.height &&
      box.y + box.height > marquee.y
    );
  });

/** By the heads of the stems in the velocity lane, which notes on hidden rows have, too. */
export function velocityMarqueeHits(notes: Notes, marquee: Rectangle, view: RollView): readonly string[] {
  const usable = usableLaneHeight(view);
  return idsWhere(notes, ({ startBeats, velocity }) => {
    const [x, y] = [xOfBeat(startBeats, view), velocityStemTopY(velocity, view.height, usable)];
    return x >= marquee.x && x <= marquee.x + marquee.width && y >= marquee.y && y <= marquee.y + marquee.height;
  });
}

/** Adds the hits to what is selected, or selects only them. */
export function resolveMarqueeSelection(
  notes: Notes,
  selection: SelectedNotes,
  hits: readonly string[],
  isAdditive: boolean,
): SelectedNotes {
  const shown = new Map(notes.map(({ id, startBeats }) => [id, startBeats]));
  const kept = isAdditive ? presentIds(selection.selectedNoteIds, shown) : [];
  const selectedNoteIds = [...new Set([...kept, ...hits])];
  return { selectedNoteIds, anchorId: anchorAmong(selectedNoteIds, selection.anchorId) };
}

const idsWhere = (notes: Notes, isHit: (note: Notes[number]) => boolean): readonly string[] =>
  notes.filter(isHit).map(({ id }) => id);

const presentIds = (ids: readonly string[], shown: ReadonlyMap<string, unknown>): readonly string[] =>
  [...new Set(ids)].filter((id) => shown.has(id));

const anchorAmong = (ids: readonly string[], anchorId: string | null): string | null =>
  anchorId !== null && ids.includes(anchorId) ? anchorId : (ids[0] ?? null);
