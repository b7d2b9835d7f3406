import type { NoteValues } from "@corvane/page/project/read";
import type { GesturePoint } from "@corvane/page/ui";
import type { Dispatch, RefObject, SetStateAction } from "react";
import type { NoteEditUndoGroup } from "../commands/noteEditUndoGroup.ts";
import type { OperationPipeline } from "../model/edit/operationPipeline.ts";
import type { EditingGrid } from "../model/gestures/createdNote.ts";
import type { VelocityPreview } from "../model/gestures/dragVelocities.ts";
import type { ResizeHandle } from "../model/gestures/hitTesting.ts";
import type { Notes, Point, RollView } from "../model/gestures/rollView.ts";
import type { SelectedNotes } from "../model/gestures/selectNotes.ts";
import type { EditCursor } from "../model/selection/noteSelectionState.ts";
import type { MarqueeRectStore } from "./marqueeRectStore.ts";
import type { ToolNotes } from "./strokes/useToolNotes.ts";

/** Where the pointer is on the page: for menus and messages. */
export interface ClientPoint {
  readonly x: number;
  readonly y: number;
}

export interface PianoRollInteractionOptions extends EditingGrid, SelectedNotes, Omit<RollView, "width" | "height"> {
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly activeTool: "select" | "pencil";
  /** False while a whole track is shown. */
  readonly isEditing: boolean;
  readonly notes: Notes;
  readonly pipeline: OperationPipeline;
  readonly toolNotes: ToolNotes;
  readonly undoGroup: NoteEditUndoGroup;
  /** In beats: as far as can be scrolled. */
  readonly totalLength: number;
  readonly playbackStartPosition: number | null;
  readonly onScrollXChange: (beat: number) => void;
  /** In pixels. */
  readonly setScrollY: Dispatch<SetStateAction<number>>;
  readonly onSelectionChange: (selection: SelectedNotes) => void;
  /** By a double click. */
  readonly onCreateNote: (note: NoteValues, point: ClientPoint) => void;
  readonly onCursorChange: (cursor: EditCursor) => void;
  readonly onPlaybackStartPositionChange: (beat: number | null) => void;
  readonly onOpenContextMenu: (point: ClientPoint) => void;
  readonly onEditBlocked: (point: ClientPoint) => void;
}

/** What the running gesture shows. */
export type ShownGesture =
  | { readonly kind: "none" }
  /** `dragPreview` has the dragged notes where they would be dropped. It is empty until they move. */
  | { readonly kind: "dragging"; readonly dragPreview: Notes; readonly dragIsCopy: boolean }
  | { readonly kind: "resizing"; readonly resizeHandle: ResizeHandle }
  | { readonly kind: "velocity"; readonly velocityPreview: VelocityPreview }
  | { readonly kind: "selecting"; readonly selectionMode: "notes" | "velocity" }
  | { readonly kind: "painting" }
  | { readonly kind: "erasing" };

export const NO_GESTURE: ShownGesture = { kind: "none" };

/** What a gesture has to do with. It asks anew each time: the view scrolls and renders while it runs. */
export interface Roll {
  read(): PianoRollInteractionOptions;
  view(): RollView;
  pointOf(point: Pick<GesturePoint, "clientX" | "clientY">): Point;
  show(gesture: ShownGesture): void;
  readonly marquee: MarqueeRectStore;
}

export const clientPointOf = ({ clientX, clientY }: Pick<GesturePoint, "clientX" | "clientY">): ClientPoint => ({
  x: clientX,
  y: clientY,
});
