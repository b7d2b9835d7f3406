import {
  type ChatCommand,
  type ChatCommandRecord,
  chatDeleteCommandId,
  chatPinCommandId,
  chatRenameCommandId,
} from "@corvane/agent";
import { type ChatCommandRow, rowToChatCommand } from "../records/chatCommand.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** A chat of the hosted service, with an id for the command where the usual one won't do. */
interface ChatCommandTarget {
  readonly commandId?: string;
  readonly projectId: string;
  readonly chatId: string;
}

export function enqueueChatRenameCommand(
  store: LocalProjectStore,
  { title, ...target }: ChatCommandTarget & { readonly title: string | null },
): ChatCommandRecord {
  const commandId = target.commandId ?? chatRenameCommandId(target.chatId);
  return enqueueChatCommand(store, { ...target, commandId, commandType: "rename", payload: { title } }, Date.now());
}

export function enqueueChatPinCommand(
  store: LocalProjectStore,
  { pinned, ...target }: ChatCommandTarget & { readonly pinned: boolean },
): ChatCommandRecord {
  const commandId = target.commandId ?? chatPinCommandId(target.chatId);
  return enqueueChatCommand(store, { ...target, commandId, commandType: "pin", payload: { pinned } }, Date.now());
}

export function enqueueChatDeleteCommand(store: LocalProjectStore, target: ChatCommandTarget): ChatCommandRecord {
  return inTransaction(store, () => enqueueChatDeleteCommandTx(store, target, Date.now()));
}

/** What was to change about the chat need not be sent any more. */
export function enqueueChatDeleteCommandTx(
  store: LocalProjectStore,
  target: ChatCommandTarget,
  now: number,
): ChatCommandRecord {
  statement(
    store,
    "DELETE FROM chat_command_outbox WHERE chat_id = ? AND command_type IN ('rename', 'pin') AND state = 'pending'",
  ).run(target.chatId);
  const commandId = target.commandId ?? chatDeleteCommandId(target.chatId);
  return enqueueChatCommand(store, { ...target, commandId, commandType: "delete", payload: {} }, now);
}

type NewChatCommand = ChatCommand & Required<ChatCommandTarget>;

/** Takes the place of the chat's waiting command of the same kind. */
export function enqueueChatCommand(store: LocalProjectStore, command: NewChatCommand, now: number): ChatCommandRecord {
  const { commandId, projectId, chatId, commandType, payload } = command;
  return inTransaction(store, () => {
    assertSameKind(store, commandId, commandType);
    statement(
      store,
      `DELETE FROM chat_command_outbox
       WHERE chat_id = ? AND command_type = ? AND state = 'pending' AND command_id <> ?`,
    ).run(chatId, commandType, commandId);
    // The time is all that tells this command from the one before it: see `confirmChatCommand`.
    const query = statement<ChatCommandRow>(
      store,
      `INSERT INTO chat_command_outbox (
         command_id, project_id, chat_id, command_type, payload_json, created_at, updated_at
       ) VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (command_id) DO UPDATE SET
         project_id = excluded.project_id, chat_id = excluded.chat_id, payload_json = excluded.payload_json,
         state = 'pending', attempt_count = 0, last_error = NULL,
         updated_at = MAX(excluded.updated_at, updated_at + 1)
       RETURNING *`,
    );
    const row = query.get(commandId, projectId, chatId, commandType, JSON.stringify(payload), now, now);
    return rowToChatCommand(row as ChatCommandRow);
  });
}

/** A payload of one kind read as another would send something that nobody asked for. */
function assertSameKind(store: LocalProjectStore, commandId: string, commandType: string): void {
  const query = statement<ChatCommandRow>(store, "SELECT * FROM chat_command_outbox WHERE command_id = ?");
  const known = query.get(commandId);
  if (!known || known.command_type === commandType) return;
  throw new Error(`Chat command "${commandId}" is already in use for a "${known.command_type}"`);
}

/**
 * Forgets a command that was sent. Another one may have taken its place under the same id while it was on its way: with
 * the `updatedAt` of the one that was sent, that one stays.
 */
export function confirmChatCommand(store: LocalProjectStore, commandId: string, updatedAt?: number): void {
  statement(store, "DELETE FROM chat_command_outbox WHERE command_id = ? AND updated_at = COALESCE(?, updated_at)").run(
    commandId,
    updatedAt ?? null,
  );
}

/** Of one project or of all, in the order in which they are to be sent. */
export function listPendingChatCommands(
  store: LocalProjectStore,
  { projectId = null }: { readonly projectId?: string | null } = {},
): ChatCommandRecord[] {
  const query = statement<ChatCommandRow>(
    store,
    `SELECT * FROM chat_command_outbox WHERE state = 'pending' AND project_id = COALESCE(?, project_id)
     ORDER BY updated_at, rowid`,
  );
  return query.all(projectId).map(rowToChatCommand);
}
