import { useProjectNavigation } from "@corvane/chat/views";
import {
  isRecordingBusy,
  recordingStore,
  useAudioRecordingController,
  useRecordingController,
} from "@corvane/editors/recording";
import { initPlaybackEngine } from "@corvane/editors/transport";
import { shellStore } from "@corvane/page/appState";
import { ProjectCreationContext } from "@corvane/page/project/catalog";
import { onHistoryNotice } from "@corvane/page/project/core";
import { SettingsSidebarSlot, useModelPresetsRefresh } from "@corvane/page/settings";
import { useEscapeKey, usePlatformAdapter } from "@corvane/page/ui";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { lazy, Suspense, useEffect, useState } from "react";
import { AccountMenu, AgentStatusBar, ChatWorkspaceLayout, StudioWindowBar } from "../../chrome/index.ts";
import { CommandNavigatorBinding, createAndOpenNewProject } from "../../commands/index.ts";
import { NewAgentProjectPicker } from "../../dialogs/agentProject/NewAgentProjectPicker.tsx";
import { NewProjectNameModal } from "../../dialogs/newProject/NewProjectNameModal.tsx";
import { useIsUpdateRequired } from "../../dialogs/notices/compatibility.ts";
import { UpdateRecommendedGate, UpdateRequiredGate } from "../../dialogs/notices/UpdateNotices.tsx";
import { RenameModal } from "../../dialogs/rename/RenameModal.tsx";
import { SupportReportHost } from "../../dialogs/support/index.ts";
import { WelcomeTourHost } from "../../dialogs/tour/WelcomeTourHost.tsx";
import { ProjectResourceManager } from "../project/ProjectResourceManager.tsx";
import { EditorsPanel, ProjectPanel } from "./ProjectPanel.tsx";
import { Sidebar, SidebarToggle } from "./Sidebar.tsx";
import { SidebarSeparator } from "./SidebarSeparator.tsx";
import { usePublishedSidebarOffset, useSidebarWidth } from "./sidebarWidth.ts";

const SettingsPage = lazy(async () => ({ default: (await import("./SettingsPage.tsx")).SettingsPage }));

/** What a signed-in user works in. */
export function Studio() {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const isCollapsed = shellStore.use.sidebarCollapsed();
  const isCovered = shellStore.use.activeDesktopPage() === "settings";
  const isUpdateRequired = useIsUpdateRequired();
  const width = useSidebarWidth();
  const { navigateToProject } = useProjectNavigation();
  const hasSidebar = isCovered || !isCollapsed;
  const backToWorkspace = () => shellStore.getState().setActiveDesktopPage("workspace");
  usePublishedSidebarOffset(hasSidebar, width);
  useModelPresetsRefresh();
  useEscapeKey(backToWorkspace, { when: isCovered });
  useHistoryNotices();
  usePlaybackEngine();
  useRecordingController();
  useAudioRecordingController();
  return (
    <ProjectCreationContext value={createAndOpenNewProject}>
      <UpdateRequiredGate />
      <div className="studio" inert={isUpdateRequired}>
        <ProjectResourceManager />
        <CommandNavigatorBinding navigate={navigateToProject} />
        {hasSidebar && (
          <>
            <div className="studio-side-frame" style={{ width }}>
              <Sidebar pageSlot={isCovered ? setSlot : undefined} />
            </div>
            <SidebarSeparator width={width} />
          </>
        )}
        <WorkspaceContextMenuProvider>
          <div className="studio-main" inert={isCovered}>
            <StudioWindowBar>{!hasSidebar && <SidebarToggle />}</StudioWindowBar>
            <UpdateRecommendedGate />
            <main className={hasSidebar ? "studio-panels" : "studio-panels with-gutter"}>
              <ChatWorkspaceLayout chat={<ProjectPanel />} workspace={<EditorsPanel />} />
            </main>
            <AgentStatusBar>
              {!hasSidebar && (
                <div style={{ width }}>
                  <AccountMenu />
                </div>
              )}
            </AgentStatusBar>
          </div>
        </WorkspaceContextMenuProvider>
        {isCovered && slot && (
          <div role="dialog" aria-modal="true" aria-label="Settings" className="studio-page" style={{ left: width }}>
            <SettingsSidebarSlot value={slot}>
              <Suspense>
                <SettingsPage onClose={backToWorkspace} />
              </Suspense>
            </SettingsSidebarSlot>
          </div>
        )}
        <SupportReportHost />
      </div>
      <NewProjectNameModal />
      <RenameModal />
      <NewAgentProjectPicker />
      {!isUpdateRequired && <WelcomeTourHost />}
    </ProjectCreationContext>
  );
}

function useHistoryNotices(): void {
  const { notify } = usePlatformAdapter();
  useEffect(() => onHistoryNotice(({ type, message }) => notify(type, message)), [notify]);
}

function usePlaybackEngine(): void {
  const { notify } = usePlatformAdapter();
  useEffect(() => {
    const isRecording = () => isRecordingBusy(recordingStore.getState().recordingStatus);
    return initPlaybackEngine({ notify, isRecording });
  }, [notify]);
}
