/*
 * Reloads a project's chat list while the chat in question has no real title yet, and writes it
 * both to the given store and to the page's catalog. It does nothing unless the project is
 * selected, which it checks before and after loading. A failure ends in the debug log.
 */
import { getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { type CatalogChat, catalogStore, sessionStore } from "@corvane/page/session";

/** What the chats' own state holds of them. */
interface ChatLists<Chat extends CatalogChat = CatalogChat> {
  readonly currentChatId: string | null;
  readonly availableChats: readonly Chat[];
  readonly chatsByProjectId: ReadonlyMap<string, readonly Chat[]>;
}

interface ChatListStore {
  getState(): ChatLists;
  setState(change: Partial<Pick<ChatLists, "availableChats" | "chatsByProjectId">>): void;
}

/** Brings in the title that the service has found for a new chat. Nothing waits for it. */
export function defaultRefreshChatList(store: ChatListStore, projectId: string, chatId?: string): void {
  void refresh(store, projectId, chatId).catch((error) =>
    pageLogger.debug("[ChatSession] The chat list was not refreshed:", error),
  );
}

async function refresh(store: ChatListStore, projectId: string, chatId?: string): Promise<void> {
  const isSelected = () => sessionStore.getState().projectId === projectId;
  const wantedId = chatId ?? store.getState().currentChatId;
  if (!isSelected() || !wantedId) return;
  const title = findChat(store.getState(), projectId, wantedId)?.title?.trim();
  // A title like " New Chat " is a placeholder and counts as none; with any other there is nothing
  // to fetch.
  if (title && title.toLowerCase() !== "new chat") return;

  const { chats: loaded }: { readonly chats: readonly CatalogChat[] } = await getAgentApiService().listChats(projectId);
  // The user may have gone to another project during the request, and `availableChats` would then
  // get the wrong project's chats.
  if (!isSelected()) return;
  const known = findChat(store.getState(), projectId, wantedId);
  // A chat known here but absent from the answer is put in front, so that it doesn't vanish from
  // the list.
  const isMissing = known?.projectId === projectId && !loaded.some(({ id }) => id === wantedId);
  const own = (isMissing ? [known, ...loaded] : loaded).filter((chat) => chat.id && chat.projectId === projectId);
  // Keeps the first chat of each id: a, b, a becomes a, b.
  const chats = own.filter(({ id }, index) => own.findIndex((other) => other.id === id) === index);
  store.setState({
    availableChats: chats,
    chatsByProjectId: new Map([...store.getState().chatsByProjectId, [projectId, chats]]),
  });
  catalogStore.getState().setProjectChats(projectId, chats);
}

const findChat = ({ availableChats, chatsByProjectId }: ChatLists, projectId: string, chatId: string) =>
  [...availableChats, ...(chatsByProjectId.get(projectId) ?? [])].find(({ id }) => id === chatId);
