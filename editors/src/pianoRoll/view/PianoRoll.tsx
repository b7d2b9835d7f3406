/*
 * Shows notes for looking at and editing, together with their ruler, velocity lane, scrollbars,
 * inspector and messages. PianoRoll gathers content, viewport, colours, loop and editing from
 * hooks and hands them to the stage. The handlers for editing sit on the focusable surface
 * element, whose ref also gives the measured size. Changes go to the layout, the composition
 * settings, the transport and the editing store, and their new values come back through the hooks.
 * The toolbar stands outside, so its data leaves through a callback.
 */
import "./pianoRoll.css";
import { clampDisplayedBars, clampNoteZoom } from "@corvane/api-contracts";
import { barsToBeats, midiToNoteName } from "@corvane/midi-shared";
import { type CompositionPatch, compositionStore } from "@corvane/page/appState";
import {
  type NoteValues,
  trackDeviceKind,
  useLoopRegionHandlers,
  useProjectSettingsUpdater,
  useTrack,
  useTrackClipIds,
} from "@corvane/page/project/read";
import { trackStyle } from "@corvane/page/theme";
import { useLatest } from "@corvane/page/ui";
import { useContextMenuArea, useWorkspaceContextMenu } from "@corvane/page/ui/menu/contextMenu";
import { isPlaybackStartIgnored, transportStore } from "@corvane/playback/host";
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from "react";
import {
  COLLAPSED_VELOCITY_STRIP_HEIGHT,
  PIANO_KEY_COLUMN_WIDTH,
  TIMELINE_HEADER_HEIGHT,
} from "../../timeline/grid/measures.ts";
import { placeInWords, ReadAloud } from "../../timeline/ReadAloud.tsx";
import type { LoopDragHandlers } from "../../timeline/ruler/LoopRegion.tsx";
import { HorizontalOverlayScrollbar, VerticalOverlayScrollbar } from "../../timeline/scroll/OverlayScrollbar.tsx";
import { useMeasuredSize } from "../../timeline/scroll/useMeasuredSize.ts";
import { ZoomControl } from "../../timeline/scroll/ZoomControl.tsx";
import { MidiClipInspector } from "../inspector/MidiClipInspector.tsx";
import {
  loopInClip,
  moveLoopInClip,
  playheadInClip,
  pullLoopInClip,
  type TimelineLoop,
} from "../model/geometry/clipBeats.ts";
import { rowsHeight } from "../model/geometry/rowLayout.ts";
import { usePianoRollLayout } from "../model/layout/usePianoRollLayout.ts";
import { editingStore } from "../model/selection/editingSlice.ts";
import { type EditCursor, readSelectedNotes } from "../model/selection/noteSelectionState.ts";
import { useRollColors } from "./colors/useRollColors.ts";
import { useFoldedPitches } from "./content/useFoldedPitches.ts";
import { activeClipHasNotes, useRollContent } from "./content/useRollContent.ts";
import { useRollViewport } from "./content/useRollViewport.ts";
import { useVelocityLaneHeight } from "./lane/useVelocityLaneHeight.ts";
import { isVelocityLaneVisible, toggleVelocityLane } from "./lane/VelocityLaneToggle.tsx";
import { emptyStateOf, isDrawable, PianoRollEmptyState } from "./messages/emptyStates.tsx";
import { PopupMessage } from "./messages/PopupMessage.tsx";
import { usePopupMessage } from "./messages/usePopupMessage.ts";
import { rollCursor } from "./rollCursor.ts";
import { rollMenuSections } from "./rollMenu.ts";
import { FoldToggle } from "./stage/FoldToggle.tsx";
import { PianoRollStage } from "./stage/PianoRollStage.tsx";
import { useGhostNotes } from "./stage/useGhostNotes.ts";
import type { PianoRollToolbarData } from "./toolbar/PianoRollToolbar.tsx";
import { useRollEditing } from "./useRollEditing.ts";

