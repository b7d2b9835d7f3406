// The chat panel at its width in the studio, over the real store and service.
import { recordingCommands } from "@corvane/editors/recording";
import { ProjectCreationContext } from "@corvane/page/project/catalog";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { useModelPresetsRefresh } from "@corvane/page/settings";
import { testProject } from "@corvane/page/testing/mount";
import { Button } from "@corvane/page/ui";
import { chatStore } from "../../../../state/chatSlice.ts";
import { ChatPanel, CurrentChatBreadcrumb, typeAhead, useChatContext, useModelControl } from "../../../index.ts";
import { mountChatPage, openSongWithChats } from "../../../provider/testing/mountChatPage.tsx";

const startRecording = () => {
  document.title = "Recording";
};
recordingCommands.bind({ startRecording, stopRecording: () => {}, toggleRecording: () => {} });

/** A project with an empty chat, and one in which the agent has set itself tasks. */
async function openProject(): Promise<void> {
  const messages = Array.from({ length: 30 }, (_, index) => ({
    id: `old-${index}`,
    role: index % 2 ? "assistant" : "user",
    parts: [{ type: "text", text: index % 2 ? "The left hand plays on **every beat**, so there is no air." : "Why?" }],
  }));
  const tasks = [
    { content: "Listen to the second verse", status: "completed" },
    { content: "Thin the Rhodes, keep the top line", status: "cancelled" },
    { content: "Write the bass answer", status: "in_progress" },
    { content: "Check it against the vocal", status: "pending" },
  ];
  const agentTaskList = { version: 1, tasks, updatedAt: new Date().toISOString() };
  await openSongWithChats(
    testProject(crypto.randomUUID(), [], []),
    { title: "New Chat" },
    { title: "Other", metadata: { agentTaskList }, messages },
  );
}

let created = 0;
async function createAndOpenNewProject(): Promise<void> {
  if (new URLSearchParams(location.search).has("unwanted")) {
    // As the dialog that asks for its name: it takes the focus, and can't give it back to a field that is off.
    (document.activeElement as HTMLElement).blur();
    return;
  }
  created += 1;
  document.title = `${created} created`;
  await openProject();
}

function Panel() {
  useModelPresetsRefresh();
  const modelControl = useModelControl();
  const projectId = sessionStore.use.projectId();
  const { availableChats, switchChat } = useChatContext();
  return (
    <div style={{ display: "flex", flexDirection: "column", height: "100%" }}>
      <header style={{ display: "flex", gap: 8, alignItems: "center", height: 36, padding: "0 12px" }}>
        <CurrentChatBreadcrumb />
        <span className="grow" />
        {availableChats.map(({ id }, index) => (
          <Button key={id} size="row" onClick={() => switchChat(id)}>
            {index + 1}
          </Button>
        ))}
      </header>
      {/* Beside a project, the studio shows it in another place. */}
      <ChatPanel key={projectId && "beside"} modelControl={modelControl} />
    </div>
  );
}

mountChatPage({
  open: async () => {
    if (!new URLSearchParams(location.search).has("start")) await openProject();
  },
  view: (
    <ProjectCreationContext value={createAndOpenNewProject}>
      <Panel />
    </ProjectCreationContext>
  ),
  probe: {
    /** Answers how to let the chat come. */
    beginChat() {
      const { promise, resolve } = Promise.withResolvers<{ id: string }>();
      void typeAhead(promise);
      return () => resolve({ id: chatStore.getState().currentChatId ?? "" });
    },
    setReading: (isReading: boolean) =>
      initializationStore.getState().setBootstrapStatus(isReading ? "loading" : "ready"),
  },
});
