/*
 * Joins the stores for projects, chats, activity and sync into the two sidebar lists, and owns
 * what is only a matter of view: the open menu and what has been expanded. Store values are turned
 * into maps by project, from which the card list or the recency sections are built on render. Both
 * lists get the same host object, through which a row reads shared state, starts actions and asks
 * for a menu. The menu itself is drawn once, beside the lists, and finds its project or chat by
 * id.
 */
import { agentSummaryFromChat, buildAgentCardList } from "@corvane/chat/review";
import { chatActivityStore, chatStore, useChatStreamCapacity } from "@corvane/chat/state";
import { useStartNewChat } from "@corvane/chat/views";
import { type ProjectChat, projectStore } from "@corvane/page/project/catalog";
import { syncStore } from "@corvane/page/project/sync";
import { sessionStore, useAuth } from "@corvane/page/session";
import { Button, formatCommandTitle, IconButton, usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useMemo, useRef, useState } from "react";
import { publishProjectWithNotices } from "../chrome/sync/publishProjectWithNotices.ts";
import { useSidebarActivityClock } from "./activity/useSidebarActivityClock.ts";
import { awaitedChatsLabel, emptyProjectsLabel, emptyRecencyLabel } from "./emptyLabels.ts";
import { listedChats } from "./listedChats.ts";
import { AgentMenu } from "./menus/AgentMenu.tsx";
import { GroupByButton } from "./menus/GroupByButton.tsx";
import { ProjectMenu } from "./menus/ProjectMenu.tsx";
import type { MenuAnchor } from "./menus/SidebarMenu.tsx";
import { ProjectListView } from "./ProjectListView.tsx";
import { RecencyListView } from "./RecencyListView.tsx";
import { buildRecencySections } from "./recencySections.ts";
import { useKeyboardMoves } from "./reorder/useKeyboardMoves.ts";
import type { SidebarRowHost } from "./rows/sidebarRowHost.ts";
import { toggled } from "./toggled.ts";
import { useCollapsedProjects } from "./useCollapsedProjects.ts";
import { useSidebarActions } from "./useSidebarActions.ts";
import { useSidebarGroupBy } from "./useSidebarGroupBy.ts";
import { useSidebarProjectOrder } from "./useSidebarProjectOrder.ts";
import "./sidebar.css";

interface SidebarListsProps {
  /**
   * Goes to the activity clock, which supplies the time for the rows and sections.
   */
  readonly isOpen: boolean;
  /** The first load of the projects runs. */
  readonly isLoading: boolean;
  /**
   * Passed on as typed. Trimming only decides whether a search is on, so spaces alone don't count
   * as one.
   */
  readonly searchText: string;
}

/**
 * Keeps ids instead of the project or chat itself, so that an open menu shows their present state
 * after a rename or a pin.
 */
type OpenMenu =
  | { readonly kind: "project"; readonly projectId: string; readonly anchor: MenuAnchor }
  | { readonly kind: "agent"; readonly projectId: string; readonly chatId: string; readonly anchor: MenuAnchor };

