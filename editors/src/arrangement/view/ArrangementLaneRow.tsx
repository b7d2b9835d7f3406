/*
 * Draws one track's row: the ground that takes presses, the clips, the cursor and the automation
 * lanes. What lies along the time axis waits for a layout from useLaneLayout, while ground, hint
 * and focus mark do without. Clips are shown in two ways at once: pictures, one for each page of
 * the lane, and elements on top that can be touched. A clip that is chosen, grouped, dragged,
 * recorded or short of its sound gets an element that knows the scale; for the others the element
 * gets none and the picture does the drawing.
 */
import type { ArrangementCursor } from "@corvane/page/appState";
import { selectTrack, useAutomationLanes, useTrackClips } from "@corvane/page/project/read";
import { type ThemeBase, trackStyle } from "@corvane/page/theme";
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import { type MouseEvent, memo, type PointerEvent, useRef } from "react";
import { AutomationLaneEditor } from "../../automation/lane/AutomationLaneEditor.tsx";
import { AUTOMATION_LANE_HEIGHT } from "../../automation/lane/laneScale.ts";
import { effectKindOfAutomationTarget } from "../../automation/targets/automationTargetKey.ts";
import { recordingStore } from "../../recording/recordingSlice.ts";
import { ArrangementClip, type BeatAtPointer, CLIP_GROUND_BEATS } from "../clips/ArrangementClip.tsx";
import { ClipsPicture } from "../clips/ClipsPicture.tsx";
import type { ClipMenuPayload } from "../clips/clipContextMenu.ts";
import { useClipGroup } from "../clips/clipGroup.ts";
import { isClipDrawable } from "../clips/clipPicture.ts";
import { type ClipDragState, type LaneClip, useLaneClips } from "../clips/drag/clipDragState.ts";
import type { ClipDragController } from "../clips/drag/useClipDragController.ts";
import { isClipInView } from "../layout/renderWindow.ts";
import { ADD_AUTOMATION_ROW_HEIGHT, type TrackRow } from "../layout/trackRows.ts";
import { useLanePlaces } from "../layout/useLanePlaces.ts";
import { LayerPicture } from "../scroll/LayerPicture.tsx";
import { type LaneLayers, type LaneLayout, lanePage } from "../scroll/laneLayers.ts";
import { useLaneLayout } from "../scroll/useLaneLayout.ts";
import { useMissingSounds } from "../waveform/missingSounds.ts";
import { ArrangementRowFrame } from "./ArrangementRowFrame.tsx";

/** The same for all lanes, and for as long as nothing but the scroll changes. */
export interface LaneHost {
  readonly projectId: string;
  readonly layers: LaneLayers;
  /**
   * Shared by all lanes, so that a clip can be shown in another lane than the one its drag began
   * in.
   */
  readonly drag: ClipDragState;
  readonly controller: ClipDragController;
  readonly base: ThemeBase;
  readonly tempo: number;
  /** The font of the clips' names, as `readClipFont` has it. */
  readonly clipFont: string;
  /** Whether the row is in view, or at most `reach` pixels away from it. */
  readonly isRowInView: (row: TrackRow, reach: number) => boolean;
  /**
   * The row passes client pixels as they come from the event. Turning them into beats is left to
   * the host, here and in the handlers below.
   */
  readonly getArrangementBeatFromClientX: BeatAtPointer;
  readonly onContextMenu: (event: MouseEvent, payload?: ClipMenuPayload) => void;
  readonly onLanePointer: (trackId: string, clientX: number) => void;
  readonly onLaneDoubleClick: (trackId: string, clientX: number) => void;
  readonly onResizeStart: (trackId: string, event: PointerEvent) => void;
}

interface ArrangementLaneRowProps {
  readonly host: LaneHost;
  readonly track: TrackRecord;
  readonly row: TrackRow;
  /** The lane's number, whichever track it shows. */
  readonly slot: number;
  readonly isAutomationShown: boolean;
  readonly isResizing: boolean;
  readonly isSelected: boolean;
  readonly isFocused: boolean;
  /** Says how the song's first clip is made. */
  readonly isFirstToFill: boolean;
  /** The cursor, if it is on this track. */
  readonly arrangementCursor: ArrangementCursor | null;
  readonly chosenClipId: string | null;
}

