import type { VelocityLaneStyle } from "@corvane/api-contracts";
import type { MeterOrUnits } from "@corvane/midi-shared";
import type { PianoRollPalette } from "../../../timeline/colors/palette.ts";
import { buildGridLines, crispLineX } from "../../../timeline/grid/gridLines.ts";
import {
  PIANO_KEY_COLUMN_WIDTH,
  spansOverlap,
  VELOCITY_LANE_PADDING,
  velocityStemTopY,
} from "../../../timeline/grid/measures.ts";
import { sortNotesByStartAndPitch } from "../../model/geometry/pitches.ts";
import type { VelocityPreview } from "../../model/gestures/dragVelocities.ts";
import { VELOCITY_HANDLE_REACH_PX } from "../../model/gestures/hitTesting.ts";
import { pixelsPerBeat, xOfBeat } from "../../model/gestures/rollView.ts";
import { type Rgb, rgbText } from "../colors/velocityColors.ts";
import { gridLineColors } from "./drawNoteGrid.ts";
import type { DrawnNote } from "./drawNotes.ts";

/** Where the lane lies in the piano roll, in pixels, and what part of the time axis it shows, in beats. */
interface VelocityLaneFrame {
  readonly width: number;
  readonly top: number;
  readonly height: number;
  readonly displayedLength: number;
  readonly scrollX: number;
}

interface VelocityLaneLook {
  readonly palette: PianoRollPalette;
  readonly quantization: number;
  readonly meter: MeterOrUnits;
  readonly font: string;
}

export interface VelocityHandle {
  readonly note: DrawnNote;
  readonly x: number;
  /** To the right of it, where notes that begin earlier in the list stand in the same place. */
  readonly shift: number;
}

interface VelocityHandlesLook {
  readonly style: VelocityLaneStyle;
  readonly pigment: Rgb;
  readonly ink: Rgb;
  readonly isHighContrast: boolean;
  readonly selectedNoteIds: ReadonlySet<string>;
  readonly hoveredNoteId?: string | null;
  /** What is being dragged, and how loud it would be. The others step back. */
  readonly preview?: VelocityPreview | null;
}

const [COLLISION_PX, SHIFT_PX] = [4, 2];
const CELLS_PER_PX = 4;
const REACH_CELLS = COLLISION_PX * CELLS_PER_PX - 1;
/** How far outside the lane something may stand to be drawn. */
const MARGIN_PX = 10;
const LABEL_GAP_PX = 7;
const DIMMED = 0.4;
/** From so many on, the heads are squares: a circle takes ten times as long. */
const MANY_HANDLES = 400;
const SAME_PLACE_PX = 4;

export function drawVelocityLane(
  context: CanvasRenderingContext2D,
  frame: VelocityLaneFrame,
  { palette, quantization, meter, font }: VelocityLaneLook,
): void {
  const { width, top, height, scrollX, displayedLength } = frame;
  context.fillStyle = palette.chrome;
  context.fillRect(0, top, width, height);
  if (quantization > 0) {
    const colors = gridLineColors(palette);
    const visible = { scrollX, displayedLength, pixelsPerBeat: pixelsPerBeat(frame), quantization, meter };
    inLane(context, frame, () => {
      for (const { beat, kind } of buildGridLines(visible)) {
        context.fillStyle = colors[kind];
        context.fillRect(crispLineX(xOfBeat(beat, frame)) - 0.5, top, 1, height);
      }
    });
  }
  context.fillStyle = palette.border1;
  context.fillRect(0, top, width, 1);

  const loudestY = Math.min(height / 2, 21);
  context.save();
  context.font = font;
  context.fillStyle = palette.text4;
  context.textAlign = "right";
  context.textBaseline = "middle";
  context.fillText("127", PIANO_KEY_COLUMN_WIDTH - LABEL_GAP_PX, top + loudestY);
  context.fillText("0", PIANO_KEY_COLUMN_WIDTH - LABEL_GAP_PX, top + Math.max(loudestY, height - 6));
  context.restore();
}

