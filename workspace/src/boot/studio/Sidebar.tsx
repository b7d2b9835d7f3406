import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { projectStore } from "@corvane/page/project/catalog";
import { sessionStore, useAuth } from "@corvane/page/session";
import { RestartToUpdateButton } from "@corvane/page/settings";
import { formatCommandTitle, Icon, IconButton } from "@corvane/page/ui";
import { useEffect } from "react";
import { navigateToProject } from "../../commands/index.ts";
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
  return (
    <section className="studio-projects scroll" aria-labelledby="studio-projects">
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
      {projects.map(({ id, name }) => (
        <button
          type="button"
          key={id}
          className="row"
          aria-current={id === openId ? "page" : undefined}
          onClick={() => void navigateToProject(id, name)}
        >
          <Icon name="folder" size={14} />
          <span className="cut" title={name}>
            {name}
          </span>
        </button>
      ))}
      {isLoaded && projects.length === 0 && <p className="label">No projects yet</p>}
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
