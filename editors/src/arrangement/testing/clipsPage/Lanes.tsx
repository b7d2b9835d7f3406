/*
 * Draws a project's tracks as lanes of clips at a fixed scale of 12 pixels a beat, without
 * horizontal scrolling. Lanes holds the one drag state and the one controller that its rows share.
 * Each Lane reads its own track's clips, merges them with the drag state into placements, and
 * hands the controller's handlers to the clips. A gesture that starts in one lane can therefore be
 * resolved against all tracks, by the pointer's height in the viewport.
 */
import { selectionStore } from "@corvane/page/appState";
import { useProjectTracks, useTrackClips } from "@corvane/page/project/read";
import { useAgentTheme } from "@corvane/page/theme";
import type { TrackRecord } from "@corvane/project-ops";
import { memo, useCallback, useMemo, useRef } from "react";
import { snapBeatToGrid } from "../../../media/index.ts";
import {
  ArrangementClip,
  type ClipDragController,
  type ClipDragState,
  useClipDragController,
  useClipDragState,
  useLaneClips,
} from "../../index.ts";

/**
 * In pixels. The row lookup divides by this height, so the lanes must be drawn exactly this high,
 * border included.
 */
const LANE = 48;
const PER_BEAT = 12;
/** As a large window shows of a long project. */
const SHOWN_ROWS = 16;
const SHOWN_BEATS = 160;
/**
 * Stays 0, as these lanes have no horizontal scroll. The controller still wants a ref to read it
 * from.
 */
const scrollXRef = { current: 0 };
const snapBeat = (beat: number) => snapBeatToGrid(beat, 1);
/**
 * Takes beat 0 to be at client x 0, with neither offset nor scroll: x = 120 is 120 / 12 = beat 10
 * before the snap.
 */
const beatAt = (clientX: number) => snapBeat(clientX / PER_BEAT);
const doNothing = () => {};

export function Lanes() {
  const tracks = useProjectTracks();
  const lanesViewportRef = useRef<HTMLDivElement>(null);
  const drag = useClipDragState();
  const resolveTrackIdFromClientY = useCallback(
    (clientY: number) => {
      const lanes = lanesViewportRef.current!;
      // With the viewport's top at 0 and 48 pixels scrolled away, y = 60 gives 108 / 48 = 2.25,
      // which is row 2.
      const row = Math.floor((clientY - lanes.getBoundingClientRect().top + lanes.scrollTop) / LANE);
      // A pointer above or below the lanes gets the first or the last track. Without tracks the
      // index is -1, which finds nothing and gives null.
      return tracks[Math.min(tracks.length - 1, Math.max(0, row))]?.id ?? null;
    },
    [tracks],
  );
  const controller = useClipDragController(drag, {
    lanesViewportRef,
    scrollXRef,
    // The scroll stays where it is, so there is nothing to report and nothing to unsubscribe.
    subscribeToScroll: () => () => {},
    pixelsPerBeat: PER_BEAT,
    tempo: 120,
    snapBeat,
    isFarOut: false,
    resolveTrackIdFromClientY,
    orderedTrackIds: tracks.map(({ id }) => id),
  });
  return (
    <div
      ref={lanesViewportRef}
      data-testid="lanes"
      style={{
        position: "relative",
        flex: "none",
        height: 4 * LANE,
        overflow: "hidden auto",
        background: "var(--agent-surface-arrangement)",
      }}
    >
      {tracks.slice(0, SHOWN_ROWS).map((track) => (
        <Lane key={track.id} track={track} drag={drag} controller={controller} />
      ))}
    </div>
  );
}

interface LaneProps {
  readonly track: TrackRecord;
  readonly drag: ClipDragState;
  readonly controller: ClipDragController;
}

const Lane = memo(function Lane({ track, drag, controller }: LaneProps) {
  const trackClips = useTrackClips(track.id);
  // The filter comes after the drag has been worked in, so it goes by where a clip is shown. One
  // that starts at beat 159 is drawn whole, one at 160 not at all.
  const clips = useLaneClips(drag, track.id, trackClips).filter(({ placement }) => placement.startBeat < SHOWN_BEATS);
  const activeClipId = selectionStore.use.activeClipId();
  const { base } = useAgentTheme();
  // Strict containment keeps the clips from giving the lane a size, so without this height it
  // would collapse.
  const lane = useMemo(() => ({ position: "relative", height: LANE, contain: "strict" }) as const, []);
  return (
    <div style={{ ...lane, borderBottom: "1px solid var(--agent-stroke-subtle)" }} data-track={track.name}>
      {clips.map(({ clip, placement, isDragged }) => (
        <ArrangementClip
          key={clip.id}
          clip={clip}
          trackId={track.id}
          trackColorIndex={track.colorIndex ?? 0}
          trackClips={trackClips}
          previewAudioState={isDragged ? placement.audioState : undefined}
          startBeat={placement.startBeat}
          viewportStartBeats={placement.contentOffsetBeats}
          viewportLengthBeats={placement.lengthBeats}
          isActive={clip.id === activeClipId}
          isDragged={isDragged}
          base={base}
          pixelsPerBeat={PER_BEAT}
          clipLaneHeight={LANE}
          tempoBpm={120}
          getBeatFromClientX={beatAt}
          onContextMenu={doNothing}
          onBeginResize={controller.beginClipResize}
          onBeginMove={controller.beginClipMove}
          onTrimKeyDown={controller.handleAudioTrimKeyDown}
          onCommitAudioEdit={controller.commitAudioEdit}
        />
      ))}
    </div>
  );
});
