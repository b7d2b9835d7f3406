/*
 * Creates, lists, changes and deletes the chats of a local project. Creating and updating read the
 * row back, so callers get the chat as it was stored. Both set the update time that orders the
 * list. Deleting touches several tables and therefore runs in one transaction, with the command
 * for the hosted service as its last step.
 */
import { randomUUID } from "node:crypto";
import type { CatalogEntry, ChatMetadata, LocalChat } from "@corvane/agent";
import { getCatalogProject } from "../projects/catalogRows.ts";
import { type LocalChatRow, rowToLocalChat } from "../records/localChat.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { deleteChatActivity } from "./chatActivity.ts";
import { releaseChatAttachmentsTx } from "./chatAttachmentRelease.ts";
import { enqueueChatDeleteCommandTx } from "./chatCommandOutbox.ts";

interface CreateLocalChatInput {
  readonly projectId: string;
  readonly chatId?: string;
  readonly title?: string | null;
  readonly metadata?: ChatMetadata;
  readonly userId?: string;
}

export function createLocalChat(store: LocalProjectStore, input: CreateLocalChatInput): LocalChat {
  const { projectId, title = null } = input;
  // Comes before the insert, so that an unknown project throws and leaves no chat behind.
  const { ownerUserId } = requireCatalogProject(store, projectId);
  // With `||` an empty id is replaced by a random one too.
  const chatId = input.chatId || randomUUID();
  const now = Date.now();
  // The user is the one given, else the project's owner, else an empty text. `storage` comes first
  // in the object, so a value for it in the given metadata wins.
  statement(
    store,
    `INSERT INTO local_chats (chat_id, project_id, user_id, title, metadata_json, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    chatId,
    projectId,
    input.userId ?? ownerUserId ?? "",
    title,
    JSON.stringify({ storage: "local", ...input.metadata }),
    now,
    now,
  );
  return requireChat(store, projectId, chatId, "Failed to create local chat");
}

/** The one that changed last first. */
export function listLocalChats(store: LocalProjectStore, projectId: string): LocalChat[] {
  // `rowid` settles the order of chats that changed in the same millisecond.
  const query = statement<LocalChatRow>(
    store,
    "SELECT * FROM local_chats WHERE project_id = ? ORDER BY updated_at DESC, rowid DESC",
  );
  return query.all(projectId).map(rowToLocalChat);
}

export function getLocalChat(store: LocalProjectStore, projectId: string, chatId: string): LocalChat | null {
  const row = getLocalChatRow(store, projectId, chatId);
  return row ? rowToLocalChat(row) : null;
}

interface UpdateLocalChatInput {
  readonly projectId: string;
  readonly chatId: string;
  /** Null removes it. */
  readonly title?: string | null;
  /** Laid over what there is. */
  readonly metadata?: ChatMetadata;
}

export function updateLocalChat(store: LocalProjectStore, input: UpdateLocalChatInput): LocalChat {
  const { projectId, chatId } = input;
  // Throws if there is no such chat, and supplies the title and metadata that the changes are laid
  // over.
  const chat = requireChat(store, projectId, chatId, "Local chat not found");
  const title = input.title === undefined ? chat.title : input.title;
  // Stored { pinned: true } with { model: "m" } gives both keys; a nested value is replaced whole.
  // Without new metadata this stays undefined and is passed as null, so `COALESCE` keeps the
  // stored text as it is.
  const metadata = input.metadata && JSON.stringify({ ...chat.metadata, ...input.metadata });
  statement(
    store,
    `UPDATE local_chats SET title = ?, metadata_json = COALESCE(?, metadata_json), updated_at = ?
     WHERE project_id = ? AND chat_id = ?`,
  ).run(title, metadata ?? null, Date.now(), projectId, chatId);
  return requireChat(store, projectId, chatId, "Local chat not found after update");
}

/** With its messages, its activity and what its attachments hold. The agent's runs stay. */
export function deleteLocalChat(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
  { enqueueCloudDelete = false }: { readonly enqueueCloudDelete?: boolean } = {},
): void {
  inTransaction(store, () => {
    // Takes the chat's commands of every kind and state. It has to run before the deletion is
    // queued below, or it would remove that command as well.
    statement(store, "DELETE FROM chat_command_outbox WHERE project_id = ? AND chat_id = ?").run(projectId, chatId);
    deleteChatActivity(store, projectId, chatId);
    statement(store, "DELETE FROM local_chats WHERE project_id = ? AND chat_id = ?").run(projectId, chatId);
    releaseChatAttachmentsTx(store, projectId, chatId);
    // Within the transaction, so that the local deletion and the command are stored together or
    // not at all.
    if (enqueueCloudDelete) enqueueChatDeleteCommandTx(store, { projectId, chatId }, Date.now());
  });
}

export function requireCatalogProject(store: LocalProjectStore, projectId: string): CatalogEntry {
  const entry = getCatalogProject(store, projectId);
  if (!entry) throw new Error(`Local project catalog entry not found: ${projectId}`);
  return entry;
}

export function getLocalChatRow(store: LocalProjectStore, projectId: string, chatId: string): LocalChatRow | undefined {
  const query = statement<LocalChatRow>(store, "SELECT * FROM local_chats WHERE project_id = ? AND chat_id = ?");
  return query.get(projectId, chatId);
}

/**
 * The chat's id is added to `failure`, as in "Local chat not found: b", so callers pass the text
 * without it.
 */
function requireChat(store: LocalProjectStore, projectId: string, chatId: string, failure: string): LocalChat {
  const chat = getLocalChat(store, projectId, chatId);
  if (!chat) throw new Error(`${failure}: ${chatId}`);
  return chat;
}
