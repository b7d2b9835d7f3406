/*
 * Converts a chat's row into its record, and offers the lenient JSON reader that chat commands use
 * as well.
 */
import type { LocalChat } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";

export interface LocalChatRow {
  readonly chat_id: string;
  readonly project_id: string;
  readonly user_id: string;
  readonly title: string | null;
  readonly metadata_json: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

/**
 * Metadata that is null, unreadable or not an object is left out, while a null title stays. Times
 * are milliseconds and become ISO text: 0 gives 1970-01-01T00:00:00.000Z.
 */
export function rowToLocalChat(row: LocalChatRow): LocalChat {
  const metadata = parseStoredJson(row.metadata_json);
  return {
    id: row.chat_id,
    userId: row.user_id,
    projectId: row.project_id,
    title: row.title,
    ...(isRecord(metadata) && { metadata }),
    createdAt: new Date(row.created_at).toISOString(),
    updatedAt: new Date(row.updated_at).toISOString(),
  };
}

/** Undefined for what can't be read: a chat opens even when a part of it is damaged. */
export function parseStoredJson(json: string | null | undefined): unknown {
  // Null and empty text both count as nothing stored.
  if (!json) return undefined;
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
