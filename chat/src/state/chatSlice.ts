/*
 * Keeps the chat lists by project, the open chat and the composer's drafts in one store slice. A
 * change takes one of three ways: a chat kept on this device goes to the local client, one behind
 * the local project bridge can go through a stored command, and the rest goes straight to the
 * hosted service. Newly read lists pass through storeChats, which updates the map, the open
 * project's list and the catalog together. Much can change during an await, so several actions
 * check afterwards that the project is still open or look the chat up again.
 */
import { chatDeleteCommandId, readLastUserMessage } from "@corvane/agent";
import { getAgentApiService } from "@corvane/page/api";
import { shellStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { type ProjectChat, type ProjectChats, projectChatsPort } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge } from "@corvane/page/project/core";
import { catalogStore, sessionStore } from "@corvane/page/session";
import { defineStoreSlice } from "@corvane/page/store";
import type { ChatMessage } from "../session/chatMessage.ts";
import { chatActivityStore } from "./chatActivitySlice.ts";
import { releaseChatAttachmentHolds } from "./chatAttachmentsClient.ts";
import {
  type ChatPatch,
  type ChatRetrySummary,
  deleteChatWithCommand,
  isPinOnlyPatch,
  isRenameOnlyPatch,
  listOwnPendingCommands,
  pendingDeleteChatIds,
  pinChatWithCommand,
  renameChatWithCommand,
  retryChatCommands,
} from "./chatCommands.ts";
import { uniqueChats, withChatPatched, withoutChat } from "./chatLists.ts";
import { isLocalChat, isUnpublishedProject, listProjectChats } from "./chatRouting.ts";
import { composerAttachmentsStore } from "./composerAttachmentsSlice.ts";
import { type ComposerDraftActions, type ComposerDrafts, composerDraftActions, NO_DRAFTS } from "./composerDrafts.ts";
import {
  confirmChatCommand,
  createLocalChat,
  deleteLocalChat,
  listLocalChats,
  listPendingChatCommands,
  loadLocalChatMessages,
  saveLocalChatMessages,
  updateLocalChat,
} from "./localChatClient.ts";
import { keepUnsentTexts } from "./unsentTexts.ts";

interface LoadChatsOptions {
  /** Also when the chats are known. */
  readonly force?: boolean;
  /** Unless it is false, what waits for the hosted service is sent first. */
  readonly retryPendingCommands?: boolean;
}

/** The chats of all projects. An action without a project means the open one. */
interface ChatState extends ComposerDrafts, ComposerDraftActions, ProjectChats {
  /**
   * Shared by the actions on single chats and by loadChats. loadChatsForProject leaves it alone
   * and marks its project in loadingChatsByProjectId instead.
   */
  chatLoading: boolean;
  /**
   * The open project's list. It can be filled while chatsByProjectId has no entry for that
   * project, which then still counts as not loaded.
   */
  availableChats: readonly ProjectChat[];
  currentChatId: string | null;
  /**
   * A missing entry means not loaded, an empty array means loaded and without chats.
   * loadChatsForProject depends on that difference.
   */
  chatsByProjectId: ReadonlyMap<string, readonly ProjectChat[]>;
  loadingChatsByProjectId: ReadonlyMap<string, boolean>;

  /** Never fails: what can't be loaded stays as it is known. */
  loadChatsForProject(projectId: string, options?: LoadChatsOptions): Promise<readonly ProjectChat[]>;
  /** Lists the open project's chats again as other devices have left them, while the user goes on. */
  takeInChats(projectId: string): Promise<void>;
  deleteChat(chatId: string, projectId?: string): Promise<void>;
  updateChat(chatId: string, patch: ChatPatch, projectId?: string): Promise<void>;
  /** Of one project, or of all. */
  retryPendingChatCommands(projectId?: string): Promise<ChatRetrySummary>;
  /** A chat whose messages can't be read must not count as empty: the next save would replace them. */
  loadChatMessages(chatId: string): Promise<ChatMessage[]>;
  /** All messages of the chat. */
  saveChatMessages(chatId: string, messages: readonly ChatMessage[]): Promise<void>;
  /** From now on the chat is kept on this device: the hosted service has it no more. Its messages are still to be saved. */
  keepChatHere(chatId: string): Promise<void>;
}

