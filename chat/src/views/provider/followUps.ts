/*
 * Holds one waiting follow-up per chat and brings it to the agent. A message written during a turn
 * first answers an open question if it can; otherwise it is merged into what waits, and is steered
 * into the running turn or left for the next. A steer that is rejected or fails becomes a queued
 * follow-up and goes through start, which takes it from the store, binds its files and sends it.
 * The user can edit or remove a follow-up during the awaits, so later steps compare its id or
 * revision before they touch the store.
 */
import { CHAT_ATTACHMENT_MAX_PER_MESSAGE } from "@corvane/agent-contracts";
import { sessionStore } from "@corvane/page/session";
import { errorMessage, pickDefined } from "@corvane/sound-catalog";
import type { ChatMessage } from "../../session/chatMessage.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { type FollowUpDelivery, type QueuedFollowUp, withFollowUpDelivery } from "../../state/queuedFollowUp.ts";
import { unansweredQuestions } from "../../tools/questions/pendingQuestion.ts";
import { withOptimisticMessage, withoutOptimisticMessage } from "./bootstrapMessage.ts";
import {
  bindFollowUpAttachments,
  discardUnsentFollowUpAttachments,
  restoreUnsentAttachments,
  returnFollowUpToComposer,
} from "./followUpAttachments.ts";
import { convertSteerToQueue, queueFollowUpInsteadOfSteer } from "./followUpDelivery.ts";
import { attachmentParts, createMessageAttachments } from "./messageAttachments.ts";
import {
  type ChatDesk,
  type FollowUpQueue,
  isChatBusy,
  type OutgoingMessage,
  readOutgoingMessage,
  type SendMessage,
  type SendOptions,
  takeFromComposer,
} from "./messageSender.ts";
import { trackChatEvent } from "./trackChatEvent.ts";

export interface FollowUps extends FollowUpQueue {
  steer(text?: unknown, options?: Pick<SendOptions, "attachments">): Promise<void>;
  returnToComposer(): void;
  remove(): void;
  convertToSteer(): Promise<void>;
  /** For a chat in which the agent has come to rest: what waits there is sent. */
  resume(chatId: string): void;
}

