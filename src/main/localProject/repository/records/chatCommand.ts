import { isRecord } from "@corvane/sound-catalog";
import { parseStoredJson } from "./localChat.ts";

/** A change to a chat of the hosted service. */
export type ChatCommand =
  | { readonly commandType: "rename"; readonly payload: { readonly title: string | null } }
  | { readonly commandType: "pin"; readonly payload: { readonly pinned: boolean } }
  | { readonly commandType: "delete"; readonly payload: Readonly<Record<string, never>> };

/** One that waits to be sent. */
export type ChatCommandRecord = ChatCommand & {
  readonly commandId: string;
  readonly projectId: string;
  readonly chatId: string;
  readonly state: string;
  readonly attemptCount: number;
  readonly lastError?: string;
  readonly createdAt: number;
  /** Tells the command from one that has taken its place under the same id. */
  readonly updatedAt: number;
};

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

function readCommand(commandType: string, stored: unknown): ChatCommand {
  const payload = isRecord(stored) ? stored : {};
  if (commandType === "delete") return { commandType, payload: {} };
  if (commandType === "pin") return { commandType, payload: { pinned: Boolean(payload.pinned) } };
  return { commandType: "rename", payload: { title: typeof payload.title === "string" ? payload.title : null } };
}
