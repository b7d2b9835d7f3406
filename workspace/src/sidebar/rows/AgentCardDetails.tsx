/*
 * Shows a floating panel beside an agent's row, with its title, project, latest words, changes and
 * status. The panel is drawn first and then moved to where it fits in the window, because its size
 * isn't known earlier. The changes are fetched separately and appear once they arrive.
 */
import { type AgentCard, type AgentCardStatus, describeRunChanges } from "@corvane/chat/review";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { ThemedPortal } from "@corvane/page/ui";
import { useEffect, useState } from "react";

const GAP_PX = 8;

interface AgentCardDetailsProps {
  readonly card: AgentCard;
  readonly status: AgentCardStatus;
  readonly anchor: Pick<DOMRect, "right" | "top">;
}

/** More about an agent, beside its row. */
export function AgentCardDetails({ card, status, anchor }: AgentCardDetailsProps) {
  const changes = useRunChanges(card);
  /** After each drawing: the lines that come later make it higher. */
  function place(details: HTMLElement | null) {
    // React passes null when it lets go of the element.
    if (!details) return;
    const { offsetWidth, offsetHeight, style } = details;
    style.left = `${inside(anchor.right + GAP_PX, offsetWidth, window.innerWidth)}px`;
    style.top = `${inside(anchor.top, offsetHeight, window.innerHeight)}px`;
  }
  return (
    <ThemedPortal>
      <div ref={place} aria-hidden="true" className="float agent-details" data-testid="agent-card-details">
        <b>{card.title}</b>
        <p>{card.projectName}</p>
        {card.snippet && <p className="agent-said">{card.snippet}</p>}
        {changes && <p>{changes}</p>}
        {card.identity && <p>{card.identity}</p>}
        {status.hoverLine && <p className={status.tone ?? ""}>{status.hoverLine}</p>}
      </div>
    </ThemedPortal>
  );
}

/**
 * With start 308, size 280 and a window of 500, the result is 212, which leaves 8 at the far edge.
 * The outer `Math.max` wins when the panel is larger than the window, so its beginning stays
 * visible.
 */
const inside = (start: number, size: number, windowSize: number): number =>
  Math.max(GAP_PX, Math.min(start, windowSize - size - GAP_PX));

/** What the agent's latest run has changed; null until it is known. */
function useRunChanges({ latestRun }: AgentCard): string | null {
  const [changes, setChanges] = useState<string | null>(null);
  const runId = latestRun?.runId;
  const lifecycle = latestRun?.lifecycle;
  // A run that goes on or ends has changed more.
  useEffect(() => {
    const bridge = getLocalProjectBridge();
    if (!runId || !bridge) return undefined;
    let isShown = true;
    bridge.listRunChangeSummary(runId).then(
      (summary) => isShown && setChanges(describeRunChanges(summary)),
      (error) => pageLogger.warn("Failed to load agent card changes", error),
    );
    // Runs when the row goes or the run changes, so a late answer for an earlier run can't replace
    // a newer one. Failures are logged even then.
    return () => {
      isShown = false;
    };
  }, [runId, lifecycle]);
  return changes;
}
