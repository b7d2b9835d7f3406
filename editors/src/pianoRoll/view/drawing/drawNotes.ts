import type { NoteValues, ProjectedNote } from "@corvane/page/project/read";
import { PIANO_KEY_COLUMN_WIDTH } from "../../model/geometry/measures.ts";
import { rowOfPitch, rowTop } from "../../model/geometry/rowLayout.ts";
import { pixelsPerBeat, type Rectangle } from "../../model/gestures/rollView.ts";
import { type EphemeralTransforms, NO_TRANSFORMS } from "../../model/selection/editingSlice.ts";
import type { PianoRollPalette } from "../colors/palette.ts";
import { type Rgb, rgbText, type VelocityColors } from "../colors/velocityColors.ts";
import { drawInGrid, type RollFrame } from "./rollCanvas.ts";

export type DrawnNote = NoteValues & Pick<ProjectedNote, "id" | "isPreview" | "previewType">;

/** Made once per theme and track, with `buildVelocityColors`. */
export interface NoteColors {
  readonly velocities: VelocityColors;
  readonly track: Rgb;
  readonly ink: Rgb;
  readonly danger: PianoRollPalette["danger"];
}

interface NotesLook {
  readonly colors: NoteColors;
  readonly selectedNoteIds?: ReadonlySet<string>;
  /** They are drawn where they go, and dim where they come from. */
  readonly draggedNoteIds?: ReadonlySet<string>;
  readonly hoveredNoteId?: string | null;
  /** The hovered note shows where it can be pulled. */
  readonly isEditing?: boolean;
  readonly transforms?: EphemeralTransforms;
  /** Notes of another track. */
  readonly isGhostLayer?: boolean;
}

const GHOST_ALPHA = 0.3;
const NO_IDS: ReadonlySet<string> = new Set();
/** How far outside the view, in beats, a note may begin or end to be looked at. */
const MARGIN_BEATS = 0.25;

/** Draws what is in view, the later notes over the earlier ones. */
export function drawNotes(
  context: CanvasRenderingContext2D,
  frame: RollFrame,
  notes: readonly DrawnNote[],
  look: NotesLook,
): void {
  const { colors, selectedNoteIds = NO_IDS, draggedNoteIds = NO_IDS, hoveredNoteId, isGhostLayer = false } = look;
  const { velocities } = colors;
  const transforms = isGhostLayer ? NO_TRANSFORMS : (look.transforms ?? NO_TRANSFORMS);
  const isTransformed = transforms.notes.size > 0 || transforms.velocities.size > 0;
  const layerAlpha = isGhostLayer ? GHOST_ALPHA : 1;
  const ink = rgbText(colors.ink);
  const placed = placeNotes(frame, isTransformed ? notes.map((note) => transformedNote(note, transforms)) : notes);
  const brush = boxBrush(context, placed.length);
  const isSelected = ({ id }: DrawnNote) => !isGhostLayer && selectedNoteIds.has(id);
  const isDragged = ({ id }: DrawnNote) => draggedNoteIds.has(id);
  const lookOf = ({ note }: PlacedNote<DrawnNote>) =>
    velocityIndex(note) + 128 * (Number(isSelected(note)) + 2 * PLACES.indexOf(placeOf(note, isDragged(note))));

  drawInGrid(context, frame, () => {
    context.lineWidth = 1;
    drawNewNotesExtent(context, frame, notes, colors.track, layerAlpha);
    for (const alike of groupAlike(placed, lookOf)) {
      const { note } = alike[0]!;
      const [fills, strokes] = isSelected(note)
        ? [velocities.selectedFills, velocities.selectedStrokes]
        : [velocities.fills, velocities.strokes];
      context.globalAlpha = ALPHA[placeOf(note, isDragged(note))] * layerAlpha;
      context.fillStyle = fills[velocityIndex(note)]!;
      brush.fill(alike);
      if (isGhostLayer) continue;
      context.strokeStyle = strokes[velocityIndex(note)]!;
      brush.stroke(
        alike.filter(({ width, height }) => width > 3 && height > 4),
        -0.5,
      );
      if (note.previewType === "old") drawRemovedOutline(context, brush, alike, colors.danger);
      if (isDragged(note)) continue;
      if (isSelected(note)) drawSelectedOutline(context, brush, alike, ink);
      const hovered = hoveredNoteId && alike.find((box) => box.note.id === hoveredNoteId);
      if (!hovered) continue;
      if (!isSelected(note)) drawHoveredOutline(context, brush, hovered, ink);
      if (look.isEditing) drawGrips(context, hovered, ink);
    }
    context.globalAlpha = 1;
  });
}

