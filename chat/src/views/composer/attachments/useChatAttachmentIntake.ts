import { chatAttachmentKindOfFileName } from "@corvane/agent-contracts";
import { pathForDroppedFile } from "@corvane/editors/media";
import { shellStore } from "@corvane/page/appState";
import { attemptOrTell } from "@corvane/page/log";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import type { ClipboardEvent } from "react";
import { chatStore } from "../../../state/chatSlice.ts";
import { type ComposerTarget, composerAttachmentsStore } from "../../../state/composerAttachmentsSlice.ts";
import { ensureCurrentChat } from "../../panel/start/useEnsureProject.ts";

export interface ChatAttachmentIntake {
  addFiles(files: readonly File[]): Promise<void>;
  onPaste(event: ClipboardEvent): void;
}

export function currentAttachmentTarget(): ComposerTarget | null {
  const { projectId } = sessionStore.getState();
  const { currentChatId: chatId } = chatStore.getState();
  return projectId && chatId ? { projectId, chatId } : null;
}

/** While a project opens its composer is there already, but not yet its chat. One without any gets a chat for its files. */
export async function comingAttachmentTarget(): Promise<ComposerTarget | null> {
  const { projectId } = sessionStore.getState();
  const isMissing = () => sessionStore.getState().projectId === projectId && !currentAttachmentTarget();
  const isOpening = () => isMissing() && initializationStore.getState().bootstrapStatus === "loading";
  if (isOpening()) {
    const { promise, resolve } = Promise.withResolvers<void>();
    const hear = () => isOpening() || resolve();
    const stops = [chatStore.subscribe(hear), initializationStore.subscribe(hear)];
    await promise;
    for (const stop of stops) stop();
    const isOpened = initializationStore.getState().bootstrapStatus === "ready";
    if (isOpened && isMissing()) await ensureCurrentChat();
  }
  return sessionStore.getState().projectId === projectId ? currentAttachmentTarget() : null;
}

/** Takes files for the next message, however they come. The chat that they belong to may have to be made first. */
export function useChatAttachmentIntake(
  resolveTarget: () => ComposerTarget | null | Promise<ComposerTarget | null> = comingAttachmentTarget,
): ChatAttachmentIntake {
  const { notify } = usePlatformAdapter();

  async function addFiles(files: readonly File[]): Promise<void> {
    if (files.length === 0) return;
    // A dropped file tells its path only now.
    const records = files.map((file) => ({ name: file.name, size: file.size, path: pathForDroppedFile(file) }));
    const names = new Intl.ListFormat("en").format(records.map(({ name }) => `“${name}”`));
    await attemptOrTell(notify, `${names} couldn’t be attached.`, async () => {
      const target = await resolveTarget();
      if (!target) return;
      // What is typed next belongs to the file: elsewhere, its letters would be shortcuts.
      shellStore.getState().requestComposerFocus(target.chatId);
      await composerAttachmentsStore.getState().addFiles(target, records);
    });
  }
  return {
    addFiles,
    onPaste(event) {
      const files = [...event.clipboardData.files];
      if (!files.some(({ name }) => chatAttachmentKindOfFileName(name))) return;
      event.preventDefault();
      void addFiles(files);
    },
  };
}
