import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import { type EdgeInput, listPendingOptions, metadataSchema } from "./argumentRules.ts";

export type ChatMetadata = Readonly<Record<string, unknown>>;

/** A chat that is kept on this device. */
export interface LocalChat {
  readonly id: string;
  readonly userId: string;
  readonly projectId: string;
  readonly title: string | null;
  readonly metadata?: ChatMetadata;
  /** Times as ISO 8601 texts. */
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** What a message is made of is the chat's own affair. */
export interface LocalChatMessages {
  readonly messages: readonly unknown[];
}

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

// Where a command comes without an id: a chat has one command of each kind, so a newer one takes the older one's place.
export const chatRenameCommandId = (chatId: string) => `rename:${chatId}`;
export const chatPinCommandId = (chatId: string) => `pin:${chatId}`;
export const chatDeleteCommandId = (chatId: string) => `delete:${chatId}`;

export const deleteInput = z.object({ commandId: idSchema.optional(), projectId: idSchema, chatId: idSchema });
export const renameInput = deleteInput.extend({ title: z.string().nullable() });
export const pinInput = deleteInput.extend({ pinned: z.boolean() });

export const deleteLocalChatOptions = z.object({ enqueueCloudDelete: z.boolean().optional() });

export const createChatInput = z.object({
  projectId: idSchema,
  chatId: idSchema.optional(),
  title: z.string().nullish(),
  metadata: metadataSchema.optional(),
  userId: z.string().optional(),
});

export const updateChatInput = z.object({
  projectId: idSchema,
  chatId: idSchema,
  title: z.string().nullish(),
  metadata: metadataSchema.optional(),
});

export const saveMessagesInput = z.object({ projectId: idSchema, chatId: idSchema, messages: z.array(z.unknown()) });

export const chatChannels = {
  enqueueChatRenameCommand: channel<[input: EdgeInput<typeof renameInput>], ChatCommandRecord>({
    name: "localproject/enqueue-chat-rename-command",
    args: z.tuple([renameInput]),
  }),
  enqueueChatPinCommand: channel<[input: EdgeInput<typeof pinInput>], ChatCommandRecord>({
    name: "localproject/enqueue-chat-pin-command",
    args: z.tuple([pinInput]),
  }),
  enqueueChatDeleteCommand: channel<[input: EdgeInput<typeof deleteInput>], ChatCommandRecord>({
    name: "localproject/enqueue-chat-delete-command",
    args: z.tuple([deleteInput]),
  }),
  /** With the `updatedAt` of the command that was sent, one that has taken its place in the meantime stays. */
  confirmChatCommand: channel<[commandId: string, updatedAt?: number], void>({
    name: "localproject/confirm-chat-command",
    args: z.tuple([idSchema, z.number().optional()]),
  }),
  listPendingChatCommands: channel<[options?: EdgeInput<typeof listPendingOptions>], ChatCommandRecord[]>({
    name: "localproject/list-pending-chat-commands",
    args: z.tuple([listPendingOptions.optional()]),
  }),
  createLocalChat: channel<[input: EdgeInput<typeof createChatInput>], LocalChat>({
    name: "localproject/create-local-chat",
    args: z.tuple([createChatInput]),
  }),
  listLocalChats: channel<[projectId: string], LocalChat[]>({
    name: "localproject/list-local-chats",
    args: z.tuple([idSchema]),
  }),
  getLocalChat: channel<[projectId: string, chatId: string], LocalChat | null>({
    name: "localproject/get-local-chat",
    args: z.tuple([idSchema, idSchema]),
  }),
  updateLocalChat: channel<[input: EdgeInput<typeof updateChatInput>], LocalChat>({
    name: "localproject/update-local-chat",
    args: z.tuple([updateChatInput]),
  }),
  deleteLocalChat: channel<
    [projectId: string, chatId: string, options?: EdgeInput<typeof deleteLocalChatOptions>],
    void
  >({
    name: "localproject/delete-local-chat",
    args: z.tuple([idSchema, idSchema, deleteLocalChatOptions.optional()]),
  }),
  loadLocalChatMessages: channel<[projectId: string, chatId: string], LocalChatMessages>({
    name: "localproject/load-local-chat-messages",
    args: z.tuple([idSchema, idSchema]),
  }),
  /** The whole list each time. */
  saveLocalChatMessages: channel<[input: EdgeInput<typeof saveMessagesInput>], void>({
    name: "localproject/save-local-chat-messages",
    args: z.tuple([saveMessagesInput]),
  }),
};
