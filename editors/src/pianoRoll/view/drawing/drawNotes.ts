import type { NoteValues, ProjectedNote } from "@corvane/page/project/read";
import type { PianoRollPalette } from "../../../timeline/colors/palette.ts";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { rowOfPitch, rowTop, visibleRows } from "../../model/geometry/rowLayout.ts";
import { pixelsPerBeat, type Rectangle } from "../../model/gestures/rollView.ts";
import { type EphemeralTransforms, NO_TRANSFORMS } from "../../model/selection/editingSlice.ts";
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
  const boxes = new NoteBoxes(frame);
  const shown = boxes.inView(isTransformed ? notes.map((note) => transformedNote(note, transforms)) : notes);
  const brush = noteBrush(context, boxes, shown.length);
  const isSelected = ({ id }: DrawnNote) => !isGhostLayer && selectedNoteIds.has(id);
  const isDragged = ({ id }: DrawnNote) => draggedNoteIds.has(id);
  const hasBorder = (note: DrawnNote) => !isGhostLayer && boxes.hasRoomForBorder(note);
  const lookOf = (note: DrawnNote) => {
    const place = PLACES.indexOf(placeOf(note, isDragged(note)));
    return velocityIndex(note) + 128 * (Number(isSelected(note)) + 2 * Number(hasBorder(note)) + 4 * place);
  };

  drawInGrid(context, frame, () => {
    context.lineWidth = 1;
    drawNewNotesExtent(context, frame, notes, colors.track, layerAlpha);
    for (const alike of groupAlike(shown, lookOf)) {
      const note = alike[0]!;
      const [fills, strokes] = isSelected(note)
        ? [velocities.selectedFills, velocities.selectedStrokes]
        : [velocities.fills, velocities.strokes];
      context.globalAlpha = ALPHA[placeOf(note, isDragged(note))] * layerAlpha;
      context.fillStyle = fills[velocityIndex(note)]!;
      context.strokeStyle = strokes[velocityIndex(note)]!;
      if (hasBorder(note)) brush.fillWithBorder(alike);
      else brush.fill(alike);
      if (isGhostLayer) continue;
      if (note.previewType === "old") drawRemovedOutline(context, brush, alike, colors.danger);
      if (isDragged(note)) continue;
      if (isSelected(note)) drawSelectedOutline(context, brush, alike, ink);
      const hovered = hoveredNoteId && alike.find(({ id }) => id === hoveredNoteId);
      if (!hovered) continue;
      if (!isSelected(note)) drawHoveredOutline(context, brush, hovered, ink);
      if (look.isEditing) drawGrips(context, boxes.of(hovered), ink);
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
  const boxes = new NoteBoxes(frame);
  const shown = boxes.inView(notes);
  const brush = noteBrush(context, boxes, shown.length);
  const outline = rgbText(ink);
  drawInGrid(context, frame, () => {
    for (const alike of groupAlike(shown, velocityIndex)) {
      context.globalAlpha = 0.9;
      context.fillStyle = velocities.selectedFills[velocityIndex(alike[0]!)]!;
      brush.fill(alike);
      drawSelectedOutline(context, brush, alike, outline);
    }
    context.globalAlpha = 1;
  });
}

/** Where notes are drawn. A box is worked out whenever it is needed: to keep those of 10,000 notes takes longer. */
class NoteBoxes {
  readonly #frame: RollFrame;
  readonly #perBeat: number;
  readonly #height: number;
  /** By pitch; none for those out of view. */
  readonly #tops: readonly (number | undefined)[];

  constructor(frame: RollFrame) {
    const { rowLayout, height: canvasHeight } = frame;
    const tops: (number | undefined)[] = Array(128).fill(undefined);
    this.#frame = frame;
    this.#perBeat = pixelsPerBeat(frame);
    this.#height = rowLayout.rowHeight - 4;
    for (const { pitch, top } of visibleRows(rowLayout)) {
      const y = top + 2;
      if (y + this.#height >= rowLayout.gridTop && y <= canvasHeight) tops[pitch] = y;
    }
    this.#tops = tops;
  }

  inView<Note extends NoteValues>(notes: readonly Note[]): readonly Note[] {
    const { scrollX, displayedLength } = this.#frame;
    const [from, to] = [scrollX - 1 / this.#perBeat, scrollX + displayedLength + 1 / this.#perBeat];
    // Written so that what isn't a number is left out, too.
    return notes.filter(
      ({ pitch, startBeats, durationBeats }) =>
        durationBeats > 0 && startBeats + durationBeats >= from && startBeats <= to && this.#tops[pitch] !== undefined,
    );
  }

  of({ pitch, startBeats, durationBeats }: NoteValues): Rectangle {
    return {
      x: PIANO_KEY_COLUMN_WIDTH + (startBeats - this.#frame.scrollX) * this.#perBeat + 1,
      y: this.#tops[pitch]!,
      width: Math.max(1, durationBeats * this.#perBeat - 2),
      height: this.#height,
    };
  }

  hasRoomForBorder({ durationBeats }: NoteValues): boolean {
    return durationBeats * this.#perBeat > 5 && this.#height > 4;
  }
}

interface NoteBrush {
  fill(notes: readonly NoteValues[]): void;
  fillWithBorder(notes: readonly NoteValues[]): void;
  /** A line around each note, that much outside it. */
  stroke(notes: readonly NoteValues[], outside: number): void;
}

/** From so many notes in view on, a picture has to be cheap more than exact. */
const MANY_NOTES = 400;

/**
 * Few notes are drawn in their order, the later over the earlier. Many are drawn together with those that look the same:
 * to set a colour takes longer than to draw with it, and notes of one pitch hardly ever overlap.
 */
function groupAlike<Note>(notes: readonly Note[], lookOf: (note: Note) => number): Iterable<readonly Note[]> {
  return notes.length < MANY_NOTES ? notes.map((note) => [note]) : Map.groupBy(notes, lookOf).values();
}

function noteBrush(context: CanvasRenderingContext2D, boxes: NoteBoxes, noteCount: number): NoteBrush {
  // Round corners take ten times as long as the rest, and nobody misses them.
  const isRound = noteCount < MANY_NOTES;
  // One path for all of them takes half the time of a call for each.
  function trace(notes: readonly NoteValues[], outside: number): void {
    context.beginPath();
    for (const note of notes) {
      const { x, y, width, height } = boxes.of(note);
      const [left, top, w, h] = [x - outside, y - outside, width + 2 * outside, height + 2 * outside];
      if (isRound) context.roundRect(left, top, w, h, Math.max(0, Math.min(2, height / 3) + outside));
      else context.rect(left, top, w, h);
    }
  }
  return {
    fill(notes) {
      trace(notes, 0);
      context.fill();
    },
    fillWithBorder(notes) {
      // What lies under the border needs no filling, so that one path does for both.
      trace(notes, -0.5);
      context.fill();
      context.stroke();
    },
    stroke(notes, outside) {
      trace(notes, outside);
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
  brush: NoteBrush,
  notes: readonly NoteValues[],
  ink: string,
): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.9;
  context.lineWidth = 1.5;
  brush.stroke(notes, 1.5);
  context.lineWidth = 1;
}

function drawHoveredOutline(context: CanvasRenderingContext2D, brush: NoteBrush, note: NoteValues, ink: string): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.4;
  brush.stroke([note], 1.5);
}

function drawRemovedOutline(
  context: CanvasRenderingContext2D,
  brush: NoteBrush,
  notes: readonly NoteValues[],
  danger: string,
): void {
  context.strokeStyle = danger;
  context.globalAlpha = 1;
  context.setLineDash([3, 2]);
  brush.stroke(notes, 0);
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