/**
 * The memo compares props by reference. A host made anew on each scroll would render all rows each
 * time, so its functions have to look up the scroll when they are called.
 */
export const ArrangementLaneRow = memo(function ArrangementLaneRow(props: ArrangementLaneRowProps) {
  const { host, track, row, slot, isAutomationShown, arrangementCursor } = props;
  // Both layouts can be null. Without the first the layer stays empty; without the second only the
  // elements of clips that a picture already shows are held back.
  const { layerRef, layout, settledLayout } = useLaneLayout(host.layers, slot, {
    trackId: track.id,
    isInView: (reach) => host.isRowInView(row, reach),
  });

  // Null unless this row shows the hint, and then a double-click counts where it was made.
  const hint = useRef<HTMLParagraphElement>(null);

  // Lets through only what hit the ground itself, not an event that bubbles up from something
  // inside it.
  const onOwnGround = (act: (event: MouseEvent) => void) => (event: MouseEvent) => {
    if (event.target === event.currentTarget) act(event);
  };
  /** The press decides: a frame that is drawn from here ends on another row, and that gives no click. */
  function setCursor({ button, clientX }: MouseEvent) {
    // Only the main button sets the cursor. A right press leaves it alone and goes on to the
    // context menu.
    if (button !== 0) return;
    selectTrack(track.id);
    host.onLanePointer(track.id, clientX);
  }
  function makeClip({ clientX, currentTarget }: MouseEvent) {
    // Who clicks the hint wants the clip at the beginning, not from that word on.
    const isOnHint = hint.current && clientX < hint.current.getBoundingClientRect().right;
    // With the hint's right edge at 300, a double-click at 250 counts as one on the lane's left
    // edge, and one at 400 stays at 400.
    host.onLaneDoubleClick(track.id, isOnHint ? currentTarget.getBoundingClientRect().left : clientX);
  }
  // The ground comes before the lane's window, so that clips lie over it and take their own
  // presses. The focus mark is outside the window, as it spans the row and needs no layout.
  return (
    <ArrangementRowFrame
      trackId={track.id}
      trackName={track.name}
      top={row.top}
      height={row.height}
      className="lane"
      above={row.trackIdAbove}
      resizeLayer="lane"
      isSelected={props.isSelected}
      isResizing={props.isResizing}
      onClick={() => selectTrack(track.id)}
      onResizeStart={host.onResizeStart}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: commands do the same at the cursor. */}
      <div
        className="lane-ground"
        style={{ height: row.clipLaneHeight }}
        onPointerDown={onOwnGround(setCursor)}
        onDoubleClick={onOwnGround(makeClip)}
        onContextMenu={(event) =>
          host.onContextMenu(event, {
            trackId: track.id,
            beat: host.getArrangementBeatFromClientX(event.clientX),
          })
        }
      />
      {props.isFirstToFill && (
        <p ref={hint} className="lane-hint" style={{ height: row.clipLaneHeight }}>
          Double-click to add a clip
        </p>
      )}
      <div className="lane-window">
        <div ref={layerRef} className="lane-layer">
          {layout && (
            <>
              <LaneClips
                host={host}
                track={track}
                slot={slot}
                layout={layout}
                settledLayout={settledLayout}
                clipLaneHeight={row.clipLaneHeight}
                chosenClipId={props.chosenClipId}
              />
              {arrangementCursor && (
                <i
                  className="lane-cursor"
                  style={{ left: arrangementCursor.beat * layout.pixelsPerBeat, height: row.clipLaneHeight }}
                />
              )}
              {isAutomationShown && (
                <LaneAutomation projectId={host.projectId} track={track} layout={layout} top={row.clipLaneHeight} />
              )}
            </>
          )}
        </div>
      </div>
      {props.isFocused && (
        <i className="lane-focus" style={{ ...trackStyle(track.colorIndex ?? 0), height: row.clipLaneHeight }} />
      )}
    </ArrangementRowFrame>
  );
});

