/*
 * Sorts the agents of all projects into sections by the calendar day of their last activity, for
 * the sidebar's view by recency. Agents become cards, the search drops those that don't match, and
 * each remaining card gets a section id. The ids in use are then put in order and given labels,
 * and long sections are cut. Days are reckoned in one time zone throughout, and the current time
 * is passed in, so the clock is never read here.
 */
import {
  type AgentActivityByChat,
  type AgentCard,
  type AgentProject,
  type AgentSummary,
  buildAgentCard,
  includesQuery,
  sortAgentsByActivity,
} from "@corvane/chat/review";

export interface RecencySection {
  readonly id: string;
  readonly label: string;
  readonly cards: readonly AgentCard[];
  readonly overflowLabel: string | null;
  /** How the overflow entry is announced. */
  readonly overflowName: string | null;
}

export interface RecencySectionsInput {
  readonly projects: readonly AgentProject[];
  readonly agentsByProjectId: ReadonlyMap<string, readonly AgentSummary[]>;
  readonly activityByChatId: AgentActivityByChat;
  readonly searchQuery: string;
  /**
   * Holds section ids as built below, such as "today" or "month-2025-2".
   */
  readonly expandedSectionIds: ReadonlySet<string>;
  /** In milliseconds since 1970. */
  readonly now: number;
  /** The local one when absent. */
  readonly timeZone?: string;
}

const MAX_COLLAPSED_CARDS = 10;
const DAY_MS = 86_400_000;

const MONTHS = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
];

/** The sections whose place doesn't depend on the date, in their order. */
const NEAR_SECTIONS = {
  pinned: "Pinned",
  today: "Today",
  yesterday: "Yesterday",
  "last-7-days": "Last 7 days",
  "last-30-days": "Last 30 days",
} as const;

/** The agents of all projects by when they were last spoken to, the latest first. */
export function buildRecencySections(input: RecencySectionsInput): readonly RecencySection[] {
  const query = input.searchQuery.trim().toLowerCase();
  const dateOf = calendarDateInZone(input.timeZone);
  const today = dateOf(input.now);
  // Only ids that some card has become keys, so no section is empty and the lookup below can't
  // miss.
  const buckets = Map.groupBy(listCards(input, query), (card) => sectionIdOf(card, today, dateOf));
  return sectionsInOrder([...buckets.keys()]).map(({ id, label }) => {
    const cards = sortAgentsByActivity(buckets.get(id)!);
    // With 12 cards and no search, a collapsed section shows 10 and "More", announced as "More,
    // see all 12"; an expanded one shows all 12 and "See less". A search shows every match,
    // without an overflow entry.
    const hasOverflow = !query && cards.length > MAX_COLLAPSED_CARDS;
    const isExpanded = input.expandedSectionIds.has(id);
    const overflow = (collapsed: string) => (hasOverflow ? (isExpanded ? "See less" : collapsed) : null);
    return {
      id,
      label,
      cards: hasOverflow && !isExpanded ? cards.slice(0, MAX_COLLAPSED_CARDS) : cards,
      overflowLabel: overflow("More"),
      overflowName: overflow(`More, see all ${cards.length}`),
    };
  });
}

/**
 * A project without agents adds nothing, and an agent filed under a project other than its own is
 * skipped. A match in the title, the snippet or the project's name is enough.
 */
function listCards({ projects, agentsByProjectId, activityByChatId }: RecencySectionsInput, query: string) {
  return projects.flatMap((project) =>
    (agentsByProjectId.get(project.id) ?? [])
      .filter(({ projectId }) => projectId === project.id)
      .map((agent) => buildAgentCard(agent, project, activityByChatId))
      .filter(({ title, snippet, projectName }) =>
        [title, snippet, projectName].some((text) => includesQuery(text, query)),
      ),
  );
}

interface CalendarDate {
  readonly year: number;
  /** 1 to 12. */
  readonly month: number;
  readonly day: number;
}

type DateOf = (time: number) => CalendarDate | null;

/** Tells on which day a time falls for somebody who lives in the zone; null for what is no time. */
export function calendarDateInZone(timeZone?: string): DateOf {
  // Calendar and digits are fixed because the parts are read back with Number, whatever the zone.
  const format = new Intl.DateTimeFormat("en-US", {
    timeZone,
    calendar: "gregory",
    numberingSystem: "latn",
    year: "numeric",
    month: "numeric",
    day: "numeric",
  });
  // The comparison is negated so that NaN, which Date.parse gives for unreadable text, also ends
  // in null; formatToParts would throw on it.
  return (time) => {
    // Beyond these, there are no dates.
    if (!(Math.abs(time) <= 8.64e15)) return null;
    // Separators become NaN under "literal", which nobody reads.
    const parts = Object.fromEntries(format.formatToParts(time).map(({ type, value }) => [type, Number(value)]));
    return { year: parts.year!, month: parts.month!, day: parts.day! };
  };
}

/**
 * Counts calendar dates as if in UTC, where each day has 24 hours, so a change to or from summer
 * time can't shift the difference. Date.UTC counts months from 0.
 */
const dayNumber = ({ year, month, day }: CalendarDate): number => Math.floor(Date.UTC(year, month - 1, day) / DAY_MS);

/**
 * On 10 March 2025, 4 March is 6 days ago and falls in "last-7-days", 3 March in "last-30-days", 8
 * February, 30 days ago, in "month-2025-2", and 31 December in "year-2024". A pinned card stays in
 * "pinned" whatever its date.
 */
function sectionIdOf({ pinned, activityAt }: AgentCard, today: CalendarDate | null, dateOf: DateOf): string {
  if (pinned) return "pinned";
  const date = activityAt ? dateOf(Date.parse(activityAt)) : null;
  // A card without a readable time is listed under today, like one whose time lies in the future.
  if (!date || !today) return "today";
  const daysAgo = dayNumber(today) - dayNumber(date);
  if (daysAgo <= 0) return "today";
  if (daysAgo === 1) return "yesterday";
  if (daysAgo < 7) return "last-7-days";
  if (daysAgo < 30) return "last-30-days";
  return date.year === today.year ? `month-${date.year}-${date.month}` : `year-${date.year}`;
}

/** Near days first, then the months of this year, then years, each from the latest. */
function sectionsInOrder(ids: readonly string[]): { readonly id: string; readonly label: string }[] {
  // Reads 2 from "month-2025-2" and 2024 from "year-2024". The month alone is enough to sort by,
  // since month sections arise only for the current year.
  const numberAtEnd = (id: string) => Number(id.slice(id.lastIndexOf("-") + 1));
  const far = (kind: string, label: (number: number) => string) =>
    ids
      .filter((id) => id.startsWith(kind))
      .toSorted((a, b) => numberAtEnd(b) - numberAtEnd(a))
      .map((id) => ({ id, label: label(numberAtEnd(id)) }));
  // Object.entries keeps the order in which such keys are written, so NEAR_SECTIONS sets the order
  // of the near sections.
  return [
    ...Object.entries(NEAR_SECTIONS).flatMap(([id, label]) => (ids.includes(id) ? { id, label } : [])),
    ...far("month-", (month) => MONTHS[month - 1]!),
    ...far("year-", String),
  ];
}
