import { RightPanel } from "@corvane/chat/review";
import { ChatPanel, type ChatPanelProps, useModelControl } from "@corvane/chat/views";
import { useAutomationTransportRecorder } from "@corvane/editors/automation";
import { FallingNotesView } from "@corvane/editors/fallingNotes";
import { useAudioRecordingController, useRecordingController } from "@corvane/editors/recording";
import { WorkspaceEditors } from "@corvane/editors/workspace";
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { useIsProjectRead } from "@corvane/page/project/read";
import { syncStore } from "@corvane/page/project/sync";
import { sessionStore } from "@corvane/page/session";
import type { ReactNode } from "react";
import { WaitingScreen } from "../../boot/studio/WaitingScreen.tsx";
import { AgentStatusBar, ChatWorkspaceLayout, StudioWindowBar } from "../../chrome/index.ts";
import { useRecordModeStart } from "./useRecordModeStart.ts";

interface AgentPageProps extends Omit<ChatPanelProps, "modelControl"> {
  /** The sidebar is closed: the panels keep off the window's left edge too. */
  readonly gutterLeft: boolean;
  /** Stands before the status bar. */
  readonly statusBarLeading?: ReactNode;
  /** Stands first in the window bar. */
  readonly headerLeadingControls?: ReactNode;
  /** Stands over the panels: what the user should know before going on. */
  readonly notices?: ReactNode;
}

/** The studio's main page: the chat with the agent, and the project that both work on. */
export function AgentPage(props: AgentPageProps) {
  const { gutterLeft, statusBarLeading, headerLeadingControls, notices, ...chat } = props;
  useRecordingController();
  useAudioRecordingController();
  useAutomationTransportRecorder();
  useRecordModeStart();
  const projectName = sessionStore.use.projectName();
  return (
    <>
      <StudioWindowBar>{headerLeadingControls}</StudioWindowBar>
      {notices}
      <main className={gutterLeft ? "studio-panels with-gutter" : "studio-panels"}>
        <h1 className="studio-unseen">{projectName || "Corvane Studio"}</h1>
        <ChatWorkspaceLayout chat={<Chat {...chat} />} workspace={<Workspace />} />
      </main>
      <AgentStatusBar>{statusBarLeading}</AgentStatusBar>
    </>
  );
}

const Chat = (props: Omit<ChatPanelProps, "modelControl">) => <ChatPanel {...props} modelControl={useModelControl()} />;

const Workspace = () => (useIsProjectRead() ? <ProjectWorkspace /> : <OpeningProject />);

/** What this device has is read at once, also without a connection. */
function OpeningProject() {
  const name = sessionStore.use.projectName() || "project";
  const isOffline = syncStore.use.projectSyncStatus() === "offline";
  const text = isOffline ? `${name} isn’t on this device yet. It opens once you are back online.` : `Opening ${name}…`;
  return <WaitingScreen text={text} />;
}

function ProjectWorkspace() {
  const isFalling = shellStore.use.viewMode() === "falling-notes";
  if (isFalling) return <FallingNotesView />;
  return <RightPanel Editors={WorkspaceEditors} onUndo={undo} onRedo={redo} />;
}

const undo = () => void dispatchCommand("edit.undo");
const redo = () => void dispatchCommand("edit.redo");
