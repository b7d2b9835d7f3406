// Two canvases: one has the song as it stands, the other what moves under the hand. However many notes are in view, a
// drag, a hover or a take redraws only the few that it changes, and a scroll only the first.

import type { VelocityLaneStyle } from "@corvane/api-contracts";
import type { ProjectedNote } from "@corvane/page/project/read";
import { useMemo, useRef } from "react";
import type { DrawLayer } from "../../../timeline/canvas/CanvasLayer.tsx";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { drawTimeRuler } from "../../../timeline/ruler/drawTimeRuler.ts";
import type { ShownGesture } from "../../interaction/interactionOptions.ts";
import type { EphemeralTransforms } from "../../model/selection/editingSlice.ts";
import { noteColorsOf, type RollColors } from "../colors/useRollColors.ts";
import type { RollContent } from "../content/useRollContent.ts";
import { drawNoteGrid } from "../drawing/drawNoteGrid.ts";
import { drawDragPreview, drawNotes } from "../drawing/drawNotes.ts";
import { drawPianoKeys } from "../drawing/drawPianoKeys.ts";
import {
  drawVelocityHandles,
  drawVelocityLane,
  placeVelocityHandles,
  type VelocityHandle,
} from "../drawing/drawVelocityLane.ts";
import type { RollFrame } from "../drawing/rollCanvas.ts";
import type { GhostNotes } from "./useGhostNotes.ts";

export interface RollLayersInput {
  readonly frame: RollFrame;
  /** 0 while it is hidden. */
  readonly velocityLaneHeight: number;
  readonly velocityLaneStyle: VelocityLaneStyle;
  readonly content: Pick<RollContent, "notes" | "recordingNotes">;
  readonly ghosts: readonly GhostNotes[];
  readonly colors: RollColors;
  readonly quantization: number;
  readonly meter: string;
  readonly selectedKey: string;
  readonly selectedScale: string;
  readonly highlightsScale: boolean;
  readonly isEditing: boolean;
  readonly selectedNoteIds: ReadonlySet<string>;
  readonly hoveredNote: ProjectedNote | null;
  /**
   * Decides, together with the transforms, which notes and handles leave the song layer and which
   * the moving layer shows.
   */
  readonly gesture: ShownGesture;
  readonly transforms: EphemeralTransforms;
  readonly hoveredPitches: ReadonlySet<number>;
  readonly soundingPitches: ReadonlySet<number>;
}

type Ids = ReadonlySet<string>;
/**
 * Shared empty values keep one identity over all renders, so memos that depend on them don't run
 * again for nothing.
 */
const NO_IDS: Ids = new Set();
const NO_HANDLES: readonly VelocityHandle[] = [];
const DRAW_NOTHING: DrawLayer = () => {};

/**
 * Works out once what both layers need, then builds a draw function for each. The ids of changed
 * notes split the content: the song layer leaves those notes out and the moving layer draws them
 * with their transforms. Each draw function is memoized, and its identity is what tells whether
 * its canvas has something new to draw, so anything a function reads must also stand in its
 * dependencies.
 */
export function useRollLayers(input: RollLayersInput): { readonly song: DrawLayer; readonly moving: DrawLayer } {
  const { frame, velocityLaneHeight, content, gesture, transforms } = input;
  const { notes } = content;
  // Transforms change with the pointer, but mostly for the same notes. Holding on to the set keeps
  // the song layer's memos valid during the gesture.
  const changedIds = useSameIds(idsOfTransforms(transforms));
  const draggedIds = useSameIds(idsLeftBehind(gesture));
  // The lane starts right where the note area ends, at the frame's height. A height of 0 means
  // that it is hidden, and both layers test for that before they draw into it.
  const lane = useMemo(
    () => ({ ...frame, top: frame.height, height: velocityLaneHeight }),
    [frame, velocityLaneHeight],
  );
  // Placed from the notes as they stand, without the running gesture; changed velocities reach the
  // drawing separately, as a preview.
  const handles = useMemo(
    () => (velocityLaneHeight > 0 ? placeVelocityHandles(notes, frame) : NO_HANDLES),
    [velocityLaneHeight, notes, frame],
  );
  return {
    song: useSongLayer(input, { lane, handles, changedIds, draggedIds }),
    moving: useMovingLayer(input, { lane, handles, changedIds }),
  };
}

