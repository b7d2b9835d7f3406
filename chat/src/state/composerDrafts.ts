import { isSendableFollowUp, normalizeQueuedFollowUp, type QueuedFollowUp } from "./queuedFollowUp.ts";

/**
 * What stands in each chat's composer and what waits to be sent. Each has a revision that rises with every change and never
 * goes back: whoever sends a text clears it, or brings it back, only when nobody has changed it since.
 */
export interface ComposerDrafts {
  /** What stands in the field that begins a chat. */
  startPrompt: string;
  /** Written while no chat was open: a project is there before its chat. It goes to the next one that opens. */
  draftBeforeChat: string;
  /** Sent while a project was there before its chat. */
  messageBeforeChat: Pick<QueuedFollowUp, "projectId" | "text"> | null;
  composerDraftsByChatId: ReadonlyMap<string, string>;
  composerDraftRevisionsByChatId: ReadonlyMap<string, number>;
  queuedFollowUpByChatId: ReadonlyMap<string, QueuedFollowUp>;
  queuedFollowUpRevisionsByChatId: ReadonlyMap<string, number>;
  /** On their way from the composer to the stored conversation. */
  sendingByMessageId: ReadonlyMap<string, SendingMessage>;
}

export interface SendingMessage extends Pick<QueuedFollowUp, "projectId" | "text" | "attachments"> {
  readonly chatId: string;
  /** By a page that has ended meanwhile. */
  readonly isLeftBehind?: boolean;
}

export interface ComposerDraftActions {
  setComposerDraft(chatId: string, text: string): void;
  /** The conditional ones answer whether they have changed anything. */
  clearComposerDraftIfRevision(chatId: string, revision: number): boolean;
  restoreComposerDraftIfRevision(chatId: string, revision: number, draft: string | null): boolean;
  /** For a chat that is gone. */
  invalidateComposerDraft(chatId: string): void;
  /** Answers whether it took the place of another one. */
  setQueuedFollowUp(chatId: string, followUp: QueuedFollowUp): boolean;
  updateQueuedFollowUpIfId(chatId: string, followUpId: string, followUp: QueuedFollowUp | null): boolean;
  clearQueuedFollowUpIfRevision(chatId: string, revision: number): boolean;
  restoreQueuedFollowUpIfRevision(chatId: string, revision: number, followUp: QueuedFollowUp): boolean;
  /** With the revision at which it can be put back. */
  takeQueuedFollowUp(chatId: string): { readonly followUp: QueuedFollowUp; readonly restoreRevision: number } | null;
  /** To be called before the text leaves the composer or the queue. */
  beginSending(messageId: string, message: SendingMessage): void;
  /** The conversation holds it, or the user has it back. */
  endSending(messageId: string): void;
}

export const NO_DRAFTS: ComposerDrafts = {
  startPrompt: "",
  draftBeforeChat: "",
  messageBeforeChat: null,
  composerDraftsByChatId: new Map(),
  composerDraftRevisionsByChatId: new Map(),
  queuedFollowUpByChatId: new Map(),
  queuedFollowUpRevisionsByChatId: new Map(),
  sendingByMessageId: new Map(),
};

export function composerDraftActions(
  get: () => ComposerDrafts,
  set: (change: Partial<ComposerDrafts>) => void,
): ComposerDraftActions {
  const followUpRevision = (chatId: string) => get().queuedFollowUpRevisionsByChatId.get(chatId) ?? 0;

  function putDraft(chatId: string, draft: string | null): void {
    const { composerDraftsByChatId, composerDraftRevisionsByChatId } = get();
    set({
      composerDraftsByChatId: withEntry(composerDraftsByChatId, chatId, draft || null),
      composerDraftRevisionsByChatId: raised(composerDraftRevisionsByChatId, chatId),
    });
  }

  function putFollowUp(chatId: string, followUp: QueuedFollowUp | null): void {
    const { queuedFollowUpByChatId, queuedFollowUpRevisionsByChatId } = get();
    set({
      queuedFollowUpByChatId: withEntry(queuedFollowUpByChatId, chatId, followUp && normalizeQueuedFollowUp(followUp)),
      queuedFollowUpRevisionsByChatId: raised(queuedFollowUpRevisionsByChatId, chatId),
    });
  }

  function putDraftIf(chatId: string, revision: number, draft: string | null): boolean {
    if ((get().composerDraftRevisionsByChatId.get(chatId) ?? 0) !== revision) return false;
    putDraft(chatId, draft);
    return true;
  }

  function putFollowUpIf(chatId: string, revision: number, followUp: QueuedFollowUp | null): boolean {
    if (followUpRevision(chatId) !== revision) return false;
    putFollowUp(chatId, followUp);
    return true;
  }

  function putSending(messageId: string, message: SendingMessage | null): void {
    const { sendingByMessageId } = get();
    if (!message && !sendingByMessageId.has(messageId)) return;
    set({ sendingByMessageId: withEntry(sendingByMessageId, messageId, message) });
  }

  return {
    setComposerDraft(chatId, text) {
      if (chatId) putDraft(chatId, text);
    },
    clearComposerDraftIfRevision: (chatId, revision) => putDraftIf(chatId, revision, null),
    restoreComposerDraftIfRevision: putDraftIf,
    invalidateComposerDraft(chatId) {
      putDraft(chatId, null);
      putFollowUp(chatId, null);
      for (const [messageId, sending] of get().sendingByMessageId) {
        if (sending.chatId === chatId) putSending(messageId, null);
      }
    },
    setQueuedFollowUp(chatId, followUp) {
      if (!chatId || !isSendableFollowUp(normalizeQueuedFollowUp(followUp))) return false;
      const replaces = get().queuedFollowUpByChatId.has(chatId);
      putFollowUp(chatId, followUp);
      return replaces;
    },
    updateQueuedFollowUpIfId(chatId, followUpId, followUp) {
      if (get().queuedFollowUpByChatId.get(chatId)?.id !== followUpId) return false;
      putFollowUp(chatId, followUp);
      return true;
    },
    clearQueuedFollowUpIfRevision: (chatId, revision) => putFollowUpIf(chatId, revision, null),
    restoreQueuedFollowUpIfRevision: putFollowUpIf,
    takeQueuedFollowUp(chatId) {
      const followUp = get().queuedFollowUpByChatId.get(chatId);
      if (!followUp) return null;
      putFollowUp(chatId, null);
      return { followUp, restoreRevision: followUpRevision(chatId) };
    },
    beginSending: putSending,
    endSending: (messageId) => putSending(messageId, null),
  };
}

function withEntry<Value>(entries: ReadonlyMap<string, Value>, key: string, value: Value | null): Map<string, Value> {
  const next = new Map(entries);
  if (value === null) next.delete(key);
  else next.set(key, value);
  return next;
}

const raised = (revisions: ReadonlyMap<string, number>, chatId: string): Map<string, number> =>
  new Map(revisions).set(chatId, (revisions.get(chatId) ?? 0) + 1);