const openProjectId = (): string => sessionStore.getState().projectId;

/**
 * The default stands in for undefined only: an empty id that a caller passes throws, and does not
 * fall back to the open project.
 */
function requireProject(projectId = openProjectId()): string {
  if (!projectId) throw new Error("No project selected");
  return projectId;
}

export const { slice: chatSlice, store: chatStore } = defineStoreSlice<ChatState>(
  "chat",
  (set, get) => {
    const drafts = composerDraftActions(get, set);
    // For the open project the visible list stands in until its own entry exists; another project
    // that isn't loaded gives an empty list.
    const chatsOf = (projectId: string): readonly ProjectChat[] =>
      get().chatsByProjectId.get(projectId) ?? (projectId === openProjectId() ? get().availableChats : []);
    // The open list is searched first, so its record wins when the map holds the same id too.
    const findChat = (chatId: string): ProjectChat | undefined =>
      [get().availableChats, ...get().chatsByProjectId.values()].flat().find(({ id }) => id === chatId);

    /** As it was listed last: the hosted service lists no chats of a project that was deleted. */
    let lastOpenChat: ProjectChat | undefined;

    function storeChats(projectId: string, chats: readonly ProjectChat[]): void {
      // Must come before the set below: the new list may no longer hold the open chat, and
      // keepChatHere needs its title, metadata and project then.
      lastOpenChat = findChat(get().currentChatId ?? "") ?? lastOpenChat;
      set(({ chatsByProjectId }) => ({
        chatsByProjectId: new Map(chatsByProjectId).set(projectId, chats),
        ...(projectId === openProjectId() && { availableChats: chats }),
      }));
      catalogStore.getState().setProjectChats(projectId, chats);
    }

    /** Chats that haven't been loaded stay so: a list that lacks some of them would count as all there are. */
    function changeKnownChats(projectId: string, changed: readonly ProjectChat[]): void {
      // A project that is neither loaded nor open gets no list at all from this.
      if (get().chatsByProjectId.has(projectId)) storeChats(projectId, changed);
      else if (projectId === openProjectId()) set({ availableChats: changed });
    }

    const patchChat = (projectId: string, chatId: string, patch: Partial<ProjectChat>) =>
      changeKnownChats(projectId, withChatPatched(chatsOf(projectId), chatId, patch));

    // The list is shortened first, because the last line picks the next chat from it. With b open
    // in [b, a, c], a is shown; with b alone, no chat is.
    function removeChat(projectId: string, chatId: string): void {
      changeKnownChats(projectId, withoutChat(chatsOf(projectId), chatId));
      drafts.invalidateComposerDraft(chatId);
      composerAttachmentsStore.getState().forgetChatAttachments(chatId);
      if (get().currentChatId === chatId) showChat(chatsOf(projectId)[0]?.id ?? null);
    }

    // What was written before there was a chat is handed to the chat that is shown now. With null,
    // both the message and the draft go on waiting.
    function showChat(chatId: string | null): void {
      const { draftBeforeChat, messageBeforeChat, composerDraftsByChatId } = get();
      // A message written in another project stays where it is and is not queued here.
      if (chatId && messageBeforeChat?.projectId === openProjectId()) {
        const waiting = get().queuedFollowUpByChatId.get(chatId);
        // The order of the spreads decides: defaults first, then the follow-up already waiting,
        // then the earlier message, and last the new id and the joined text. Waiting "Add drums"
        // and earlier "Then bass" become one follow-up with a blank line between them; with
        // nothing waiting, the filter drops the undefined part and the text is "Then bass" alone.
        drafts.setQueuedFollowUp(chatId, {
          attachments: [],
          delivery: "queue",
          queuedAt: Date.now(),
          ...waiting,
          ...messageBeforeChat,
          id: crypto.randomUUID(),
          text: [waiting?.text, messageBeforeChat.text].filter(Boolean).join("\n\n"),
        });
        // Without this the next chat shown would get the same message again.
        set({ messageBeforeChat: null });
      }
      if (chatId && draftBeforeChat) {
        // The chat's own draft stays in front and the earlier text is added below it.
        const draft = composerDraftsByChatId.get(chatId);
        drafts.setComposerDraft(chatId, draft ? `${draft}\n\n${draftBeforeChat}` : draftBeforeChat);
        set({ draftBeforeChat: "" });
      }
      set({ currentChatId: chatId });
    }

    /** What was done is done, also when the list can't be read again after it. */
    async function refreshChats(projectId: string, changed: readonly ProjectChat[]): Promise<void> {
      try {
        storeChats(projectId, await listProjectChats(projectId));
      } catch (error) {
        pageLogger.warn("[ChatSlice] The chat list could not be read again", error);
        // The fallback is the list that the caller worked out. It goes through changeKnownChats,
        // so a project that was never loaded doesn't pass for loaded.
        changeKnownChats(projectId, changed);
      }
    }

    /** Without the hosted service: what was loaded before, or at least what is on this device. */
    async function showKnownChats(projectId: string): Promise<void> {
      // A failed read of this device counts as no chats, so the fallback itself doesn't fail on
      // it.
      const known = get().chatsByProjectId.get(projectId) ?? (await listLocalChats(projectId).catch(() => []));
      // Fills only an empty list of a project that is still open. The map stays untouched, so a
      // later loadChatsForProject still reads the real list.
      if (projectId === openProjectId() && get().availableChats.length === 0) set({ availableChats: known });
    }

    async function whileLoading<Result>(action: string, run: () => Promise<Result>): Promise<Result> {
      set({ chatLoading: true });
      try {
        // The await is needed: with a bare return the catch would miss a rejection, and the flag
        // would drop before the work is done.
        return await run();
      } catch (error) {
        pageLogger.error(`[ChatSlice] ${action} failed:`, error);
        throw error;
      } finally {
        set({ chatLoading: false });
      }
    }

    async function sendWaitingCommands(projectId: string): Promise<void> {
      if (await isUnpublishedProject(projectId)) return;
      // A failed retry is only logged, so that the callers still go on to read the list.
      await retryChatCommands(projectId).catch((error) =>
        pageLogger.warn("[ChatSlice] Pending chat command retry failed", error),
      );
    }

    /** The service may not list the chat yet that the user has before them. */
    async function withCurrentChat(
      projectId: string,
      chats: readonly ProjectChat[],
      current: ProjectChat | string | null,
    ): Promise<readonly ProjectChat[]> {
      // A bare id stands for an open chat that the visible list doesn't hold.
      const chatId = typeof current === "string" ? current : current?.id;
      if (!current || !chatId || chats.some(({ id }) => id === chatId)) return chats;
      if (await isUnpublishedProject(projectId)) return chats;
      // A chat whose delete is still waiting would otherwise come back into the list.
      if ((await pendingDeletes(projectId)).has(chatId)) return chats;
      // A record of this project is used without asking the service. A bare id, or a record of
      // another project, is looked up, and a failed lookup leaves the list as it was read.
      const isOwn = typeof current !== "string" && current.projectId === projectId;
      // As it is by now: it may have been kept on this device since the lists were read.
      const chat = isOwn
        ? (findChat(chatId) ?? current)
        : await getAgentApiService()
            .getChat(chatId)
            .catch(() => null);
      // The project is compared again because the looked-up chat may belong elsewhere. For a list
      // [b, c] and the open chat a, uniqueChats gets [a, b, c].
      return chat?.projectId === projectId ? uniqueChats([chat, ...chats]) : chats;
    }

    const currentChat = (): ProjectChat | string | null => {
      const { availableChats, currentChatId } = get();
      return availableChats.find(({ id }) => id === currentChatId) ?? currentChatId;
    };

    async function listOpenChats(projectId: string, current: ProjectChat | string | null): Promise<void> {
      // Kept to be compared by identity after the awaits. That works only as long as lists are
      // replaced and not edited in place.
      const known = chatsOf(projectId);
      const chats = await withCurrentChat(projectId, await listProjectChats(projectId), current);
      // The user has moved to another project meanwhile, so the result is dropped.
      if (projectId !== openProjectId()) return;
      // What was begun, named or deleted here meanwhile may not be in this list.
      if (chatsOf(projectId) !== known) return listOpenChats(projectId, currentChat());
      storeChats(
        projectId,
        chats.filter((chat) => chat.id && chat.projectId === projectId),
      );
    }

    return {
      ...NO_DRAFTS,
      ...drafts,
      chatLoading: false,
      availableChats: [],
      currentChatId: null,
      chatsByProjectId: new Map(),
      loadingChatsByProjectId: new Map(),

      async loadChatsForProject(projectId, { force = false, retryPendingCommands = true } = {}) {
        const known = get().chatsByProjectId.get(projectId);
        // A call during a running load doesn't wait for it, even with force: it gets the known
        // list, or an empty one.
        if ((known && !force) || get().loadingChatsByProjectId.get(projectId)) return known ?? [];
        const setLoading = (isLoading: boolean) =>
          set(({ loadingChatsByProjectId }) => ({
            loadingChatsByProjectId: new Map(loadingChatsByProjectId).set(projectId, isLoading),
          }));
        setLoading(true);
        try {
          if (retryPendingCommands) await sendWaitingCommands(projectId);
          const chats = await listProjectChats(projectId);
          storeChats(projectId, chats);
          return chats;
        } catch (error) {
          pageLogger.error("[ChatSlice] loadChatsForProject failed:", error);
          // Read from the map again, since the list may have changed while this load was waiting.
          return get().chatsByProjectId.get(projectId) ?? [];
        } finally {
          setLoading(false);
        }
      },

      // Neither sends waiting commands nor sets chatLoading, which sets it apart from loadChats.
      async takeInChats(projectId) {
        try {
          await listOpenChats(projectId, currentChat());
        } catch (error) {
          pageLogger.warn("[ChatSlice] What was done to the chats elsewhere could not be read", error);
        }
      },

      async loadChats(projectId) {
        // Taken before the first await, so that the chat open at the start can be put back if the
        // service doesn't list it.
        const current = currentChat();
        set({ chatLoading: true });
        try {
          await sendWaitingCommands(projectId);
          await listOpenChats(projectId, current);
        } catch (error) {
          pageLogger.error("[ChatSlice] loadChats failed:", error);
          await showKnownChats(projectId);
        }
        set({ chatLoading: false });
      },

      // With null the chat is only closed; the panel and the composer's focus stay as they are.
      switchChat(chatId) {
        showChat(chatId);
        if (!chatId) return;
        openWorkspacePanel();
        shellStore.getState().clearEmptyComposerFocus();
      },

      // The map is kept, so projects loaded before stay known.
      resetActiveChats: () => set({ availableChats: [], currentChatId: null }),

      // The one chat counts as the project's whole loaded list: loadChatsForProject then returns
      // it without reading, unless forced. The visible list is set without a check, so the project
      // should be the open one.
      adoptBootstrappedChat: (projectId, chat) =>
        set(({ chatsByProjectId }) => ({
          availableChats: [chat],
          chatsByProjectId: new Map(chatsByProjectId).set(projectId, [chat]),
        })),

      createChat: (title, givenId) =>
        whileLoading("createChat", async () => {
          const projectId = requireProject(givenId);
          // The new chat is shown only if its project was open at the start and still is at the
          // end; otherwise it is just listed and returned.
          const wasOpen = projectId === openProjectId();
          const chat: ProjectChat = (await isUnpublishedProject(projectId))
            ? await createLocalChat({ projectId, title })
            : await getAgentApiService().createChat({ projectId, title });
          await refreshChats(projectId, uniqueChats([chat, ...chatsOf(projectId)]));
          if (wasOpen && projectId === openProjectId()) {
            showChat(chat.id);
            openWorkspacePanel();
          }
          return chat;
        }),

      deleteChat: (chatId, givenId) =>
        whileLoading("deleteChat", async () => {
          const projectId = requireProject(givenId);
          const activity = chatActivityStore.getState();
          if (await isLocalChat(projectId, chatId, findChat(chatId))) {
            // An unpublished project has nothing to delete at the hosted service, so no command is
            // noted for it.
            const enqueueCloudDelete = !(await isUnpublishedProject(projectId));
            await deleteLocalChat(projectId, chatId, { enqueueCloudDelete });
            await activity.forgetChat(projectId, chatId);
            removeChat(projectId, chatId);
            if (enqueueCloudDelete) await tryCloudDelete(chatId);
          } else if (hasLocalProjectBridge()) {
            // The removal is passed as a callback, which leaves its moment to
            // deleteChatWithCommand.
            await deleteChatWithCommand({ projectId, chatId }, () => removeChat(projectId, chatId));
            await activity.forgetChat(projectId, chatId);
            await releaseChatAttachmentHolds(projectId, chatId);
          } else {
            // The service goes first here: if it refuses, the error leaves the lists and the draft
            // untouched.
            await getAgentApiService().deleteChat(chatId);
            await activity.forgetChat(projectId, chatId);
            removeChat(projectId, chatId);
            // By now chatsOf lacks the chat, so the fallback list doesn't bring it back.
            await refreshChats(projectId, chatsOf(projectId));
          }
        }),

      async updateChat(chatId, patch, givenId) {
        try {
          const projectId = requireProject(givenId);
          const chat = findChat(chatId);
          if (await isLocalChat(projectId, chatId, chat)) {
            patchChat(projectId, chatId, await updateLocalChat({ projectId, chatId, ...definedFields(patch) }));
            return;
          }
          if (hasLocalProjectBridge()) {
            // A change to a chat that waits for its delete is dropped, and the caller sees no
            // error.
            if ((await pendingDeletes(projectId)).has(chatId)) return;
            if (isRenameOnlyPatch(patch)) {
              // The list changes before the command is sent, so the new title shows without a
              // wait. Pinning below does the same.
              patchChat(projectId, chatId, { title: patch.title });
              await renameChatWithCommand({ projectId, chatId }, patch.title);
              return;
            }
            if (isPinOnlyPatch(patch, chat?.metadata)) {
              // Keys of the patch win and the others stay: { a: 1, b: 2 } with { b: 3 } gives { a:
              // 1, b: 3 }.
              const metadata = { ...chat?.metadata, ...patch.metadata };
              patchChat(projectId, chatId, { metadata });
              await pinChatWithCommand({ projectId, chatId }, metadata);
              return;
            }
          }
          // Reached without the bridge, or by a patch that is neither a pure rename nor a pure
          // pin.
          set({ chatLoading: true });
          await getAgentApiService().updateChat(chatId, patch);
          // The service gets the patch as given, while the list needs the merged metadata, or the
          // keys that the patch leaves out would vanish from it.
          const metadata = patch.metadata && { metadata: { ...chat?.metadata, ...patch.metadata } };
          await refreshChats(projectId, withChatPatched(chatsOf(projectId), chatId, { ...patch, ...metadata }));
          set({ chatLoading: false });
        } catch (error) {
          pageLogger.error("[ChatSlice] updateChat failed:", error);
          set({ chatLoading: false });
          throw error;
        }
      },

      async retryPendingChatCommands(projectId) {
        try {
          // Read before the retry, because a command that was sent may not be listed as pending
          // afterwards. Commands of projects p, p and q lead to one new list each for p and q.
          const commands = await listOwnPendingCommands(projectId);
          const summary = await retryChatCommands(projectId);
          await Promise.all(
            [...new Set(commands.map((command) => command.projectId))].map(async (id) => {
              if (!(await isUnpublishedProject(id))) storeChats(id, await listProjectChats(id));
            }),
          );
          return summary;
        } catch (error) {
          pageLogger.error("[ChatSlice] Explicit pending chat command retry failed", error);
          throw error;
        }
      },

      loadChatMessages: (chatId) =>
        whileLoading("loadChatMessages", async () => {
          // A chat that no list holds is taken to be in the open project.
          const projectId = findChat(chatId)?.projectId ?? openProjectId();
          if (!chatId || !projectId) return [];
          const { messages } = (await isLocalChat(projectId, chatId, findChat(chatId)))
            ? await loadLocalChatMessages(projectId, chatId)
            : await getAgentApiService().loadChatMessages(chatId);
          return [...messages] as ChatMessage[];
        }),

      async saveChatMessages(chatId, messages) {
        if (!chatId) return;
        const projectId = findChat(chatId)?.projectId ?? openProjectId();
        // Losing messages silently would be worse than failing, so a missing project throws, while
        // an empty chat id is merely ignored.
        if (!projectId) throw new Error("No project for chat");
        if (await isLocalChat(projectId, chatId, findChat(chatId))) {
          await saveLocalChatMessages({ projectId, chatId, messages: [...messages] });
        } else {
          await getAgentApiService().saveChatMessages(chatId, messages);
        }
        // Comes after the save, so a save that fails records no activity. A failure in here is
        // logged and doesn't undo the save for the caller.
        await recordActivity(projectId, chatId, messages);
      },

      async keepChatHere(chatId) {
        // The lists may have lost the chat already, so the record remembered by storeChats stands
        // in if it has the same id.
        const chat = findChat(chatId) ?? (lastOpenChat?.id === chatId ? lastOpenChat : undefined);
        const projectId = requireProject(chat?.projectId);
        if (await isLocalChat(projectId, chatId, chat)) return;
        // The storage key comes last to override an earlier value; the rest of the metadata is
        // kept.
        const metadata = { ...chat?.metadata, storage: "local" };
        // Passing the chat's id keeps it the same chat, so messages saved next under that id
        // belong to it.
        const kept = await createLocalChat({ projectId, chatId, title: chat?.title ?? null, metadata });
        changeKnownChats(projectId, uniqueChats([kept, ...chatsOf(projectId)]));
      },
    };
  },
  { connect },
);

