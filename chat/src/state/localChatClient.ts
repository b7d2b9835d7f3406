/*
 * Passes chat operations on to the desktop bridge, which is looked up anew on each call.
 * Operations that change something, and loading a chat's messages, fail without a bridge. Listing
 * chats, getting one chat and listing pending commands answer with an empty result instead, so
 * callers can use them where there is no local store.
 */
import type { LocalProjectBridge } from "@corvane/page/project/core";
import { getLocalProjectBridge, hasLocalProjectBridge } from "@corvane/page/project/core";

// Chats that are kept on this device, and the changes to other chats that wait for the hosted service.

type Store = LocalProjectBridge;

/**
 * Both accessors return the same bridge and differ just in the message of the error they throw.
 */
const chatStore = (): Store => requireBridge("Desktop local chat store is not available");
const commandStore = (): Store => requireBridge("Desktop local chat command store is not available");

function requireBridge(failure: string): Store {
  const bridge = getLocalProjectBridge();
  if (!bridge) throw new Error(failure);
  return bridge;
}

/**
 * Takes each signature from the bridge itself, so a wrapper that no longer fits it fails to
 * compile.
 */
type Call<Name extends keyof Store> = Store[Name];

export const hasLocalChatStore = hasLocalProjectBridge;

/**
 * Being async turns the error for an absent bridge into a rejected promise, so callers handle it
 * like any other failure.
 */
export const createLocalChat: Call<"createLocalChat"> = async (input) => chatStore().createLocalChat(input);
export const updateLocalChat: Call<"updateLocalChat"> = async (input) => chatStore().updateLocalChat(input);
export const deleteLocalChat: Call<"deleteLocalChat"> = async (...args) => chatStore().deleteLocalChat(...args);
export const loadLocalChatMessages: Call<"loadLocalChatMessages"> = async (...args) =>
  chatStore().loadLocalChatMessages(...args);
export const saveLocalChatMessages: Call<"saveLocalChatMessages"> = async (input) =>
  chatStore().saveLocalChatMessages(input);

export const listLocalChats: Call<"listLocalChats"> = async (projectId) =>
  (await getLocalProjectBridge()?.listLocalChats(projectId)) ?? [];
/**
 * Null stands both for an absent bridge and for a chat that the bridge doesn't find.
 */
export const getLocalChat: Call<"getLocalChat"> = async (projectId, chatId) =>
  (await getLocalProjectBridge()?.getLocalChat(projectId, chatId)) ?? null;

export const enqueueChatRenameCommand: Call<"enqueueChatRenameCommand"> = async (input) =>
  commandStore().enqueueChatRenameCommand(input);
export const enqueueChatPinCommand: Call<"enqueueChatPinCommand"> = async (input) =>
  commandStore().enqueueChatPinCommand(input);
export const enqueueChatDeleteCommand: Call<"enqueueChatDeleteCommand"> = async (input) =>
  commandStore().enqueueChatDeleteCommand(input);
export const confirmChatCommand: Call<"confirmChatCommand"> = async (...args) =>
  commandStore().confirmChatCommand(...args);
export const listPendingChatCommands: Call<"listPendingChatCommands"> = async (options) =>
  (await getLocalProjectBridge()?.listPendingChatCommands(options)) ?? [];
