import { compositionStore } from "@corvane/page/appState";
import { getTrackColor } from "@corvane/page/theme";
import { useCallback, useMemo, useRef, useState, useSyncExternalStore } from "react";
import {
  BASE_ROW_HEIGHT,
  buildRowLayout,
  buildVelocityColors,
  CanvasLayer,
  canvasFont,
  type DrawLayer,
  drawDragPreview,
  drawNoteGrid,
  drawNotes,
  drawPianoKeys,
  drawTimeRuler,
  editingStore,
  MidiClipInspector,
  type PianoRollPalette,
  parseColorText,
  readPianoKeyColors,
  readPianoRollPalette,
  rgbOf,
  selectNoteIds,
  useNoteEditUndoGroup,
  useNoteOperations,
  useOperationPipeline,
  usePianoRollEditingBridge,
  usePianoRollInteraction,
  useProjectedRavoscript,
  useProjectionSnapshot,
  useThemeColors,
  useToolNotes,
  useWheelInput,
} from "../../index.ts";

const COLOR_INDEX = 2;
const GRID = 0.25;
const NO_NOTES = [] as const;
const SCALE = { selectedKey: "F", selectedScale: "Minor", highlightsScale: location.search === "?scale" };

function noteColors(palette: PianoRollPalette) {
  const track = getTrackColor(COLOR_INDEX);
  const ink = rgbOf(parseColorText(palette.text1), [247, 247, 244]);
  const background = rgbOf(parseColorText(palette.bg1), [23, 22, 21]);
  return { velocities: buildVelocityColors(track, background, ink), track, ink, danger: palette.danger };
}

interface RollPictureProps {
  readonly width: number;
  readonly height: number;
  readonly rowHeight: number;
  readonly scrollY: number;
  /** With the inspector, and with a velocity lane, which isn't drawn. */
  readonly velocityLaneHeight?: number;
}

