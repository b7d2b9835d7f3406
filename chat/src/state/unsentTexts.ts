import type { ChatAttachmentData } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { getAuthenticatedUserId, onAuthenticatedUserChanged } from "@corvane/page/session";
import { keepText, type RootStore } from "@corvane/page/store";
import { isRecord } from "@corvane/sound-catalog";
import {
  type ComposerAttachmentsState,
  type ComposerTarget,
  selectComposerAttachments,
} from "./composerAttachmentsSlice.ts";
import { readyAttachmentData } from "./composerDecisions.ts";
import { type ComposerDrafts, NO_DRAFTS, type SendingMessage } from "./composerDrafts.ts";

/** Holds, for the page's session, what was written while the user signs in again. */
export const PENDING_PROMPT_KEY = "ravo-agent.pendingPrompt";
const storageKey = (userId: string): string => `ravo.agent.unsentTexts:${userId}`;
const WRITTEN = [
  "draftBeforeChat",
  "messageBeforeChat",
  "startPrompt",
  "composerDraftsByChatId",
  "queuedFollowUpByChatId",
  "sendingByMessageId",
  "composerAttachmentsByChatId",
] as const satisfies (keyof Unsent)[];

/** The files stand in a slice of their own, which a page may lack. */
type Unsent = ComposerDrafts & Partial<ComposerAttachmentsState>;

type Texts = Pick<ComposerDrafts, "draftBeforeChat" | "composerDraftsByChatId" | "sendingByMessageId">;

/**
 * A page can be reloaded or end at any moment. What was written there and stands in no conversation yet is kept for the next
 * one, and for nobody but the user who has written it.
 */
export function keepUnsentTexts(store: Omit<RootStore<Unsent>, "getInitialState">): () => void {
  let writerId: string | null = null;
  function showTextsOf(userId: string | null): void {
    // Who only signs in again finds all of it as it was.
    if (userId === null || userId === writerId) return;
    if (writerId !== null) sessionStorage.removeItem(PENDING_PROMPT_KEY);
    writerId = userId;
    const files = readUnsentFiles(userId);
    store.setState({ ...NO_DRAFTS, composerAttachmentsByChatId: new Map(), ...readUnsentTexts(userId) });
    for (const [target, attachments] of files) store.getState().restoreAttachments?.(target, attachments);
  }
  showTextsOf(getAuthenticatedUserId());
  const stops = [
    onAuthenticatedUserChanged(showTextsOf),
    store.subscribe((state, previous) => {
      if (writerId === null || WRITTEN.every((key) => state[key] === previous[key])) return;
      try {
        keepText(storageKey(writerId), JSON.stringify({ ...unsentTexts(state), files: unsentFiles(state) }));
      } catch (error) {
        pageLogger.debug("[ChatSlice] What is written in the composer could not be kept", error);
      }
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * What waited to be sent is a draft again: the agent begins nothing by itself. Like what was on its way, it comes back once
 * its chat has been read, since only then its files can be untied from the chat.
 */
function unsentTexts(state: ComposerDrafts): Record<keyof Texts, object | string> {
  const queued = [...state.queuedFollowUpByChatId].map(([chatId, { id, projectId, text, attachments }]) => {
    const message: SendingMessage = { chatId, projectId, text, attachments };
    return [id, message] as const;
  });
  return {
    draftBeforeChat: joined(state.messageBeforeChat?.text, state.draftBeforeChat, state.startPrompt),
    composerDraftsByChatId: [...state.composerDraftsByChatId],
    // Each comes back above the one before it, and what was on its way is the older one.
    sendingByMessageId: [...queued, ...state.sendingByMessageId],
  };
}

type UnsentFiles = readonly (readonly [ComposerTarget, readonly ChatAttachmentData[]])[];

/** What goes with the texts. The main process keeps the files themselves for a day. */
function unsentFiles({ composerAttachmentsByChatId = new Map() }: Unsent): UnsentFiles {
  return [...composerAttachmentsByChatId.keys()].map((chatId) => {
    const chips = selectComposerAttachments(composerAttachmentsByChatId, chatId);
    return [{ projectId: chips[0]!.projectId, chatId }, readyAttachmentData(chips)] as const;
  });
}

const joined = (...texts: readonly (string | undefined)[]): string => texts.filter((text) => text?.trim()).join("\n\n");

function readKept(userId: string): Readonly<Record<string, unknown>> | null {
  const stored: unknown = JSON.parse(localStorage.getItem(storageKey(userId)) ?? "null");
  return isRecord(stored) ? stored : null;
}

function readUnsentFiles(userId: string): UnsentFiles {
  try {
    const files = readKept(userId)?.files;
    return Array.isArray(files) ? files : [];
  } catch {
    return [];
  }
}

/** What an earlier page has kept. */
export function readUnsentTexts(userId: string): Partial<Texts> {
  try {
    const stored = readKept(userId);
    if (!stored) return {};
    const { draftBeforeChat, composerDraftsByChatId, sendingByMessageId } = stored as unknown as {
      draftBeforeChat: string;
      composerDraftsByChatId: [string, string][];
      sendingByMessageId: [string, SendingMessage][];
    };
    return {
      draftBeforeChat,
      composerDraftsByChatId: new Map(composerDraftsByChatId),
      sendingByMessageId: new Map(sendingByMessageId.map(([id, message]) => [id, { ...message, isLeftBehind: true }])),
    };
  } catch {
    return {};
  }
}
