/*
 * Lays out the signed-in studio: the sidebar, its separator and the agent page, with the settings
 * or the instruments over the main part when the shell store names another page than the
 * workspace. What is covered stays mounted but inert, so it keeps its state. The covering page
 * puts its navigation into the sidebar: the slot element comes up from Sidebar into state here and
 * goes down again through SettingsSidebarSlot. The dialogs for naming, renaming and confirming
 * stand outside the part that a required update makes inert.
 */
import { useProjectNavigation } from "@corvane/chat/views";
import { useDocumentFileDropGuard } from "@corvane/editors/media";
import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { initPlaybackEngine } from "@corvane/editors/transport";
import { shellStore } from "@corvane/page/appState";
import { ProjectCreationContext } from "@corvane/page/project/catalog";
import { onHistoryNotice } from "@corvane/page/project/core";
import { SettingsSidebarSlot, useModelPresetsRefresh } from "@corvane/page/settings";
import { useEscapeKey, usePlatformAdapter, useReturnFocus } from "@corvane/page/ui";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { lazy, Suspense, useEffect, useLayoutEffect, useRef, useState } from "react";
import { AccountMenu } from "../../chrome/index.ts";
import { CommandNavigatorBinding, createAndOpenNewProject } from "../../commands/index.ts";
import { NewAgentProjectPicker } from "../../dialogs/agentProject/NewAgentProjectPicker.tsx";
import { ConfirmModal } from "../../dialogs/confirm/ConfirmModal.tsx";
import { NewProjectNameModal } from "../../dialogs/newProject/NewProjectNameModal.tsx";
import { useIsUpdateRequired } from "../../dialogs/notices/compatibility.ts";
import { UpdateRecommendedGate, UpdateRequiredGate } from "../../dialogs/notices/UpdateNotices.tsx";
import { RenameModal } from "../../dialogs/rename/RenameModal.tsx";
import { KeyboardShortcutsHost } from "../../dialogs/shortcuts/index.ts";
import { SupportReportHost } from "../../dialogs/support/index.ts";
import { WelcomeTourHost } from "../../dialogs/tour/WelcomeTourHost.tsx";
import { AgentPage } from "../../pages/agent/AgentPage.tsx";
import { readLaunchIntent } from "../../pages/agent/launchIntent.ts";
import { InstrumentBootstrap } from "../../pages/instruments/InstrumentBootstrap.tsx";
import { ProjectResourceManager } from "../project/ProjectResourceManager.tsx";
import { Sidebar, SidebarToggle } from "./Sidebar.tsx";
import { SidebarSeparator } from "./SidebarSeparator.tsx";
import { usePublishedSidebarOffset, useSidebarWidth } from "./sidebarWidth.ts";

/**
 * Loaded when first shown, as the settings below are, so the workspace can start without the code
 * of either.
 */
const InstrumentManager = lazy(async () => ({
  default: (await import("../../pages/instruments/InstrumentManager.tsx")).InstrumentManager,
}));
const SettingsPage = lazy(async () => ({ default: (await import("./SettingsPage.tsx")).SettingsPage }));

/** Of this start: the address keeps it for as long as the page lives. */
const LAUNCH_INTENT = readLaunchIntent(location.search);

