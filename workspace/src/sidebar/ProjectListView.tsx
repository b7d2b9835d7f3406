/*
 * Draws the sidebar's lists when agents are grouped by project: pinned cards first, then the
 * groups with their headers and cards. It holds no state. What is open, cut off or still loading
 * comes ready in the list, and each click goes back to the owner through a callback. The reorder
 * list calls the render function for a group and hands it the handle that the header needs for
 * moving.
 */
import type { AgentCardList } from "@corvane/chat/review";
import type { KeyboardEvent } from "react";
import { ProjectReorderList } from "./reorder/ProjectReorderList.tsx";
import { AgentCardRow } from "./rows/AgentCardRow.tsx";
import { ProjectHeaderRow } from "./rows/ProjectHeaderRow.tsx";
import type { SidebarRowHost } from "./rows/sidebarRowHost.ts";

interface ProjectListViewProps {
  /**
   * Already filtered, ordered and shortened. A label that is null or empty in it means that its
   * note or button isn't drawn.
   */
  readonly list: AgentCardList;
  readonly host: SidebarRowHost;
  /** Stands where no project does. */
  readonly emptyLabel: string | null;
  /** Stands where a project's chats will. */
  readonly awaitedChatsLabel: string;
  /** The user's order isn't known yet: the groups would change places at once. */
  readonly isOrderPending: boolean;
  /**
   * Passed on to the reorder list; the headers don't get it themselves.
   */
  readonly canReorder: boolean;
  readonly onMove: (projectId: string, visibleIds: readonly string[], gap: number) => void;
  readonly onToggleProject: (projectId: string) => void;
  /**
   * For the button below a project's cards. Opening or closing the whole group is the header's
   * matter.
   */
  readonly onToggleAgents: (projectId: string) => void;
  /**
   * Takes no id, as one switch serves the whole list of projects.
   */
  readonly onToggleProjects: () => void;
  /**
   * One handler serves the headers of all groups, so it is told which project the key was pressed
   * on.
   */
  readonly onHeaderKeyDown: (event: KeyboardEvent, projectId: string) => void;
}

/** The agents of each project under its name. */
export function ProjectListView(props: ProjectListViewProps) {
  // A pending order holds back the groups and the button for more projects, but not the pinned
  // cards or the empty note. Within a group, a card that isn't an agent gets the fixed key
  // "draft", so a group can hold no more than one of them.
  const { list, host, emptyLabel, isOrderPending } = props;
  return (
    <>
      {list.pinned.length > 0 && (
        <section className="agent-section">
          <h3>Pinned</h3>
          {list.pinned.map((card) => (
            <AgentCardRow key={card.id} card={card} host={host} />
          ))}
        </section>
      )}
      {emptyLabel && <p className="sidebar-note">{emptyLabel}</p>}
      {!isOrderPending && (
        <ProjectReorderList
          groups={list.groups}
          canReorder={props.canReorder}
          activeProjectId={host.openProjectId}
          onMove={props.onMove}
        >
          {(group, handle) => (
            <>
              <ProjectHeaderRow
                group={group}
                host={host}
                handle={handle}
                onToggle={() => props.onToggleProject(group.projectId)}
                onKeyDown={props.onHeaderKeyDown}
              />
              {group.open && (
                <div className="project-agents">
                  {group.loading && <p className="sidebar-note">{props.awaitedChatsLabel}</p>}
                  {group.pinnedAboveLabel && <p className="sidebar-note">{group.pinnedAboveLabel}</p>}
                  {group.cards.map((card) => (
                    <AgentCardRow key={card.kind === "agent" ? card.id : "draft"} card={card} host={host} />
                  ))}
                  {group.overflowLabel && (
                    <button
                      type="button"
                      className="row ring-in sidebar-more"
                      aria-label={group.overflowName ?? undefined}
                      onClick={() => props.onToggleAgents(group.projectId)}
                    >
                      {group.overflowLabel}
                    </button>
                  )}
                </div>
              )}
            </>
          )}
        </ProjectReorderList>
      )}
      {list.projectOverflowLabel && !isOrderPending && (
        <button
          type="button"
          className="row ring-in sidebar-more"
          data-testid="studio-projects-see-more"
          onClick={props.onToggleProjects}
        >
          {list.projectOverflowLabel}
        </button>
      )}
    </>
  );
}
