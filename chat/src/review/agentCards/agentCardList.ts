/*
 * Arranges agents into one list of pinned cards and a group for each project. `buildAgentCardList`
 * puts the projects in order, `agentsOf` makes and splits the cards of each, and `buildGroup` then
 * applies the search and the folding within a project. `limitProjectGroups` comes last, because it
 * counts finished groups. A search lifts all folding: groups stand open and no overflow entry is
 * offered. Nothing is kept between calls and the input is left unchanged, so the same input gives
 * the same list.
 */
import {
  type AgentActivityByChat,
  type AgentCard,
  type AgentProject,
  type AgentSummary,
  buildAgentCard,
  buildDraftAgentCard,
  DRAFT_INVITATION,
  DRAFT_TITLE,
  type DraftAgentCard,
} from "./agentCard.ts";
import { parseTimestamp } from "./times.ts";

/** More than these are folded behind an entry of their own. */
export const MAX_COLLAPSED_AGENTS = 5;
export const MAX_COLLAPSED_PROJECTS = 5;

export interface ProjectAgentGroup {
  readonly projectId: string;
  readonly projectName: string;
  readonly open: boolean;
  readonly loading: boolean;
  /**
   * A loaded project without agents holds the one draft card. An empty list means that the agents
   * are still loading or that all of them are pinned.
   */
  readonly cards: readonly AgentCard[] | readonly [DraftAgentCard];
  readonly overflowLabel: string | null;
  /** How the overflow entry is announced. */
  readonly overflowName: string | null;
  readonly pinnedAboveLabel: string | null;
}

export interface AgentCardList {
  readonly pinned: readonly AgentCard[];
  readonly groups: readonly ProjectAgentGroup[];
  readonly projectOverflowLabel: string | null;
}

export interface AgentCardListInput {
  readonly projects: readonly AgentProject[];
  /** The user's own order; absent for the latest first. */
  readonly projectOrder?: readonly string[] | null;
  readonly agentsByProject: ReadonlyMap<string, readonly AgentSummary[]>;
  readonly activityByChat: AgentActivityByChat;
  readonly loadedProjectIds: ReadonlySet<string>;
  /**
   * Closes a group altogether, whereas `expandedProjectIds` only lifts the limit on the cards
   * within it.
   */
  readonly collapsedProjectIds: ReadonlySet<string>;
  readonly query: string;
  /** Projects of which all agents are shown. */
  readonly expandedProjectIds: ReadonlySet<string>;
  readonly showAllProjects: boolean;
  readonly activeProjectId?: string | null;
}

export function buildAgentCardList(input: AgentCardListInput): AgentCardList {
  // Trimmed and lowered once here, since `includesQuery` lowers only the text it searches. A query
  // of mere spaces counts as no search.
  const query = input.query.trim().toLowerCase();
  const isSearching = query !== "";
  const projects = orderProjects(input.projects, input.projectOrder).map((project) => agentsOf(project, input));
  // `?? []` makes `flatMap` drop the projects for which `buildGroup` returned null.
  const groups = projects.flatMap((agents) => buildGroup(agents, input, query) ?? []);
  const hasOverflow = !isSearching && groups.length > MAX_COLLAPSED_PROJECTS;
  // Taken from the projects and not from the groups, so a pinned agent stays in view even when its
  // project is folded away. Each project's cards are sorted already, but merging several projects
  // needs a new sort.
  const pinned = sortAgentsByActivity(projects.flatMap(({ pinned }) => pinned));
  return {
    pinned: pinned.filter((card) => !isSearching || cardMatches(card, query)),
    groups: hasOverflow ? limitProjectGroups(groups, input.showAllProjects, input.activeProjectId) : groups,
    projectOverflowLabel: hasOverflow ? (input.showAllProjects ? "See less" : `See all ${groups.length}`) : null,
  };
}

interface ProjectAgents {
  readonly project: AgentProject;
  readonly pinned: readonly AgentCard[];
  readonly unpinned: readonly AgentCard[];
}

function agentsOf(project: AgentProject, { agentsByProject, activityByChat }: AgentCardListInput): ProjectAgents {
  // An agent listed under a project that it doesn't belong to is skipped, or its card would carry
  // the wrong project's name.
  const own = (agentsByProject.get(project.id) ?? []).filter(({ projectId }) => projectId === project.id);
  const cards = sortAgentsByActivity(own.map((agent) => buildAgentCard(agent, project, activityByChat)));
  return {
    project,
    pinned: cards.filter(({ pinned }) => pinned),
    unpinned: cards.filter(({ pinned }) => !pinned),
  };
}