/** The notes that are being moved, where they would land. */
export function drawDragPreview(
  context: CanvasRenderingContext2D,
  frame: RollFrame,
  notes: readonly NoteValues[],
  { velocities, ink }: NoteColors,
): void {
  const placed = placeNotes(frame, notes);
  const brush = boxBrush(context, placed.length);
  const outline = rgbText(ink);
  drawInGrid(context, frame, () => {
    for (const alike of groupAlike(placed, ({ note }) => velocityIndex(note))) {
      context.globalAlpha = 0.9;
      context.fillStyle = velocities.selectedFills[velocityIndex(alike[0]!.note)]!;
      brush.fill(alike);
      drawSelectedOutline(context, brush, alike, outline);
    }
    context.globalAlpha = 1;
  });
}

/** The box in which a note is drawn. */
interface PlacedNote<Note> extends Rectangle {
  readonly note: Note;
}

/** Of those that are in view. */
function placeNotes<Note extends NoteValues>(frame: RollFrame, notes: readonly Note[]): readonly PlacedNote<Note>[] {
  const { width: canvasWidth, height: canvasHeight, scrollX, displayedLength, rowLayout } = frame;
  const { gridTop, rowHeight, firstVisibleRow, lastVisibleRow } = rowLayout;
  const perBeat = pixelsPerBeat(frame);
  const [from, to] = [scrollX - MARGIN_BEATS, scrollX + displayedLength + MARGIN_BEATS];
  const height = rowHeight - 4;
  const placed: PlacedNote<Note>[] = [];
  for (const note of notes) {
    const { startBeats, durationBeats } = note;
    // Written so that what isn't a number is left out, too.
    if (!(durationBeats > 0 && startBeats + durationBeats >= from && startBeats <= to)) continue;
    const row = rowOfPitch(rowLayout, note.pitch);
    if (row === undefined || row < firstVisibleRow || row > lastVisibleRow) continue;
    const x = PIANO_KEY_COLUMN_WIDTH + (startBeats - scrollX) * perBeat;
    const width = durationBeats * perBeat;
    if (x + width < PIANO_KEY_COLUMN_WIDTH - 1 || x > canvasWidth + 1) continue;
    const y = rowTop(rowLayout, row) + 2;
    if (y + height < gridTop || y > canvasHeight) continue;
    placed.push({ note, x: x + 1, y, width: Math.max(1, width - 2), height });
  }
  return placed;
}

interface BoxBrush {
  fill(boxes: readonly Rectangle[]): void;
  /** A line around each box, that much outside it, or inside when it is negative. */
  stroke(boxes: readonly Rectangle[], outside: number): void;
}

/** From so many notes in view on, a picture has to be cheap more than exact. */
const MANY_NOTES = 400;

/**
 * Few notes are drawn in their order, the later over the earlier. Many are drawn together with those that look the same:
 * to set a colour takes longer than to draw with it, and notes of one pitch hardly ever overlap.
 */
const groupAlike = <Placed>(
  placed: readonly Placed[],
  lookOf: (placed: Placed) => number,
): Iterable<readonly Placed[]> =>
  placed.length < MANY_NOTES ? placed.map((each) => [each]) : Map.groupBy(placed, lookOf).values();

function boxBrush(context: CanvasRenderingContext2D, noteCount: number): BoxBrush {
  // Round corners take ten times as long as the rest, and nobody misses them.
  const isRound = noteCount < MANY_NOTES;
  // One path for all of them takes half the time of a call for each.
  function trace(boxes: readonly Rectangle[], outside: number): void {
    context.beginPath();
    for (const { x, y, width, height } of boxes) {
      const [left, top, w, h] = [x - outside, y - outside, width + 2 * outside, height + 2 * outside];
      if (isRound) context.roundRect(left, top, w, h, Math.max(0, Math.min(2, height / 3) + outside));
      else context.rect(left, top, w, h);
    }
  }
  return {
    fill(boxes) {
      trace(boxes, 0);
      context.fill();
    },
    stroke(boxes, outside) {
      trace(boxes, outside);
      context.stroke();
    },
  };
}

