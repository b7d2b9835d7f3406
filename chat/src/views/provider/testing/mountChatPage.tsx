/*
 * Mounts a chat view inside the real chat providers on a test page, and prepares a song with
 * stored chats for it. mountChatPage passes the slices, the transport access and the wrapped view
 * to mountTestPage. The wrapper waits for a sign-in, runs the caller's open, and only then renders
 * the providers and the view. openSongWithChats can serve as that open: it writes to the local
 * store first and sets the page's state last.
 */
import { automationRecordingSlice } from "@corvane/editors/automation";
import { editingSlice } from "@corvane/editors/pianoRoll";
import { recordingSlice } from "@corvane/editors/recording";
import { pageBuildSettings } from "@corvane/page/desktop";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { initOpQueueStore, requireLocalProjectBridge } from "@corvane/page/project/core";
import { createProjectSyncCoordinator, syncSlice } from "@corvane/page/project/sync";
import { sessionStore, useAuth } from "@corvane/page/session";
import { mountTestPage, openSong } from "@corvane/page/testing/mount";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { type ReactNode, useEffect, useState } from "react";
import {
  ChatRuntimeProvider,
  chatActivitySlice,
  chatSlice,
  chatStore,
  composerAttachmentsSlice,
} from "../../../state/index.ts";
import { ChatProvider, ProjectSwitchProvider } from "../../index.ts";

interface ChatPage {
  /** What is open when the view comes. */
  readonly open: () => Promise<void>;
  /**
   * Rendered below ChatProvider, so it may use the chat context and the project navigation.
   */
  readonly view: ReactNode;
  readonly probe?: object;
}

/** Shows a view of the chat over the real store and service, with somebody signed in. */
export function mountChatPage({ open, view, probe = {} }: ChatPage): void {
  mountTestPage({
    slices: [
      ...[syncSlice, projectSlice, chatSlice, chatActivitySlice, composerAttachmentsSlice],
      ...[transportSlice, recordingSlice, automationRecordingSlice, editingSlice],
    ],
    transport: { read: transportStore.getState, apply: transportStore.setState },
    startProjectClient() {
      initOpQueueStore();
      createProjectSyncCoordinator();
    },
    probe,
    view: <Chat open={open}>{view}</Chat>,
  });
}

/**
 * The effect depends on open, so that function must keep its identity between renders; a new one
 * each time would open everything again.
 */
function Chat({ open, children }: Pick<ChatPage, "open"> & { readonly children: ReactNode }) {
  const { isAuthenticated } = useAuth();
  const [isOpen, setOpen] = useState(false);
  // A sign-in closes what was open before it.
  useEffect(() => {
    if (isAuthenticated) void open().then(() => setOpen(true));
  }, [isAuthenticated, open]);
  // Until open has resolved, the providers aren't mounted either, so they start with the song and
  // chats already in place.
  if (!isAuthenticated || !isOpen) return null;
  return (
    <ChatRuntimeProvider apiBaseUrl={pageBuildSettings.serviceBaseUrl}>
      <ProjectSwitchProvider>
        <ChatProvider>{children}</ChatProvider>
      </ProjectSwitchProvider>
    </ChatRuntimeProvider>
  );
}

/**
 * Only the title is required. A chat given as just a title gets a random id, empty metadata and no
 * messages.
 */
interface NewChat {
  readonly title: string;
  readonly chatId?: string;
  readonly metadata?: Readonly<Record<string, unknown>>;
  readonly messages?: readonly object[];
}

/** Opens a song that the service has too, with these chats: the first is shown. */
export async function openSongWithChats(song: EngineProjectSnapshot, ...newChats: readonly NewChat[]): Promise<void> {
  const { projectId } = song;
  const store = requireLocalProjectBridge();
  await store.seedProjectStateIfAbsent(song, confirmedRevision(song.revision));
  await store.mergeCloudBackedDiscovery({ projectId, name: "Song" });
  const chats = [];
  // One chat after the other, so the list keeps the order of the arguments and its first entry is
  // the first chat given.
  for (const { title, chatId = crypto.randomUUID(), metadata = {}, messages = [] } of newChats) {
    await store.createLocalChat({ projectId, chatId, title });
    // The list takes what the update answers, not what the creation did, since the metadata is
    // only passed here.
    chats.push(await store.updateLocalChat({ projectId, chatId, metadata }));
    await store.saveLocalChatMessages({ projectId, chatId, messages: [...messages] });
  }
  await openSong(song);
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "cloud_backed" }] });
  sessionStore.setState({ projectId, projectName: "Song" });
  // Needs at least one chat: with none, reading the id of the first throws, after the song has
  // been opened.
  chatStore.setState({
    availableChats: chats,
    currentChatId: chats[0]!.id,
    chatsByProjectId: new Map([[projectId, chats]]),
  });
}