export interface PianoRollProps {
  /** For the toolbar above it; null when the piano roll goes. */
  readonly onToolbarDataChange?: (data: PianoRollToolbarData | null) => void;
}

const MESSAGE_MS = 1800;
const MESSAGE_TOP_PX = 60;
const SMALLEST_ZOOM = 1e-6;

/** The notes of the shown clip, or of a whole track to look at. */
export function PianoRoll({ onToolbarDataChange }: PianoRollProps) {
  const container = useRef<HTMLDivElement>(null);
  const size = useMeasuredSize(container);
  const settings = compositionStore.use.activeCompositionSettings();
  const { displayedBars, noteZoom, quantization, timeSignature } = settings;
  const displayedLength = barsToBeats(displayedBars, timeSignature);
  const layout = usePianoRollLayout();
  // Before the surface is measured its height is taken as infinite, so that an unknown height
  // isn't read as one too small for the lane.
  const lane = useVelocityLaneHeight(
    container,
    size?.height ?? Number.POSITIVE_INFINITY,
    layout.velocityLaneHeight,
    layout.setVelocityLaneHeight,
  );

  const content = useRollContent();
  const { trackId, clipWindow, isTrackView, notes, projectedNotes, timelineLength } = content;
  const emptyKind = emptyStateOf(content, useTrackClipIds(trackId).length);
  // Only "no-clip" covers the roll; with the other empty states the stage goes on rendering.
  const isCovered = emptyKind === "no-clip";
  const canFold = activeClipHasNotes(content);
  // The wish to fold stays in the layout while a clip has no notes to fold to; it only has no
  // effect until canFold is true again.
  const foldedPitches = useFoldedPitches(layout.foldEnabled && canFold, content);
  const viewport = useRollViewport({
    projectId: layout.projectId,
    content,
    size,
    velocityLaneHeight: lane.height,
    displayedLength,
    noteZoom,
    foldedPitches,
    isCovered,
  });

  const { popup, showPopupMessage, hidePopupMessage } = usePopupMessage({
    defaultDuration: MESSAGE_MS,
    // In coordinates of the window, read at the time of the call because the roll may have moved:
    // a surface at left 100 and top 50 that is 800 wide gives (500, 110).
    getDefaultPosition() {
      const box = container.current?.getBoundingClientRect();
      return box
        ? { x: box.left + box.width / 2, y: box.top + MESSAGE_TOP_PX }
        : { x: window.innerWidth / 2, y: window.innerHeight / 5 };
    },
  });
  const track = useTrack(trackId);
  // The rows of a drum kit are drums, and none of them is out of key.
  const selectedScale = track && trackDeviceKind(track) === "drums" ? "Any" : settings.selectedScale;
  const { openMenu } = useWorkspaceContextMenu();
  // Editing gets the same viewport, displayedLength and lane height as the stage below; if they
  // differed, the pointer would hit other notes than those drawn under it.
  const { gesture, hover, marqueeRectStore, handlers, bridge, operations, isEditing } = useRollEditing({
    container,
    content,
    viewport,
    displayedLength,
    selectedScale,
    velocityLaneHeight: lane.height,
    isCovered,
    showMessage: showPopupMessage,
    onOpenContextMenu: ({ x, y }) => openMenu({ area: "piano-roll", x, y }),
  });
  const { selectedNoteIds, cursorPosition, setCursorPosition } = bridge.editing;
  const selected = useMemo(() => new Set(selectedNoteIds), [selectedNoteIds]);
  // In the order of projectedNotes and not in that of the selection; ids without a projected note
  // drop out. describeKeys takes its first note from this order.
  const selectedNotes = useMemo(() => projectedNotes.filter(({ id }) => selected.has(id)), [projectedNotes, selected]);
  // A track view is there to look at, so neither a selection nor a cursor from a clip is carried
  // over into it.
  useEffect(() => {
    if (!isTrackView) return;
    editingStore.getState().clearSelection();
    setCursorPosition(null);
  }, [isTrackView, setCursorPosition]);

  const settingsUpdater = useLatest(useProjectSettingsUpdater(layout.projectId));
  // Made once by the initialiser of useState, so its identity never changes, while the ref gives
  // it the updater of the latest render whenever it is called.
  const [onGridSizeChange] = useState(() => (beats: number) => settingsUpdater.current?.queueQuantizationUpdate(beats));
  const onQuantize = operations.quantize;
  // Runs only when a dependency changes. The parent may keep the data in state, as RollPicture
  // does, and then renders this component again; a value made anew in every render here would make
  // the two go round without end.
  useEffect(
    () => onToolbarDataChange?.({ notes: projectedNotes, selectedNotes, onQuantize, onGridSizeChange }),
    [onToolbarDataChange, projectedNotes, selectedNotes, onQuantize, onGridSizeChange],
  );
  // Apart from the effect above, because a cleanup there would run before each update and hand the
  // toolbar null in between. This one runs when the piano roll goes or gets another callback.
  useEffect(() => () => onToolbarDataChange?.(null), [onToolbarDataChange]);

  const onToggleVelocityLane = () => toggleVelocityLane(layout);
  // A ref to the latest values lets the callback below keep its identity, and the menu still opens
  // with what holds at that moment.
  const menu = useLatest({
    quantization,
    isEditing,
    noteCount: projectedNotes.length,
    isVelocityLaneVisible: isVelocityLaneVisible(layout.velocityLaneHeight),
    ghostNotesEnabled: layout.ghostNotesEnabled,
    commands: bridge,
    onGridSizeChange,
    onQuantize,
    onToggleVelocityLane,
    onToggleGhostNotes: () => layout.setGhostNotesEnabled(!layout.ghostNotesEnabled),
  });
  useContextMenuArea(
    "piano-roll",
    useCallback(
      // The click that opens it may have selected another note.
      ({ closeMenu }) =>
        rollMenuSections({ ...menu.current, selectedCount: readSelectedNotes().notes.length }, closeMenu),
      [menu],
    ),
  );

  const colorIndex = track?.colorIndex ?? 0;
  const colors = useRollColors(colorIndex);
  const ghosts = useGhostNotes(layout.ghostNotesEnabled, content);
  const transforms = editingStore.use.ephemeralTransforms();
  // A collapsed lane has height 0 and still leaves a strip, hence || and not ??.
  const laneSpace = lane.height || COLLAPSED_VELOCITY_STRIP_HEIGHT;
  const { rowLayout, scrollX, scrollY, visibleHeight, scrollToBeat, setScrollY } = viewport;
  // One object for as long as its parts stay the same. The lane is taken off the height: a surface
  // of 580 pixels with a lane of 100 leaves a frame of 480.
  const frame = useMemo(
    () => size && { width: size.width, height: size.height - laneSpace, displayedLength, scrollX, rowLayout },
    [size, laneSpace, displayedLength, scrollX, rowLayout],
  );
  // What was under the pointer may have been deleted or changed since.
  const hoveredId = hover.hoveredNote?.id;
  const hoveredNote = useMemo(() => notes.find(({ id }) => id === hoveredId) ?? null, [notes, hoveredId]);
  const { loopStart, loopEnd, isLooping, playbackStartPosition } = useLoopAndStart();
  const loop = { start: loopStart, end: loopEnd, enabled: isLooping };
  const loopRegion = useLoopRegionHandlers(layout.projectId);
  // Each step of a drag is worked out from the loop as it was before the drag, which the first
  // change stores here. Starting from the last step instead would carry every adjustment to the
  // clip's window over into the next one.
  const loopBeforeDrag = useRef<TimelineLoop>(null);
  const loopHandlers: LoopDragHandlers = {
    onLoopChange(start, end, part) {
      loopBeforeDrag.current ??= loop;
      const drag = part === "move" ? moveLoopInClip : pullLoopInClip;
      const dragged = drag(loopBeforeDrag.current, { start, end }, clipWindow);
      loopRegion.onLoopChange(dragged.start, dragged.end);
    },
    onLoopChangeEnd() {
      // Forgotten at the end and on cancelling alike; a loop left here would be the starting point
      // of the next drag.
      loopBeforeDrag.current = null;
      loopRegion.onLoopChangeEnd();
    },
    onLoopChangeCancel() {
      loopBeforeDrag.current = null;
      loopRegion.onLoopChangeCancel();
    },
  };
  // Changes with either scroll position or zoom, and both scrollbars get it, so each also learns
  // of movement along the other axis.
  const revealKey = `${scrollX}|${scrollY}|${displayedBars}|${noteZoom}`;

  const view = useUncovered(
    isCovered,
    size && frame && (
      <>
        <PianoRollStage
          frame={frame}
          height={size.height}
          velocityLaneHeight={lane.height}
          velocityLaneStyle={layout.velocityLaneStyle}
          content={content}
          ghosts={ghosts}
          colors={colors}
          quantization={quantization}
          meter={timeSignature}
          selectedKey={settings.selectedKey}
          selectedScale={selectedScale}
          highlightsScale={layout.scaleHighlightingEnabled && emptyKind !== "no-clips"}
          isEditing={isEditing}
          selectedNoteIds={selected}
          hoveredNote={hoveredNote}
          gesture={gesture}
          transforms={transforms}
          marqueeRectStore={marqueeRectStore}
          cursorPosition={cursorPosition}
          loop={loopInClip(loop, clipWindow)}
          loopHandlers={loopHandlers}
          playbackStartPosition={playheadInClip(playbackStartPosition, clipWindow)}
          isPlaybackStartIgnored={isPlaybackStartIgnored(playbackStartPosition, isLooping, loopStart, loopEnd)}
          onToggleVelocityLane={onToggleVelocityLane}
          corner={
            <FoldToggle
              isFolded={layout.foldEnabled && canFold}
              canFold={canFold}
              onToggle={() => layout.setFoldEnabled(!layout.foldEnabled)}
            />
          }
        />
        {(lane.height > 0 || lane.isResizing) && (
          <div className="lane-edge" style={{ bottom: lane.height - 3 }} onPointerDown={lane.onPointerDown} />
        )}
        <div className="roll-controls" data-tools="" style={{ bottom: laneSpace }}>
          <VerticalOverlayScrollbar
            startInset={TIMELINE_HEADER_HEIGHT}
            viewportSize={visibleHeight}
            contentSize={rowsHeight(rowLayout)}
            offset={scrollY}
            onChange={setScrollY}
            revealKey={revealKey}
          />
          <HorizontalOverlayScrollbar
            leadingInset={PIANO_KEY_COLUMN_WIDTH}
            viewportSize={displayedLength}
            contentSize={Math.max(displayedLength, timelineLength)}
            offset={scrollX}
            onChange={scrollToBeat}
            revealKey={revealKey}
          />
          <ZoomControl
            surface="piano roll"
            displayedBars={displayedBars}
            verticalZoom={noteZoom}
            onDisplayedBarsChange={showBars}
            onVerticalZoomChange={zoomNotes}
            onReset={resetZoom}
          />
        </div>
      </>
    ),
  );

  // The surface stays mounted when the roll is covered, because the measuring ref and the focus
  // belong to it. The inspector and the spoken text go, as they would tell of notes that can't be
  // seen.
  return (
    <div className="piano-roll" style={trackStyle(colorIndex)}>
      {layout.inspectorVisible && !isCovered && (
        <MidiClipInspector
          selectedNotes={selectedNotes}
          noteCount={projectedNotes.length}
          isEditing={isEditing}
          quantization={quantization}
          onQuantizationChange={onGridSizeChange}
          operations={operations}
        />
      )}
      <div
        ref={container}
        className="roll-surface"
        data-testid="studio-piano-roll"
        data-gesture={gesture.kind}
        data-covered={isCovered}
        data-editor-keys=""
        // A screen reader would keep the keys to itself.
        role="application"
        aria-label="Notes"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys edit notes from here.
        tabIndex={0}
        style={{
          cursor: rollCursor({
            gesture,
            hover,
            isResizingLane: lane.isResizing,
            isEditing,
            activeTool: settings.pianoRollTool,
          }),
        }}
        {...handlers}
      >
        {view}
        {size && emptyKind && !(isDrawable(emptyKind) && settings.pianoRollTool === "pencil") && (
          <PianoRollEmptyState
            kind={emptyKind}
            velocityLaneHeight={laneSpace}
            onPickPencil={
              isEditing && settings.pianoRollTool !== "pencil"
                ? () => changeSettings({ pianoRollTool: "pencil" })
                : undefined
            }
          />
        )}
      </div>
      <ReadAloud text={isCovered ? "" : describeKeys(selectedNotes, cursorPosition, timeSignature)} />
      <PopupMessage {...popup} onClose={hidePopupMessage} />
    </div>
  );
}

