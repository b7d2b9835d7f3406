/*
 * Draws one row of the sidebar, either for an agent's chat or for a draft that has no chat yet. An
 * agent's row combines its card with what the host knows now (the open chat, whether it is
 * generating, the time) into a status, which drives the mark, the trailing text and the hover
 * panel. Clicks go out through the host's actions; the row itself only remembers when it first saw
 * the agent at work.
 */
import {
  type AgentCard,
  type AgentCardStatus,
  agentCardStatus,
  type DraftAgentCard,
  isChatRunUnread,
} from "@corvane/chat/review";
import { chatStore } from "@corvane/chat/state";
import { Icon, IconButton, Spinner } from "@corvane/page/ui";
import { type MouseEvent, useState } from "react";
import { presentRun } from "../activity/presentRun.ts";
import { AgentCardDetails } from "./AgentCardDetails.tsx";
import type { SidebarRowHost } from "./sidebarRowHost.ts";
import { useHoverDetails } from "./useHoverDetails.ts";

interface AgentCardRowProps {
  readonly card: AgentCard | DraftAgentCard;
  readonly host: SidebarRowHost;
}

/**
 * Two components rather than one with conditions, since the agent's row calls hooks that a draft
 * has no use for, and hooks can't be called conditionally.
 */
export const AgentCardRow = ({ card, host }: AgentCardRowProps) =>
  card.kind === "agent" ? <AgentRow card={card} host={host} /> : <DraftRow card={card} host={host} />;

function DraftRow({ card, host }: { card: DraftAgentCard; host: SidebarRowHost }) {
  const { projectId, title, line2 } = card;
  // A draft counts as current when its project is open and no chat is chosen in it.
  const isActive = host.openProjectId === projectId && !host.currentChatId;
  return (
    <div className="agent-row">
      <button
        type="button"
        className="agent-card ring-in"
        aria-current={isActive || undefined}
        data-testid={isActive ? "studio-active-chat" : undefined}
        onClick={() => void host.actions.openDraft(projectId)}
      >
        <span className="agent-line">
          <i className="agent-mark draft" />
          <span className="cut grow agent-title">{title}</span>
        </span>
        <span className="cut agent-more">
          <span className="studio-unseen">in </span>
          {line2}
        </span>
      </button>
    </div>
  );
}

function AgentRow({ card, host }: { card: AgentCard; host: SidebarRowHost }) {
  const { id, projectId, title, line2, activityAt, lastViewedAt, pinned } = card;
  const { now, actions, onAgentMenu } = host;
  const generating = host.isChatGenerating(id);
  // Has to come before the status, which takes this time as one of its inputs.
  const generatingSince = useGeneratingSince(generating, now);
  // Status and unread mark both use this run, not `card.latestRun`, so they can't contradict each
  // other.
  const latestRun = presentRun(card, host.openProjectId, generating);
  const status = agentCardStatus({ generating, generatingSince, latestRun, activityAt, now });
  // Both ids must match: the chat has to be the current one and its project the open one.
  const isActive = host.openProjectId === projectId && host.currentChatId === id;
  const isUnread = isChatRunUnread({
    current: isActive,
    terminalAt: latestRun?.terminalAt,
    lifecycle: latestRun?.lifecycle,
    lastViewedAt,
  });
  const details = useHoverDetails(host.hasMenu);

  // Preventing the default keeps the browser's own menu away, and stopping the event keeps a
  // context menu handler further up from answering too. The menu opens at the pointer, so the
  // position is passed as a point.
  function openMenu(event: MouseEvent) {
    event.preventDefault();
    event.stopPropagation();
    onAgentMenu(card, { point: { x: event.clientX, y: event.clientY } });
  }
  /** The record may have gone with the last load of the list. */
  function withChat(run: (chat: NonNullable<ReturnType<typeof findChat>>) => Promise<void>) {
    // Looked up at the moment of the click, so the action gets the record as the store holds it
    // then, not as it was when the row was drawn.
    const chat = findChat(projectId, id);
    if (chat) void run(chat);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what these do for the pointer, the buttons inside do for the keyboard.
    <div
      className="agent-row"
      data-menu={host.menuChatId === id || undefined}
      onContextMenu={openMenu}
      {...details.pointerHandlers}
    >
      <button
        type="button"
        className="agent-card ring-in"
        aria-current={isActive || undefined}
        data-testid={isActive ? "studio-active-chat" : undefined}
        data-status={status.kind === "idle" ? undefined : status.kind}
        onClick={() => void actions.openAgent(projectId, id)}
      >
        <span className="agent-line">
          {isUnread ? (
            <i className="agent-mark unread" data-unread="true" />
          ) : (
            pinned && <Icon name="pin" size={12} className="agent-mark" />
          )}
          <span className="cut grow agent-title">{title}</span>
          {/* The actions take the place of what is shown, as soon as the row has the focus. */}
          <span className="studio-unseen">{status.accessibleSuffix}</span>
          <Trailing status={status} />
        </span>
        <span className="cut agent-more">{line2}</span>
      </button>
      <span className="agent-actions">
        <IconButton
          icon="pin"
          size="row"
          label={`${pinned ? "Unpin" : "Pin"} ${title}`}
          title={pinned ? "Unpin" : "Pin"}
          onClick={() => withChat((chat) => actions.togglePin(projectId, chat))}
        />
        <IconButton
          icon="trash-2"
          size="row"
          label={`Delete ${title}`}
          title="Delete"
          onClick={() => withChat((chat) => actions.deleteChat(projectId, chat))}
        />
      </span>
      {details.anchor && <AgentCardDetails card={card} status={status} anchor={details.anchor} />}
    </div>
  );
}

/**
 * Hidden from screen readers, which get the status in words from `accessibleSuffix` beside it.
 */
const Trailing = ({ status }: { status: AgentCardStatus }) => (
  <span className={`agent-trailing num ${status.tone ?? ""}`} aria-hidden="true">
    {status.showSpinner && <Spinner size={12} />}
    {status.trailing}
  </span>
);

/**
 * Reads the store once without subscribing, so it belongs in event handlers; a row that used it
 * while drawing wouldn't follow later changes. A project without loaded chats gives undefined.
 */
const findChat = (projectId: string, chatId: string) =>
  chatStore
    .getState()
    .chatsByProjectId.get(projectId)
    ?.find(({ id }) => id === chatId);

/** When this row first saw its agent at work, as long as it is. */
function useGeneratingSince(isGenerating: boolean, now: number): string | null {
  // Null means not at work, so this one value holds both the state and its start.
  const [since, setSince] = useState<string | null>(null);
  // Set while rendering, so React repeats the render at once and the row isn't shown with a start
  // that doesn't fit. The condition is false in that repeat, which ends it. If work is first seen
  // at `now` 1000, the start stays 1000 while `now` goes on, and it is cleared when the work ends;
  // a later run begins with a new time.
  if (isGenerating !== (since !== null)) setSince(isGenerating ? new Date(now).toISOString() : null);
  return since;
}
