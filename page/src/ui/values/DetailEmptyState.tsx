/*
 * Draws the message for a panel without content. The general component takes its texts from the
 * caller; the one for the detail tabs picks a pair of title and description by kind and by whether
 * there are tracks, then passes it on.
 */
import type { ReactNode } from "react";

interface DetailEmptyStateProps {
  readonly title: string;
  readonly description: string;
  readonly action?: ReactNode;
  readonly testId: string;
}

/** Stands where a panel has nothing to show: what this is, and what to do. */
export function DetailEmptyState({ title, description, action, testId }: DetailEmptyStateProps) {
  return (
    <div className="empty" data-testid={testId}>
      <h2>{title}</h2>
      <p>{description}</p>
      {action}
    </div>
  );
}

type DetailTabKind = "device" | "clip" | "mix";

const NO_TRACKS = {
  device: ["No device to show", "Create a track to choose an instrument and build an effect chain."],
  clip: ["No clip to edit", "Create a track, then select a clip to edit its notes or audio here."],
  mix: ["No tracks", "Channel strips appear here as you add tracks. The master strip is always available."],
} as const;

/**
 * `mix` reuses the texts for no tracks, so `hasTracks` makes no difference to that kind.
 */
const NONE_SELECTED = {
  device: ["No track selected", "Select a track to edit its instrument and effects."],
  clip: ["No track selected", "Select a track or clip in the arrangement to edit it here."],
  mix: NO_TRACKS.mix,
} as const;

export function DetailEmptyTabState({ kind, hasTracks }: { kind: DetailTabKind; hasTracks: boolean }) {
  // `as const` makes each entry a fixed pair, so both parts are known to be strings here.
  const [title, description] = (hasTracks ? NONE_SELECTED : NO_TRACKS)[kind];
  return <DetailEmptyState title={title} description={description} testId={`detail-empty-${kind}`} />;
}
