/*
 * Keeps the chips of attached files per chat and prepares the files through the desktop client.
 * New files first become chips, then each accepted one is attached and its chip settles as ready
 * or failed. A chip can be removed while its file is being prepared, so a late answer is checked
 * against the store and discarded when nobody waits for it. Failed chips stay in the list without
 * taking a slot, and may still hold data that has to be discarded on removal.
 */
import { EdgeError } from "@corvane/agent";
import {
  CHAT_ATTACHMENT_KINDS,
  CHAT_ATTACHMENT_MAX_PER_MESSAGE,
  type ChatAttachmentData,
  type ChatAttachmentKind,
  chatAttachmentKindOfFileName,
} from "@corvane/agent-contracts";
import { defineStoreSlice } from "@corvane/page/store";
import { discardDraftAttachment, getChatAttachmentsClient } from "./chatAttachmentsClient.ts";

interface ChipBase {
  readonly attachmentId: string;
  /**
   * Discarding a file needs its project, and removeAttachment is given just the chat and the
   * attachment.
   */
  readonly projectId: string;
  readonly fileName: string;
  readonly kind?: ChatAttachmentKind;
}

/** A file that the user has attached to the message in the composer. */
export type ComposerAttachment = ChipBase &
  (
    | { readonly status: "preparing" }
    | { readonly status: "ready"; readonly data: ChatAttachmentData }
    | {
        readonly status: "error";
        /** One of the codes below, or why the message couldn't be sent with it. */
        readonly error: string;
        /** What the main process keeps for it in spite of the error. */
        readonly held: ChatAttachmentData | null;
      }
  );

export interface ComposerTarget {
  readonly projectId: string;
  readonly chatId: string;
}

interface AttachedFile {
  readonly name: string;
  readonly size: number;
  /** Only a file that comes from this machine has one. */
  readonly path?: string;
}

export interface ComposerAttachmentsState {
  /** A chat without attachments has no entry. */
  composerAttachmentsByChatId: ReadonlyMap<string, readonly ComposerAttachment[]>;
  /** Completes when all of them are ready or have failed. */
  addFiles(target: ComposerTarget, files: readonly AttachedFile[]): Promise<void>;
  removeAttachment(chatId: string, attachmentId: string): void;
  /** What the main process keeps stays there. */
  forgetChatAttachments(chatId: string): void;
  removeSentAttachments(chatId: string, attachmentIds: readonly string[]): void;
  /** For a message that comes back to the composer. */
  restoreAttachments(target: ComposerTarget, attachments: readonly ChatAttachmentData[]): void;
  markAttachmentsFailed(chatId: string, attachmentIds: readonly string[], error: string): void;
}

/**
 * The codes taken over from a failed attach call. The codes too_many and no_path are missing
 * because they are set here, before any call is made.
 */
const ATTACH_FAILURES = ["unsupported_type", "too_large", "unreadable", "failed_to_parse", "storage_failed"];
/**
 * One shared array, so that repeated reads of a chat without attachments give the same reference
 * and a comparison by identity sees no change.
 */
const NO_ATTACHMENTS: readonly ComposerAttachment[] = [];

type AttachmentsByChat = ComposerAttachmentsState["composerAttachmentsByChatId"];

export const selectComposerAttachments = (
  attachments: AttachmentsByChat,
  chatId: string | null | undefined,
): readonly ComposerAttachment[] => (chatId && attachments.get(chatId)) || NO_ATTACHMENTS;

