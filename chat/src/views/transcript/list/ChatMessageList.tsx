/*
 * Lays the chat out in chunks of turns and draws them piece by piece, as they come near the view.
 * Until then a chunk or a message is an empty place of about its height, and once drawn it isn't
 * taken away again. The list works out for each chunk the bounds and the indicator ids that
 * concern it, so that the memoized blocks below are spared most changes elsewhere in the chat. An
 * indicator is shown on the message it belongs to, or in a row of its own after the last turn.
 */
import { isByokEnabledForModel } from "@corvane/agent-contracts";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { Spinner } from "@corvane/page/ui";
import { Fragment, memo, type ReactNode, useCallback, useMemo, useRef, useState } from "react";
import type { ChatMessage } from "../../../session/chatMessage.ts";
import { useChatContext } from "../../provider/chatContext.ts";
import { ActivityLine } from "../activity/ActivityStatusRow.tsx";
import { ChatMessageItem, type ChatMessageItemProps } from "../message/ChatMessageItem.tsx";
import { TranscriptChatProvider } from "../message/transcriptChat.tsx";
import type { ChatTurn, TurnChunk } from "../message/turns.ts";
import { joinedMessageText } from "../text/messageText.ts";
import { PlainOnFailure } from "../text/PlainOnFailure.tsx";
import type { ModelChangeMarker } from "./modelChangeMarkers.ts";
import {
  EMPTY_LAYOUT,
  estimatedHeight,
  layOutTranscript,
  type ModelChangeMarkers,
  type TranscriptLayout,
} from "./transcriptLayout.ts";
import { type ListIndicators, useIndicators } from "./useIndicators.ts";
import { useNearView } from "./useNearView.ts";
import { useWorkElsewhere } from "./workElsewhere.ts";
import "../transcript.css";

const indicatorMessage = (id: string): ChatMessage => ({ id, role: "assistant", parts: [] });

/** Carry an indicator that has no message to stand on. */
const INDICATOR_MESSAGES = {
  working: indicatorMessage("assistant-working-indicator"),
  compacting: indicatorMessage("assistant-compacting-indicator"),
  reconnecting: indicatorMessage("assistant-reconnecting-indicator"),
};

/** The chat's messages, for a container that scrolls. */
export function ChatMessageList({ isLoading }: { readonly isLoading: boolean }) {
  const { messages, isAssistantBusy } = useChatContext();
  const indicators = useIndicators();
  const { chunks, markers, drawnFrom } = useLayout(messages);
  // Messages already there stay on screen while more is loading. The hooks stand above this
  // return, since React needs them called in the same order at every render.
  if (isLoading && messages.length === 0) {
    return (
      <div className="chat-list-loading" role="status">
        <Spinner />
        Loading chat messages...
      </div>
    );
  }
  // This is -1 while the user has written nothing, and no message then counts as replied to.
  const lastUserIndex = messages.findLastIndex(({ role }) => role === "user");
  const { working, reconnecting } = indicators;
  // A new element at every render, so the block that gets it is drawn anew each time despite
  // `memo`. It is therefore handed to the last chunk alone, and there to the last turn.
  const ownRow = <IndicatorRow {...indicators} />;
  return (
    <TranscriptChatProvider>
      <div className="chat-list" data-busy={isAssistantBusy ? "" : undefined}>
        {chunks.map((turns, position) => {
          // Both bounds are capped at the chunk's end, which alters no comparison within it but
          // keeps its props still. For a chunk that ends at 20, a last user message moving from 30
          // to 34 leaves `repliedBefore` at 20, and `memo` can skip it.
          const end = endOf(turns);
          return (
            <ChunkBlock
              key={turns[0]?.id}
              turns={turns}
              markers={markers}
              repliedBefore={Math.min(end, lastUserIndex)}
              drawnFrom={Math.min(end, drawnFrom)}
              workingId={idWithin(turns, working.targetId)}
              reconnectingId={idWithin(turns, reconnecting.targetId)}
            >
              {position === chunks.length - 1 ? ownRow : undefined}
            </ChunkBlock>
          );
        })}
        {chunks.length === 0 && ownRow}
      </div>
    </TranscriptChatProvider>
  );
}