/** What the next key changes, or where it makes a note. */
function describeKeys(selected: readonly NoteValues[], cursor: EditCursor | null, timeSignature: string): string {
  // The selection comes before the cursor. Three notes give "3 notes from" with the name and place
  // of the first. With none, the cursor's pitch is rounded to a row, 60.4 to 60, and without a
  // cursor the text is empty.
  const [first] = selected;
  if (first) {
    const place = `${midiToNoteName(first.pitch)}, ${placeInWords(first.startBeats, timeSignature)}`;
    return selected.length === 1 ? `Note ${place}` : `${selected.length} notes from ${place}`;
  }
  return cursor ? `${midiToNoteName(Math.round(cursor.pitch))}, ${placeInWords(cursor.time, timeSignature)}` : "";
}

/** What can't be seen stays as it was last shown, without being rendered or drawn. */
function useUncovered(isCovered: boolean, view: ReactNode): ReactNode {
  const shown = useRef(view);
  // While covered, returning the very same element lets React skip what is below it. If nothing
  // has been shown yet, as when the roll starts covered and unmeasured, the current view is taken
  // until there is one to keep.
  if (!isCovered || !shown.current) shown.current = view;
  return shown.current;
}

/**
 * Asks for four fields one by one, so that other changes in the transport store, such as a moving
 * playhead, don't render the piano roll through this hook.
 */
