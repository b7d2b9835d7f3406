/*
 * Takes the task list stored in the open chat's metadata and draws it as a collapsible section
 * with a count of what is finished. The outer component settles what is to be shown: it parses the
 * stored value, draws nothing without a chat or tasks, and has running tasks paused when the chat
 * isn't generating. The inner one draws the snapshot it is given, and takes itself away shortly
 * after no task is left open.
 */
import { type AgentTaskListSnapshot, type AgentTaskStatus, parseAgentTaskListSnapshot } from "@corvane/agent-contracts";
import { Icon, type IconName, Spinner } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { pauseInProgressTasks } from "../../../session/chatMessage.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import { useChatStreamCapacity } from "../../../state/useChatStreamCapacity.ts";

/** Long enough to see that all is done. */
const HIDE_DELAY_MS = 1500;

/**
 * A status without an icon gets the spinner, so only work under way turns.
 */
const LOOKS: Readonly<Record<AgentTaskStatus, { readonly label: string; readonly icon?: IconName }>> = {
  pending: { label: "Pending", icon: "circle" },
  in_progress: { label: "In progress" },
  paused: { label: "Paused", icon: "circle-pause" },
  completed: { label: "Completed", icon: "check" },
  cancelled: { label: "Cancelled", icon: "ban" },
};

/** What the agent has set itself to do in the open chat. */
export function CurrentChatTaskList() {
  const chatId = chatStore.use.currentChatId();
  const stored = chatStore.use.availableChats().find(({ id }) => id === chatId)?.metadata?.agentTaskList;
  const snapshot = parseAgentTaskListSnapshot(stored);
  const { isChatGenerating } = useChatStreamCapacity();
  if (!chatId || !snapshot || snapshot.tasks.length === 0) return null;
  // After the studio was closed amid a run, nobody has written that its task rests.
  const resting = isChatGenerating(chatId) ? undefined : pauseInProgressTasks(snapshot.tasks);
  // The key gives each chat a list of its own: whether it was folded or already hidden in one chat
  // doesn't carry over to the next.
  return <AgentTaskList key={chatId} snapshot={resting ? { ...snapshot, tasks: resting } : snapshot} />;
}

export function AgentTaskList({ snapshot: { tasks, updatedAt } }: { readonly snapshot: AgentTaskListSnapshot }) {
  // Cancelled counts as finished too: one completed, one cancelled, one in progress and one
  // pending give 2/4, and the list stays.
  const finished = tasks.filter(({ status }) => status === "completed" || status === "cancelled").length;
  const hasOpen = finished < tasks.length;
  const [isExpanded, setExpanded] = useState(true);
  // A list that is already finished when its chat opens starts hidden, instead of flashing up for
  // the length of the delay.
  const [isHidden, setHidden] = useState(!hasOpen);
  useEffect(() => {
    if (hasOpen) {
      setHidden(false);
      return;
    }
    setExpanded(true);
    const timeout = setTimeout(() => setHidden(true), HIDE_DELAY_MS);
    // A newer snapshot stops the old timer, so a task added within the delay isn't hidden by it.
    // As updatedAt is a dependency, a finished list that is written again gets the full delay
    // anew.
    return () => clearTimeout(timeout);
  }, [hasOpen, updatedAt]);
  if (isHidden) return null;
  return (
    <section className="agent-tasks" aria-label="Agent tasks">
      <button type="button" className="ring-in" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
        Tasks
        <span className="num label" aria-hidden="true">
          {finished}/{tasks.length}
        </span>
        <span className="studio-unseen">{`${finished} of ${tasks.length} tasks finished`}</span>
        <span className="grow" />
        <Icon name={isExpanded ? "chevron-down" : "chevron-right"} size={14} />
      </button>
      {isExpanded && (
        <ol className="scroll">
          {tasks.map(({ content, status }, index) => {
            const { label, icon } = LOOKS[status];
            return (
              <li key={index} data-status={status}>
                {icon ? <Icon name={icon} size={14} /> : <Spinner />}
                <span className="studio-unseen">{label}: </span>
                <span className="task-text">{content}</span>
              </li>
            );
          })}
        </ol>
      )}
    </section>
  );
}