/** Where the next message would stand in the chat. */
function endOf(turns: TurnChunk): number {
  // A turn that starts at 12 with 3 messages ends at 15. A chunk without turns gives 0.
  const last = turns.at(-1);
  return last ? last.startIndex + last.messages.length : 0;
}

/**
 * Chunks that don't hold the message get undefined, so when an indicator moves, this prop changes
 * just for the chunk it leaves and the one it enters.
 */
const idWithin = (turns: TurnChunk, id: string | undefined): string | undefined =>
  id !== undefined && turns.some(({ messages }) => messages.some((message) => message.id === id)) ? id : undefined;

function useLayout(messages: readonly ChatMessage[]): TranscriptLayout {
  // Holds the last layout, which is handed to the next call as its starting point. A ref does this
  // without causing another render.
  const known = useRef(EMPTY_LAYOUT);
  return useMemo(() => {
    known.current = layOutTranscript(messages, known.current);
    return known.current;
  }, [messages]);
}

interface BlockProps {
  readonly markers: ModelChangeMarkers;
  /** The messages before this one have an answer of the user after them. */
  readonly repliedBefore: number;
  /** From this message on, all are drawn at once. */
  readonly drawnFrom: number;
  readonly workingId?: string;
  readonly reconnectingId?: string;
  readonly children?: ReactNode;
}

/** Nothing of it is there until it comes near the view. */
const ChunkBlock = memo(function ChunkBlock({ turns, children, ...rest }: BlockProps & { readonly turns: TurnChunk }) {
  // The bound is read at the first render alone; a later change of it neither draws nor hides the
  // chunk. With `drawnFrom` at 50, a chunk that ends at 60 is drawn at once, while one that ends
  // at 50 or before waits.
  const [isDrawn, setDrawn] = useState(endOf(turns) > rest.drawnFrom);
  const draw = useCallback(() => setDrawn(true), []);
  // One place stands for all messages of the chunk, so a long chat starts with few elements.
  if (!isDrawn) return <Place messages={turns.flatMap(({ messages }) => messages)} onNear={draw} />;
  return (
    <div className="chat-chunk">
      {turns.map((turn, position) => (
        <TurnBlock key={turn.id} turn={turn} {...rest}>
          {position === turns.length - 1 ? children : undefined}
        </TurnBlock>
      ))}
    </div>
  );
});

/** Bounds the way of the user's message, which stays in view while the reply scrolls beneath it. */
const TurnBlock = memo(function TurnBlock({ turn, markers, ...rest }: BlockProps & { readonly turn: ChatTurn }) {
  const { repliedBefore, drawnFrom, workingId, reconnectingId, children } = rest;
  // Starts true when the turn reaches into the part that is drawn at once. For messages 10 to 13
  // and a bound of 12, the end is 14: the head at 10 is drawn with 12 and 13, while 11 keeps a
  // place. Otherwise the first row of the turn to come near sets it, and nothing sets it back.
  const [isNear, setNear] = useState(turn.startIndex + turn.messages.length > drawnFrom);
  const come = useCallback(() => setNear(true), []);
  return (
    <section className="chat-turn">
      {turn.messages.map((message, position) => {
        // Counted through the whole chat, as the bounds are, and not within the turn.
        const index = turn.startIndex + position;
        const marker = markers.get(message.id);
        return (
          <Fragment key={message.id}>
            {marker && <ModelChangeMarkerRow marker={marker} />}
            <MessageRow
              message={message}
              isFirst={index === 0}
              hasUserRepliedAfter={index < repliedBefore}
              isDrawnAtOnce={index >= drawnFrom}
              // It stays in view above the reply, however far up it stands.
              isHeadInView={position === 0 && isNear}
              onNear={come}
              showInlineWorkingIndicator={message.id === workingId}
              showCompactingIndicator={false}
              showReconnectingIndicator={message.id === reconnectingId}
            />
          </Fragment>
        );
      })}
      {children}
    </section>
  );
});

