/*
 * Stores the last user message and the last visit of a chat in one row, and adds the latest agent
 * run when reading. The two writers upsert separate columns, so a message and a visit may come in
 * either order. Both then read the record back through requireChatActivity, which extends the
 * query used for the list. Deleting removes just the stored row, so a chat with runs is still
 * listed, with nulls for message and visit.
 */
import type { ChatActivityRecord } from "@corvane/agent";
import { collator } from "@corvane/project-ops";
import { type ChatActivityRow, rowToChatActivity } from "../records/chatActivity.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** Every chat that the user wrote in or looked at, or that the agent ran in. */
export function listChatActivity(store: LocalProjectStore): ChatActivityRecord[] {
  const query = statement<ChatActivityRow>(store, CHAT_ACTIVITY_SQL);
  return query
    .all()
    .map(rowToChatActivity)
    .sort((a, b) => collator.compare(a.projectId, b.projectId) || collator.compare(a.chatId, b.chatId));
}

/**
 * The union names a chat once, whether it has a row, runs or both, and the left joins give nulls
 * for the side it lacks. The latest run is chosen by time and then by id, so that equal times
 * still give a fixed answer: of runs 1, 2 and 3, all created at 5, it is 3. The text must end
 * without a WHERE clause, because requireChatActivity appends one.
 */
const CHAT_ACTIVITY_SQL = `
  SELECT chat.project_id, chat.chat_id, last_user_message_id, last_user_message_at, last_user_message_snippet,
    last_viewed_at, run.run_id, run.user_message_id, run.lifecycle, run.created_at, run.terminal_at,
    EXISTS (
      SELECT 1 FROM agent_run_steps AS step
      WHERE step.run_id = run.run_id AND step.lifecycle = 'awaiting_confirmation'
    ) AS needs_approval,
    EXISTS (
      SELECT 1 FROM agent_run_steps AS step
      WHERE step.run_id = run.run_id AND step.tool_name = 'ask_question' AND step.lifecycle IN ('pending', 'running')
    ) AS is_asking
  FROM (
    SELECT project_id, chat_id FROM local_chat_activity UNION SELECT project_id, chat_id FROM agent_runs
  ) AS chat
  LEFT JOIN local_chat_activity AS activity
    ON activity.project_id = chat.project_id AND activity.chat_id = chat.chat_id
  LEFT JOIN agent_runs AS run ON run.run_id = (
    SELECT latest.run_id FROM agent_runs AS latest
    WHERE latest.project_id = chat.project_id AND latest.chat_id = chat.chat_id
    ORDER BY latest.created_at DESC, latest.run_id DESC LIMIT 1
  )`;

interface RecordChatUserMessageInput {
  readonly projectId: string;
  readonly chatId: string;
  readonly messageId: string;
  /** As `textSnippet` makes it. */
  readonly snippet: string;
  /**
   * Used only when no run on the message is stored.
   */
  readonly at: number;
}

/** The same message may be reported again; its time and its text stay those of the first report. */
export function recordChatUserMessage(
  store: LocalProjectStore,
  { projectId, chatId, messageId, snippet, at }: RecordChatUserMessageInput,
): ChatActivityRecord {
  // The WHERE clause turns a repeated message id into no change. It needs IS NOT, since a row made
  // by a visit has a null message id: a comparison with <> would give null there and the first
  // message would be lost. The visit time isn't among the updated columns, so it survives.
  statement(
    store,
    `INSERT INTO local_chat_activity (
       project_id, chat_id, last_user_message_id, last_user_message_at, last_user_message_snippet
     ) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (project_id, chat_id) DO UPDATE SET
       last_user_message_id = excluded.last_user_message_id,
       last_user_message_at = excluded.last_user_message_at,
       last_user_message_snippet = excluded.last_user_message_snippet
     WHERE last_user_message_id IS NOT excluded.last_user_message_id`,
  ).run(projectId, chatId, messageId, runStartOf(store, { projectId, chatId, messageId }) ?? at, snippet || null);
  // Reading back also serves a repeated message, for which the upsert wrote nothing: the caller
  // gets the record of the first report.
  return requireChatActivity(store, projectId, chatId, "Failed to record chat activity");
}

interface MarkChatViewedInput {
  readonly projectId: string;
  readonly chatId: string;
  readonly at: number;
}

export function markChatViewed(
  store: LocalProjectStore,
  { projectId, chatId, at }: MarkChatViewedInput,
): ChatActivityRecord {
  // The given time replaces the stored one even if it is earlier. The message columns aren't
  // touched.
  statement(
    store,
    `INSERT INTO local_chat_activity (project_id, chat_id, last_viewed_at) VALUES (?, ?, ?)
     ON CONFLICT (project_id, chat_id) DO UPDATE SET last_viewed_at = excluded.last_viewed_at`,
  ).run(projectId, chatId, at);
  return requireChatActivity(store, projectId, chatId, "Failed to mark chat viewed");
}

/** The agent's runs stay. */
export function deleteChatActivity(store: LocalProjectStore, projectId: string, chatId: string): void {
  statement(store, "DELETE FROM local_chat_activity WHERE project_id = ? AND chat_id = ?").run(projectId, chatId);
}

export function deleteProjectChatActivity(store: LocalProjectStore, projectId: string): void {
  statement(store, "DELETE FROM local_chat_activity WHERE project_id = ?").run(projectId);
}

type UserMessageKey = Pick<RecordChatUserMessageInput, "projectId" | "chatId" | "messageId">;

/** The agent starts on a message when it is sent, so this is when that was; null without a run. */
export function runStartOf(store: LocalProjectStore, { projectId, chatId, messageId }: UserMessageKey): number | null {
  // MAX gives one row even when no run matches, with null in it. With several runs on the same
  // message the last start counts, so 80 and 90 give 90.
  const query = statement<{ started_at: number | null }>(
    store,
    `SELECT MAX(created_at) AS started_at FROM agent_runs
     WHERE project_id = ? AND chat_id = ? AND user_message_id = ?`,
  );
  return query.get(projectId, chatId, messageId)?.started_at ?? null;
}

/**
 * Callers have just written the chat's row, so finding none is an error, and the failure text says
 * which write it followed.
 */
function requireChatActivity(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
  failure: string,
): ChatActivityRecord {
  const query = statement<ChatActivityRow>(
    store,
    `${CHAT_ACTIVITY_SQL} WHERE chat.project_id = ? AND chat.chat_id = ?`,
  );
  const row = query.get(projectId, chatId);
  if (!row) throw new Error(`${failure}: ${chatId}`);
  return rowToChatActivity(row);
}
