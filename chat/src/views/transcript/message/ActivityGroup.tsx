/*
 * Draws a run of the agent's steps as one button that sums up the finished ones, with the
 * unfinished ones in full beneath it. The entries are split anew on each draw, so a step moves
 * from below the button into the fold once it has ended. Whether the fold is open is kept here,
 * and is lost when the component unmounts.
 */
import { getProjectView } from "@corvane/page/project/read";
import { Icon } from "@corvane/page/ui";
import { Fragment, useState } from "react";
import type { TranscriptContext } from "../../cards/toolCallCard.ts";
import { splitActivityGroup } from "./activityGroups.ts";
import { messageEntryKey, renderMessagePart } from "./renderMessagePart.tsx";
import { endOfSummary, summarizeActivity } from "./summarizeActivity.ts";
import type { MessageEntry } from "./visibleEntries.ts";

interface ActivityGroupProps {
  readonly entries: readonly MessageEntry[];
  readonly transcript: TranscriptContext;
}

/** What is done, in one line that opens; below it, what still runs. */
export function ActivityGroup({ entries, transcript }: ActivityGroupProps) {
  const [isExpanded, setExpanded] = useState(false);
  const { completedEntries, activeEntries } = splitActivityGroup(entries);
  const drawn = (shown: readonly MessageEntry[]) =>
    shown.map((entry) => <Fragment key={messageEntryKey(entry)}>{renderMessagePart(entry, transcript)}</Fragment>);
  // An empty summary falls back to “Activity”, so that the button has a text to show.
  const summary = summarizeActivity(completedEntries, nameOfTrack) || "Activity";
  // Below zero there is no end to set apart, and the whole summary goes into the first span;
  // otherwise the text from this index on gets a span of its own.
  const end = endOfSummary(summary);
  return (
    <>
      {completedEntries.length > 0 && (
        <div className="activity-group" data-testid="activity-group">
          <button
            type="button"
            className="activity-head"
            aria-expanded={isExpanded}
            title={summary}
            onClick={() => setExpanded(!isExpanded)}
          >
            <span className="cut">{end < 0 ? summary : summary.slice(0, end)}</span>
            {end >= 0 && <span className="activity-summary-end">{summary.slice(end)}</span>}
            <Icon name="chevron-down" size={12} className="activity-chevron" />
          </button>
          {isExpanded && <div className="activity-details activity-list">{drawn(completedEntries)}</div>}
        </div>
      )}
      {drawn(activeEntries)}
    </>
  );
}

/**
 * Undefined when the project view holds no track of that id.
 */
const nameOfTrack = (id: string): string | undefined => getProjectView().tracks.get(id)?.name;