interface Prepared {
  readonly lane: Parameters<typeof drawVelocityLane>[1];
  readonly handles: readonly VelocityHandle[];
  /** The running gesture shows them with other values. */
  readonly changedIds: Ids;
}

/**
 * Draws what rests. It reads no transforms and no hovered note, and of the gesture only its kind,
 * so moving the pointer leaves the returned function as it is.
 */
function useSongLayer(input: RollLayersInput, prepared: Prepared & { readonly draggedIds: Ids }): DrawLayer {
  const { frame, velocityLaneStyle, ghosts, colors, quantization, meter, selectedNoteIds, gesture } = input;
  const { selectedKey, selectedScale, highlightsScale } = input;
  const { notes } = input.content;
  const { lane, handles, changedIds, draggedIds } = prepared;
  // The counterpart of the filter in the moving layer: with the same ids, each note lands in
  // exactly one of the two lists. Without changes the notes are passed on as they are, which also
  // keeps their identity.
  const resting = useMemo(
    () => (changedIds.size > 0 ? notes.filter(({ id }) => !changedIds.has(id)) : notes),
    [notes, changedIds],
  );
  // Built from the ghosts in their order, so the lookup by index while drawing finds a look for
  // each of them.
  const ghostLooks = useMemo(
    () => ghosts.map(({ colorIndex }) => ({ colors: noteColorsOf(colors.palette, colorIndex), isGhostLayer: true })),
    [ghosts, colors],
  );
  const notesLook = useMemo(
    () => ({ colors: colors.notes, selectedNoteIds, draggedNoteIds: draggedIds }),
    [colors, selectedNoteIds, draggedIds],
  );
  // While velocities are being changed, the moving layer draws all the handles. Drawing them here
  // too would leave the old values showing beneath the new ones.
  const showsHandles = gesture.kind !== "velocity";
  return useMemo(() => {
    const { palette, keys, pigment, isHighContrast, barFont, beatFont } = colors;
    const trackColor = colors.notes.track;
    const scale = { palette, trackColor, selectedKey, selectedScale, highlightsScale };
    return (context) => {
      // A canvas paints in the order of the calls: the grid lies at the bottom, the ghosts over
      // it, the track's own notes over the ghosts. Keys and ruler come after the notes so that
      // they cover what has been scrolled under them.
      drawNoteGrid(context, frame, { ...scale, quantization, meter });
      for (const [index, ghost] of ghosts.entries()) {
        drawNotes(context, frame, ghost.notes, ghostLooks[index]!);
      }
      drawNotes(context, frame, resting, notesLook);
      drawPianoKeys(context, frame, { ...scale, keys, font: beatFont });
      const ruler = { ...frame, keysWidth: PIANO_KEY_COLUMN_WIDTH, quantization, meter };
      drawTimeRuler(context, ruler, { palette, surface: palette.chrome, barFont, beatFont });
      if (lane.height === 0) return;
      drawVelocityLane(context, lane, { palette, quantization, meter, font: beatFont });
      // The lane's background stays here even when its handles are drawn by the other layer.
      if (!showsHandles) return;
      const ink = colors.notes.ink;
      drawVelocityHandles(context, lane, handles, {
        style: velocityLaneStyle,
        pigment,
        ink,
        isHighContrast,
        selectedNoteIds,
      });
    };
  }, [
    frame,
    lane,
    handles,
    showsHandles,
    velocityLaneStyle,
    resting,
    ghosts,
    ghostLooks,
    notesLook,
    colors,
    quantization,
    meter,
    selectedKey,
    selectedScale,
    highlightsScale,
    selectedNoteIds,
  ]);
}

/**
 * Draws what the hand or a recording changes: notes being recorded, transformed notes, the hovered
 * note, previews and lit keys. With none of these it returns the shared empty function.
 */
