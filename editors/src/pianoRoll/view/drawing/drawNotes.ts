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
  const values = isTransformed ? notes.map((note) => transformedNote(note, transforms)) : notes;
  const shown = boxes.inView(values);
  const brush = noteBrush(context, boxes, shown.length);
  const isSelected = ({ id }: DrawnNote) => !isGhostLayer && selectedNoteIds.has(id);
  const isDragged = ({ id }: DrawnNote) => draggedNoteIds.has(id);
  const isHovered = ({ id }: DrawnNote) => id === hoveredNoteId;
  const lookOf = (note: DrawnNote) => {
    const place = PLACES.indexOf(placeOf(note, isDragged(note)));
    return velocityIndex(note) + 128 * (Number(isSelected(note)) + 2 * Number(isHovered(note)) + 4 * place);
  };
  const groups = shown.length < MANY_NOTES ? shown.map(alone) : groupedOnce(look, values, lookOf);

  drawInGrid(context, frame, () => {
    context.lineWidth = 1;
    drawNewNotesExtent(context, frame, notes, colors.track, layerAlpha);
    for (const { note, spans } of groups) {
      const [fills, strokes] = isSelected(note)
        ? [velocities.selectedFills, velocities.selectedStrokes]
        : [velocities.fills, velocities.strokes];
      context.globalAlpha = ALPHA[placeOf(note, isDragged(note))] * layerAlpha;
      context.fillStyle = fills[velocityIndex(note)]!;
      context.strokeStyle = strokes[velocityIndex(note)]!;
      if (isGhostLayer) {
        brush.fill(spans);
        continue;
      }
      brush.fillWithBorder(spans);
      if (note.previewType === "old") drawRemovedOutline(context, brush, spans, colors.danger);
      if (isDragged(note)) continue;
      if (isSelected(note)) drawSelectedOutline(context, brush, spans, ink);
      if (!isHovered(note)) continue;
      if (!isSelected(note)) drawHoveredOutline(context, brush, spans, ink);
      if (look.isEditing) drawGrips(context, boxes.of(note), ink);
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
    for (const { note, spans } of shown.length < MANY_NOTES ? shown.map(alone) : groupAlike(shown, velocityIndex)) {
      context.globalAlpha = 0.9;
      context.fillStyle = velocities.selectedFills[velocityIndex(note)]!;
      brush.fill(spans);
      drawSelectedOutline(context, brush, spans, outline);
    }
    context.globalAlpha = 1;
  });
}

/** Where notes are drawn. */
class NoteBoxes {
  readonly height: number;
  readonly #perBeat: number;
  readonly #scrollX: number;
  readonly #from: number;
  readonly #to: number;
  /** By pitch; none for those out of view. */
  readonly #tops: readonly (number | undefined)[];

  constructor(frame: RollFrame) {
    const { rowLayout, height: canvasHeight, scrollX, displayedLength } = frame;
    const tops: (number | undefined)[] = Array(128).fill(undefined);
    this.#perBeat = pixelsPerBeat(frame);
    this.#scrollX = scrollX;
    this.#from = scrollX - 1 / this.#perBeat;
    this.#to = scrollX + displayedLength + 1 / this.#perBeat;
    this.height = rowLayout.rowHeight - 4;
    for (const { pitch, top } of visibleRows(rowLayout)) {
      const y = top + 2;
      if (y + this.height >= rowLayout.gridTop && y <= canvasHeight) tops[pitch] = y;
    }
    this.#tops = tops;
  }

  inView<Note extends NoteValues>(notes: readonly Note[]): readonly Note[] {
    return notes.filter(({ startBeats, durationBeats, pitch }) => this.isInView(startBeats, durationBeats, pitch));
  }

  isInView(start: number, length: number, pitch: number): boolean {
    // Written so that what isn't a number is left out, too.
    return length > 0 && start + length >= this.#from && start <= this.#to && this.#tops[pitch] !== undefined;
  }

  of({ startBeats, durationBeats, pitch }: NoteValues): Rectangle {
    const [x, width] = [this.left(startBeats), this.width(durationBeats)];
    return { x, y: this.top(pitch), width, height: this.height };
  }

