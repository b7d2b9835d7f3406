/*
 * Shows what a changing tool did as a row, with the result's line and, where the call left notes,
 * a thumbnail of them in the track's colour. The outcome is described first, and details are given
 * only for a success.
 */
import type { AgentClipPreview } from "@corvane/agent";
import { getProjectView, useTrack } from "@corvane/page/project/read";
import { trackStyle } from "@corvane/page/theme";
import { useMemo } from "react";
import { useChatDisplayOptions } from "../../session/chatDisplayOptions.ts";
import { changedEntityName } from "./changedEntityName.ts";
import { describeMutationResult, type MutationPresentation } from "./describeMutationResult.ts";
import { mutationPreviewNotes } from "./mutationClipPreview.ts";
import { NoteThumbnail } from "./NoteThumbnail.tsx";
import { ToolCardRow, ToolResultLine } from "./ToolCardRow.tsx";
import type { ToolCallResult } from "./toolCardOutcome.ts";

interface MutationToolCardProps extends ToolCallResult {
  readonly presentation: MutationPresentation;
  readonly toolCallId: string;
  /** The notes as the call has left them. */
  readonly clipPreview?: AgentClipPreview;
}

/** What the agent changed. */
export function MutationToolCard({ presentation, toolCallId: _, clipPreview, ...call }: MutationToolCardProps) {
  const { expandMutationPreviews } = useChatDisplayOptions();
  // Kept between renders, so that the thumbnail gets the same list and needn't lay it out again.
  const notes = useMemo(() => mutationPreviewNotes(clipPreview), [clipPreview]);
  // Names are looked up in the project as it is at this render, not as it was when the call ran.
  const outcome = describeMutationResult(presentation, call, (id) => changedEntityName(getProjectView(), id));
  const hasNotes = notes.length > 0;
  return (
    <ToolCardRow
      tool={presentation.tool}
      outcome={outcome}
      defaultExpanded={expandMutationPreviews && hasNotes}
      details={
        outcome.kind === "success" && (
          <>
            <ToolResultLine result={outcome} />
            {hasNotes && <TrackNotes notes={notes} trackId={clipPreview?.trackId} />}
          </>
        )
      }
    />
  );
}

interface TrackNotesProps {
  readonly notes: ReturnType<typeof mutationPreviewNotes>;
  readonly trackId: string | undefined;
}

/**
 * A component of its own, so that the track is looked up only where notes are shown.
 */
function TrackNotes({ notes, trackId }: TrackNotesProps) {
  const colorIndex = useTrack(trackId)?.colorIndex;
  // Tested by type, because 0 is a colour too. Without a usable index both the style and the fill
  // stay undefined, and the thumbnail falls back to its default fill.
  const isColored = typeof colorIndex === "number" && Number.isFinite(colorIndex);
  return (
    <div className="note-thumbnail-frame" style={isColored ? trackStyle(colorIndex) : undefined}>
      <NoteThumbnail notes={notes} fillColor={isColored ? "rgb(var(--track) / 0.95)" : undefined} />
    </div>
  );
}
