import { Button } from "@corvane/page/ui";
import type { MouseEvent } from "react";
import { KEEP_PRESSES } from "../../../timeline/scroll/overPress.ts";
import type { RollContent } from "../content/useRollContent.ts";

export const EMPTY_STATE_TEXTS = {
  "no-track": { title: "No track selected", body: "Select a track to add notes." },
  "no-clip": {
    title: "No clip selected",
    body: "Select a clip in the arrangement to edit its notes, or ask the agent to write a part.",
  },
  "no-clips": {
    title: "Draw to make a clip",
    body: "Take the pencil and click where the first note should be, or ask the agent to write a part.",
  },
  "empty-track": {
    title: "No notes on this track",
    body: "To draw notes, turn off “Whole track” under “View”, or ask the agent to write a part.",
  },
  "empty-clip": {
    title: "Empty clip",
    body: "Draw notes with the pencil, or ask the agent to write something.",
  },
} as const;

type EmptyStateKind = keyof typeof EMPTY_STATE_TEXTS;

/** Null while there is a note to see. */
export function emptyStateOf(content: RollContent, clipCount: number): EmptyStateKind | null {
  const { notes, recordingNotes, trackId, hasActiveClip, isTrackView } = content;
  if (notes.length + recordingNotes.length > 0) return null;
  if (!trackId) return "no-track";
  // A stroke makes the first clip, but can't know which of several is meant.
  if (!hasActiveClip) return clipCount === 0 ? "no-clips" : "no-clip";
  return isTrackView ? "empty-track" : "empty-clip";
}

/** Where a stroke makes the first note: who holds the pencil knows it, and needs the room. */
export const isDrawable = (kind: EmptyStateKind): boolean => kind === "empty-clip" || kind === "no-clips";

interface PianoRollEmptyStateProps {
  readonly kind: EmptyStateKind;
  readonly velocityLaneHeight: number;
  /** Left out where it is of no use. */
  readonly onPickPencil?: () => void;
}

export function PianoRollEmptyState({ kind, velocityLaneHeight, onPickPencil }: PianoRollEmptyStateProps) {
  const { title, body } = EMPTY_STATE_TEXTS[kind];
  const stop = (event: MouseEvent) => event.stopPropagation();
  return (
    <div
      className="roll-empty"
      data-kind={kind}
      data-testid="studio-piano-roll-empty"
      style={{ bottom: kind === "no-clip" ? 0 : velocityLaneHeight }}
      // The pencil would write into the track's only clip, which isn't shown.
      {...(kind === "no-clip" ? KEEP_PRESSES : undefined)}
    >
      <div className="empty">
        <h2>{title}</h2>
        <p>{body}</p>
        {isDrawable(kind) && onPickPencil && (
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