export const { slice: composerAttachmentsSlice, store: composerAttachmentsStore } =
  defineStoreSlice<ComposerAttachmentsState>("composerAttachments", (set, get) => {
    const chipsOf = (chatId: string) => selectComposerAttachments(get().composerAttachmentsByChatId, chatId);

    // All changes to the chips go through here. The map is copied, never altered in place, and
    // next gets the chips as they are now, not as they were before an await. A list that becomes
    // empty loses its entry.
    function change(chatId: string, next: (chips: readonly ComposerAttachment[]) => readonly ComposerAttachment[]) {
      const composerAttachmentsByChatId = new Map(get().composerAttachmentsByChatId);
      const chips = next(chipsOf(chatId));
      if (chips.length > 0) composerAttachmentsByChatId.set(chatId, chips);
      else composerAttachmentsByChatId.delete(chatId);
      set({ composerAttachmentsByChatId });
    }

    /** False when the user has removed the file meanwhile. */
    function settle(chatId: string, settled: ComposerAttachment): boolean {
      // A chip that was marked as failed meanwhile no longer waits either, so a late answer can't
      // turn it back to ready.
      const isWaiting = (chip: ComposerAttachment) =>
        chip.attachmentId === settled.attachmentId && chip.status === "preparing";
      if (!chipsOf(chatId).some(isWaiting)) return false;
      change(chatId, (chips) => chips.map((chip) => (isWaiting(chip) ? settled : chip)));
      return true;
    }

    // A failed attach call ends as an error chip instead of a rejection, so one bad file doesn't
    // make addFiles reject while others are still being prepared.
    async function prepare({ projectId, chatId }: ComposerTarget, chip: ChipBase, path: string): Promise<void> {
      const { attachmentId } = chip;
      const client = getChatAttachmentsClient();
      if (!client) {
        settle(chatId, failedChip(chip, "unreadable"));
        return;
      }
      try {
        const data = await client.attach(path, { projectId, chatId, attachmentId });
        const isShown = settle(chatId, { ...chip, kind: data.kind, status: "ready", data });
        // The chip held no data when it was removed, so nothing was discarded then. The file has
        // to be dropped now that it has arrived.
        if (!isShown) discardDraftAttachment(projectId, attachmentId);
      } catch (error) {
        // An error of another class, or one with a code that isn't in ATTACH_FAILURES, is shown as
        // storage_failed.
        const code = error instanceof EdgeError ? error.failure.code : "";
        settle(chatId, failedChip(chip, ATTACH_FAILURES.includes(code) ? code : "storage_failed"));
      }
    }

    return {
      composerAttachmentsByChatId: new Map(),

      async addFiles(target, files) {
        if (files.length === 0) return;
        const { projectId, chatId } = target;
        // Counted down locally, as the new chips aren't in the store yet. With a limit of five and
        // three files that haven't failed, three more valid files give two in preparation and one
        // too_many; a file of an unsupported type uses up no slot.
        let free = freeSlots(chipsOf(chatId));
        const added = files.map((file) => {
          const chip = chipOfFile(projectId, file, free);
          if (chip.status === "preparing") free -= 1;
          return { chip, path: file.path ?? "" };
        });
        // This has to come before the first await: a second call made meanwhile then sees the
        // slots as taken.
        change(chatId, (chips) => [...chips, ...added.map(({ chip }) => chip)]);
        const waiting = added.filter(({ chip }) => chip.status === "preparing");
        await Promise.all(waiting.map(({ chip, path }) => prepare(target, chip, path)));
      },

      removeAttachment(chatId, attachmentId) {
        const removed = chipsOf(chatId).find((chip) => chip.attachmentId === attachmentId);
        if (!removed) return;
        change(chatId, (chips) => chips.filter((chip) => chip !== removed));
        // A chip in preparation has nothing to discard yet; prepare does it when the file arrives.
        // A failed chip may hold data, so its status alone doesn't decide.
        if (keptDataOf(removed)) discardDraftAttachment(removed.projectId, attachmentId);
      },

      // A file still in preparation finds no chip when it arrives, and prepare then discards it.
      forgetChatAttachments: (chatId) => change(chatId, () => []),

      removeSentAttachments: (chatId, attachmentIds) =>
        change(chatId, (chips) => chips.filter((chip) => !attachmentIds.includes(chip.attachmentId))),

      restoreAttachments({ projectId, chatId }, attachments) {
        const present = chipsOf(chatId);
        // Files that are still in the composer are skipped, so restoring the same message twice
        // adds no second chip.
        const known = new Set(present.map(({ attachmentId }) => attachmentId));
        const free = freeSlots(present);
        const restored = attachments
          .filter(({ attachmentId }) => !known.has(attachmentId))
          .map((data, index): ComposerAttachment => {
            const { attachmentId, fileName, kind } = data;
            const chip = { attachmentId, projectId, fileName, kind };
            // The index counts after the filter, so skipped files use no slot. With one slot free
            // and A already present, restoring A, B and C makes B ready and C too_many. C keeps
            // its data as held, so that removing it can discard the file.
            return index < free ? { ...chip, status: "ready", data } : failedChip(chip, "too_many", data);
          });
        if (restored.length > 0) change(chatId, (chips) => [...restored, ...chips]);
      },

      // A chip that has already failed keeps its first error. A ready one hands its data on as
      // held, while one in preparation has none to hand on.
      markAttachmentsFailed: (chatId, attachmentIds, error) =>
        change(chatId, (chips) =>
          chips.map((chip) =>
            chip.status === "error" || !attachmentIds.includes(chip.attachmentId)
              ? chip
              : failedChip(chip, error, keptDataOf(chip)),
          ),
        ),
    };
  });

/** What failed takes no place in the message. */
const freeSlots = (chips: readonly ComposerAttachment[]): number =>
  CHAT_ATTACHMENT_MAX_PER_MESSAGE - chips.filter(({ status }) => status !== "error").length;

/**
 * The first check that fails decides the code. The type comes first because the size limit is
 * looked up by kind; a file of exactly maxBytes still passes. Only a file with a path and a free
 * slot ends up in preparation.
 */
function chipOfFile(projectId: string, { name, size, path }: AttachedFile, free: number): ComposerAttachment {
  const kind = chatAttachmentKindOfFileName(name);
  const chip: ChipBase = { attachmentId: crypto.randomUUID(), projectId, fileName: name, kind };
  if (!kind) return failedChip(chip, "unsupported_type");
  if (size > CHAT_ATTACHMENT_KINDS[kind].maxBytes) return failedChip(chip, "too_large");
  if (free <= 0) return failedChip(chip, "too_many");
  if (!path) return failedChip(chip, "no_path");
  return { ...chip, status: "preparing" };
}

/**
 * The fields are picked one by one, so a ready chip passed in doesn't carry its data along beside
 * held.
 */
const failedChip = (
  { attachmentId, projectId, fileName, kind }: ChipBase,
  error: string,
  held: ChatAttachmentData | null = null,
): ComposerAttachment => ({ attachmentId, projectId, fileName, kind, status: "error", error, held });

function keptDataOf(chip: ComposerAttachment): ChatAttachmentData | null {
  if (chip.status === "ready") return chip.data;
  return chip.status === "error" ? chip.held : null;
}