/**
 * One array for all. A new one on each render would be a changed prop for clips that have no use
 * for their neighbours.
 */
const NO_CLIPS: readonly ClipRecord[] = [];

interface LaneClipsProps {
  readonly host: LaneHost;
  readonly track: TrackRecord;
  readonly slot: number;
  readonly layout: LaneLayout;
  /**
   * The layout that elements of merely drawn clips go by. It can be null while the pictures are
   * already there.
   */
  readonly settledLayout: LaneLayout | null;
  readonly clipLaneHeight: number;
  readonly chosenClipId: string | null;
}

/**
 * Kept apart from the row so that a change of the cursor, the focus or the selected track, none of
 * which is passed on, does not work out the clips again.
 */
const LaneClips = memo(function LaneClips(props: LaneClipsProps) {
  const { host, track, slot, layout, settledLayout, clipLaneHeight, chosenClipId } = props;
  const { drag, controller } = host;
  const { pixelsPerBeat, pageBeats } = layout;
  const trackClips = useTrackClips(track.id);
  // Pairs each clip with its placement, which during a drag differs from what the record says.
  const clips = useLaneClips(drag, track.id, trackClips);
  const group = useClipGroup();
  const recordedClipId = recordingStore((state) => state.recordingPreviewClipId);
  const missingSounds = useMissingSounds();
  // Whether a clip reaches into a window, or false if there is no window. The window's start stays
  // in beats, but its width is wanted in pixels: 64 beats at 12 pixels are 768.
  const isIn = (window: LaneLayout | null, { placement: { startBeat, lengthBeats } }: LaneClip) =>
    window !== null &&
    isClipInView({
      startBeat,
      lengthBeats,
      scrollX: window.startBeat,
      pixelsPerBeat: window.pixelsPerBeat,
      laneWidthPx: window.lengthBeats * window.pixelsPerBeat,
    });
  // Whether a picture can stand for the clip. One that is dragged or being recorded, or whose
  // sound is missing, is left to its element.
  const isDrawable = ({ clip, isDragged }: LaneClip) =>
    !isDragged && clip.id !== recordedClipId && !missingSounds.has(clip.asset?.assetId ?? "") && isClipDrawable(clip);
  // Whether the picture is all there is to see of the clip. The chosen clip and those of the group
  // are in the picture too, but their elements also draw.
  const isDrawnOnly = (each: LaneClip) => isDrawable(each) && each.clip.id !== chosenClipId && !group.has(each.clip.id);
  // Dragged clips are out already, so the pages below can go by the start in the record instead of
  // the placement.
  const drawn = clips.filter((each) => isDrawable(each) && isIn(layout, each));
  // Clips that a picture shows get their elements by the settled layout, so a scroll need not make
  // elements at each step. The others would be invisible without theirs and follow the current
  // layout at once.
  const touchable = clips.filter((each) => isIn(isDrawnOnly(each) ? settledLayout : layout, each));
  // One picture for each page, so that scrolling adds and removes pages without drawing the others anew.
  const pages = Map.groupBy(drawn, ({ clip }) => lanePage(clip.startBeat, pageBeats, slot));
  // A page's picture is rough as long as none of its clips reaches into the detailed window, whose
  // values replace the layout's own for that test. One clip inside is enough to have the whole
  // page drawn in full.
  return (
    <>
      <LayerPicture>
        {[...pages].map(([page, onPage]) => (
          <ClipsPicture
            key={page}
            clips={onPage.map(({ clip }) => clip)}
            isRough={!onPage.some((each) => isIn({ ...layout, ...layout.detailed }, each))}
            pixelsPerBeat={pixelsPerBeat}
            clipLaneHeight={clipLaneHeight}
            colorIndex={track.colorIndex ?? 0}
            base={host.base}
            tempoBpm={host.tempo}
            font={host.clipFont}
          />
        ))}
      </LayerPicture>
      {/* Another track's clips are taken away all at once, not one by one. */}
      <div key={track.id} className="clip-ground" style={{ width: CLIP_GROUND_BEATS * pixelsPerBeat }}>
        {touchable.map((each) => {
          // Where the clip is shown comes from the placement, what it is from the record. The
          // audio state of a placement counts only during a drag; otherwise the element keeps to
          // the clip's own.
          const { clip, placement, isDragged } = each;
          const isActive = clip.id === chosenClipId;
          return (
            <ArrangementClip
              key={clip.id}
              clip={clip}
              trackId={track.id}
              trackColorIndex={track.colorIndex ?? 0}
              trackClips={clip.audioState ? trackClips : NO_CLIPS}
              previewAudioState={isDragged ? placement.audioState : undefined}
              startBeat={placement.startBeat}
              viewportStartBeats={placement.contentOffsetBeats}
              viewportLengthBeats={placement.lengthBeats}
              isActive={isActive}
              isPicked={group.has(clip.id)}
              isDragged={isDragged}
              base={host.base}
              pixelsPerBeat={isDrawnOnly(each) ? null : pixelsPerBeat}
              clipLaneHeight={clipLaneHeight}
              tempoBpm={host.tempo}
              getBeatFromClientX={host.getArrangementBeatFromClientX}
              onContextMenu={host.onContextMenu}
              onBeginResize={controller.beginClipResize}
              onBeginMove={controller.beginClipMove}
              onTrimKeyDown={controller.handleAudioTrimKeyDown}
              onCommitAudioEdit={controller.commitAudioEdit}
            />
          );
        })}
      </div>
    </>
  );
});