  left(start: number): number {
    return PIANO_KEY_COLUMN_WIDTH + (start - this.#scrollX) * this.#perBeat + 1;
  }

  top(pitch: number): number {
    return this.#tops[pitch]!;
  }

  width(length: number): number {
    return Math.max(1, length * this.#perBeat - 2);
  }
}

/** From so many notes in view on, a picture has to be cheap more than exact. */
const MANY_NOTES = 400;

/** Start, length and pitch of one note after the other: 10,000 records lie too far apart to be read for every frame. */
type Spans = readonly number[];

/** Notes that look like the first of them. */
interface AlikeNotes<Note> {
  readonly note: Note;
  readonly spans: Spans;
}

/** Few notes are drawn in their order, the later over the earlier. */
const alone = <Note extends NoteValues>(note: Note): AlikeNotes<Note> => ({
  note,
  spans: [note.startBeats, note.durationBeats, note.pitch],
});

/**
 * Many are drawn together with those that look the same: to set a colour takes longer than to draw with it, and notes of
 * one pitch hardly ever overlap.
 */
function groupAlike<Note extends NoteValues>(
  notes: readonly Note[],
  lookOf: (note: Note) => number,
): readonly AlikeNotes<Note>[] {
  const groups = new Map<number, { readonly note: Note; readonly spans: number[] }>();
  for (const note of notes) {
    const look = lookOf(note);
    const group = groups.get(look) ?? { note, spans: [] };
    if (group.note === note) groups.set(look, group);
    group.spans.push(note.startBeats, note.durationBeats, note.pitch);
  }
  return [...groups.values()];
}

interface Grouped {
  readonly notes: readonly DrawnNote[];
  readonly groups: readonly AlikeNotes<DrawnNote>[];
}

const latestGroups = new WeakMap<NotesLook, Grouped>();

/** While only the view moves, the same notes look the same. */
function groupedOnce(
  look: NotesLook,
  notes: readonly DrawnNote[],
  lookOf: (note: DrawnNote) => number,
): Grouped["groups"] {
  const latest = latestGroups.get(look);
  if (latest?.notes === notes) return latest.groups;
  const groups = groupAlike(notes, lookOf);
  latestGroups.set(look, { notes, groups });
  return groups;
}

interface NoteBrush {
  fill(spans: Spans): void;
  /** Where there is room for one. */
  fillWithBorder(spans: Spans): void;
  /** A line around each note, that much outside it. */
  stroke(spans: Spans, outside: number): void;
}

function noteBrush(context: CanvasRenderingContext2D, boxes: NoteBoxes, noteCount: number): NoteBrush {
  // Round corners take ten times as long as the rest, and nobody misses them.
  const isRound = noteCount < MANY_NOTES;
  const radius = Math.min(2, boxes.height / 3);
  const widestPlain = boxes.height > 4 ? 3 : Infinity;
  /**
   * Those in view that are wider than `from` and not wider than `to`. One path for all of them takes half the time of a
   * call for each. False when there are none.
   */
  function trace(spans: Spans, outside: number, from = 0, to = Infinity): boolean {
    const height = boxes.height + 2 * outside;
    let isEmpty = true;
    context.beginPath();
    for (let index = 0; index < spans.length; index += 3) {
      const start = spans[index]!;
      const length = spans[index + 1]!;
      const pitch = spans[index + 2]!;
      if (!boxes.isInView(start, length, pitch)) continue;
      const inner = boxes.width(length);
      if (inner <= from || inner > to) continue;
      const x = boxes.left(start) - outside;
      const y = boxes.top(pitch) - outside;
      const width = inner + 2 * outside;
      if (isRound) context.roundRect(x, y, width, height, Math.max(0, radius + outside));
      else context.rect(x, y, width, height);
      isEmpty = false;
    }
    return !isEmpty;
  }
  return {
    fill(spans) {
      if (trace(spans, 0)) context.fill();
    },
    fillWithBorder(spans) {
      if (trace(spans, 0, 0, widestPlain)) context.fill();
      // What lies under the border needs no filling, so that one path does for both.
      if (widestPlain === Infinity || !trace(spans, -0.5, widestPlain)) return;
      context.fill();
      context.stroke();
    },
    stroke(spans, outside) {
      if (trace(spans, outside)) context.stroke();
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

function drawSelectedOutline(context: CanvasRenderingContext2D, brush: NoteBrush, spans: Spans, ink: string): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.9;
  context.lineWidth = 1.5;
  brush.stroke(spans, 1.5);
  context.lineWidth = 1;
}

function drawHoveredOutline(context: CanvasRenderingContext2D, brush: NoteBrush, spans: Spans, ink: string): void {
  context.strokeStyle = ink;
  context.globalAlpha = 0.4;
  brush.stroke(spans, 1.5);
}

function drawRemovedOutline(context: CanvasRenderingContext2D, brush: NoteBrush, spans: Spans, danger: string): void {
  context.strokeStyle = danger;
  context.globalAlpha = 1;
  context.setLineDash([3, 2]);
  brush.stroke(spans, 0);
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
