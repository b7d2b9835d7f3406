import "./ruler.css";
import { useCallback } from "react";
import { CanvasLayer, type DrawLayer } from "../canvas/CanvasLayer.tsx";
import { readRulerFonts } from "../canvas/canvasFont.ts";
import { readPianoRollPalette } from "../colors/palette.ts";
import { useThemeColors } from "../colors/useThemeColors.ts";
import { TIMELINE_HEADER_HEIGHT } from "../grid/measures.ts";
import { drawTimeRuler, type RulerFrame, rulerPixelsPerBeat } from "./drawTimeRuler.ts";
import { LoopRegionBand } from "./LoopRegion.tsx";

interface TimelineMarksProps extends Omit<RulerFrame, "meter" | "quantization"> {
  /** "chrome" in the piano roll. */
  readonly surface: "chrome" | "arrangement";
  readonly loop?: { readonly start: number; readonly end: number; readonly enabled: boolean };
  /** Where playback starts; null where that isn't set, or isn't in what is shown. */
  readonly playbackStartPosition?: number | null;
  /** Looping leaves the start aside. */
  readonly isPlaybackStartIgnored?: boolean;
  /** In beats: where the song or the clip ends. */
  readonly totalLength: number;
}

/** The ruler of the arrangement. The piano roll draws its own with its notes. Both have the marks over it. */
export function TimelineRuler({ width, keysWidth, displayedLength, scrollX, meter, quantization }: RulerFrame) {
  const palette = useThemeColors(readPianoRollPalette);
  const fonts = useThemeColors(readRulerFonts);
  const draw = useCallback<DrawLayer>(
    (context) =>
      drawTimeRuler(
        context,
        { width, keysWidth, displayedLength, scrollX, meter, quantization },
        { palette, surface: palette.chrome, ...fonts },
      ),
    [width, keysWidth, displayedLength, scrollX, meter, quantization, palette, fonts],
  );
  return (
    <div className="timeline-ruler" style={{ width }}>
      <CanvasLayer width={width} height={TIMELINE_HEADER_HEIGHT} draw={draw} />
    </div>
  );
}

/** The loop, where playback starts, and the end. */
export function TimelineMarks(props: TimelineMarksProps) {
  const { surface, loop, playbackStartPosition, isPlaybackStartIgnored = false, totalLength } = props;
  const { width, keysWidth, displayedLength, scrollX } = props;
  const xOf = (beat: number) => keysWidth + (beat - scrollX) * rulerPixelsPerBeat(props);
  const [startX, endX] = [xOf(playbackStartPosition ?? Number.NaN), xOf(totalLength)];
  return (
    <>
      {loop && (
        <LoopRegionBand
          loopStart={loop.start}
          loopEnd={loop.end}
          isLooping={loop.enabled}
          scrollX={scrollX}
          displayedLength={displayedLength}
          pianoKeyWidth={keysWidth}
          width={width}
        />
      )}
      {startX >= keysWidth - START_MARKER_WIDTH && startX <= width && (
        <i
          className="start-marker"
          data-testid={surface === "chrome" ? "piano-roll-start-marker" : "arrangement-start-marker"}
          data-inactive={isPlaybackStartIgnored}
          style={{ left: startX }}
        />
      )}
      {endX >= keysWidth && endX < width && <i className="end-marker" style={{ left: endX }} />}
    </>
  );
}

const START_MARKER_WIDTH = 8;
