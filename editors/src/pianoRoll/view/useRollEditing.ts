/*
 * Wires up note editing for the roll. The edit pipeline, the projected source and the undo group
 * are created once here and handed to the parts that share them, so that pointer and keyboard
 * edits go through the same objects. The bridge comes before the pointer interaction, which reads
 * the selection and the cursor setter from it. Whatever is refused ends in a message instead of an
 * edit.
 */
import { compositionStore } from "@corvane/page/appState";
import { isGoingByTab } from "@corvane/page/keyboard";
import { clipBeatToTimelineBeat, type NoteValues } from "@corvane/page/project/read";
import { getPlaybackControls, ownStartOf, transportStore } from "@corvane/playback/host";
import type { RefObject } from "react";
import { useNoteEditUndoGroup } from "../commands/noteEditUndoGroup.ts";
import { useNoteOperations } from "../commands/useNoteOperations.ts";
import { usePianoRollEditingBridge } from "../commands/usePianoRollEditingBridge.ts";
import type { ClientPoint } from "../interaction/interactionOptions.ts";
import { CLIP_VIEW_MESSAGE, NO_TRACK_MESSAGE, useToolNotes } from "../interaction/strokes/useToolNotes.ts";
import { usePianoRollInteraction } from "../interaction/usePianoRollInteraction.ts";
import { useWheelInput } from "../interaction/wheel/useWheelInput.ts";
import { useOperationPipeline } from "../model/edit/operationPipeline.ts";
import { useProjectedRavoscript } from "../model/edit/projectedRavoscript.ts";
import { playheadInClip } from "../model/geometry/clipBeats.ts";
import { selectNoteIds } from "../model/selection/noteSelectionState.ts";
import type { RollContent } from "./content/useRollContent.ts";
import type { RollViewport } from "./content/useRollViewport.ts";
import type { ShowPopupMessageOptions } from "./messages/usePopupMessage.ts";

interface RollEditingOptions {
  readonly container: RefObject<HTMLElement | null>;
  readonly content: RollContent;
  readonly viewport: RollViewport;
  readonly displayedLength: number;
  readonly selectedScale: string;
  readonly velocityLaneHeight: number;
  readonly isCovered: boolean;
  readonly showMessage: (message: string, options?: ShowPopupMessageOptions) => void;
  readonly onOpenContextMenu: (point: ClientPoint) => void;
}

/** Long enough to be read by who looked elsewhere. */
const LONG_MESSAGE_MS = 4000;

/** Joins what edits notes: the pointer, the keys, the wheel, the inspector. */
export function useRollEditing(options: RollEditingOptions) {
  const { container, content, viewport, displayedLength, selectedScale, velocityLaneHeight, showMessage } = options;
  const { clipWindow, timelineLength } = content;
  const settings = compositionStore.use.activeCompositionSettings();
  const { quantization, pianoRollTool: activeTool, selectedKey } = settings;
  // Showing the whole track is what makes the roll read-only; the parts below all receive this one
  // flag.
  const isEditing = !content.isTrackView;
  const hasTrack = content.trackId !== "";
  const ownStart = transportStore(ownStartOf);

  // Messages come in three ways: a general one, one at the point where a stroke was refused, and
  // the hint that the whole-track view can't be edited. The first two stay longer; the third keeps
  // the default duration.
  const onMessage = (message: string) => showMessage(message, { duration: LONG_MESSAGE_MS });
  const onBlocked = (message: string, point: ClientPoint) => showMessage(message, { point, duration: LONG_MESSAGE_MS });
  const onEditBlocked = (point?: ClientPoint) => showMessage(CLIP_VIEW_MESSAGE, { point });
  // Wrapped so that callers can't pass an argument of their own through as the point: commands
  // from the keyboard have none.
  const blocking = { isEditing, onEditBlocked: () => onEditBlocked() };

  const pipeline = useOperationPipeline({ onMessage });
  // Shared by the bridge and the tool notes, so both edit the same projected source.
  const projected = useProjectedRavoscript({ onMessage, onFirstClip: viewport.keepForNewClip });
  // Given to the bridge and to the pointer interaction alike, so the two don't group their undo
  // steps apart.
  const undoGroup = useNoteEditUndoGroup();
  const { showNotes } = viewport;
  const operations = useNoteOperations({ ...blocking, onMessage, showNotes, pipeline, quantization });
  // Focuses the roll without scrolling the page to it. The focus ring shows only if the user is
  // going by Tab.
  const takeKeys = () => container.current?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  const bridge = usePianoRollEditingBridge({
    ...blocking,
    isCovered: options.isCovered,
    onMessage,
    onNotesEdited(notes) {
      // Enter would press the button that the keys came from.
      takeKeys();
      showNotes(notes);
    },
    takeKeys,
    onScrollKey: viewport.scrollByKey,
    projected,
    operations,
    undoGroup,
    quantization,
    rowLayout: viewport.rowLayout,
  });
  const toolNotes = useToolNotes({ projected, isEditing, hasTrack, onBlocked });
  // One set of geometry for the wheel and the pointer, so both work with the same rows, scroll
  // position and length.
  const view = {
    containerRef: container,
    rowLayout: viewport.rowLayout,
    scrollX: viewport.scrollX,
    velocityLaneHeight,
    totalLength: timelineLength,
    onScrollXChange: viewport.scrollToBeat,
    setScrollY: viewport.setScrollY,
  };
  useWheelInput(view);
  // Positions in here are beats as the roll counts them: the playback start is converted into the
  // clip on the way in and back to the timeline on the way out.
  const interaction = usePianoRollInteraction({
    ...view,
    activeTool,
    isEditing,
    onEditBlocked,
    displayedLength,
    notes: content.notes,
    pipeline,
    toolNotes,
    undoGroup,
    quantization,
    selectedKey,
    selectedScale,
    selectedNoteIds: bridge.editing.selectedNoteIds,
    anchorId: bridge.editing.selectionAnchorId,
    playbackStartPosition: playheadInClip(ownStart, clipWindow),
    onSelectionChange: ({ selectedNoteIds, anchorId }) => selectNoteIds(selectedNoteIds, { anchorId }),
    onCursorChange: bridge.editing.setCursorPosition,
    // Without a track there is nowhere to put the note, so a message appears at the pointer
    // instead.
    onCreateNote: (note: NoteValues, point) =>
      hasTrack ? void bridge.createNote(note) : onBlocked(NO_TRACK_MESSAGE, point),
    // Null is passed on unconverted, and so is a beat when there is no clip window. While there
    // are no playback controls the change is dropped.
    onPlaybackStartPositionChange: (beat) =>
      getPlaybackControls()?.setPlaybackStartPosition(
        beat !== null && clipWindow ? clipBeatToTimelineBeat(clipWindow, beat) : beat,
      ),
    onOpenContextMenu: options.onOpenContextMenu,
  });
  // The interaction is spread first, so the named entries win if it ever has one of the same name.
  return { ...interaction, bridge, operations, isEditing };
}
