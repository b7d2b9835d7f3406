import { randomUUID } from "node:crypto";
import { notFound } from "../http/refusal.ts";
import { findProject } from "../projects/projectAccess.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

export interface ChatRow {
  readonly id: string;
  readonly user_id: string;
  readonly project_id: string;
  readonly title: string | null;
  readonly metadata: string;
  readonly messages: string;
  readonly created_at: number;
  readonly updated_at: number;
}

interface NewChat {
  readonly projectId: string;
  readonly title?: string | null;
}

export const createChat = (db: ServiceDatabase, userId: string, chat: NewChat): object =>
  chatRecordOf(insertChat(db, userId, randomUUID(), chat)!);

/** Undefined when there is one with this id. */
function insertChat(db: ServiceDatabase, userId: string, id: string, chat: NewChat): ChatRow | undefined {
  const now = Date.now();
  return statement<ChatRow>(
    db,
    `INSERT INTO chats (id, user_id, project_id, title, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING RETURNING *`,
  ).get(id, userId, chat.projectId, chat.title ?? null, now, now);
}

/**
 * The chat in which the user goes on. Another studio may have deleted it meanwhile: then it comes back, or all that is still
 * written in it would be gone once it is closed.
 */
export function keepChat(db: ServiceDatabase, userId: string, chatId: string, projectId: unknown): ChatRow | undefined {
  const chat = findChat(db, userId, chatId);
  if (chat || typeof projectId !== "string" || findProject(db, projectId)?.user_id !== userId) return chat;
  return insertChat(db, userId, chatId, { projectId });
}

export const findChat = (db: ServiceDatabase, userId: string, chatId: string): ChatRow | undefined =>
  statement<ChatRow>(db, "SELECT * FROM chats WHERE id = ? AND user_id = ?").get(chatId, userId);

export function ownChat(db: ServiceDatabase, userId: string, chatId: string): ChatRow {
  const chat = findChat(db, userId, chatId);
  if (!chat) throw notFound("This chat");
  return chat;
}

export const chatRecordOf = (chat: ChatRow): object => ({
  id: chat.id,
  userId: chat.user_id,
  projectId: chat.project_id,
  title: chat.title,
  metadata: JSON.parse(chat.metadata),
  createdAt: new Date(chat.created_at).toISOString(),
  updatedAt: new Date(chat.updated_at).toISOString(),
});

interface ChatChange {
  readonly title?: string | null;
  readonly metadata?: object;
}

/** The metadata are merged key by key, since a pin and a task list are each written alone. */
export function changeChat(db: ServiceDatabase, chat: ChatRow, { title, metadata }: ChatChange): void {
  statement(db, "UPDATE chats SET title = ?, metadata = ?, updated_at = ? WHERE id = ?").run(
    title === undefined ? chat.title : title,
    metadata ? JSON.stringify({ ...JSON.parse(chat.metadata), ...metadata }) : chat.metadata,
    Date.now(),
    chat.id,
  );
}