interface MessageRowProps extends ChatMessageItemProps {
  readonly isDrawnAtOnce: boolean;
  /** It begins a turn of which something is drawn. */
  readonly isHeadInView: boolean;
  readonly onNear: () => void;
}

/** Once drawn, a message stays: it holds what the user has opened or written in it. */
function MessageRow({ isDrawnAtOnce, isHeadInView, onNear, ...item }: MessageRowProps) {
  const [isDrawn, setDrawn] = useState(isDrawnAtOnce);
  // Besides drawing itself, the row tells its turn, which then draws the head even if that is
  // still far above the view.
  const draw = useCallback(() => {
    setDrawn(true);
    onNear();
  }, [onNear]);
  // The head can be shown without being marked as drawn. It stays all the same, because its turn
  // doesn't go back to being far.
  if (!isDrawn && !isHeadInView) return <Place messages={[item.message]} onNear={draw} />;
  return (
    <PlainOnFailure text={joinedMessageText(item.message)}>
      <ChatMessageItem {...item} />
    </PlainOnFailure>
  );
}

/**
 * The summed estimates give the scroll container about its true length before anything is drawn.
 * The ids are parted by spaces because `scrollToChatMessage` looks for one of them with a `~=`
 * selector, and so finds a message that has no element yet.
 */
function Place({ messages, onNear }: { readonly messages: readonly ChatMessage[]; readonly onNear: () => void }) {
  const place = useNearView<HTMLDivElement>(onNear);
  return (
    <div
      ref={place}
      data-message-place={messages.map(({ id }) => id).join(" ")}
      style={{ height: messages.reduce((sum, message) => sum + estimatedHeight(message), 0) }}
    />
  );
}

/** At most one of them. */
function IndicatorRow({ working, reconnecting, isCompacting }: ListIndicators) {
  // Called before the returns below, though its result is needed late, because a hook may not be
  // skipped in some renders.
  const workElsewhere = useWorkElsewhere();
  const shared = { isFirst: false, hasUserRepliedAfter: false };
  if (reconnecting.show) {
    // The message named here already shows the indicator in its own row. Returning null also holds
    // back the others, so reconnecting goes before compacting, work elsewhere and ordinary work.
    if (reconnecting.targetId) return null;
    return <ChatMessageItem {...shared} message={INDICATOR_MESSAGES.reconnecting} showReconnectingIndicator />;
  }
  if (isCompacting)
    return <ChatMessageItem {...shared} message={INDICATOR_MESSAGES.compacting} showCompactingIndicator />;
  if (workElsewhere) return <ActivityLine>{workElsewhere}</ActivityLine>;
  // As above, a target means that the message itself shows it.
  if (!working.show || working.targetId) return null;
  return <ChatMessageItem {...shared} message={INDICATOR_MESSAGES.working} showInlineWorkingIndicator />;
}

const OWN_KEY_NOTE = "The next reply starts a new prompt cache, which your provider key may bill at a higher rate.";

export function ModelChangeMarkerRow({ marker: { text, model } }: { readonly marker: ModelChangeMarker }) {
  const settings = useOptionalUserSettings()?.settings;
  // Without settings there is no note, since it can't be told whether the user's own key is used
  // for the model.
  const note = settings && isByokEnabledForModel(settings, model) ? OWN_KEY_NOTE : undefined;
  return (
    <div role="note" className="model-change" title={note}>
      <span>{text}</span>
      {note && <span className="studio-unseen">{note}</span>}
    </div>
  );
}
