/*
 * Decides from the chips, the text and the state of the chat whether a message can be sent and
 * what Enter does. The functions are pure and leave acting on the answer to the caller. Both key
 * decisions test their conditions in a fixed order, in which the first match wins.
 */
import { CHAT_ATTACHMENT_MAX_PER_MESSAGE, type ChatAttachmentData } from "@corvane/agent-contracts";
import type { ComposerAttachment } from "./composerAttachmentsSlice.ts";

/** "blocked": the message can't be sent with its attachments as they are. */
export function composerAttachmentsState(chips: readonly ComposerAttachment[]): "empty" | "blocked" | "ready" {
  if (chips.length === 0) return "empty";
  // Failed chips count towards the limit here, and a single chip that isn't ready blocks the
  // message.
  const isReady = chips.length <= CHAT_ATTACHMENT_MAX_PER_MESSAGE && chips.every(({ status }) => status === "ready");
  return isReady ? "ready" : "blocked";
}

export function canSendComposerMessage(text: string, chips: readonly ComposerAttachment[]): boolean {
  const state = composerAttachmentsState(chips);
  // Files alone are enough: blank text with one ready file can be sent, blank text without files
  // can't. Text doesn't help while a file is still preparing.
  return state !== "blocked" && (text.trim() !== "" || state === "ready");
}

/** What has to be done before anything can be sent. */
export const sendObstacle = (chips: readonly ComposerAttachment[]): string | undefined =>
  chips.some(({ status }) => status === "error") ? "Remove the files that can't be used, then send" : undefined;

/**
 * Chips in preparation or failed are left out silently, so check that the message isn't blocked
 * before relying on this.
 */
export const readyAttachmentData = (chips: readonly ComposerAttachment[]): ChatAttachmentData[] =>
  chips.flatMap((chip) => (chip.status === "ready" ? [chip.data] : []));

interface ComposerSituation {
  readonly authError: boolean;
  readonly isContextFull: boolean;
  readonly isAssistantBusy: boolean;
  /** Whether there is something to send. */
  readonly hasText: boolean;
  /** Whether as many agents are at work as may be. */
  readonly isAtConcurrentCap: boolean;
}

/** Enter. */
export function decideComposerSendAction(situation: ComposerSituation): "noop" | "context-full" | "queue" | "send" {
  const { authError, isContextFull, isAssistantBusy, hasText, isAtConcurrentCap } = situation;
  if (authError) return "noop";
  if (isContextFull) return "context-full";
  // The cap isn't looked at while the assistant is busy: text is queued even when
  // isAtConcurrentCap is set.
  if (isAssistantBusy) return hasText ? "queue" : "noop";
  return isAtConcurrentCap || !hasText ? "noop" : "send";
}

/** Enter with the modifier. */
export function decideComposerSteerAction(situation: ComposerSituation): "noop" | "context-full" | "steer" | "send" {
  const { authError, isContextFull, isAssistantBusy, hasText, isAtConcurrentCap } = situation;
  if (authError) return "noop";
  if (isContextFull) return "context-full";
  // Tested before the busy state, so an empty composer never steers.
  if (!hasText) return "noop";
  if (isAssistantBusy) return "steer";
  return isAtConcurrentCap ? "noop" : "send";
}
