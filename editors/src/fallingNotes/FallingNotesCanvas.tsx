/*
 * Paints one frame of the falling notes by passing the notes, the beat and the theme's colours to
 * drawFallingNotes through a canvas layer.
 */
import { useAgentTheme } from "@corvane/page/theme";
import { useCallback } from "react";
import { CanvasLayer, readPianoRollPalette, useThemeColors } from "../pianoRoll/index.ts";
import { drawFallingNotes, type FallingNotesFrame } from "./drawFallingNotes.ts";

type FallingNotesCanvasProps = Pick<FallingNotesFrame, "width" | "height" | "notes" | "currentBeat">;

export function FallingNotesCanvas({ width, height, notes, currentBeat }: FallingNotesCanvasProps) {
  const { base } = useAgentTheme();
  const { bg1: surface } = useThemeColors(readPianoRollPalette);
  // The callback gets a new identity when a value it draws with changes. A value left out of the
  // list would stay as an earlier render captured it.
  const draw = useCallback(
    (context: CanvasRenderingContext2D) =>
      drawFallingNotes(context, { width, height, notes, currentBeat, surface, base }),
    [width, height, notes, currentBeat, surface, base],
  );
  return (
    <div className="falling-notes-canvas" style={{ width, height }}>
      <CanvasLayer width={width} height={height} draw={draw} />
    </div>
  );
}
