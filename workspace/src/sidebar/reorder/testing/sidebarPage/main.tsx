// A list of projects, each with an agent in it, for the main process that the test stands for.
import "../../../../boot/strictPage.ts";
import { mountTestPage } from "@corvane/page/testing/mount";
import { type ComponentProps, useState } from "react";
import { ProjectMenu } from "../../../menus/ProjectMenu.tsx";
import type { MenuAnchor } from "../../../menus/SidebarMenu.tsx";
import { ProjectHeaderRow } from "../../../rows/ProjectHeaderRow.tsx";
import type { SidebarRowHost } from "../../../rows/sidebarRowHost.ts";
import { useCollapsedProjects } from "../../../useCollapsedProjects.ts";
import { useSidebarProjectOrder } from "../../../useSidebarProjectOrder.ts";
import { ProjectReorderList } from "../../ProjectReorderList.tsx";
import { useKeyboardMoves } from "../../useKeyboardMoves.ts";

/**
 * Id and name are the same letter, so a test can use one string for a header's name and for the
 * saved order.
 */
const PROJECTS = [..."abcd"].map((name) => ({ id: name, name }));

/**
 * Only the project and the anchor are supplied, hence the cast. The project is `a` whichever
 * header asked for the menu.
 */
const menuProps = (anchor: MenuAnchor) =>
  ({ project: PROJECTS[0], anchor }) as unknown as ComponentProps<typeof ProjectMenu>;

function Projects() {
  const [openProjectId, setOpenProjectId] = useState("a");
  const [menuAnchor, setMenuAnchor] = useState<MenuAnchor | null>(null);
  // A partial host: it has just the open project and the two callbacks, and the cast hides that
  // the rest is undefined.
  const host = {
    openProjectId,
    actions: { openProject: setOpenProjectId },
    onProjectMenu: (_: string, anchor: MenuAnchor) => setMenuAnchor(anchor),
  } as unknown as SidebarRowHost;
  const { order, canMove, moveToGap, moveByStep } = useSidebarProjectOrder({
    projects: PROJECTS,
    areProjectsLoaded: true,
    userId: "me",
  });
  // This gets the same `openProjectId` that the host's `openProject` sets, so opening a project in
  // a row also reaches the folding state.
  const { collapsedIds, toggle } = useCollapsedProjects({
    openProjectId,
    projects: PROJECTS,
    areProjectsLoaded: true,
  });
  // Without an order the list is empty, which is how the page looks until the preferences have
  // been read.
  const groups = (order ?? []).map((id) => ({ projectId: id, projectName: id }));
  // Dragging and the arrow keys end in the same order hook, by `moveToGap` and `moveByStep`, so
  // both act on one order.
  const { message, onHeaderKeyDown } = useKeyboardMoves({ groups, canReorder: canMove, onMove: moveByStep });
  return (
    <div className="scroll" style={{ height: "100vh" }}>
      <ProjectReorderList groups={groups} activeProjectId="" canReorder={canMove} onMove={moveToGap}>
        {({ projectId }, handle) => (
          <>
            <ProjectHeaderRow
              group={
                {
                  projectId,
                  projectName: projectId,
                  cards: [],
                  open: !collapsedIds.includes(projectId),
                } as never
              }
              host={host}
              handle={handle}
              onToggle={() => toggle(projectId)}
              onKeyDown={onHeaderKeyDown}
            />
            {!collapsedIds.includes(projectId) && <p style={{ height: 80 }}>An agent</p>}
          </>
        )}
      </ProjectReorderList>
      <p data-testid="message">{message}</p>
      {menuAnchor && <ProjectMenu {...menuProps(menuAnchor)} />}
    </div>
  );
}

mountTestPage({ view: <Projects /> });
