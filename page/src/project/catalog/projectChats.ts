import type { ChatMetadata } from "@corvane/agent";
import type { CatalogChat } from "../../session/catalogSlice.ts";
import { defineStorePort } from "../../store/storePort.ts";

/** A chat, wherever it is kept. */
export interface ProjectChat extends CatalogChat {
  readonly metadata?: ChatMetadata;
}

/** What projects and their chats have to do with each other. */
export interface ProjectChats {
  /** The open project's. */
  readonly availableChats: readonly ProjectChat[];
  readonly currentChatId: string | null;
  /** Has a project once its chats have been loaded. */
  readonly chatsByProjectId: ReadonlyMap<string, readonly ProjectChat[]>;
  /** Of the open project. */
  loadChats(projectId: string): Promise<void>;
  loadChatsForProject(projectId: string, options?: { readonly force?: boolean }): Promise<readonly ProjectChat[]>;
  /** In the open project, unless another one is named. */
  createChat(title: string, projectId?: string): Promise<ProjectChat>;
  switchChat(chatId: string | null): void;
  resetActiveChats(): void;
  /** For a project that was made together with its first chat. */
  adoptBootstrappedChat(projectId: string, chat: ProjectChat): void;
}

export const projectChatsPort = defineStorePort<{ getState(): ProjectChats }>("projectChats", "chat/state/chatSlice");

export const projectChats = (): ProjectChats => projectChatsPort.read().getState();