/** The notes of the shown clip, with all that can be done to them. */
export function RollPicture(props: RollPictureProps) {
  const { width, height, rowHeight, velocityLaneHeight = 0 } = props;
  const palette = useThemeColors(readPianoRollPalette);
  const keys = useThemeColors(readPianoKeyColors);
  const colors = useMemo(() => noteColors(palette), [palette]);
  const { notes } = useProjectionSnapshot();
  const transforms = editingStore.use.ephemeralTransforms();
  const container = useRef<HTMLDivElement>(null);
  const [scrollX, setScrollX] = useState(0);
  const [scrollY, setScrollY] = useState(props.scrollY);
  const [marker, setMarker] = useState<number | null>(null);
  const [message, setMessage] = useState("");
  const [activeTool, setActiveTool] = useState<"select" | "pencil">("select");
  const [quantization, setQuantization] = useState(GRID);
  const displayedLength = compositionStore((state) => state.activeCompositionSettings.displayedBars) * 4;
  const rowLayout = useMemo(
    () =>
      buildRowLayout({
        viewportHeight: height - velocityLaneHeight,
        scrollY,
        noteZoom: rowHeight / BASE_ROW_HEIGHT,
      }),
    [height, velocityLaneHeight, rowHeight, scrollY],
  );

  const blocking = { isEditing: true, onEditBlocked: () => setMessage("blocked") };
  const pipeline = useOperationPipeline({ onMessage: setMessage });
  const projected = useProjectedRavoscript({ onMessage: setMessage });
  const undoGroup = useNoteEditUndoGroup();
  const operations = useNoteOperations({ ...blocking, pipeline, quantization });
  const { editing, createNote } = usePianoRollEditingBridge({
    ...blocking,
    onMessage: setMessage,
    projected,
    operations,
    undoGroup,
    quantization,
  });
  const toolNotes = useToolNotes({ projected, isEditing: true, hasTrack: true, onBlocked: setMessage });
  const view = { rowLayout, velocityLaneHeight, scrollX, totalLength: 24, containerRef: container, setScrollY };
  const { gesture, hover, marqueeRectStore, handlers } = usePianoRollInteraction({
    ...blocking,
    ...view,
    activeTool,
    displayedLength,
    notes,
    pipeline,
    toolNotes,
    undoGroup,
    quantization,
    selectedKey: "C",
    selectedScale: "Any",
    selectedNoteIds: editing.selectedNoteIds,
    anchorId: editing.selectionAnchorId,
    playbackStartPosition: marker,
    onScrollXChange: setScrollX,
    onSelectionChange: ({ selectedNoteIds, anchorId }) => selectNoteIds(selectedNoteIds, { anchorId }),
    onCursorChange: editing.setCursorPosition,
    onCreateNote: createNote,
    onPlaybackStartPositionChange: setMarker,
    onOpenContextMenu: () => setMessage("menu"),
  });
  useWheelInput({ ...view, onScrollXChange: setScrollX });

  const frame = useMemo(
    () => ({ width, height: height - velocityLaneHeight, displayedLength, scrollX, rowLayout }),
    [width, height, velocityLaneHeight, displayedLength, scrollX, rowLayout],
  );
  const selected = useMemo(() => new Set(editing.selectedNoteIds), [editing.selectedNoteIds]);
  const selectedNotes = useMemo(() => notes.filter(({ id }) => selected.has(id)), [notes, selected]);
  const dragged = gesture.kind === "dragging" ? gesture.dragPreview : NO_NOTES;
  const dims = gesture.kind === "dragging" && dragged.length > 0 && !gesture.dragIsCopy;
  const hoveredNoteId = hover.hoveredNote?.id;
  const layers = useMemo((): readonly DrawLayer[] => {
    const trackColor = getTrackColor(COLOR_INDEX);
    const [bars, beats] = [canvasFont(12), canvasFont(10)];
    const ruler = { width, keysWidth: 50, displayedLength, scrollX, quantization: GRID, meter: "4/4" };
    return [
      (context) => drawNoteGrid(context, frame, { palette, trackColor, quantization: GRID, meter: "4/4", ...SCALE }),
      (context) => drawPianoKeys(context, frame, { palette, keys, trackColor, font: beats, ...SCALE }),
      (context) => drawTimeRuler(context, ruler, { palette, surface: palette.chrome, barFont: bars, beatFont: beats }),
    ];
  }, [frame, width, displayedLength, scrollX, palette, keys]);
  const notesLayer = useCallback<DrawLayer>(
    (context) =>
      drawNotes(context, frame, notes, {
        colors,
        selectedNoteIds: selected,
        draggedNoteIds: dims ? selected : undefined,
        hoveredNoteId,
        transforms,
      }),
    [frame, notes, selected, dims, hoveredNoteId, transforms, colors],
  );
  const preview = useCallback<DrawLayer>(
    (context) => drawDragPreview(context, frame, dragged, colors),
    [frame, dragged, colors],
  );
  const size = { width, height };
  return (
    <div style={{ display: "flex" }}>
      {velocityLaneHeight > 0 && (
        <MidiClipInspector
          selectedNotes={selectedNotes}
          noteCount={notes.length}
          isEditing
          quantization={quantization}
          onQuantizationChange={setQuantization}
          operations={operations}
        />
      )}
      <div
        ref={container}
        data-testid="roll"
        data-notes={notes.length}
        data-gesture={gesture.kind}
        data-marker={marker}
        data-cursor={editing.cursorPosition && `${editing.cursorPosition.time}:${editing.cursorPosition.pitch}`}
        tabIndex={-1}
        style={{ position: "relative", touchAction: "none", outline: "none", ...size }}
        {...handlers}
      >
        {[...layers, notesLayer, preview].map((draw, index) => (
          <CanvasLayer key={index} draw={draw} {...size} />
        ))}
        <Marquee store={marqueeRectStore} />
      </div>
      {velocityLaneHeight > 0 && (
        <div>
          <button type="button" onClick={() => setActiveTool(activeTool === "select" ? "pencil" : "select")}>
            {activeTool}
          </button>
          <p role="status">{message}</p>
        </div>
      )}
    </div>
  );
}

function Marquee({ store }: { readonly store: ReturnType<typeof usePianoRollInteraction>["marqueeRectStore"] }) {
  const rect = useSyncExternalStore(store.subscribe, store.get);
  if (!rect) return null;
  const { x, y, width, height } = rect;
  return <div style={{ position: "absolute", left: x, top: y, width, height, outline: "1px solid" }} />;
}
