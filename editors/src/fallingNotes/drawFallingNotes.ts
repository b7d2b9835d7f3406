/*
 * Paints one frame: the surface, faint lines one beat apart, then the notes in view as rounded
 * boxes with a highlight along the top. Time is mapped to height, with the current beat at the
 * lower edge and the end of the window at the upper one. The notes must come sorted by start,
 * because the loop stops at the first that begins beyond the window. Gradients are kept in the
 * module and shared between notes and frames.
 */
import { getTrackColor, type RgbColor, type ThemeBase } from "@corvane/page/theme";
import { endBeatsOf, type FallingNote } from "./collectFallingNotes.ts";
import { keyColumnOf, WHITE_KEY_COUNT } from "./keyColumns.ts";

/** How far ahead notes are seen: the picture's height, in beats. */
export const FALLING_NOTES_WINDOW_BEATS = 8;

export interface FallingNotesFrame {
  readonly width: number;
  readonly height: number;
  readonly notes: readonly FallingNote[];
  readonly currentBeat: number;
  readonly surface: string;
  readonly base: ThemeBase;
}

/** Notes come down and reach the lower edge when they begin to sound. */
export function drawFallingNotes(context: CanvasRenderingContext2D, frame: FallingNotesFrame): void {
  const { width, height, notes, currentBeat, surface, base } = frame;
  context.fillStyle = surface;
  context.fillRect(0, 0, width, height);
  context.fillStyle = base === "dark" ? "rgba(255, 255, 255, 0.05)" : "rgba(0, 0, 0, 0.05)";
  for (let beat = 0; beat <= FALLING_NOTES_WINDOW_BEATS; beat += 1) {
    // The lines stand still while the notes pass. Half a pixel is taken off so that each line is
    // centred on its place.
    context.fillRect(0, (beat * height) / FALLING_NOTES_WINDOW_BEATS - 0.5, width, 1);
  }
  for (const note of notes) {
    // The earliest come first.
    if (note.startBeats > currentBeat + FALLING_NOTES_WINDOW_BEATS) break;
    if (endBeatsOf(note) > currentBeat) drawNote(context, frame, note);
  }
}

function drawNote(context: CanvasRenderingContext2D, frame: FallingNotesFrame, note: FallingNote): void {
  const box = fallingNoteBox(note, frame);
  if (!box) return;
  const { left, top, width, height } = box;
  const isSounding = note.startBeats <= frame.currentBeat;
  const color = getTrackColor(note.colorIndex);
  const corner = Math.min(4, width / 4, Math.max(height / 4, 2));
  context.save();
  if (isSounding) {
    context.shadowColor = rgba(color, 0.6);
    // A canvas shadow isn't scaled by the transform, so the pixel ratio is applied by hand.
    context.shadowBlur = 20 * (globalThis.devicePixelRatio || 1);
  }
  // The path comes before the transform: its points are fixed as they are added, while the
  // gradient follows the transform in force when it is filled.
  context.beginPath();
  context.roundRect(left, top, width, height, corner);
  // The gradient is one pixel high, and is drawn out to the note.
  context.translate(0, top);
  context.scale(1, height);
  context.fillStyle = noteFill(context, color, isSounding);
  context.fill();
  context.restore();

  // Drawn after the restore, so that the highlight has neither the glow nor the stretched scale.
  context.fillStyle = `rgba(255, 255, 255, ${isSounding ? 0.3 : 0.15})`;
  context.beginPath();
  context.roundRect(left, top, width, Math.min(3, height / 3), corner);
  context.fill();
}

/** Where a note is seen at this beat, in pixels; null where it isn't. */
export function fallingNoteBox(
  note: FallingNote,
  { width, height, currentBeat }: Pick<FallingNotesFrame, "width" | "height" | "currentBeat">,
) {
  const column = keyColumnOf(note.pitch);
  if (!column) return null;
  // At a height of 800 a beat takes 100 pixels, so a note that starts 7 beats ahead has its lower
  // edge at 100.
  const yOf = (beat: number) => height - ((beat - currentBeat) * height) / FALLING_NOTES_WINDOW_BEATS;
  // A note that has begun is cut off at the lower edge. The top isn't clipped and may be negative
  // for a note that still reaches in from above.
  const bottom = Math.min(height, yOf(note.startBeats));
  const top = yOf(endBeatsOf(note));
  // Nothing is seen of a note that is still above the picture, has ended or has no length.
  if (bottom <= 0 || bottom <= top) return null;
  const keyWidth = width / WHITE_KEY_COUNT;
  return {
    left: column.left * keyWidth + 1,
    top,
    width: Math.max(0, column.width * keyWidth - 2),
    height: bottom - top,
  };
}

const FILLS_KEPT = 50;
const fills = new Map<string, CanvasGradient>();

function noteFill(context: CanvasRenderingContext2D, color: RgbColor, isSounding: boolean): CanvasGradient {
  // The colour's channels and the state make the key, such as "200,100,50true".
  const key = `${color}${isSounding}`;
  const known = fills.get(key);
  const fill = known ?? context.createLinearGradient(0, 0, 0, 1);
  if (!known) {
    fill.addColorStop(0, rgba(color, isSounding ? 1 : 0.85));
    fill.addColorStop(1, isSounding ? rgba(brighter(color), 1) : rgba(color, 0.7));
  }
  // The one that was used last stands last.
  fills.delete(key);
  fills.set(key, fill);
  // A Map lists its keys in the order of insertion, so the first is the one unused for longest.
  if (fills.size > FILLS_KEPT) fills.delete(fills.keys().next().value!);
  return fill;
}

const brighter = ([red, green, blue]: RgbColor): RgbColor => [lift(red), lift(green), lift(blue)];
/**
 * Held at 255, the highest a channel can be: 230 becomes 255 and not 270.
 */
const lift = (channel: number) => Math.min(255, channel + 40);
const rgba = (color: RgbColor, alpha: number) => `rgba(${color.join(", ")}, ${alpha})`;
