/*
 * Draws the whole open song as an arrangement: a time ruler, beat lines and one lane for each
 * track with its clips. ArrangementPicture reads the tracks and places a Lane for each by its
 * index, and Lane looks up the clips of its own track. Ruler, lines and clips share one fixed
 * scale from beats to pixels, so they line up without any scrolling or zoom.
 */
import { selectionStore } from "@corvane/page/appState";
import { useProjectTracks, useTrackClips } from "@corvane/page/project/read";
import { useAgentTheme } from "@corvane/page/theme";
import type { TrackRecord } from "@corvane/project-ops";
import { useCallback } from "react";
import { ClipBody, clipAppearance } from "../../../arrangement/index.ts";
import {
  buildGridLines,
  CanvasLayer,
  canvasFont,
  drawTimeRuler,
  gridLineColors,
  readPianoRollPalette,
  useThemeColors,
} from "../../index.ts";

/**
 * 556 pixels hold 64 beats, which is room for four clips of 16 beats side by side, as the song has
 * them.
 */
const [WIDTH, BEATS, LANE] = [556, 64, 48];
/**
 * 556 / 64 is 8.6875 pixels a beat, so a clip of 16 beats takes exactly 139 pixels.
 */
const PER_BEAT = WIDTH / BEATS;
/**
 * Room for four lanes; a fifth track would be placed below this height.
 */
const HEIGHT = 4 * LANE;

/** The ruler and the clips of the whole song. */
export function ArrangementPicture() {
  const palette = useThemeColors(readPianoRollPalette);
  const tracks = useProjectTracks();
  const drawRuler = useCallback(
    (context: CanvasRenderingContext2D) => {
      const frame = { width: WIDTH, keysWidth: 0, displayedLength: BEATS, scrollX: 0, meter: "4/4" };
      const font = canvasFont(10);
      drawTimeRuler(context, frame, { palette, surface: palette.chrome, barFont: font, beatFont: font });
    },
    [palette],
  );
  // Like drawRuler, it keeps its identity until the palette changes, so CanvasLayer doesn't get a
  // new function in every render.
  const drawLines = useCallback(
    (context: CanvasRenderingContext2D) => {
      const colors = gridLineColors(palette);
      for (const { beat, kind } of buildGridLines({ scrollX: 0, displayedLength: BEATS, pixelsPerBeat: PER_BEAT })) {
        context.fillStyle = colors[kind];
        // Rounding puts the line on a whole pixel: beat 1 at 8.6875 goes to 9.
        context.fillRect(Math.round(beat * PER_BEAT), 0, 1, HEIGHT);
      }
    },
    [palette],
  );
  return (
    <section style={{ marginLeft: 812 - WIDTH, width: WIDTH }} data-testid="arrangement">
      <div style={{ position: "relative", height: 36 }}>
        <CanvasLayer width={WIDTH} height={36} draw={drawRuler} />
      </div>
      <div style={{ position: "relative", height: HEIGHT, background: "var(--agent-surface-arrangement)" }}>
        <CanvasLayer width={WIDTH} height={HEIGHT} draw={drawLines} />
        {tracks.map((track, index) => (
          <Lane key={track.id} track={track} top={index * LANE} />
        ))}
      </div>
    </section>
  );
}

function Lane({ track, top }: { track: TrackRecord; top: number }) {
  const clips = useTrackClips(track.id);
  const activeClipId = selectionStore.use.activeClipId();
  const { base } = useAgentTheme();
  const lane = { position: "absolute", top, height: LANE, width: WIDTH } as const;
  return (
    <div style={{ ...lane, borderBottom: "1px solid var(--agent-stroke-subtle)" }}>
      {clips.map((clip) => {
        const isActive = clip.id === activeClipId;
        const look = clipAppearance({ colorIndex: track.colorIndex ?? 0, active: isActive, base });
        // One pixel less than its beats take leaves a gap before the next clip: 16 beats give 138
        // pixels, and a clip at beat 16 begins at pixel 139.
        const width = Math.round(clip.lengthBeats * PER_BEAT) - 1;
        const box = {
          "--clip": look.backgroundColor,
          position: "absolute",
          top: 1,
          left: Math.round(clip.startBeat * PER_BEAT),
          width,
          height: LANE - 2,
          overflow: "hidden",
          border: `1px solid ${look.borderColor}`,
          borderRadius: "var(--r-small)",
          background: look.backgroundColor,
          boxShadow: look.boxShadow,
          color: look.textColor,
        } as const;
        return (
          <div key={clip.id} style={box}>
            <ClipBody
              clip={clip}
              isActive={isActive}
              viewportStartBeats={clip.contentOffsetBeats}
              viewportLengthBeats={clip.lengthBeats}
              pixelsPerBeat={PER_BEAT}
              visualWidthPx={width}
              visualHeightPx={LANE - 2}
              noteFillColor={look.noteFillColor}
              noteOpacity={look.noteOpacity}
              noteVelocityOpacityRange={look.noteVelocityOpacityRange}
              titleTextShadow={look.titleTextShadow}
              titleStripColor={look.midTintColor}
            />
          </div>
        );
      })}
    </div>
  );
}
