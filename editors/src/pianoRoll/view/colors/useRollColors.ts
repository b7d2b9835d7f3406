import { getTrackColor } from "@corvane/page/theme";
import { useMemo } from "react";
import { readRulerFonts } from "../../../timeline/canvas/canvasFont.ts";
import { parseColorText } from "../../../timeline/colors/colorText.ts";
import {
  type PianoKeyColors,
  type PianoRollPalette,
  readPianoKeyColors,
  readPianoRollPalette,
} from "../../../timeline/colors/palette.ts";
import { useAppliedThemeId, useThemeColors } from "../../../timeline/colors/useThemeColors.ts";
import type { NoteColors } from "../drawing/drawNotes.ts";
import { buildVelocityColors, mixRgb, type Rgb, rgbOf } from "./velocityColors.ts";

export interface RollColors {
  readonly palette: PianoRollPalette;
  readonly keys: PianoKeyColors;
  readonly notes: NoteColors;
  /** The track's colour as a line on a bright or dark surface. */
  readonly pigment: Rgb;
  readonly isHighContrast: boolean;
  readonly barFont: string;
  readonly beatFont: string;
}

/** All that the piano roll of one track is drawn with. Another object means another theme or track. */
export function useRollColors(colorIndex: number): RollColors {
  const themeId = useAppliedThemeId();
  const palette = useThemeColors(readPianoRollPalette);
  const keys = useThemeColors(readPianoKeyColors);
  const fonts = useThemeColors(readRulerFonts);
  return useMemo(() => {
    const notes = noteColorsOf(palette, colorIndex);
    return {
      palette,
      keys,
      notes,
      // On paper the pale colours need some ink.
      pigment: themeId === "paper" ? mixRgb(notes.ink, notes.track, 0.75) : notes.track,
      isHighContrast: themeId.startsWith("high-contrast"),
      ...fonts,
    };
  }, [themeId, palette, keys, fonts, colorIndex]);
}

export function noteColorsOf(palette: PianoRollPalette, colorIndex: number): NoteColors {
  const track = getTrackColor(colorIndex);
  const ink = rgbOf(parseColorText(palette.text1), [247, 247, 244]);
  const background = rgbOf(parseColorText(palette.bg1), [23, 22, 21]);
  return { velocities: buildVelocityColors(track, background, ink), track, ink, danger: palette.danger };
}
