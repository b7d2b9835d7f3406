import type { ChatCommandRecord, ChatMetadata } from "@corvane/agent";
import { describeApiError, getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import type { ProjectChat } from "@corvane/page/project/catalog";
import { belongsToSignedInUser, getCatalogProject } from "@corvane/page/project/core";
import {
  confirmChatCommand,
  enqueueChatDeleteCommand,
  enqueueChatPinCommand,
  enqueueChatRenameCommand,
  listPendingChatCommands,
} from "./localChatClient.ts";

// A change to a chat of the hosted service is written down here first, so that it survives being offline.

/** How such a change ended. Whatever the service did, it holds on this device. */
type ChatChangeOutcome = { readonly localPersisted: true; readonly commandId: string } & (
  | { readonly remoteOutcome: "updated" | "deleted" }
  | { readonly remoteOutcome: "pending"; readonly warning: string }
);

export interface ChatRetrySummary {
  readonly attempted: number;
  readonly completed: number;
  readonly stillPending: number;
}

const WARNINGS = {
  rename: "Chat renamed locally; cloud update will retry when you are back online.",
  pin: "Chat pin updated locally; cloud update will retry when you are back online.",
  delete: "Chat deleted locally; cloud delete will retry when you are back online.",
} as const;

interface ChatKey {
  readonly projectId: string;
  readonly chatId: string;
}

export async function renameChatWithCommand(chat: ChatKey, title: string | null): Promise<ChatChangeOutcome> {
  const command = await enqueueChatRenameCommand({ ...chat, title });
  return sendCommand(command, () => getAgentApiService().updateChat(chat.chatId, { title }));
}

/** The service gets the chat's whole metadata. */
export async function pinChatWithCommand(chat: ChatKey, metadata: ChatMetadata): Promise<ChatChangeOutcome> {
  const command = await enqueueChatPinCommand({ ...chat, pinned: metadata.pinned === true });
  return sendCommand(command, () => getAgentApiService().updateChat(chat.chatId, { metadata }));
}

/** The chat can go from the page as soon as the command is stored. */
export async function deleteChatWithCommand(chat: ChatKey, onStored: () => void): Promise<ChatChangeOutcome> {
  const command = await enqueueChatDeleteCommand(chat);
  onStored();
  return sendCommand(command, () => getAgentApiService().deleteChat(chat.chatId));
}

/** A newer command may have taken this one's place while it was sent: that one still has to go. */
export async function sendCommand(
  { commandId, commandType, updatedAt }: ChatCommandRecord,
  send: () => Promise<void>,
): Promise<ChatChangeOutcome> {
  try {
    await send().catch(ignoreMissingChat);
    await confirmChatCommand(commandId, updatedAt);
    const remoteOutcome = commandType === "delete" ? "deleted" : "updated";
    return { localPersisted: true, commandId, remoteOutcome };
  } catch (error) {
    pageLogger.debug("[ChatSlice] A chat command waits for the hosted service", commandType, error);
    return { localPersisted: true, commandId, remoteOutcome: "pending", warning: WARNINGS[commandType] };
  }
}

/** A chat that was deleted on another device needs nothing any more. */
function ignoreMissingChat(error: unknown): void {
  if (describeApiError(error).status !== 404) throw error;
}

/** Sends what waits, the oldest change first. What fails stays for the next time. */
export async function retryChatCommands(projectId?: string): Promise<ChatRetrySummary> {
  const commands = effectiveCommands(await listOwnPendingCommands(projectId));
  let completed = 0;
  for (const command of commands.toSorted((one, other) => one.updatedAt - other.updatedAt)) {
    const { remoteOutcome } = await sendCommand(command, () => sendToService(command));
    if (remoteOutcome !== "pending") completed += 1;
  }
  return { attempted: commands.length, completed, stillPending: commands.length - completed };
}

/** Another user of this device sends their own: to this one, the service would say that their chats don't exist. */
export async function listOwnPendingCommands(projectId?: string): Promise<readonly ChatCommandRecord[]> {
  const commands = await listPendingChatCommands(projectId ? { projectId } : undefined);
  const own = new Set<string>();
  for (const id of new Set(commands.map((command) => command.projectId))) {
    const entry = await getCatalogProject(id);
    if (!entry || belongsToSignedInUser(entry)) own.add(id);
  }
  return commands.filter((command) => own.has(command.projectId));
}

function sendToService(command: ChatCommandRecord): Promise<void> {
  const service = getAgentApiService();
  switch (command.commandType) {
    case "rename":
      return service.updateChat(command.chatId, { title: command.payload.title });
    case "pin":
      return service.updateChat(command.chatId, { metadata: { pinned: command.payload.pinned } });
    case "delete":
      return deleteUnlessUsedSince(command);
  }
}

/** What was written in the chat on another device after it was deleted here would be gone for good. */
async function deleteUnlessUsedSince({ chatId, updatedAt: deletedAt }: ChatCommandRecord): Promise<void> {
  const service = getAgentApiService();
  const chat = await service.getChat(chatId);
  if (Date.parse(chat.updatedAt) <= deletedAt) await service.deleteChat(chatId);
}

/** Nothing else counts for a chat that is to be deleted. */
function effectiveCommands(commands: readonly ChatCommandRecord[]): ChatCommandRecord[] {
  const deleted = pendingDeleteChatIds(commands);
  return commands.filter(({ commandType, chatId }) => commandType === "delete" || !deleted.has(chatId));
}

export const pendingDeleteChatIds = (commands: readonly ChatCommandRecord[]): ReadonlySet<string> =>
  new Set(commands.filter(({ commandType }) => commandType === "delete").map(({ chatId }) => chatId));

/** The chats as the user has changed them, whether the service knows it or not. */
export async function applyPendingChatCommands<Chat extends ProjectChat>(
  projectId: string,
  chats: readonly Chat[],
): Promise<readonly Chat[]> {
  try {
    const commands = await listPendingChatCommands({ projectId });
    const deleted = pendingDeleteChatIds(commands);
    return chats
      .filter(({ id }) => !deleted.has(id))
      .map((chat) => commands.filter(({ chatId }) => chatId === chat.id).reduce(withCommand, chat));
  } catch (error) {
    pageLogger.warn("[ChatSlice] Failed to load pending chat commands", error);
    return chats;
  }
}

function withCommand<Chat extends ProjectChat>(chat: Chat, command: ChatCommandRecord): Chat {
  switch (command.commandType) {
    case "rename":
      return { ...chat, title: command.payload.title };
    case "pin":
      return { ...chat, metadata: { ...chat.metadata, pinned: command.payload.pinned } };
    default:
      return chat;
  }
}

/** What a chat's update may change. */
export interface ChatPatch {
  readonly title?: string | null;
  readonly metadata?: ChatMetadata;
}

export const isRenameOnlyPatch = (patch: ChatPatch): patch is { readonly title: string | null } =>
  patch.title !== undefined && patch.metadata === undefined;

export function isPinOnlyPatch({ title, metadata }: ChatPatch, current: ChatMetadata = {}): boolean {
  if (title !== undefined || typeof metadata?.pinned !== "boolean") return false;
  return Object.entries(metadata).every(([key, value]) => key === "pinned" || value === current[key]);
}

/** By project, for the notice of what still waits for the hosted service. */
export function countPendingCommandsByProject(commands: readonly ChatCommandRecord[]): ReadonlyMap<string, number> {
  const pending = commands.filter(({ state }) => state === "pending");
  const byProject = Map.groupBy(pending, ({ projectId }) => projectId);
  return new Map([...byProject].map(([projectId, own]) => [projectId, own.length]));
}
