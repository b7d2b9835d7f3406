import type { ProjectChat } from "@corvane/page/project/catalog";

/** One list with each chat once, the one changed last first. What is on this device wins. */
export const mergeChatLists = (local: readonly ProjectChat[], cloud: readonly ProjectChat[]): readonly ProjectChat[] =>
  uniqueChats([...local, ...cloud]).toSorted((one, other) => timeOf(other) - timeOf(one));

/** The first of those with the same id. */
export function uniqueChats(chats: readonly ProjectChat[]): readonly ProjectChat[] {
  const known = new Set<string>();
  return chats.filter(({ id }) => !known.has(id) && known.add(id));
}

export const withChatPatched = (
  chats: readonly ProjectChat[],
  chatId: string,
  patch: Partial<ProjectChat>,
): readonly ProjectChat[] => chats.map((chat) => (chat.id === chatId ? { ...chat, ...patch } : chat));

export const withoutChat = (chats: readonly ProjectChat[], chatId: string): readonly ProjectChat[] =>
  chats.filter(({ id }) => id !== chatId);

const timeOf = ({ updatedAt }: ProjectChat): number => Date.parse(updatedAt) || 0;