/** What a signed-in user works in. */
export function Studio() {
  // Held in state and not in a ref, because the covering page can be rendered only when this
  // element exists, and its arrival has to cause another render.
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const isCollapsed = shellStore.use.sidebarCollapsed();
  const page = shellStore.use.activeDesktopPage();
  const isCovered = page !== "workspace";
  // While this is true the whole studio is inert and the tour isn't mounted; the gate lies outside
  // the inert part and can still be used.
  const isUpdateRequired = useIsUpdateRequired();
  const width = useSidebarWidth();
  const { navigateToProject } = useProjectNavigation();
  // A covering page brings the sidebar back even when it is folded, since its navigation lives
  // there. The stored folding isn't touched: with isCollapsed true this is true over the settings,
  // and false again on the return to the workspace.
  const hasSidebar = isCovered || !isCollapsed;
  // Shared by the Escape key and the settings' own way back, so both leave by the same path.
  const backToWorkspace = () => shellStore.getState().setActiveDesktopPage("workspace");
  // Takes hasSidebar and not isCollapsed: otherwise the offset would be 0 while a covering page
  // shows a folded sidebar.
  usePublishedSidebarOffset(hasSidebar, width);
  useModelPresetsRefresh();
  useEscapeKey(backToWorkspace, { when: isCovered });
  // Empty until isCovered and slot both hold. That is why the focus below depends on slot and not
  // on isCovered: on opening, the slot arrives one render after the page is chosen, and only then
  // is there an element to focus. On closing, the slot goes back to null and the optional call
  // does nothing.
  const pageRef = useRef<HTMLDivElement>(null);
  useReturnFocus(isCovered, pageRef);
  // What it covers can't have it.
  useLayoutEffect(() => pageRef.current?.focus({ preventScroll: true }), [slot]);
  useHistoryNotices();
  useDocumentFileDropGuard();
  // Starts with the studio and not with the shell, so there is no playback engine during the
  // sign-in.
  usePlaybackEngine();
  useEffect(markWorkspace, []);
  return (
    <ProjectCreationContext value={createAndOpenNewProject}>
      <UpdateRequiredGate />
      <div className="studio" inert={isUpdateRequired}>
        <ProjectResourceManager />
        <CommandNavigatorBinding navigate={navigateToProject} />
        {/* Closed, it keeps what was typed and unfolded in it. */}
        <div className="studio-side-frame" style={{ width }} hidden={!hasSidebar}>
          <Sidebar pageSlot={isCovered ? setSlot : undefined} />
        </div>
        {hasSidebar && <SidebarSeparator width={width} />}
        <WorkspaceContextMenuProvider>
          <div className="studio-main" inert={isCovered}>
            <AgentPage
              gutterLeft={!hasSidebar}
              headerLeadingControls={!hasSidebar && <SidebarToggle />}
              notices={<UpdateRecommendedGate />}
              intent={LAUNCH_INTENT}
              statusBarLeading={
                !hasSidebar && (
                  <div style={{ width }}>
                    <AccountMenu />
                  </div>
                )
              }
            />
          </div>
        </WorkspaceContextMenuProvider>
        {isCovered && slot && (
          <div
            ref={pageRef}
            tabIndex={-1}
            role="dialog"
            aria-modal="true"
            aria-label={page === "instruments" ? "Instruments" : "Settings"}
            className="studio-page"
            style={{ left: width }}
          >
            <SettingsSidebarSlot value={slot}>
              <Suspense>
                {page === "instruments" ? (
                  <InstrumentManager />
                ) : (
                  <SettingsPage
                    onClose={backToWorkspace}
                    onManageInstruments={() => shellStore.getState().setActiveDesktopPage("instruments")}
                  />
                )}
              </Suspense>
            </SettingsSidebarSlot>
          </div>
        )}
        <SupportReportHost />
        <InstrumentBootstrap />
      </div>
      <NewProjectNameModal />
      <RenameModal />
      <ConfirmModal />
      <KeyboardShortcutsHost />
      <NewAgentProjectPicker />
      {!isUpdateRequired && <WelcomeTourHost />}
    </ProjectCreationContext>
  );
}

/** For who measures the start: from here on the workspace is seen and takes clicks. */
function markWorkspace(): void {
  // A frame callback runs before its frame is painted. The timeout moves the mark to a later task,
  // so that it doesn't count the workspace as seen too early.
  requestAnimationFrame(() => setTimeout(() => performance.mark("workspace")));
}

function useHistoryNotices(): void {
  const { notify } = usePlatformAdapter();
  // What onHistoryNotice returns is handed to React as the cleanup, which runs before a changed
  // notify subscribes anew and when the studio unmounts.
  useEffect(
    () => onHistoryNotice(({ type, message, action, until }) => notify(type, message, action, until)),
    [notify],
  );
}

function usePlaybackEngine(): void {
  const { notify } = usePlatformAdapter();
  useEffect(() => {
    // Reads the store at each call, so the engine learns of the present state without being
    // started again whenever a take begins or ends.
    const isRecording = () => isTakeRunning(recordingStore.getState().recordingStatus);
    // Returned as the cleanup. The effect depends on notify alone, so the engine is set up again
    // only if that function changes.
    return initPlaybackEngine({ notify, isRecording });
  }, [notify]);
}
