/*
 * Draws one side's lanes as a single stretched SVG: a faint rectangle for each clip within the
 * time range, with its notes on top. The lanes share the height evenly and are stacked by their
 * index, while horizontal places come from the time range and a fixed drawing width. Theme and
 * side only affect how strong the fills are. The component is memoised and the note layout is
 * cached by lane object, so callers should pass the same lanes again while nothing has changed.
 */
import { layoutNoteThumbnail } from "@corvane/editors/arrangement";
import { toTimelineNotes } from "@corvane/page/project/read";
import { trackStyle, useAgentTheme } from "@corvane/page/theme";
import { type CSSProperties, memo, useMemo } from "react";
import type { PreviewSide } from "../model/clipPreviews.ts";
import type { PreviewLane } from "./arrangementPreview.ts";
import { ARRANGEMENT_PREVIEW_WIDTH, previewRangeBeats } from "./previewScale.ts";

interface ArrangementPreviewLanesProps {
  readonly lanes: readonly PreviewLane[];
  readonly timeStart: number;
  readonly timeEnd: number;
  readonly variant: PreviewSide;
  readonly laneAreaHeight: number;
}

const LANE_NOTE_OPACITY_RANGE = { min: 0.85, max: 1 };
/**
 * Multiplied into each note's own opacity. With velocities spread over 0.85 to 1, notes of the
 * before side end up between 0.68 and 0.8, weaker than those after.
 */
const NOTE_STRENGTH = { before: 0.8, after: 1 };
const HIGH_CONTRAST_NOTE_STRENGTH = { before: 0.4, after: 0.92 };
const CLIP_STRENGTH = { light: 0.06, dark: 0.1 };
/** There a clip's colour itself lets some of the ground through. */
const HIGH_CONTRAST_CLIP_STRENGTH = { light: 0.14 * 0.72, dark: 0.18 * 0.65 };

/** The changed clips of one side with their notes. The panel around it says what it shows. */
export const ArrangementPreviewLanes = memo(function ArrangementPreviewLanes(props: ArrangementPreviewLanesProps) {
  const { lanes, laneAreaHeight } = props;
  // Split by this side's own lane count: a height of 60 with three lanes puts them at 0, 20 and
  // 40. The minimum of 1 avoids a division by zero when there are none.
  const laneHeight = laneAreaHeight / Math.max(1, lanes.length);
  return (
    <svg
      className="preview-lanes"
      viewBox={`0 0 ${ARRANGEMENT_PREVIEW_WIDTH} ${laneAreaHeight}`}
      preserveAspectRatio="none"
      aria-hidden="true"
    >
      {lanes.map((lane, index) => (
        <g key={lane.trackId} transform={`translate(0 ${index * laneHeight})`} style={laneStyle(lane)}>
          {index > 0 && (
            <path
              className="preview-divider"
              d={`M0 0H${ARRANGEMENT_PREVIEW_WIDTH}`}
              strokeWidth={0.5}
              opacity={0.45}
            />
          )}
          <Lane {...props} lane={lane} laneHeight={laneHeight} />
        </g>
      ))}
    </svg>
  );
});

/**
 * The cast is needed because CSSProperties doesn't know custom properties such as --accent.
 */
const laneStyle = ({ colorIndex }: PreviewLane): CSSProperties =>
  colorIndex === undefined ? ({ "--accent": "var(--agent-text-3)" } as CSSProperties) : trackStyle(colorIndex);

interface LaneProps extends ArrangementPreviewLanesProps {
  readonly lane: PreviewLane;
  readonly laneHeight: number;
}

function Lane({ lane, laneHeight, timeStart, timeEnd, variant }: LaneProps) {
  const { base, effectiveThemeId } = useAgentTheme();
  const isHighContrast = effectiveThemeId.startsWith("high-contrast");
  // In a range of 16 beats that starts at 8, beat 12 lies at a quarter of the width.
  const xOf = (beat: number) =>
    ((beat - timeStart) / previewRangeBeats(timeStart, timeEnd)) * ARRANGEMENT_PREVIEW_WIDTH;
  // The notes of all the lane's clips are laid out together, so that they share one pitch scale. A
  // lane height of 20 gives a layout height of 19 and notes up to 11 high; the floor of 2 keeps
  // that maximum above the minimum of 1.5. The side is no dependency, as it only changes the
  // strength applied afterwards.
  const notes = useMemo(
    () =>
      layoutNoteThumbnail(
        lane.clips.flatMap(({ visible }) => toTimelineNotes(visible)),
        {
          width: ARRANGEMENT_PREVIEW_WIDTH,
          height: Math.max(8, laneHeight - 1),
          padding: 1,
          minNoteWidth: 1,
          minNoteHeight: 1.5,
          maxNoteHeight: Math.max(2, laneHeight * 0.55),
          timeRange: { start: timeStart, end: timeEnd },
          pitchRange: lane.pitchRange,
          ...(!isHighContrast && { velocityOpacityRange: LANE_NOTE_OPACITY_RANGE }),
        },
      ),
    [lane, laneHeight, timeStart, timeEnd, isHighContrast],
  );
  const noteStrength = (isHighContrast ? HIGH_CONTRAST_NOTE_STRENGTH : NOTE_STRENGTH)[variant];
  // SVG paints in document order, so the clips have to come before the notes.
  return (
    <>
      {lane.clips.map(({ clipId, arrangementStart, arrangementEnd }) => {
        // Cut to the visible range: in 8 to 24, a clip from 4 to 12 is drawn from 8 to 12. One
        // that lies wholly outside ends up with no positive length and is skipped.
        const [from, to] = [Math.max(timeStart, arrangementStart), Math.min(timeEnd, arrangementEnd)];
        return to > from ? (
          <rect
            key={clipId}
            x={xOf(from)}
            y={0.5}
            width={Math.max(1, xOf(to) - xOf(from))}
            height={Math.max(1, laneHeight - 1.5)}
            rx={1}
            fillOpacity={(isHighContrast ? HIGH_CONTRAST_CLIP_STRENGTH : CLIP_STRENGTH)[base]}
          />
        ) : null;
      })}
      {notes.map(({ id, x, y, width, height, opacity }) => (
        <rect key={id} x={x} y={y} width={width} height={height} rx={0.75} fillOpacity={opacity * noteStrength} />
      ))}
    </>
  );
}
