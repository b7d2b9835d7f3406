/*
 * Draws an activity as a row with a button for its head, a status text, optional actions and an
 * optional details panel. The status picks the label and the icon, and the details decide whether
 * the head can be pressed at all. Actions enlarge the icon and replace the animated text of a
 * running row with a plain one. Whether the row is open is its own state.
 */
import { Icon, type IconName } from "@corvane/page/ui";
import { type ReactNode, useId, useState } from "react";
import { AnimatedEllipsisText } from "./AnimatedEllipsisText.tsx";

const LABELS = {
  running: "Running",
  completed: "Completed",
  failed: "Failed",
  canceled: "Canceled",
  conflicted: "Conflicted",
  awaiting_user: "Awaiting user",
  awaiting_confirmation: "Confirmation required",
} as const;

/**
 * Follows from the keys of `LABELS`: a status added there is at once part of the type and has its
 * label.
 */
export type ActivityStatus = keyof typeof LABELS;

export const activityStatusLabel = (status: ActivityStatus): string => LABELS[status];

/**
 * Running and completed are left out, so their rows get no icon.
 */
const ICONS: Readonly<Partial<Record<ActivityStatus, IconName>>> = {
  failed: "circle-alert",
  canceled: "ban",
  conflicted: "triangle-alert",
  awaiting_user: "circle-help",
  awaiting_confirmation: "shield-question-mark",
};

export interface ActivityStatusRowProps {
  readonly status: ActivityStatus;
  readonly summary: ReactNode;
  readonly details?: ReactNode;
  readonly actions?: ReactNode;
  readonly defaultExpanded?: boolean;
  readonly testId?: string;
}

/** One thing that the agent did, does or asks: a line that opens to its details. */
export function ActivityStatusRow({ status, summary, details, actions, ...rest }: ActivityStatusRowProps) {
  const { defaultExpanded = false, testId } = rest;
  // `defaultExpanded` counts only when the row mounts; a later change of the prop neither opens
  // nor closes it.
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const detailsId = useId();
  // Spelled out instead of a plain truth test, so that the number 0, which React does render,
  // still counts as details.
  const hasDetails = details !== undefined && details !== null && details !== false && details !== "";
  // When the details go away the panel closes, but `isExpanded` is kept, so the panel is open
  // again once they return.
  const isOpen = hasDetails && isExpanded;
  const icon = ICONS[status];
  // The actions stand beside the head, since a button must not contain other buttons.
  // `aria-controls` is set only while the panel with that id exists.
  return (
    <div className="activity-row" data-status={status} data-actions={actions ? "" : undefined} data-testid={testId}>
      <button
        type="button"
        className="activity-head"
        disabled={!hasDetails}
        aria-expanded={hasDetails ? isOpen : undefined}
        aria-controls={isOpen ? detailsId : undefined}
        title={typeof summary === "string" ? summary : undefined}
        onClick={() => setExpanded(!isExpanded)}
      >
        {icon && <Icon name={icon} size={actions ? 16 : 14} />}
        {status === "running" && !actions && typeof summary === "string" ? (
          <AnimatedEllipsisText text={summary} showPixelGrid />
        ) : (
          <span className={actions ? "" : "cut"}>{summary}</span>
        )}
        {hasDetails && <Icon name="chevron-down" size={12} className="activity-chevron" />}
      </button>
      <span className="studio-unseen">{activityStatusLabel(status)}</span>
      {actions && <div className="activity-actions">{actions}</div>}
      {isOpen && (
        <div id={detailsId} className="activity-details" data-testid={testId && `${testId}-details`}>
          {details}
        </div>
      )}
    </div>
  );
}

/** A line without a state of its own. */
export const ActivityLine = ({ children }: { readonly children: ReactNode }) => (
  <div className="activity-line">{children}</div>
);