/** Where the notes stand in the lane. Those far outside the view are left out. */
export function placeVelocityHandles(
  notes: readonly DrawnNote[],
  frame: Pick<VelocityLaneFrame, "width" | "displayedLength" | "scrollX">,
): readonly VelocityHandle[] {
  const { width, scrollX } = frame;
  const perBeat = pixelsPerBeat(frame);
  const handles: VelocityHandle[] = [];
  /** How many stand in each cell of a quarter pixel, from a view's width left of the view to one right of it. */
  const counts = new Uint32Array(Math.ceil(3 * width * CELLS_PER_PX) + 2 * REACH_CELLS);
  for (const note of notes) {
    const x = PIANO_KEY_COLUMN_WIDTH + (note.startBeats - scrollX) * perBeat;
    // Written so that what isn't a number is left out, too.
    if (!(x > -width && x < 2 * width)) continue;
    const cell = Math.floor((x + width) * CELLS_PER_PX) + REACH_CELLS;
    let shift = SHIFT_PX * counts[cell]!;
    // Where many stand, they would wander off from their notes.
    for (let index = cell - REACH_CELLS; index <= cell + REACH_CELLS && shift < VELOCITY_HANDLE_REACH_PX; index++) {
      if (index !== cell) shift += SHIFT_PX * counts[index]!;
    }
    counts[cell]! += 1;
    handles.push({ note, x, shift: Math.min(VELOCITY_HANDLE_REACH_PX, shift) });
  }
  return handles;
}

export function drawVelocityHandles(
  context: CanvasRenderingContext2D,
  frame: VelocityLaneFrame,
  placed: readonly VelocityHandle[],
  look: VelocityHandlesLook,
): void {
  const { style, pigment, selectedNoteIds, hoveredNoteId, preview } = look;
  const bottom = frame.top + frame.height;
  const usable = Math.max(1, frame.height - 2 * VELOCITY_LANE_PADDING);
  const yOf = ({ id, velocity }: DrawnNote) => velocityStemTopY(preview?.get(id) ?? velocity, bottom, usable);
  const xOf = ({ x, shift }: VelocityHandle) => (style === "curve" ? x : x + shift);
  const [left, right] = [PIANO_KEY_COLUMN_WIDTH - MARGIN_PX, frame.width + MARGIN_PX];

  inLane(context, frame, () => {
    if (style === "curve") drawCurve(context, placed, { color: rgbText(pigment, 0.45), left, right, yOf });
    const layers: Record<"plain" | "hovered" | "selected", VelocityHandle[]> = { plain: [], hovered: [], selected: [] };
    for (const handle of placed) {
      const x = xOf(handle);
      if (x < left || x > right) continue;
      const { id } = handle.note;
      layers[selectedNoteIds.has(id) ? "selected" : id === hoveredNoteId ? "hovered" : "plain"].push(handle);
    }
    for (const [state, handles] of Object.entries(layers) as [keyof typeof layers, VelocityHandle[]][]) {
      const many = handles.length >= MANY_HANDLES;
      for (const isPreviewed of preview ? [false, true] : [false]) {
        const brush = (many ? manyHandlesBrush : handleBrush)(context, look, { state, isPreviewed, frame, bottom });
        for (const handle of handles) {
          if (preview && preview.has(handle.note.id) !== isPreviewed) continue;
          brush.add(xOf(handle), yOf(handle.note));
        }
        brush.finish?.();
      }
    }
    context.globalAlpha = 1;
  });
}

interface HandleState {
  readonly state: "plain" | "hovered" | "selected";
  readonly isPreviewed: boolean;
  readonly frame: VelocityLaneFrame;
  /** Where the stems end. */
  readonly bottom: number;
}

interface HandleBrush {
  add(x: number, y: number): void;
  finish?(): void;
}

const STEM_WIDTH = 1.5;