interface LaneAutomationProps {
  readonly projectId: string;
  readonly track: TrackRecord;
  readonly layout: LaneLayout;
  /** Below the clips. */
  readonly top: number;
}

/** Beside the headers' control rows, and as high as these. */
function LaneAutomation({ projectId, track, layout, top }: LaneAutomationProps) {
  // A place may have no lane. It is still drawn at full height, or the lanes below it would move
  // up and no longer be level with their headers.
  const places = useLanePlaces(track.id, useAutomationLanes(track.id));
  // Only this window is drawn, moved to where it belongs: a start at beat 32 with 12 pixels a beat
  // puts it 384 pixels from the left. The editors get the same start as their scroll, so both have
  // to change together.
  const { startBeat, lengthBeats, pixelsPerBeat } = layout;
  // The empty block at the end is as high as the row for adding automation, and keeps its room
  // free on this side.
  return (
    <div
      className="lane-automation"
      style={{ ...trackStyle(track.colorIndex ?? 0), top, left: startBeat * pixelsPerBeat }}
      // A drag brings no click. With a clip still chosen, Delete would take that instead of the point.
      onPointerDownCapture={() => selectTrack(track.id)}
    >
      {places.map(({ id, lane }) => (
        <div key={id} style={{ height: AUTOMATION_LANE_HEIGHT }}>
          {lane && (
            <TrackAutomationLane
              lane={lane}
              track={track}
              projectId={projectId}
              width={lengthBeats * pixelsPerBeat}
              pixelsPerBeat={pixelsPerBeat}
              scrollX={startBeat}
            />
          )}
        </div>
      ))}
      <div style={{ height: ADD_AUTOMATION_ROW_HEIGHT, width: lengthBeats * pixelsPerBeat }} />
    </div>
  );
}

interface TrackAutomationLaneProps {
  readonly lane: AutomationLaneRecord;
  readonly track: TrackRecord;
  readonly projectId: string;
  readonly width: number;
  readonly pixelsPerBeat: number;
  readonly scrollX: number;
}

/**
 * The track is taken out because the editor has no prop for it. What is left goes on as it is,
 * with the automation record under its own key, hence lane.lane.
 */
const TrackAutomationLane = memo(function TrackAutomationLane({ track, ...lane }: TrackAutomationLaneProps) {
  // What a parameter means depends on its owner, so the target's effect is looked up among this
  // track's effects.
  const paramContext = {
    effectKind: effectKindOfAutomationTarget(lane.lane.target, track.effects),
    deviceKind: track.deviceKind,
  };
  return <AutomationLaneEditor {...lane} snapBeats={1} paramContext={paramContext} />;
});
