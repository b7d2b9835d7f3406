import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import type { AgentRunLifecycle } from "./agentRuns.ts";
import type { EdgeInput } from "./argumentRules.ts";
import { LAST_USER_MESSAGE_SNIPPET_LIMIT } from "./lastUserMessage.ts";

/** When a chat was last written in and looked at, and how its latest agent run is doing. */
export interface ChatActivityRecord {
  readonly projectId: string;
  readonly chatId: string;
  readonly lastUserMessageId: string | null;
  readonly lastUserMessageAt: number | null;
  readonly lastUserMessageSnippet: string | null;
  readonly lastViewedAt: number | null;
  readonly latestRun: ChatLatestRun | null;
}

export interface ChatLatestRun {
  readonly runId: string;
  /** The message that it answers. */
  readonly userMessageId: string;
  readonly lifecycle: AgentRunLifecycle;
  /** Whether one of its steps waits for the user. */
  readonly needsApproval: boolean;
  /** Whether it has asked the user something and waits for the answer, also over a restart. */
  readonly isAsking: boolean;
  readonly createdAt: number;
  readonly terminalAt: number | null;
}

/** In milliseconds since 1970. */
export const epochSchema = z.int().min(0);

export const recordInput = z.object({
  projectId: idSchema,
  chatId: idSchema,
  messageId: idSchema,
  /** As `textSnippet` makes it. */
  snippet: z
    .string()
    .refine(
      ({ length }) => length <= LAST_USER_MESSAGE_SNIPPET_LIMIT,
      `snippet is longer than ${LAST_USER_MESSAGE_SNIPPET_LIMIT} characters`,
    ),
  at: epochSchema,
});

export const viewedInput = z.object({ projectId: idSchema, chatId: idSchema, at: epochSchema });

export const chatActivityChannels = {
  listChatActivity: channel<[], ChatActivityRecord[]>({
    name: "localproject/list-chat-activity",
    args: z.tuple([]),
  }),
  recordChatUserMessage: channel<[input: EdgeInput<typeof recordInput>], ChatActivityRecord>({
    name: "localproject/record-chat-user-message",
    args: z.tuple([recordInput]),
  }),
  markChatViewed: channel<[input: EdgeInput<typeof viewedInput>], ChatActivityRecord>({
    name: "localproject/mark-chat-viewed",
    args: z.tuple([viewedInput]),
  }),
  deleteChatActivity: channel<[projectId: string, chatId: string], void>({
    name: "localproject/delete-chat-activity",
    args: z.tuple([idSchema, idSchema]),
  }),
};