/**
 * Both bindings last as long as the connection: the returned function ends them together.
 */
function connect(): () => void {
  const forget = keepUnsentTexts(chatStore);
  const unbind = projectChatsPort.bind(chatStore);
  return () => {
    forget();
    unbind();
  };
}

function openWorkspacePanel(): void {
  const { setRightPanelOpen, setRightPanelTab } = shellStore.getState();
  setRightPanelOpen(true);
  setRightPanelTab("workspace");
}

async function pendingDeletes(projectId: string): Promise<ReadonlySet<string>> {
  try {
    return pendingDeleteChatIds(await listPendingChatCommands({ projectId }));
  } catch (error) {
    pageLogger.warn("[ChatSlice] Failed to load pending delete commands", error);
    // When the commands can't be read, no chat counts as deleted and the caller goes on.
    return new Set();
  }
}

/** The store has noted the delete together with the chat's removal; when this fails, a later retry sends it. */
async function tryCloudDelete(chatId: string): Promise<void> {
  try {
    await getAgentApiService().deleteChat(chatId);
    // Confirmed only after the service has deleted the chat; if that call throws, the command
    // stays pending.
    await confirmChatCommand(chatDeleteCommandId(chatId));
  } catch (error) {
    pageLogger.debug("[ChatSlice] A chat's cloud delete waits for the hosted service", error);
  }
}

async function recordActivity(projectId: string, chatId: string, messages: readonly ChatMessage[]): Promise<void> {
  const last = readLastUserMessage(messages);
  if (!last) return;
  const { id: messageId, snippet } = last;
  try {
    // The time is that of the save, not of the message.
    await chatActivityStore.getState().recordUserMessage({ projectId, chatId, messageId, snippet, at: Date.now() });
  } catch (error) {
    pageLogger.warn("[ChatSlice] Failed to record chat activity:", error);
  }
}

/**
 * Leaves out keys that are undefined but keeps null: { title: undefined, metadata: m } becomes {
 * metadata: m }.
 */
const definedFields = ({ title, metadata }: ChatPatch): ChatPatch => ({
  ...(title !== undefined && { title }),
  ...(metadata !== undefined && { metadata }),
});
