/*
 * Stacks the layers of the piano roll: two canvases, and over them the elements for the keys, the
 * grid's marks, the playhead, the loop and the lane's toggle. The layer hook turns the props,
 * together with the hovered and sounding pitches gathered here, into a draw function for each
 * canvas. Only the key under the pointer is kept as state here; gesture, cursor and loop come from
 * the owner.
 */
import { type PointerEvent, type ReactNode, useMemo, useState } from "react";
import { midiStore } from "../../../recording/midi/midiSlice.ts";
import { CanvasLayer } from "../../../timeline/canvas/CanvasLayer.tsx";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { type LoopDragHandlers, LoopRegionEditor } from "../../../timeline/ruler/LoopRegion.tsx";
import { TimelineMarks } from "../../../timeline/ruler/TimelineRuler.tsx";
import { KEEP_PRESSES } from "../../../timeline/scroll/overPress.ts";
import type { MarqueeRectStore } from "../../interaction/marqueeRectStore.ts";
import type { TimelineLoop } from "../../model/geometry/clipBeats.ts";
import { pitchAtY } from "../../model/geometry/rowLayout.ts";
import type { EditCursor } from "../../model/selection/noteSelectionState.ts";
import type { RollContent } from "../content/useRollContent.ts";
import { VelocityLaneToggle } from "../lane/VelocityLaneToggle.tsx";
import { PianoRollPlayheadLayer } from "./PianoRollPlayheadLayer.tsx";
import { DragExtent, EditCursorMark, MarqueeBox } from "./RollMarks.tsx";
import { type RollLayersInput, useRollLayers } from "./useRollLayers.ts";

/**
 * The two pitch sets are left out because the stage works them out itself, and `content` because
 * it is needed here as the whole roll content.
 */
interface PianoRollStageProps extends Omit<RollLayersInput, "content" | "hoveredPitches" | "soundingPitches"> {
  readonly content: RollContent;
  /** Of the whole piano roll, the velocity lane with it. */
  readonly height: number;
  readonly marqueeRectStore: MarqueeRectStore;
  readonly cursorPosition: EditCursor | null;
  readonly loop: TimelineLoop;
  readonly loopHandlers: LoopDragHandlers;
  readonly playbackStartPosition: number | null;
  readonly isPlaybackStartIgnored: boolean;
  readonly onToggleVelocityLane: () => void;
  readonly corner: ReactNode;
}

/** Everything that is drawn in the piano roll, from the grid up to the playhead. */
export function PianoRollStage(props: PianoRollStageProps) {
  // `height` includes the velocity lane and sizes the canvases. `frame.height` ends where the lane
  // begins and sizes the grid and the keys.
  const { frame, height, content, gesture, cursorPosition, loop, velocityLaneHeight, hoveredNote } = props;
  const { width, displayedLength, scrollX } = frame;
  const [hoveredKey, setHoveredKey] = useState<number | null>(null);
  const sounding = midiStore.use.activeNotePitches();
  // A key under the pointer goes before a hovered note. Pitch 0 is a number like the others, so
  // only null and undefined may fall through.
  const hoveredPitch = hoveredKey ?? hoveredNote?.pitch;
  // The set is made anew only when the pitch changes, so the layers get the same object while the
  // pointer moves within one key.
  const hoveredPitches = useMemo(() => new Set(hoveredPitch === undefined ? [] : [hoveredPitch]), [hoveredPitch]);
  const soundingPitches = useMemo(() => new Set(sounding), [sounding]);
  const { song, moving } = useRollLayers({ ...props, hoveredPitches, soundingPitches });

  const onKeysMove = ({ clientY, currentTarget }: PointerEvent) => {
    // The keys' element begins below the ruler, but rows are looked up from the top of the frame.
    // With a `gridTop` of 36, a pointer 114 pixels down the keys gives y = 150.
    const y = clientY - currentTarget.getBoundingClientRect().top + frame.rowLayout.gridTop;
    setHoveredKey(pitchAtY(frame.rowLayout, y) ?? null);
  };
  // Both kinds of marquee read the same store. The one for notes is drawn inside the grid, the one
  // for velocities outside it, as the lane lies below the grid's height.
  const isSelecting = gesture.kind === "selecting";
  // The edit cursor gives way to a selection and to a marquee. Without a position this is null,
  // which React renders as nothing.
  const showsCursor = cursorPosition && props.isEditing && props.selectedNoteIds.size === 0 && !isSelecting;
  // One toggle serves two places: the lane's header while the lane has a height, and the strip
  // once that is 0, so a shut lane can be opened again.
  const toggle = <VelocityLaneToggle isOpen={velocityLaneHeight > 0} onToggle={props.onToggleVelocityLane} />;
  return (
    <>
      <CanvasLayer width={width} height={height} draw={song} />
      <CanvasLayer width={width} height={height} draw={moving} style={{ pointerEvents: "none" }} />
      <div
        className="roll-keys"
        style={{ height: frame.height - frame.rowLayout.gridTop }}
        onPointerMove={onKeysMove}
        onPointerLeave={() => setHoveredKey(null)}
      />
      <div className="roll-grid" style={{ height: frame.height }}>
        <TimelineMarks
          surface="chrome"
          width={width}
          keysWidth={PIANO_KEY_COLUMN_WIDTH}
          displayedLength={displayedLength}
          scrollX={scrollX}
          loop={loop}
          playbackStartPosition={props.playbackStartPosition}
          isPlaybackStartIgnored={props.isPlaybackStartIgnored}
          totalLength={content.timelineLength}
        />
        {showsCursor && <EditCursorMark cursor={cursorPosition} frame={frame} />}
        {gesture.kind === "dragging" && <DragExtent notes={gesture.dragPreview} frame={frame} />}
        {isSelecting && gesture.selectionMode === "notes" && <MarqueeBox store={props.marqueeRectStore} />}
        <PianoRollPlayheadLayer frame={frame} clipWindow={content.clipWindow} timelineLength={content.timelineLength} />
      </div>
      {/* A loop that lies outside the clip would jump into it at a touch. */}
      {loop.end > loop.start && (
        <LoopRegionEditor
          {...props.loopHandlers}
          loopStart={loop.start}
          loopEnd={loop.end}
          isLooping={loop.enabled}
          scrollX={scrollX}
          displayedLength={displayedLength}
          pianoKeyWidth={PIANO_KEY_COLUMN_WIDTH}
          width={width}
          quantization={props.quantization}
        />
      )}
      {props.corner}
      {velocityLaneHeight > 0 ? (
        <div className="lane-header" style={{ top: frame.height }}>
          {toggle}
        </div>
      ) : (
        <div className="lane-strip" {...KEEP_PRESSES}>
          {toggle}
        </div>
      )}
      {isSelecting && gesture.selectionMode === "velocity" && <MarqueeBox store={props.marqueeRectStore} />}
    </>
  );
}
