import type { ProjectAgentGroup } from "@corvane/chat/review";
import { Icon, IconButton } from "@corvane/page/ui";
import type { KeyboardEvent } from "react";
import { anchorBelow } from "../menus/SidebarMenu.tsx";
import type { ProjectDragHandle } from "../reorder/ProjectReorderList.tsx";
import type { SidebarRowHost } from "./sidebarRowHost.ts";

interface ProjectHeaderRowProps {
  readonly group: ProjectAgentGroup;
  readonly host: SidebarRowHost;
  readonly handle: ProjectDragHandle;
  readonly onToggle: () => void;
  readonly onKeyDown: (event: KeyboardEvent, projectId: string) => void;
}

/** A click folds the project's list; a double click or Enter opens the project. */
export function ProjectHeaderRow({ group, host, handle, onToggle, onKeyDown }: ProjectHeaderRowProps) {
  const { projectId, projectName, open } = group;
  const isOpenProject = projectId === host.openProjectId;
  const hasMenu = host.menuProjectId === projectId;
  function openProject() {
    // The first click of a double click has folded it.
    if (!open) onToggle();
    void host.actions.openProject(projectId);
  }
  function handleKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter") return onKeyDown(event, projectId);
    // Otherwise it would click too.
    event.preventDefault();
    if (!event.repeat) openProject();
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button "More" opens the same menu.
    <div
      className="project-header"
      data-menu={hasMenu || undefined}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        host.onProjectMenu(projectId, { point: { x: event.clientX, y: event.clientY } });
      }}
    >
      <button
        {...handle}
        type="button"
        className="row ring-in"
        aria-label={projectName}
        aria-expanded={open}
        aria-current={isOpenProject || undefined}
        data-project-id={projectId}
        data-project-name={isOpenProject ? projectName : undefined}
        data-testid={isOpenProject ? "studio-active-project" : undefined}
        onKeyDown={handleKeyDown}
        onClick={({ detail, currentTarget }) => {
          if (detail > 1) return;
          if (open && detail === 1) keepListLength(currentTarget);
          onToggle();
        }}
        onDoubleClick={openProject}
      >
        <Icon name={open ? "folder-open" : "folder"} size={14} />
        <span className="cut" title={projectName}>
          {projectName}
        </span>
      </button>
      <IconButton
        icon="ellipsis"
        size="row"
        label={`Actions for ${projectName}`}
        title="More"
        aria-haspopup="menu"
        aria-expanded={hasMenu}
        onClick={({ currentTarget }) => host.onProjectMenu(projectId, anchorBelow(currentTarget))}
      />
    </div>
  );
}

/**
 * A list that is scrolled to its end slides down under the pointer when it gets shorter, and the second click of a double
 * click would open what comes there. So it keeps its length until the pointer leaves the name.
 */
function keepListLength(name: HTMLElement) {
  const list = name.closest<HTMLElement>(".scroll");
  const group = name.closest<HTMLElement>(".project-group");
  if (!list || !group) return;
  const release = () => list.style.removeProperty("padding-bottom");
  release();
  const folded = group.offsetHeight - name.offsetHeight;
  list.style.paddingBottom = `${Number.parseFloat(getComputedStyle(list).paddingBottom) + folded}px`;
  name.addEventListener("pointerleave", release, { once: true });
}
