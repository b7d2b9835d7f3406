/*
 * Restores a stored chat command from its row. The payload is read leniently: damaged JSON doesn't
 * throw but falls back to plain values that fit the command's type.
 */
import type { ChatCommand, ChatCommandRecord } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { parseStoredJson } from "./localChat.ts";

export interface ChatCommandRow {
  readonly command_id: string;
  readonly project_id: string;
  readonly chat_id: string;
  readonly command_type: string;
  readonly payload_json: string;
  readonly state: string;
  readonly attempt_count: number;
  readonly last_error: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

/**
 * The type and payload come from readCommand as a pair, so that the payload has the shape its type
 * asks for.
 */
export function rowToChatCommand(row: ChatCommandRow): ChatCommandRecord {
  return {
    commandId: row.command_id,
    projectId: row.project_id,
    chatId: row.chat_id,
    state: row.state,
    attemptCount: row.attempt_count,
    ...(row.last_error && { lastError: row.last_error }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    ...readCommand(row.command_type, parseStoredJson(row.payload_json)),
  };
}

/**
 * A payload that isn't an object counts as empty, so a pin becomes pinned false and a rename gets
 * the title null. A type other than "delete" or "pin" is read as a rename.
 */
function readCommand(commandType: string, stored: unknown): ChatCommand {
  const payload = isRecord(stored) ? stored : {};
  if (commandType === "delete") return { commandType, payload: {} };
  if (commandType === "pin") return { commandType, payload: { pinned: Boolean(payload.pinned) } };
  return { commandType: "rename", payload: { title: typeof payload.title === "string" ? payload.title : null } };
}
