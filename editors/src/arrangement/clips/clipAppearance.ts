/*
 * Turns a track's colour into the colours and opacities of a clip, for the dark or the light
 * theme. The background is mixed first, and the title strip goes from that background back towards
 * the track, so a change to the first shifts the second too. Being active changes the strip, the
 * border and an inset ring, while the background stays as it is.
 */
import { getTrackColor, type ThemeBase, trackColorRgba } from "@corvane/page/theme";
import { mixRgb, type Rgb, rgbText } from "../../pianoRoll/view/colors/velocityColors.ts";

export interface ClipAppearance {
  readonly accentColor: string;
  readonly noteFillColor: string;
  readonly backgroundColor: string;
  /** Of the strip with the clip's name. */
  readonly midTintColor: string;
  readonly borderColor: string;
  readonly boxShadow: string;
  readonly textColor: string;
  readonly noteOpacity: number;
  readonly noteVelocityOpacityRange: { readonly min: number; readonly max: number };
  readonly depthOverlay: null;
  readonly titleTextShadow: "none";
}

/** How far each theme goes from the track's colour to the clip's, and from there back for the strip. */
const WASHES = {
  dark: { toward: [0, 0, 0], background: 0.76, strip: 0.35, activeStrip: 0.62 },
  light: { toward: [255, 255, 255], background: 0.72, strip: 0.34, activeStrip: 0.5 },
} as const;

/**
 * Pictures of untouched clips lay out their notes with this range too, so a change here reaches
 * them as well.
 */
export const NOTE_OPACITY_RANGE = { min: 0.4, max: 1 } as const;

export function clipAppearance(look: {
  readonly colorIndex: number;
  readonly active: boolean;
  readonly base: ThemeBase;
}): ClipAppearance {
  const { colorIndex, active, base } = look;
  const track: Rgb = getTrackColor(colorIndex);
  const wash = WASHES[base];
  const background = mixRgb(track, wash.toward, wash.background);
  const accentColor = trackColorRgba(colorIndex);
  return {
    accentColor,
    noteFillColor: accentColor,
    backgroundColor: rgbText(background),
    midTintColor: rgbText(mixRgb(background, track, active ? wash.activeStrip : wash.strip)),
    borderColor: active ? accentColor : "var(--agent-stroke-subtle)",
    boxShadow: active ? `inset 0 0 0 1px ${accentColor}` : "none",
    textColor: "var(--agent-text-1)",
    noteOpacity: 1,
    noteVelocityOpacityRange: NOTE_OPACITY_RANGE,
    depthOverlay: null,
    titleTextShadow: "none",
  };
}
