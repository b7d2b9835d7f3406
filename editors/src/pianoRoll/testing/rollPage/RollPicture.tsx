import type { NoteValues } from "@corvane/page/project/read";
import { getTrackColor } from "@corvane/page/theme";
import { type GesturePoint, useGesture } from "@corvane/page/ui";
import { useCallback, useMemo, useRef, useState } from "react";
import {
  BASE_ROW_HEIGHT,
  buildMoveOperations,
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
  noteAtPosition,
  type PianoRollPalette,
  parseColorText,
  positionToTimeAndPitch,
  readPianoKeyColors,
  readPianoRollPalette,
  resolveNoteSelection,
  rgbOf,
  selectNoteIds,
  takeDragOffsets,
  useOperationPipeline,
  useProjectionSnapshot,
  useThemeColors,
} from "../../index.ts";

const DISPLAYED = 16;
const COLOR_INDEX = 2;
const GRID = 0.25;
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
}

/** The notes of the shown clip, which can be moved. */
export function RollPicture({ width, height, rowHeight, scrollY }: RollPictureProps) {
  const palette = useThemeColors(readPianoRollPalette);
  const keys = useThemeColors(readPianoKeyColors);
  const colors = useMemo(() => noteColors(palette), [palette]);
  const snapshot = useProjectionSnapshot();
  const selection = resolveNoteSelection(editingStore.use.noteSelection(), snapshot);
  const selected = useMemo(() => new Set(selection.noteIds), [selection]);
  const transforms = editingStore.use.ephemeralTransforms();
  const [dragged, setDragged] = useState<readonly NoteValues[]>([]);
  const pipeline = useOperationPipeline();
  const container = useRef<HTMLDivElement>(null);
  const rowLayout = useMemo(
    () => buildRowLayout({ viewportHeight: height, scrollY, noteZoom: rowHeight / BASE_ROW_HEIGHT }),
    [height, rowHeight, scrollY],
  );
  const frame = useMemo(
    () => ({ width, height, displayedLength: DISPLAYED, scrollX: 0, rowLayout }),
    [width, height, rowLayout],
  );
  const isDragging = dragged.length > 0;

  const onPointerDown = useGesture((press) => {
    const box = container.current!.getBoundingClientRect();
    const view = { ...frame, velocityLaneHeight: 0 };
    const at = ({ clientX, clientY }: GesturePoint) =>
      positionToTimeAndPitch({ x: clientX - box.left, y: clientY - box.top }, view);
    const hit = noteAtPosition({ x: press.clientX - box.left, y: press.clientY - box.top }, snapshot.notes, view);
    if (!hit) return undefined;
    const ids = selected.has(hit.id) ? selection.noteIds : [hit.id];
    if (!selected.has(hit.id)) selectNoteIds(ids);
    const offsets = takeDragOffsets(snapshot.notes, ids, at(press));
    const operationsAt = (point: GesturePoint) => buildMoveOperations(offsets, at(point), GRID, rowLayout);
    pipeline.beginGesture();
    return {
      move(point) {
        setDragged(operationsAt(point).map(({ noteId, changes }) => ({ ...offsets.get(noteId)!.note, ...changes })));
      },
      end(point) {
        setDragged([]);
        pipeline.onElementOperations(operationsAt(point));
        pipeline.commitEphemeral();
      },
      cancel() {
        setDragged([]);
        pipeline.cancelGesture();
      },
    };
  });

  const layers = useMemo((): readonly DrawLayer[] => {
    const trackColor = getTrackColor(COLOR_INDEX);
    const [bars, beats] = [canvasFont(12), canvasFont(10)];
    const ruler = { width, keysWidth: 50, displayedLength: DISPLAYED, scrollX: 0, quantization: GRID, meter: "4/4" };
    return [
      (context) => drawNoteGrid(context, frame, { palette, trackColor, quantization: GRID, meter: "4/4", ...SCALE }),
      (context) => drawPianoKeys(context, frame, { palette, keys, trackColor, font: beats, ...SCALE }),
      (context) => drawTimeRuler(context, ruler, { palette, surface: palette.chrome, barFont: bars, beatFont: beats }),
    ];
  }, [frame, width, palette, keys]);
  const notes = useCallback<DrawLayer>(
    (context) =>
      drawNotes(context, frame, snapshot.notes, {
        colors,
        selectedNoteIds: selected,
        draggedNoteIds: isDragging ? selected : undefined,
        transforms,
      }),
    [frame, snapshot, selected, isDragging, transforms, colors],
  );
  const preview = useCallback<DrawLayer>(
    (context) => drawDragPreview(context, frame, dragged, colors),
    [frame, dragged, colors],
  );
  const size = { width, height };
  return (
    <div
      ref={container}
      data-testid="roll"
      data-notes={snapshot.notes.length}
      onPointerDown={onPointerDown}
      style={{ position: "relative", touchAction: "none", ...size }}
    >
      {[...layers, notes, preview].map((draw, index) => (
        <CanvasLayer key={index} draw={draw} {...size} />
      ))}
    </div>
  );
}