function useMovingLayer(input: RollLayersInput, { lane, handles, changedIds }: Prepared): DrawLayer {
  const { frame, velocityLaneStyle, colors, selectedNoteIds, gesture, transforms, hoveredNote, isEditing } = input;
  const { hoveredPitches, soundingPitches, selectedKey, selectedScale, highlightsScale } = input;
  const { notes, recordingNotes } = input.content;
  const changed = useMemo(
    () => (changedIds.size > 0 ? notes.filter(({ id }) => changedIds.has(id)) : []),
    [notes, changedIds],
  );
  // Previews exist only on their own kind of gesture, so at most one of the two is set.
  const dragPreview = gesture.kind === "dragging" ? gesture.dragPreview : undefined;
  const velocityPreview = gesture.kind === "velocity" ? gesture.velocityPreview : undefined;
  const litKeys = hoveredPitches.size + soundingPitches.size > 0;
  // Each thing that the draw function can show must be counted here, or it would stay invisible
  // while nothing else is going on.
  const isEmpty =
    changed.length + recordingNotes.length === 0 &&
    !dragPreview?.length &&
    !velocityPreview &&
    !hoveredNote &&
    !litKeys;
  const draw = useMemo((): DrawLayer => {
    const { palette, keys, pigment, isHighContrast, beatFont } = colors;
    const { track: trackColor, ink } = colors.notes;
    const hoveredNoteId = hoveredNote?.id;
    return (context) => {
      if (recordingNotes.length > 0) drawNotes(context, frame, recordingNotes, { colors: colors.notes });
      // A hovered note that is also being changed is already in the list; adding it again would
      // paint it twice. Otherwise it is drawn once more over its resting self, with the hover
      // look.
      const shown = hoveredNote && !changedIds.has(hoveredNote.id) ? [...changed, hoveredNote] : changed;
      const look = { colors: colors.notes, selectedNoteIds, hoveredNoteId, isEditing, transforms };
      if (shown.length > 0) drawNotes(context, frame, shown, look);
      if (dragPreview) drawDragPreview(context, frame, dragPreview, colors.notes);
      // The keyboard is painted again as a whole, over the notes of this layer, and only while a
      // key is hovered or sounding.
      if (litKeys) {
        const scale = { selectedKey, selectedScale, highlightsScale };
        const font = beatFont;
        drawPianoKeys(context, frame, { ...scale, palette, keys, trackColor, font, hoveredPitches, soundingPitches });
      }
      if (lane.height === 0) return;
      // A velocity gesture needs all the handles, since the song layer has dropped its own;
      // otherwise only the hovered note's is drawn over the resting ones. Notes being recorded
      // aren't among the content's notes, so their handles are placed here.
      const shownHandles = velocityPreview ? handles : handlesOf(handles, hoveredNoteId);
      drawVelocityHandles(context, lane, [...shownHandles, ...placeVelocityHandles(recordingNotes, frame)], {
        style: velocityLaneStyle,
        pigment,
        ink,
        isHighContrast,
        selectedNoteIds,
        hoveredNoteId,
        preview: velocityPreview,
      });
    };
  }, [
    frame,
    lane,
    handles,
    velocityLaneStyle,
    velocityPreview,
    recordingNotes,
    changed,
    changedIds,
    hoveredNote,
    dragPreview,
    colors,
    selectedNoteIds,
    isEditing,
    transforms,
    litKeys,
    hoveredPitches,
    soundingPitches,
    selectedKey,
    selectedScale,
    highlightsScale,
  ]);
  // An empty canvas isn't cleared again with every scroll.
  return isEmpty ? DRAW_NOTHING : draw;
}

const handlesOf = (handles: readonly VelocityHandle[], noteId: string | undefined): readonly VelocityHandle[] =>
  noteId === undefined ? NO_HANDLES : handles.filter(({ note }) => note.id === noteId);

/**
 * A note that is both moved and given a new velocity has its key in both maps but counts once in
 * the set.
 */
const idsOfTransforms = ({ notes, velocities }: EphemeralTransforms): Ids =>
  notes.size + velocities.size > 0 ? new Set([...notes.keys(), ...velocities.keys()]) : NO_IDS;

/** Notes that are copied stay as they are. */
const idsLeftBehind = (gesture: ShownGesture): Ids =>
  gesture.kind === "dragging" && !gesture.dragIsCopy && gesture.dragPreview.length > 0
    ? new Set(gesture.dragPreview.map(({ id }) => id))
    : NO_IDS;

/** The same object for as long as the same notes are meant, however far they have moved. */
function useSameIds(ids: Ids): Ids {
  // Sizes are compared first, which settles most differences cheaply. With a and b held, a set of
  // a and c has the same size, but the symmetric difference is b and c, so the new set replaces
  // the old one. A set of b and a gives an empty difference, and the old object stays.
  const held = useRef(ids);
  if (held.current.size !== ids.size || held.current.symmetricDifference(ids).size > 0) held.current = ids;
  return held.current;
}