/** Null when nothing in the project fits the search. */
function buildGroup(
  { project, pinned, unpinned }: ProjectAgents,
  input: AgentCardListInput,
  query: string,
): ProjectAgentGroup | null {
  const isSearching = query !== "";
  const isLoaded = input.loadedProjectIds.has(project.id);
  const projectMatches = !isSearching || includesQuery(project.name, query);
  // A hit on the project's name keeps all its unpinned cards; otherwise each card has to match by
  // itself.
  const cards = unpinned.filter((card) => projectMatches || cardMatches(card, query));
  const hasAgents = pinned.length + unpinned.length > 0;
  const draftMatches = projectMatches || [DRAFT_TITLE, DRAFT_INVITATION].some((text) => includesQuery(text, query));
  // Before the project is loaded, having no agents may only mean that they haven't arrived, so the
  // group says `loading` and offers no draft.
  const hasDraft = isLoaded && !hasAgents && draftMatches;
  // During a search this needs a hit on the project's name. When only a pinned card matches, it is
  // shown in the pinned list and its project gets no empty group.
  const isAllPinned = hasAgents && unpinned.length === 0 && projectMatches;
  if (isSearching && cards.length === 0 && !hasDraft && !isAllPinned) return null;

  const hasOverflow = !isSearching && cards.length > MAX_COLLAPSED_AGENTS;
  const showsAll = !hasOverflow || input.expandedProjectIds.has(project.id);
  // Both overflow texts come from here, so they are null together and switch to "See less"
  // together. With 7 cards the folded entry shows "More" and is announced as "More, see all 7".
  const overflow = (collapsed: string) => (hasOverflow ? (showsAll ? "See less" : collapsed) : null);
  return {
    projectId: project.id,
    projectName: project.name,
    open: isSearching || !input.collapsedProjectIds.has(project.id),
    loading: !isLoaded && !hasAgents,
    cards: hasDraft ? [buildDraftAgentCard(project)] : showsAll ? cards : cards.slice(0, MAX_COLLAPSED_AGENTS),
    overflowLabel: overflow("More"),
    overflowName: overflow(`More, see all ${cards.length}`),
    pinnedAboveLabel: isAllPinned ? `${pinned.length} pinned above` : null,
  };
}

/** The open project is never among those that are folded away. */
export function limitProjectGroups(
  groups: readonly ProjectAgentGroup[],
  showAll: boolean,
  activeProjectId?: string | null,
): readonly ProjectAgentGroup[] {
  if (showAll || groups.length <= MAX_COLLAPSED_PROJECTS) return groups;
  // Looks only past the limit, so an open project within the first five isn't added twice. With p0
  // to p7 and p6 open, the result is p0 to p4 and then p6: six groups, one above the limit.
  const active = groups.slice(MAX_COLLAPSED_PROJECTS).filter(({ projectId }) => projectId === activeProjectId);
  return [...groups.slice(0, MAX_COLLAPSED_PROJECTS), ...active];
}

/** Projects that the user hasn't put in order yet come first. */
export function orderProjects(
  projects: readonly AgentProject[],
  savedOrder?: readonly string[] | null,
): readonly AgentProject[] {
  const recent = sortProjectsByRecency(projects);
  if (!savedOrder) return recent;
  const byId = new Map(projects.map((project) => [project.id, project]));
  // The set keeps a repeated id from listing its project twice, and `?? []` passes over ids whose
  // project no longer exists.
  const saved = [...new Set(savedOrder)].flatMap((id) => byId.get(id) ?? []);
  // With p0 to p7 and the saved order p7, gone, p0, the unsaved p1 to p6 come first by recency,
  // then p7 and p0.
  return [...recent.filter(({ id }) => !savedOrder.includes(id)), ...saved];
}

/**
 * The next time is used only when the one before is missing or empty. A text that can't be read as
 * a date doesn't fall through; it counts as 0.
 */
export const sortProjectsByRecency = (projects: readonly AgentProject[]): AgentProject[] =>
  newestFirst(projects, ({ openedAt, updatedAt, createdAt }) => openedAt || updatedAt || createdAt);

export const sortAgentsByActivity = (cards: readonly AgentCard[]): AgentCard[] =>
  newestFirst(cards, ({ activityAt }) => activityAt);

/**
 * `parseTimestamp` gives 0 and not NaN for a missing time, which keeps the subtraction usable and
 * puts such items behind the recent ones. Equal times give 0, and then the id decides, so the
 * order doesn't hang on that of the input. Ids compare as text: `"p10"` stands before `"p2"`.
 */
const newestFirst = <Item extends { readonly id: string }>(
  items: readonly Item[],
  timeOf: (item: Item) => string | null | undefined,
): Item[] =>
  items.toSorted(
    (a, b) => parseTimestamp(timeOf(b)) - parseTimestamp(timeOf(a)) || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0),
  );

/**
 * Each text is searched by itself, so a query can't match across the end of a title and the start
 * of a snippet.
 */
const cardMatches = ({ title, snippet, projectName }: AgentCard, query: string): boolean =>
  [title, snippet, projectName].some((text) => includesQuery(text, query));

/** The query is in lower case. */
export const includesQuery = (text: string | null | undefined, query: string): boolean =>
  (text ?? "").toLowerCase().includes(query);
