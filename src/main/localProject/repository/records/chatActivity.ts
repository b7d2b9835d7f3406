/*
 * Converts the joined row of a chat and its latest run into one activity record with the run
 * nested inside. The run's columns are read only when run_id shows that there was a run.
 */
import type { ChatActivityRecord, ChatLatestRun } from "@corvane/agent";

interface ChatColumns {
  readonly project_id: string;
  readonly chat_id: string;
  readonly last_user_message_id: string | null;
  readonly last_user_message_at: number | null;
  readonly last_user_message_snippet: string | null;
  readonly last_viewed_at: number | null;
}

/**
 * The two flags are integers, 0 or 1, and become booleans in latestRunOf.
 */
interface RunColumns {
  readonly run_id: string;
  readonly user_message_id: string;
  readonly lifecycle: ChatLatestRun["lifecycle"];
  readonly needs_approval: 0 | 1;
  readonly is_asking: 0 | 1;
  readonly created_at: number;
  readonly terminal_at: number | null;
}

/** With the columns of the latest run, if there was one. */
export type ChatActivityRow = ChatColumns & (RunColumns | { readonly run_id: null });

/**
 * The null test on run_id also tells the compiler which half of the union it has, so latestRunOf
 * gets a row with all run columns. A chat without a run has latestRun null; the member isn't left
 * out.
 */
export function rowToChatActivity(row: ChatActivityRow): ChatActivityRecord {
  return {
    projectId: row.project_id,
    chatId: row.chat_id,
    lastUserMessageId: row.last_user_message_id,
    lastUserMessageAt: row.last_user_message_at,
    lastUserMessageSnippet: row.last_user_message_snippet,
    lastViewedAt: row.last_viewed_at,
    latestRun: row.run_id === null ? null : latestRunOf(row),
  };
}

function latestRunOf(row: RunColumns): ChatLatestRun {
  return {
    runId: row.run_id,
    userMessageId: row.user_message_id,
    lifecycle: row.lifecycle,
    needsApproval: row.needs_approval === 1,
    isAsking: row.is_asking === 1,
    createdAt: row.created_at,
    terminalAt: row.terminal_at,
  };
}