function transformedNote(note: DrawnNote, { notes, velocities }: EphemeralTransforms): DrawnNote {
  const changes = notes.get(note.id);
  const velocity = velocities.get(note.id) ?? changes?.velocity;
  if (!changes && velocity === undefined) return note;
  return { ...note, ...changes, velocity: velocity ?? note.velocity };
}

const PLACES = ["song", "dragged", "proposed", "removed"] as const;
type Place = (typeof PLACES)[number];
const ALPHA: Readonly<Record<Place, number>> = { song: 1, dragged: 0.3, proposed: 0.6, removed: 0.45 };

function placeOf({ isPreview, previewType }: DrawnNote, isDragged: boolean): Place {
  if (previewType === "old") return "removed";
  if (isPreview) return "proposed";
  return isDragged ? "dragged" : "song";
}

const velocityIndex = ({ velocity }: NoteValues): number => Math.min(127, Math.max(0, Math.round(velocity))) || 0;

function drawSelectedOutline(
  context: CanvasRenderingContext2D,
  brush: BoxBrush,
  boxes: readonly Rectangle[],
  ink: string,
): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.9;
  context.lineWidth = 1.5;
  brush.stroke(boxes, 1.5);
  context.lineWidth = 1;
}

function drawHoveredOutline(context: CanvasRenderingContext2D, brush: BoxBrush, box: Rectangle, ink: string): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.4;
  brush.stroke([box], 1.5);
}

function drawRemovedOutline(
  context: CanvasRenderingContext2D,
  brush: BoxBrush,
  boxes: readonly Rectangle[],
  danger: string,
): void {
  context.strokeStyle = danger;
  context.globalAlpha = 1;
  context.setLineDash([3, 2]);
  brush.stroke(boxes, 0);
  context.setLineDash([]);
}

function drawGrips(context: CanvasRenderingContext2D, { x, y, width, height }: Rectangle, ink: string): void {
  if (width <= 12 || height <= 8) return;
  context.fillStyle = ink;
  context.globalAlpha = 0.55;
  for (const left of [x + 2, x + width - 4]) {
    context.beginPath();
    context.roundRect(left, y + 3, 2, height - 6, 1);
    context.fill();
  }
}

/** Notes that somebody proposes lie on a field in the track's colour. */
function drawNewNotesExtent(
  context: CanvasRenderingContext2D,
  frame: RollFrame,
  notes: readonly DrawnNote[],
  track: Rgb,
  layerAlpha: number,
): void {
  const added = notes.filter(({ previewType }) => previewType === "new");
  if (added.length === 0) return;
  const { rowLayout, height, width, scrollX } = frame;
  const xAt = (beat: number) =>
    Math.min(width, Math.max(PIANO_KEY_COLUMN_WIDTH, PIANO_KEY_COLUMN_WIDTH + (beat - scrollX) * pixelsPerBeat(frame)));
  const yAt = (pitch: number, offset: number, fallback: number) => {
    const row = rowOfPitch(rowLayout, pitch);
    const y = row === undefined ? fallback : rowTop(rowLayout, row) + offset;
    return Math.min(height, Math.max(rowLayout.gridTop, y));
  };
  const pitches = added.map(({ pitch }) => pitch);
  const left = xAt(Math.min(...added.map(({ startBeats }) => startBeats)));
  const right = xAt(Math.max(...added.map(({ startBeats, durationBeats }) => startBeats + durationBeats)));
  const top = yAt(Math.max(...pitches), 2, rowLayout.gridTop);
  const bottom = yAt(Math.min(...pitches), rowLayout.rowHeight - 2, height);
  context.fillStyle = rgbText(track);
  context.globalAlpha = 0.1 * layerAlpha;
  context.fillRect(left, top, right - left, bottom - top);
  context.globalAlpha = 1;
}
