/*
 * Checks the texts and the order that the agent list shows, with a fixed clock in place of the
 * real one. The helpers `agents`, `activity` and `list` build one shared scene of eight projects,
 * and each test passes only the fields it changes. Times are given as seconds before `NOW`, which
 * makes the expected texts easy to work out by hand.
 */
import { expect, it } from "vitest";
import type { AgentActivity, AgentRunState, AgentSummary } from "./agentCard.ts";
import { type AgentCardListInput, buildAgentCardList } from "./agentCardList.ts";
import { agentCardStatus, isChatRunUnread } from "./agentCardStatus.ts";
import { describeRunChanges } from "./describeRunChanges.ts";
import { formatRelativeTime } from "./times.ts";

const NOW = Date.parse("2027-01-01T12:00:00Z");
/**
 * A negative number gives a time in the future.
 */
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();
const [HOUR, DAY] = [3600, 24 * 3600];

// The rows sit near the edges between units. 29 days are still under the 30 at which months begin,
// and 29 / 7 rounds down to 4 weeks; 400 / 30 rounds down to 13 months. A time in the future reads
// "now".
it.each([
  ...[
    [59, "now"],
    [61, "1m"],
    [23 * HOUR + 3540, "23h"],
    [6 * DAY, "6d"],
    [29 * DAY, "4w"],
  ],
  ...[
    [45 * DAY, "1mo"],
    [400 * DAY, "13mo"],
    [-60, "now"],
  ],
] as [number, string][])("%i seconds ago reads %s", (seconds, text) =>
  expect(formatRelativeTime(ago(seconds), NOW)).toBe(text),
);

it("shows how an agent is doing", () => {
  // Running for 75 seconds unless a field says otherwise, hence the clock "1:15".
  const run = (fields: Partial<AgentRunState>): AgentRunState => ({
    runId: "run",
    lifecycle: "running",
    needsApproval: false,
    isAsking: false,
    startedAt: ago(75),
    terminalAt: null,
    ...fields,
  });
  // `generatingSince` lies 3723 seconds back, which is 1:02:03, so a clock that reads this can't
  // have come from the run's own start.
  const status = (latestRun: AgentRunState | null, generating = false) =>
    agentCardStatus({ generating, generatingSince: ago(3723), latestRun, activityAt: ago(4 * HOUR), now: NOW });
  expect(status(run({}))).toMatchObject({ trailing: "1:15", hoverLine: "Working · 1:15", showSpinner: true });
  expect(status(null, true).accessibleSuffix).toBe("Working 1:02:03");
  expect(status(run({ needsApproval: true })).trailing).toBe("Needs approval");
  const finished = run({ lifecycle: "completed", terminalAt: ago(3 * HOUR) });
  expect(status(finished)).toMatchObject({ trailing: "4h", hoverLine: "Finished 3h ago" });
  // The run ended 30 seconds after the last view. With no view at all the same run isn't unread.
  const seen = { current: false, terminalAt: ago(60), lastViewedAt: ago(90), lifecycle: "completed" } as const;
  expect([isChatRunUnread(seen), isChatRunUnread({ ...seen, lastViewedAt: null })]).toEqual([true, false]);
});

/**
 * A higher index was opened longer ago, so p0 comes first by recency. Eight projects are three
 * more than the limit.
 */
const projects = Array.from({ length: 8 }, (_, index) => ({
  id: `p${index}`,
  name: `Song ${index}`,
  openedAt: ago(index),
}));
/**
 * A higher index is older here too: without any activity, `p0-6` would be the last of its seven.
 */
const agents = (projectId: string, count: number, fields: Partial<AgentSummary> = {}): AgentSummary[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `${projectId}-${index}`,
    projectId,
    title: `Chat ${index}`,
    createdAt: ago(index + 1),
    pinned: false,
    ...fields,
  }));
/**
 * Dated at `NOW`, which lifts the chat above those that have only their creation time.
 */
const activity = (lastUserMessageSnippet: string): AgentActivity => ({
  lastUserMessageAt: ago(0),
  lastUserMessageSnippet,
  lastViewedAt: null,
  latestRun: null,
});
/**
 * Each of the first projects stands for a case: p0 has more agents than the limit, p1 has only
 * pinned ones, and p2 is loaded but empty. The projects from p3 on aren't loaded. The space after
 * "Fatter bass" shows that snippets are trimmed.
 */
const list = (change: Partial<AgentCardListInput> = {}) =>
  buildAgentCardList({
    projects,
    agentsByProject: new Map([
      ["p0", agents("p0", 7)],
      ["p1", agents("p1", 3, { pinned: true })],
    ]),
    activityByChat: new Map([["p0-6", activity("Fatter bass ")]]),
    loadedProjectIds: new Set(["p0", "p1", "p2"]),
    collapsedProjectIds: new Set(),
    expandedProjectIds: new Set(),
    query: "",
    showAllProjects: false,
    ...change,
  });

it("lists the agents of each project, the latest first, and folds away the rest", () => {
  const { groups, pinned, projectOverflowLabel } = list({ activeProjectId: "p6" });
  // p5 is folded away, while p6 stays because it is the open project.
  expect(groups.map(({ projectId }) => projectId)).toEqual(["p0", "p1", "p2", "p3", "p4", "p6"]);
  expect(projectOverflowLabel).toBe("See all 8");
  expect(groups[0]).toMatchObject({ overflowLabel: "More", overflowName: "More, see all 7" });
  expect(groups[0]!.cards).toHaveLength(5);
  expect(groups[0]!.cards[0]).toMatchObject({ id: "p0-6", line2: "Song 0 · Fatter bass" });
  expect(groups[1]).toMatchObject({ cards: [], pinnedAboveLabel: "3 pinned above" });
  expect(groups[2]!.cards).toMatchObject([{ kind: "draft", line2: "Song 2 · Start a conversation" }]);
  expect(groups[3]).toMatchObject({ cards: [], loading: true });
  expect(pinned).toHaveLength(3);
  expect(list({ expandedProjectIds: new Set(["p0"]) }).groups[0]).toMatchObject({ overflowLabel: "See less" });
  // "gone" names no project and is passed over. Projects without a saved place come before p7 and
  // p0.
  const ordered = list({ projectOrder: ["p7", "gone", "p0"], showAllProjects: true }).groups;
  expect(ordered.map(({ projectId }) => projectId).join()).toBe("p1,p2,p3,p4,p5,p6,p7,p0");
});

it("finds agents by what was said to them", () => {
  // The query has a leading space and capitals, and p0 is collapsed: the search must still match
  // and open the group.
  const { groups, pinned } = list({ query: " BASS", collapsedProjectIds: new Set(["p0"]) });
  expect([groups, pinned]).toMatchObject([[{ projectId: "p0", open: true, cards: [{ id: "p0-6" }] }], []]);
});

// The first row edits Drums twice and names it once. It also changes project settings, which are
// told only when no track phrase is left, as in the fourth row.
it.each([
  [
    [
      ["Bass", "added"],
      ["Drums", "edited"],
      ["Drums", "edited"],
    ],
    true,
    0,
    "Added Bass · Edited Drums",
  ],
  [[["Lead", "removed"]], false, 1, "Removed Lead · Removed a track"],
  [[], true, 2, "Removed 2 tracks"],
  [[], true, 0, "Edited project settings"],
  [[], false, 0, null],
] as const)("tells in a line what a run changed: %j", (changes, projectSettings, unnamedRemoved, text) => {
  const tracks = changes.map(([name, change]) => ({ name, change }));
  expect(describeRunChanges({ tracks, projectSettings, unnamedRemoved })).toBe(text);
});
