import { orderProjects } from "@corvane/chat/review";
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { projectStore } from "@corvane/page/project/catalog";
import { sessionStore, useAuth } from "@corvane/page/session";
import { RestartToUpdateButton } from "@corvane/page/settings";
import { formatCommandTitle, Icon, IconButton } from "@corvane/page/ui";
import { useEffect, useRef } from "react";
import { navigateToProject } from "../../commands/index.ts";
import { ProjectReorderList } from "../../sidebar/reorder/ProjectReorderList.tsx";
import { useKeyboardMoves } from "../../sidebar/reorder/useKeyboardMoves.ts";
import { useSidebarProjectOrder } from "../../sidebar/useSidebarProjectOrder.ts";
import { useSignOut } from "./useSignOut.ts";
import { Wordmark } from "./Wordmark.tsx";

export interface SidebarProps {
  /** Takes the place for the navigation of the page that covers the workspace; undefined while none does. */
  readonly pageSlot?: (slot: HTMLElement | null) => void;
}

export function Sidebar({ pageSlot }: SidebarProps) {
  return (
    <nav className="studio-side" aria-label="Studio">
      <header data-desktop-caption-inset>
        {!pageSlot && <SidebarToggle />}
        <Wordmark />
      </header>
      {pageSlot ? <div ref={pageSlot} className="studio-side-slot" /> : <ProjectList />}
      {!pageSlot && <Account />}
    </nav>
  );
}

export function SidebarToggle() {
  const { sidebarCollapsed, setSidebarCollapsed } = shellStore();
  const label = sidebarCollapsed ? "Show sidebar" : "Hide sidebar";
  return (
    <IconButton icon="panel-left" size="toolbar" label={label} onClick={() => setSidebarCollapsed(!sidebarCollapsed)} />
  );
}

function ProjectList() {
  const { authUser } = useAuth();
  const userId = authUser?.id;
  const projects = projectStore.use.projects();
  const isLoaded = projectStore.use.projectsLoadedForUserId() === userId;
  const openId = sessionStore.use.projectId();
  useEffect(() => {
    if (userId) void projectStore.getState().loadProjects();
  }, [userId]);
  const projectOrder = useSidebarProjectOrder({ projects, areProjectsLoaded: isLoaded, userId: userId ?? null });
  const groups = orderProjects(projects, projectOrder.order).map(({ id, name }) => ({
    projectId: id,
    projectName: name,
  }));
  const { message, focusRequest, onHeaderKeyDown } = useKeyboardMoves({
    groups,
    canReorder: projectOrder.canMove,
    onMove: projectOrder.moveByStep,
  });
  const list = useRef<HTMLElement>(null);
  useEffect(() => {
    const headers = list.current?.querySelectorAll<HTMLElement>("[data-project-id]") ?? [];
    const isWanted = ({ dataset }: HTMLElement) => dataset.projectId === focusRequest?.projectId;
    Array.from(headers).find(isWanted)?.focus();
  }, [focusRequest]);
  return (
    <section ref={list} className="studio-projects scroll" aria-labelledby="studio-projects">
      <header>
        <h2 id="studio-projects" className="grow">
          Projects
        </h2>
        <IconButton
          icon="plus"
          size="toolbar"
          label="New Project"
          title={formatCommandTitle("project.new")}
          onClick={() => void dispatchCommand("project.new")}
        />
      </header>
      {projectOrder.ready && (
        <ProjectReorderList groups={groups} canReorder={projectOrder.canMove} onMove={projectOrder.moveToGap}>
          {({ projectId, projectName }, handle) => (
            <button
              {...handle}
              type="button"
              className="row"
              data-project-id={projectId}
              aria-current={projectId === openId ? "page" : undefined}
              onKeyDown={(event) => onHeaderKeyDown(event, projectId)}
              onClick={() => void navigateToProject(projectId, projectName)}
            >
              <Icon name="folder" size={14} />
              <span className="cut" title={projectName}>
                {projectName}
              </span>
            </button>
          )}
        </ProjectReorderList>
      )}
      {isLoaded && projects.length === 0 && <p className="label">No projects yet</p>}
      <span role="status" className="studio-unseen">
        {message}
      </span>
    </section>
  );
}

function Account() {
  const { authUser } = useAuth();
  const signOut = useSignOut();
  return (
    <footer>
      <RestartToUpdateButton />
      <div className="studio-account">
        <span className="cut grow" title={authUser?.email}>
          {authUser?.email}
        </span>
        <IconButton
          icon="settings"
          size="toolbar"
          label="Settings"
          title={formatCommandTitle("app.settings", "Settings")}
          onClick={() => void dispatchCommand("app.settings")}
        />
        <IconButton icon="log-out" size="toolbar" label="Sign out" onClick={signOut} />
      </div>
    </footer>
  );
}