/** Sets colours once for all handles that look the same: that is what takes time. */
function handleBrush(context: CanvasRenderingContext2D, look: VelocityHandlesLook, state: HandleState): HandleBrush {
  const { opacity, headOpacity, radius, hasRing, hasStem } = takeColors(context, look, state);
  return {
    add(x, y) {
      context.globalAlpha = opacity;
      if (hasStem) context.fillRect(stemLeft(x), y, STEM_WIDTH, state.bottom - y);
      context.globalAlpha = headOpacity;
      context.beginPath();
      context.arc(x, y, radius, 0, 2 * Math.PI);
      context.fill();
      if (hasRing) context.stroke();
    },
  };
}

/** Where many stand, most lie on one that looks the same. What is left of them is drawn in one go. */
function manyHandlesBrush(
  context: CanvasRenderingContext2D,
  look: VelocityHandlesLook,
  state: HandleState,
): HandleBrush {
  const { opacity, headOpacity, radius, hasStem } = takeColors(context, look, state);
  const { width, top, height } = state.frame;
  const firstRow = Math.floor(top / SAME_PLACE_PX);
  const rows = Math.ceil(height / SAME_PLACE_PX) + 2;
  const taken = new Uint8Array(rows * Math.ceil((width + 2 * MARGIN_PX) / SAME_PLACE_PX));
  const heads = new Path2D();
  const stemTops = new Map<number, number>();
  return {
    add(x, y) {
      const place = Math.round(x / SAME_PLACE_PX) * rows + Math.round(y / SAME_PLACE_PX) - firstRow;
      if (taken[place]) return;
      taken[place] = 1;
      // On whole pixels, since a seam would show between two that touch.
      heads.rect(Math.round(x) - radius + 1, Math.round(y) - radius + 1, 2 * radius - 2, 2 * radius - 2);
      const left = stemLeft(x);
      if (hasStem && y < (stemTops.get(left) ?? state.bottom)) stemTops.set(left, y);
    },
    finish() {
      context.globalAlpha = opacity;
      for (const [left, top] of stemTops) context.fillRect(left, top, STEM_WIDTH, state.bottom - top);
      context.globalAlpha = headOpacity;
      context.fill(heads);
    },
  };
}

function takeColors(
  context: CanvasRenderingContext2D,
  { style, pigment, ink, isHighContrast, preview }: VelocityHandlesLook,
  { state, isPreviewed }: HandleState,
) {
  const opacity = preview && !isPreviewed ? DIMMED : 1;
  const radius = state === "plain" && !isPreviewed ? 4 : 5;
  context.fillStyle = rgbText(pigment);
  context.strokeStyle = rgbText(ink);
  context.lineWidth = 1;
  return {
    opacity,
    headOpacity: isHighContrast && radius === 4 ? 0.75 * opacity : opacity,
    radius,
    hasRing: state === "selected" || isPreviewed,
    hasStem: style !== "curve",
  };
}

const stemLeft = (x: number): number => Math.round(x) + 0.5 - STEM_WIDTH / 2;

interface Curve {
  readonly color: string;
  readonly left: number;
  readonly right: number;
  readonly yOf: (note: DrawnNote) => number;
}

function drawCurve(
  context: CanvasRenderingContext2D,
  placed: readonly VelocityHandle[],
  { color, left, right, yOf }: Curve,
): void {
  const xByNote = new Map(placed.map(({ note, x }) => [note, x]));
  const points = sortNotesByStartAndPitch([...xByNote.keys()]).map((note) => [xByNote.get(note)!, yOf(note)] as const);
  context.beginPath();
  for (const [index, [x, y]] of points.entries()) {
    const [nextX, nextY] = points[index + 1] ?? [x, y];
    if (!spansOverlap(x, nextX, left, right)) continue;
    context.moveTo(x, y);
    context.lineTo(nextX, nextY);
  }
  context.strokeStyle = color;
  context.lineWidth = 1;
  context.lineJoin = "round";
  context.lineCap = "round";
  context.stroke();
}

/** Right of the column in which the labels stand. */
function inLane(context: CanvasRenderingContext2D, { width, top, height }: VelocityLaneFrame, draw: () => void): void {
  context.save();
  context.beginPath();
  context.rect(PIANO_KEY_COLUMN_WIDTH, top, width - PIANO_KEY_COLUMN_WIDTH, height);
  context.clip();
  draw();
  context.restore();
}
