import { Button } from "@corvane/page/ui";
import type { MouseEvent } from "react";
import type { RollContent } from "../content/useRollContent.ts";
import { KEEP_PRESSES } from "../overPress.ts";

export const EMPTY_STATE_TEXTS = {
  "no-track": { title: "No track selected", body: "Select a track to add notes." },
  "no-clip": {
    title: "No clip selected",
    body: "Select a clip in the arrangement to edit its notes, or ask the agent to write a part.",
  },
  "empty-track": {
    title: "No notes on this track",
    body: "Switch to Clip view to draw notes, or ask the agent to write a part.",
  },
  "empty-clip": {
    title: "Empty clip",
    body: "Draw notes with the pencil, or ask the agent to write something.",
  },
} as const;

export type EmptyStateKind = keyof typeof EMPTY_STATE_TEXTS;

/** Null while there is a note to see. */
export function emptyStateOf(content: RollContent): EmptyStateKind | null {
  const { notes, recordingNotes, trackId, hasActiveClip, isTrackView } = content;
  if (notes.length + recordingNotes.length > 0) return null;
  if (!trackId) return "no-track";
  if (!hasActiveClip) return "no-clip";
  return isTrackView ? "empty-track" : "empty-clip";
}

export interface PianoRollEmptyStateProps {
  readonly kind: EmptyStateKind;
  readonly velocityLaneHeight: number;
  /** Left out where it is of no use. */
  readonly onPickPencil?: () => void;
}

export function PianoRollEmptyState({ kind, velocityLaneHeight, onPickPencil }: PianoRollEmptyStateProps) {
  const { title, body } = EMPTY_STATE_TEXTS[kind];
  const stop = (event: MouseEvent) => event.stopPropagation();
  return (
    <div className="roll-empty" data-testid="studio-piano-roll-empty" style={{ bottom: velocityLaneHeight }}>
      <div>
        <b className="strong">{title}</b>
        <p>{body}</p>
        {kind === "empty-clip" && onPickPencil && (
          <Button
            size="toolbar"
            icon="pencil"
            {...KEEP_PRESSES}
            onContextMenu={stop}
            onClick={(event) => {
              event.stopPropagation();
              onPickPencil();
            }}
          >
            Pencil tool
          </Button>
        )}
      </div>
    </div>
  );
}