/** The user's projects and their agents, and what can be done to them. */
export function SidebarLists({ isOpen, isLoading, searchText }: SidebarListsProps) {
  const userId = useAuth().authUser?.id ?? null;
  const projects = projectStore.use.projects();
  // Projects loaded for another user don't count as loaded. If both sides are null, with nobody
  // signed in, they do.
  const areProjectsLoaded = projectStore.use.projectsLoadedForUserId() === userId;
  const openProjectId = sessionStore.use.projectId();
  const currentChatId = chatStore.use.currentChatId();
  const loadedChats = chatStore.use.chatsByProjectId();
  const availableChats = chatStore.use.availableChats();
  // Keeps the same map until one of its three sources changes; the summaries below are memoized on
  // it.
  const chatsByProjectId = useMemo(
    () => listedChats(loadedChats, openProjectId, availableChats),
    [loadedChats, openProjectId, availableChats],
  );
  const activities = chatActivityStore.use.activityByChatId();
  const { isChatGenerating } = useChatStreamCapacity();
  const now = useSidebarActivityClock(isOpen);
  const actions = useSidebarActions();
  const { groupBy } = useSidebarGroupBy();
  const { collapsedIds, toggle: toggleProject } = useCollapsedProjects({ openProjectId, projects, areProjectsLoaded });
  const projectOrder = useSidebarProjectOrder({ projects, areProjectsLoaded, userId });
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [showsAllProjects, setShowsAllProjects] = useState(false);
  // Projects and recency sections are expanded separately, so changing the grouping and back keeps
  // both as they were.
  const [expandedProjectIds, setExpandedProjectIds] = useState<ReadonlySet<string>>(new Set());
  const [expandedSectionIds, setExpandedSectionIds] = useState<ReadonlySet<string>>(new Set());
  // Has the same keys as the chats: a project with an empty list is there, one whose chats haven't
  // come is missing. Later checks for loaded chats rest on this difference.
  const agentsByProject = useMemo(
    () => new Map([...chatsByProjectId].map(([id, chats]) => [id, chats.map(agentSummaryFromChat)])),
    [chatsByProjectId],
  );

  const loadingChats = chatStore.use.loadingChatsByProjectId();
  // Only an explicit false counts. A project with no entry hasn't begun to load and one with true
  // is still loading, but false without any chats means that the load ended and brought nothing.
  const hasFailed = projects.some(({ id }) => loadingChats.get(id) === false && !chatsByProjectId.has(id));
  // One project whose chats failed to load is enough for the labels to speak as if offline, even
  // while sync has a connection.
  const isOffline = syncStore.use.projectSyncStatus() === "offline" || hasFailed;
  const isSearching = searchText.trim() !== "";
  // Built for either grouping, since the keyboard moves and the project menu also take their
  // groups from it. The loaded ids are the keys of the chat map, so a project without any chats
  // still counts as loaded.
  const list = buildAgentCardList({
    projects,
    projectOrder: projectOrder.order,
    agentsByProject,
    activityByChat: activities,
    loadedProjectIds: new Set(chatsByProjectId.keys()),
    collapsedProjectIds: new Set(collapsedIds),
    query: searchText,
    expandedProjectIds,
    showAllProjects: showsAllProjects,
    activeProjectId: openProjectId,
  });
  // A search leaves only some of the projects in view, so a move among them wouldn't show its
  // place in the whole order.
  const canReorder = projectOrder.canMove && !isSearching;
  // The message is put into the status element below, where screen readers announce it without the
  // focus moving there.
  const { message, focusRequest, moveProjectWithKeyboard, onHeaderKeyDown } = useKeyboardMoves({
    groups: list.groups,
    canReorder,
    onMove: projectOrder.moveByStep,
  });
  const area = useRef<HTMLElement>(null);
  // Runs after the moved header is in the document at its new place. It depends on the request
  // object, so moving the same project again needs a new object to bring the focus back. With no
  // request, the wanted id is undefined and matches no header.
  useEffect(() => {
    const headers = area.current?.querySelectorAll<HTMLElement>("[data-project-id]") ?? [];
    const isWanted = ({ dataset }: HTMLElement) => dataset.projectId === focusRequest?.projectId;
    Array.from(headers).find(isWanted)?.focus();
  }, [focusRequest]);

  // Made anew on each render, so rows see the present menu and chat. The menu ids are null unless
  // a menu of that kind is open.
  const host: SidebarRowHost = {
    now,
    openProjectId,
    currentChatId,
    isChatGenerating,
    actions,
    hasMenu: menu !== null,
    menuProjectId: menu?.kind === "project" ? menu.projectId : null,
    menuChatId: menu?.kind === "agent" ? menu.chatId : null,
    // Asking again from a trigger closes the project's open menu. Asking again without one keeps
    // it open and gives it the new anchor.
    onProjectMenu(projectId, anchor) {
      const isOpenHere = menu?.kind === "project" && menu.projectId === projectId;
      setMenu(isOpenHere && anchor.trigger ? null : { kind: "project", projectId, anchor });
    },
    // A chat that isn't among its project's listed chats gets no menu, and a menu already open
    // stays as it is.
    onAgentMenu({ projectId, id: chatId }, anchor) {
      const isListed = chatsByProjectId.get(projectId)?.some(({ id }) => id === chatId);
      if (isListed) setMenu({ kind: "agent", projectId, chatId, anchor });
    },
  };
  // The part that both empty labels share. Each list adds whether it has cards, and the recency
  // list also whether all chats are there.
  const empty = { isLoading, isSearching, isOffline, hasProjects: projects.length > 0 };

  return (
    <>
      <NewAgentButton />
      <section ref={area} className="sidebar-lists scroll" aria-labelledby="sidebar-heading" data-group-by={groupBy}>
        <header data-group-by={groupBy}>
          <h2 id="sidebar-heading" className="grow">
            {groupBy === "project" ? "Projects" : "Agents"}
          </h2>
          <GroupByButton />
          <IconButton
            icon="plus"
            size="row"
            label="New project"
            title={formatCommandTitle("project.new", "New project")}
            data-testid="studio-create-project"
            onClick={() => void actions.handleNewProject()}
          />
        </header>
        {groupBy === "project" ? (
          <ProjectListView
            list={list}
            host={host}
            canReorder={canReorder}
            onHeaderKeyDown={onHeaderKeyDown}
            emptyLabel={emptyProjectsLabel({ ...empty, hasCards: list.groups.length + list.pinned.length > 0 })}
            awaitedChatsLabel={awaitedChatsLabel(isOffline)}
            isOrderPending={userId !== null && !projectOrder.ready}
            onMove={projectOrder.moveToGap}
            onToggleProject={toggleProject}
            onToggleAgents={(id) => setExpandedProjectIds(toggled(id))}
            onToggleProjects={() => setShowsAllProjects(!showsAllProjects)}
          />
        ) : (
          <RecencyLists
            host={host}
            empty={empty}
            projects={projects}
            searchText={searchText}
            expandedSectionIds={expandedSectionIds}
            agentsByProjectId={agentsByProject}
            activityByChatId={activities}
            onToggleSection={(id) => setExpandedSectionIds(toggled(id))}
          />
        )}
      </section>
      <span role="status" className="studio-unseen">
        {message}
      </span>
      {menu && (
        <OpenSidebarMenu
          // Another one begins anew, so that nothing of a rename is left.
          key={menu.kind + menu.projectId}
          menu={menu}
          chats={chatsByProjectId.get(menu.projectId)}
          host={host}
          visibleIds={canReorder ? list.groups.map(({ projectId }) => projectId) : []}
          onMove={moveProjectWithKeyboard}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}

/**
 * Reads the open project only to tell assistive technology that a dialog will follow when there is
 * none. The click itself is the same either way.
 */
function NewAgentButton() {
  const startNewChat = useStartNewChat();
  const hasProject = sessionStore.use.projectId() !== "";
  return (
    <Button
      icon="square-pen"
      className="sidebar-new-agent"
      aria-haspopup={hasProject ? undefined : "dialog"}
      data-testid="studio-new-agent"
      onClick={() => void startNewChat()}
    >
      New agent
    </Button>
  );
}

/**
 * Derived from the section builder's own parameters, so a new required one must also be passed
 * here. The two left out are filled in by the component, from the host's clock and the search
 * text.
 */
interface RecencyListsProps extends Omit<Parameters<typeof buildRecencySections>[0], "now" | "searchQuery"> {
  readonly host: SidebarRowHost;
  readonly searchText: string;
  readonly empty: Omit<Parameters<typeof emptyRecencyLabel>[0], "areChatsLoaded" | "hasCards">;
  readonly onToggleSection: (sectionId: string) => void;
}

/**
 * A component of its own, so that sections are built only while agents are grouped by time.
 * Whatever it doesn't name goes on to the builder unchanged.
 */
function RecencyLists({ host, searchText, empty, onToggleSection, ...input }: RecencyListsProps) {
  const sections = buildRecencySections({ ...input, searchQuery: searchText, now: host.now });
  // One project without an entry makes this false: with three projects and two loaded, the label
  // can't yet treat the chats as complete. With no projects at all it is true.
  const areChatsLoaded = input.projects.every(({ id }) => input.agentsByProjectId.has(id));
  return (
    <RecencyListView
      sections={sections}
      host={host}
      onToggleSection={onToggleSection}
      emptyLabel={emptyRecencyLabel({ ...empty, areChatsLoaded, hasCards: sections.length > 0 })}
    />
  );
}

interface OpenSidebarMenuProps {
  readonly menu: OpenMenu;
  /** Of the menu's project. */
  readonly chats: readonly ProjectChat[] | undefined;
  /**
   * Supplies the actions and the open project's id, so the menu does the same as the rows.
   */
  readonly host: SidebarRowHost;
  /** Those that can change places. */
  readonly visibleIds: readonly string[];
  /**
   * -1 moves the project one place up, 1 one place down.
   */
  readonly onMove: (projectId: string, step: -1 | 1) => void;
  readonly onClose: () => void;
}

/**
 * Finds what the open menu is about and ties the menu's entries to the actions. It renders nothing
 * if the project or chat has gone meanwhile, for instance because it was deleted elsewhere.
 */
function OpenSidebarMenu({ menu, chats, host, visibleIds, onMove, onClose }: OpenSidebarMenuProps) {
  const { ensureSession } = useAuth();
  const { notify } = usePlatformAdapter();
  const { actions } = host;
  const { projectId, anchor } = menu;
  // Read before the branch for agents, though only projects use it: a hook has to run on every
  // render, whichever way the function returns.
  const project = projectStore.use.projects().find(({ id }) => id === projectId);
  if (menu.kind === "agent") {
    const chat = chats?.find(({ id }) => id === menu.chatId);
    if (!chat) return null;
    return (
      <AgentMenu
        anchor={anchor}
        onClose={onClose}
        isPinned={chat.metadata?.pinned === true}
        onRename={() => void actions.renameChat(projectId, chat)}
        onTogglePin={() => void actions.togglePin(projectId, chat)}
        onDelete={() => void actions.deleteChat(projectId, chat)}
      />
    );
  }
  if (!project) return null;
  // Of three visible projects, the first has place 0 and can only go down, the last has place 2
  // and can only go up. When reordering is off the ids are empty, the place is -1 and neither move
  // is offered.
  const place = visibleIds.indexOf(projectId);
  return (
    <ProjectMenu
      project={project}
      anchor={anchor}
      onClose={onClose}
      isOpenProject={projectId === host.openProjectId}
      canMoveUp={place > 0}
      canMoveDown={place >= 0 && place < visibleIds.length - 1}
      onOpen={() => void actions.openProject(projectId)}
      onNewAgent={() => void actions.createAgentInProject(projectId)}
      onRename={(name) => void actions.renameProject(projectId, name)}
      onPublish={() => void publishProjectWithNotices({ projectId, ensureSession, notify })}
      onDuplicate={() => void actions.duplicateProject(projectId)}
      onMove={(step) => onMove(projectId, step)}
      onDelete={() => void actions.deleteProject(projectId)}
    />
  );
}