/** What the user writes while the agent works: it goes into the running turn, or waits to be the next one. */
export function createFollowUps({ registry, transcripts }: ChatDesk, send: SendMessage): FollowUps {
  // Chats whose follow-up is being sent. The store no longer holds that follow-up and may already
  // hold a newer one, so this set is what bars a second start during the awaits.
  const starting = new Set<string>();
  const chats = chatStore.getState;
  const followUpOf = (chatId: string) => chats().queuedFollowUpByChatId.get(chatId);
  const messagesOf = (chatId: string): readonly ChatMessage[] =>
    registry.getSession(chatId)?.getSnapshot().messages ?? [];

  // Merges the message with what waits, under a new id, so that a steer still being prepared for
  // the old follow-up no longer matches. The first queuedAt is kept: the measured wait runs from
  // the oldest message.
  function enqueue(message: OutgoingMessage, delivery: FollowUpDelivery): QueuedFollowUp {
    const { chatId, projectId, prompt, attachments, pointedAt } = message;
    // The text of a pending steer becomes part of the new follow-up below, and could reach the
    // agent twice if the session kept it.
    registry.getSession(chatId)?.clearPendingSteer();
    // What waits already is still to be sent, and a chat sends one message at a time.
    const waiting = followUpOf(chatId);
    const text = [waiting?.text, prompt.trim()].filter(Boolean).join("\n\n");
    // Older files come first, so the newest are the ones beyond the limit. Were the limit 10, then
    // 8 waiting files and 4 new ones would leave 10 here and send the last 2 back to the composer.
    const files = [...(waiting?.attachments ?? []), ...attachments.data].map((data) => ({ ...data }));
    const followUp: QueuedFollowUp = {
      id: crypto.randomUUID(),
      projectId,
      text,
      pointedAt: [...(waiting?.pointedAt ?? []), ...pointedAt],
      delivery,
      queuedAt: waiting?.queuedAt ?? Date.now(),
      attachments: files.slice(0, CHAT_ATTACHMENT_MAX_PER_MESSAGE),
    };
    const replaced = chats().setQueuedFollowUp(chatId, followUp);
    takeFromComposer(message);
    const tooMany = files.slice(CHAT_ATTACHMENT_MAX_PER_MESSAGE);
    // Comes after the message has been taken from the composer, so that the surplus files are put
    // into it last.
    if (tooMany.length > 0) restoreUnsentAttachments({ projectId, chatId }, tooMany, messagesOf(chatId));
    trackChatEvent("agent_followup_queued", projectId, { intent: delivery, replaced, chatId });
    return followUp;
  }

  // "rejected" leaves the follow-up in the queue for the caller to deal with. "gone" means that it
  // was taken back, replaced or returned to the composer, and the caller must leave it alone.
  // "accepted" only says that the session took the request; the callbacks handle what follows.
  async function deliverSteer(chatId: string, followUp: QueuedFollowUp): Promise<"accepted" | "rejected" | "gone"> {
    if (!registry.getSession(chatId)) return "rejected";
    const isBound = await bindFollowUpAttachments(chatId, followUp, messagesOf(chatId), { queued: true });
    // During the binding the user may have removed the follow-up, or enqueue may have merged it
    // under a new id. Steering the old one would then send text that was taken back or is sent
    // again later.
    if (!isBound || followUpOf(chatId)?.id !== followUp.id) return "gone";
    const session = registry.getSession(chatId);
    const { id: messageId, projectId, text, attachments, pointedAt = [] } = followUp;
    const clear = () => chats().updateQueuedFollowUpIfId(chatId, messageId, null);
    const isAccepted = session?.requestSteer(
      { messageId, text, attachments: attachmentParts(attachments), pointedAt },
      {
        // Listed as being sent before it leaves the queue, so that the message is at no moment in
        // neither place.
        onInjected() {
          chats().beginSending(messageId, { projectId, chatId, text, attachments });
          clear();
        },
        // Clearing again after onInjected does no harm: the update goes by id and leaves a newer
        // follow-up alone.
        onDelivered() {
          clear();
          chats().endSending(messageId);
          trackChatEvent("agent_steer_delivered", projectId, { chatId, runId: session.runId });
        },
        // onInjected may have emptied the queue by now, so the follow-up is put back there for the
        // next turn. If another one waits in its place, text and files go to the composer instead.
        // The sending entry ends last, once the message has a new place.
        onFailed() {
          if (queueFollowUpInsteadOfSteer(chatId, followUp)) void start(chatId);
          else returnFollowUpToComposer(chatId, followUp, [], messagesOf(chatId));
          chats().endSending(messageId);
        },
      },
    );
    return isAccepted ? "accepted" : "rejected";
  }

  /**
   * The agent waits for the user while it asks something, and a message that waited for the agent would wait for good.
   * True when the message has gone as the answer; files can't, and are sent once the turn has ended.
   */
  function answerQuestion(message: OutgoingMessage): boolean {
    const session = registry.getSession(message.chatId);
    const question = session?.getSnapshot().pendingQuestion;
    // A question whose answers are already being submitted takes no more, and the message goes the
    // usual way.
    if (!session || !question || question.submitting) return false;
    const { toolCallId } = question;
    // Question numbers count from 1. With three questions and the first answered, the numbers are
    // 2 and 3: the message answers the second question, and the third is skipped.
    const [first, ...others] = unansweredQuestions(question).map((number) => question.input.questions[number - 1]!.id);
    const isAnswer = first !== undefined && message.attachments.parts.length === 0;
    // With files the first question is skipped like the rest. The answers are still submitted, so
    // that the turn can go on, and false tells the caller to treat the message as a follow-up.
    if (isAnswer) session.answerQuestion(toolCallId, first, { kind: "freeform", text: message.prompt });
    else if (first) session.skipQuestion(toolCallId, first);
    for (const id of others) session.skipQuestion(toolCallId, id);
    if (isAnswer) takeFromComposer(message);
    session.submitQuestionAnswers(toolCallId);
    return isAnswer;
  }

  // After "accepted" or "gone" there is nothing left to do here. After a rejection the delivery
  // has to change first, since mayStart refuses a steer.
  async function steerOrQueue(chatId: string, followUp: QueuedFollowUp): Promise<void> {
    if ((await deliverSteer(chatId, followUp)) !== "rejected") return;
    chats().updateQueuedFollowUpIfId(chatId, followUp.id, withFollowUpDelivery(followUp, "queue"));
    await start(chatId);
  }

  // A steer is refused because deliverSteer is in charge of it. Suppression counts for the project
  // as well as for the chat, and an incomplete transcript holds the message back too.
  function mayStart(chatId: string): boolean {
    const followUp = followUpOf(chatId);
    return (
      !!followUp &&
      followUp.delivery !== "steer" &&
      followUp.projectId === sessionStore.getState().projectId &&
      ![followUp.projectId, chatId].some(registry.isFollowUpDrainSuppressed) &&
      !isChatBusy(registry, chatId) &&
      transcripts.isComplete(registry.getSession(chatId))
    );
  }

  // Takes the follow-up out of the store before the first await, so that it can't be edited or
  // removed while it is being sent. Calls that come too early return quietly, which lets callers
  // try at any time.
  async function start(chatId: string | null): Promise<void> {
    if (!chatId || starting.has(chatId) || !mayStart(chatId)) return;
    const taken = chats().takeQueuedFollowUp(chatId);
    if (!taken) return;
    const { followUp, restoreRevision } = taken;
    const { projectId, text, attachments, pointedAt, queuedAt } = followUp;
    const session = registry.getSession(chatId);
    const messageId = crypto.randomUUID();
    chats().beginSending(messageId, { projectId, chatId, text, attachments });
    starting.add(chatId);
    // A chat without messages would show its start for a moment.
    if (messagesOf(chatId).length === 0) session?.setMessages(withOptimisticMessage(text, messageId));
    let isSent = false;
    try {
      // On false the follow-up is already back in the composer, so it must not be restored to the
      // queue as well. The finally block still cleans up.
      if (!(await bindFollowUpAttachments(chatId, followUp, messagesOf(chatId), { queued: false }))) return;
      await send(text, {
        messageId,
        drainQueuedFollowUp: { chatId, projectId },
        attachments: createMessageAttachments(attachmentParts(attachments), attachments),
        ...pickDefined({ pointedAt }),
      });
      isSent = true;
      trackChatEvent("agent_followup_started", projectId, { chatId, waitMs: Math.max(0, Date.now() - queuedAt) });
    } catch (error) {
      // Goes back into the queue only if the revision still fits, so that it doesn't overwrite
      // what has been queued meanwhile.
      if (chats().restoreQueuedFollowUpIfRevision(chatId, restoreRevision, followUp)) {
        const message = errorMessage(error);
        trackChatEvent("agent_followup_restore_after_failure", projectId, { chatId, message });
      } else returnFollowUpToComposer(chatId, followUp, [], messagesOf(chatId));
    } finally {
      session?.setMessages(withoutOptimisticMessage(messageId));
      if (!isSent) chats().endSending(messageId);
      // Released before the restart below, which would otherwise stop at this very entry.
      starting.delete(chatId);
    }
    // Its turn may have been stopped by now, with the next message waiting.
    if (isSent) void start(chatId);
  }

  /** Out of the open chat's queue, and out of the running turn's way. */
  function takeBack(): { readonly chatId: string; readonly followUp: QueuedFollowUp } | null {
    const chatId = chats().currentChatId;
    const followUp = chatId && chats().takeQueuedFollowUp(chatId)?.followUp;
    if (!followUp) return null;
    // Otherwise the session could still put a message into the turn that the user has just taken
    // back.
    if (followUp.delivery === "steer") registry.getSession(chatId)?.clearPendingSteer();
    return { chatId, followUp };
  }

  return {
    queue(message) {
      if (!answerQuestion(message)) enqueue(message, "queue");
    },
    start,

    async steer(text, options = {}) {
      const chatId = chats().currentChatId;
      const { projectId } = sessionStore.getState();
      const message = chatId && projectId ? readOutgoingMessage(text, { chatId, projectId }, options) : null;
      if (!message) return;
      if (answerQuestion(message)) return;
      // Enqueued before the steer is tried: deliverSteer needs it in the store to notice that it
      // was changed or removed.
      if (isChatBusy(registry, message.chatId)) await steerOrQueue(message.chatId, enqueue(message, "steer"));
      else await send(typeof text === "string" ? text.trim() : undefined, { attachments: message.attachments });
    },

    returnToComposer() {
      const taken = takeBack();
      if (!taken) return;
      const { chatId, followUp } = taken;
      returnFollowUpToComposer(chatId, followUp, [], messagesOf(chatId));
      trackChatEvent("agent_followup_edited", followUp.projectId, { chatId });
    },

    remove() {
      const taken = takeBack();
      if (!taken) return;
      const { chatId, followUp } = taken;
      void discardUnsentFollowUpAttachments(chatId, followUp, messagesOf(chatId));
      trackChatEvent("agent_followup_removed", followUp.projectId, { chatId });
    },

    async convertToSteer() {
      const chatId = chats().currentChatId;
      const followUp = chatId && followUpOf(chatId);
      if (!followUp || followUp.delivery === "steer") return;
      const steering = withFollowUpDelivery(followUp, "steer");
      if (!chats().updateQueuedFollowUpIfId(chatId, followUp.id, steering)) return;
      trackChatEvent("agent_followup_queued", followUp.projectId, { intent: "steer", replaced: true, chatId });
      await steerOrQueue(chatId, steering);
    },

    resume(chatId) {
      // A steer that still waits has no running turn to go into, and mayStart would refuse it, so
      // it has to become a queued one before start.
      convertSteerToQueue(chatId);
      void start(chatId);
    },
  };
}
