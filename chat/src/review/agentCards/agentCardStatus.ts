/*
 * Decides what a card says about its agent's state and whether its chat counts as unread.
 * `agentCardStatus` tests the states in order of urgency and returns at the first that fits:
 * approval, work, failure, interruption, then idle. The current time is passed in, so a running
 * clock moves on only when the caller asks again with a later `now`.
 */
import type { AgentRunLifecycle } from "@corvane/agent";
import type { AgentRunState } from "./agentCard.ts";
import { formatElapsedClock, formatFinishedAgo, formatRelativeTime, parseTimestamp } from "./times.ts";

export interface AgentCardStatus {
  readonly kind: "needs-approval" | "working" | "failed" | "interrupted" | "idle";
  /** At the card's right edge. */
  readonly trailing: string;
  readonly tone: "accent" | "danger" | "muted" | null;
  readonly showSpinner: boolean;
  readonly hoverLine: string | null;
  readonly accessibleSuffix: string;
}

interface AgentCardStatusInput {
  readonly generating: boolean;
  /** When the chat was first seen at work. */
  readonly generatingSince?: string | null;
  readonly latestRun: AgentRunState | null;
  readonly activityAt: string | null;
  readonly now: number;
}

export function agentCardStatus(input: AgentCardStatusInput): AgentCardStatus {
  const { generating, generatingSince, latestRun, activityAt, now } = input;
  const lifecycle = latestRun?.lifecycle;
  // Stands before the test for work, because a run that waits for approval can still be "running"
  // and would otherwise show a clock.
  if (latestRun?.needsApproval) return said("needs-approval", "Needs approval", "accent");
  if (generating || lifecycle === "running") {
    // When the chat is generating but its latest run isn't running, that run's start belongs to
    // earlier work, so the clock counts from `generatingSince`. Without a start it reads "0:00".
    const clock = formatElapsedClock(lifecycle === "running" ? latestRun?.startedAt : generatingSince, now);
    return {
      kind: "working",
      trailing: clock,
      tone: "accent",
      showSpinner: true,
      hoverLine: `Working · ${clock}`,
      accessibleSuffix: `Working ${clock}`,
    };
  }
  if (lifecycle === "failed") return said("failed", "Failed", "danger");
  if (lifecycle === "interrupted") return said("interrupted", "Interrupted", "muted");
  const relative = formatRelativeTime(activityAt, now);
  // The two times differ on purpose of use: a card whose user wrote 4 hours ago and whose run
  // ended 3 hours ago shows "4h" and, on hover, "Finished 3h ago". A canceled run also ends up
  // here, but without a hover line.
  const finished = lifecycle === "completed" ? formatFinishedAgo(latestRun?.terminalAt ?? activityAt, now) : null;
  return {
    kind: "idle",
    trailing: relative,
    tone: null,
    showSpinner: false,
    hoverLine: finished,
    accessibleSuffix: relative,
  };
}

const said = (kind: AgentCardStatus["kind"], text: string, tone: AgentCardStatus["tone"]): AgentCardStatus => ({
  kind,
  trailing: text,
  tone,
  showSpinner: false,
  hoverLine: text,
  accessibleSuffix: text,
});

interface ChatRunView {
  /** The chat is the open one. */
  readonly current: boolean;
  readonly terminalAt: string | null | undefined;
  readonly lastViewedAt: string | null | undefined;
  readonly lifecycle: AgentRunLifecycle | null | undefined;
}

/** Whether the agent has come to an end since the user last looked. */
export function isChatRunUnread({ current, terminalAt, lastViewedAt, lifecycle }: ChatRunView): boolean {
  const [ended, viewed] = [parseTimestamp(terminalAt), parseTimestamp(lastViewedAt)];
  // Both times must be known, so a chat that was never viewed isn't unread. A run that ended 60
  // seconds ago is unread if the last view was 90 seconds ago, and read if the two times are
  // equal.
  return !current && lifecycle !== "canceled" && ended > 0 && viewed > 0 && ended > viewed;
}
