import type { ArrangementCursor } from "@corvane/page/appState";
import type { TrackRecord } from "@corvane/project-ops";
import type { ComponentType, MouseEvent, PointerEvent, ReactNode } from "react";
import type { FileDropZoneProps } from "../../media/index.ts";
import type { ClipMenuPayload } from "../clips/clipContextMenu.ts";
import type { TrackRow } from "../layout/trackRows.ts";

/** A row of the track list. It is drawn in an `ArrangementRowFrame` with the resize layer "header". */
export interface TrackHeaderRowProps {
  readonly projectId: string;
  readonly track: TrackRecord;
  readonly row: TrackRow;
  readonly isAutomationShown: boolean;
  readonly isSelected: boolean;
  readonly isResizing: boolean;
  readonly trackListWidth: number;
  readonly onContextMenu: (event: MouseEvent, trackId?: string) => void;
  readonly onFocusChange: (trackId: string | null) => void;
  readonly onResizeStart: (trackId: string, event: PointerEvent) => void;
}

export interface ArrangementCommandsHost {
  /** For Escape. Answers whether a drag was running. */
  readonly cancelClipDrag: () => boolean;
  /** The distance of the lines that can be seen. */
  readonly readGridBeats: () => number;
  /** The track in the list that was reached with Tab. Its ring says that the keys are for it, whichever is selected. */
  readonly readTabbedTrackId: () => string | null;
  /** For a place that is edited. The view of somebody who follows the song goes on with that. */
  readonly reveal: (place: ArrangementCursor) => void;
  /** The same for clips: one of them is enough. */
  readonly revealClips: (clipIds: readonly string[]) => void;
  /** Brings a place into view, and the keyboard's focus to the lanes. */
  readonly goTo: (place: ArrangementCursor) => void;
}

export interface ArrangementCommands {
  /** Above the track list. */
  readonly toolbar: ReactNode;
  /** For a project without tracks. Files can be dropped on it. */
  readonly emptyState: (dropZone: FileDropZoneProps) => ReactNode;
  /** Asked while a file is imported, wherever that began. */
  readonly dialog: ReactNode;
  readonly handleArrangementContextMenu: (event: MouseEvent, payload?: ClipMenuPayload) => void;
  readonly handleTracksContextMenu: (event: MouseEvent, trackId?: string) => void;
}

/** What stands around the lanes. */
export interface ArrangementParts {
  readonly useCommands: (host: ArrangementCommandsHost) => ArrangementCommands;
  readonly TrackHeaderRow: ComponentType<TrackHeaderRowProps>;
}