function useLoopAndStart() {
  return {
    loopStart: transportStore.use.loopStart(),
    loopEnd: transportStore.use.loopEnd(),
    isLooping: transportStore.use.isLooping(),
    playbackStartPosition: transportStore.use.playbackStartPosition(),
  };
}

const changeSettings = (patch: CompositionPatch) => compositionStore.getState().setCompositionSettings(patch);

interface RollZoom {
  readonly displayedBars: number;
  readonly noteZoom: number;
}

/**
 * Reads the settings at the time of the call, fills in what wasn't asked for and writes both
 * values at once. Zooming on at a limit is clamped to the held value and writes nothing.
 */
function changeZoom(wanted: Partial<RollZoom>): void {
  const held = compositionStore.getState().activeCompositionSettings;
  const displayedBars = clampDisplayedBars(wanted.displayedBars ?? held.displayedBars);
  const noteZoom = clampNoteZoom(wanted.noteZoom ?? held.noteZoom);
  const isSame = (one: number, other: number) => Math.abs(one - other) < SMALLEST_ZOOM;
  if (!isSame(displayedBars, held.displayedBars) || !isSame(noteZoom, held.noteZoom)) {
    changeSettings({ displayedBars, noteZoom });
  }
}

const showBars = (displayedBars: number) => changeZoom({ displayedBars });
const zoomNotes = (noteZoom: number) => changeZoom({ noteZoom });

/**
 * The defaults go through the same clamping and comparison, so resetting what already has them
 * writes nothing.
 */
function resetZoom(): void {
  const { displayedBars, noteZoom } = compositionStore.getState().compositionDefaults;
  changeZoom({ displayedBars, noteZoom });
}
