/*
 * Shows the one message that is waiting, with its text, its file names and the buttons to edit,
 * remove or steer it. Only whether it is folded is kept here; the message and what the buttons do
 * come from the caller. How it is delivered changes the heading, the button labels and whether
 * steering is offered.
 */
import { Icon, IconButton } from "@corvane/page/ui";
import { useState } from "react";
import { useAwaitsUser } from "./useAwaitsUser.ts";

interface QueuedFollowUpChipsProps {
  readonly text: string;
  /**
   * Counts as "queue" when left out.
   */
  readonly delivery?: "queue" | "steer";
  readonly attachmentNames?: readonly string[];
  readonly onEdit: () => void;
  readonly onRemove: () => void;
  /**
   * Without it there is no steer button. Nor is there one for a message that is already steering,
   * even if this is given.
   */
  readonly onSteer?: () => void;
}

/** The message that waits for the agent. */
export function QueuedFollowUpChips({
  text,
  delivery = "queue",
  attachmentNames = [],
  onEdit,
  onRemove,
  onSteer,
}: QueuedFollowUpChipsProps) {
  // Starts unfolded. ChatInput uses the message's id as the key, so a new message starts unfolded
  // even if the last one was folded.
  const [isExpanded, setExpanded] = useState(true);
  const awaitsUser = useAwaitsUser();
  const isSteering = delivery === "steer";
  // Completes the labels of the icon buttons, as in "Collapse queued message" or "Edit steering
  // message".
  const message = isSteering ? "steering message" : "queued message";
  // Without files this is an empty string, which also drops the line with the paperclip.
  const names = attachmentNames.join(", ");
  // The "1" in the heading is fixed text, as this component is given a single message.
  return (
    <div className="follow-up">
      <div className="follow-up-head">
        {isSteering ? (
          "Steering"
        ) : (
          <>
            1 Queued <Icon name="arrow-up" size={12} /> to Send
          </>
        )}
        <span className="grow" />
        <IconButton
          icon={isExpanded ? "chevron-down" : "chevron-right"}
          size="row"
          label={`${isExpanded ? "Collapse" : "Expand"} ${message}`}
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        />
      </div>
      {isExpanded && (
        <div className="follow-up-body">
          {text && (
            <p className="cut" title={text}>
              {text}
            </p>
          )}
          {names && (
            <p className="follow-up-files" title={names}>
              <Icon name="paperclip" size={12} />
              <span className="cut">{names}</span>
            </p>
          )}
          {awaitsUser && <p className="follow-up-note">The agent reads this once you have chosen above.</p>}
          <div className="follow-up-actions">
            {onSteer && !isSteering && (
              <IconButton
                icon="corner-down-left"
                size="row"
                label="Steer queued message"
                title="Steer into current run"
                onClick={onSteer}
              />
            )}
            <IconButton icon="pencil" size="row" label={`Edit ${message}`} onClick={onEdit} />
            <IconButton icon="trash-2" size="row" label={`Remove ${message}`} onClick={onRemove} />
          </div>
        </div>
      )}
    </div>
  );
}
