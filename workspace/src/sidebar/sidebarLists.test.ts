/*
 * Checks the functions that decide what the sidebar lists and in which order: sections by time,
 * the user's order of projects, the run shown for an agent, and the chats listed for a project.
 * They are called directly with plain data and without stores. Time and zone are passed in, so the
 * results don't depend on the machine or the day. Small helpers fill in the usual input, and each
 * test changes only what it is about.
 */
import type { AgentSummary } from "@corvane/chat/review";
import type { ProjectChat } from "@corvane/page/project/catalog";
import { expect, it } from "vitest";
import { presentRun } from "./activity/presentRun.ts";
import { listedChats } from "./listedChats.ts";
import { mergeSidebarProjectOrder, moveProjectByStep, moveProjectToGap, withProjectOrder } from "./projectOrder.ts";
import { buildRecencySections, type RecencySectionsInput } from "./recencySections.ts";

const project = { id: "p", name: "Harbour Lights" };
const agent = (id: string, createdAt: string | null, pinned = false): AgentSummary => ({
  id,
  projectId: "p",
  title: id,
  createdAt,
  pinned,
});
/**
 * The last argument overrides any of the defaults, such as the search or the expanded sections.
 */
const sections = (now: string, agents: readonly AgentSummary[], change: Partial<RecencySectionsInput> = {}) =>
  buildRecencySections({
    projects: [project],
    agentsByProjectId: new Map([["p", agents]]),
    activityByChatId: new Map(),
    searchQuery: "",
    expandedSectionIds: new Set(),
    now: Date.parse(now),
    timeZone: "America/New_York",
    ...change,
  });

// It is 09:00 on 20 August in New York. 03:30 UTC that day is 23:30 on the 19th there, hence
// "Yesterday"; 03:00 UTC on 1 January is still 31 December 2025, hence "2025". An agent without a
// date stands under today, and a pinned one under "Pinned" whatever its date.
it("puts agents under the day on which the user last spoke to them, where the user lives", () => {
  const agents = [
    agent("undated", null),
    agent("this morning", "2026-08-20T12:00:00Z"),
    agent("late last night", "2026-08-20T03:30:00Z"),
    agent("29 days ago", "2026-07-22T12:00:00Z"),
    agent("30 days ago", "2026-07-21T12:00:00Z"),
    agent("March", "2026-03-01T12:00:00Z"),
    agent("years ago", "2024-12-31T12:00:00Z"),
    agent("last year", "2026-01-01T03:00:00Z"),
    agent("pinned", "2020-01-01T12:00:00Z", true),
  ];
  const shown = sections("2026-08-20T13:00:00Z", agents).map(({ id, label, cards }) => [
    id,
    label,
    ...cards.map((card) => card.id),
  ]);
  expect(shown).toEqual([
    ["pinned", "Pinned", "pinned"],
    ["today", "Today", "this morning", "undated"],
    ["yesterday", "Yesterday", "late last night"],
    ["last-30-days", "Last 30 days", "29 days ago"],
    ["month-2026-7", "July", "30 days ago"],
    ["month-2026-3", "March", "March"],
    ["year-2025", "2025", "last year"],
    ["year-2024", "2024", "years ago"],
  ]);
  // 20 December is 16 days back and so among the last 30. 1 December is 35 days back and in an
  // earlier year, so it goes under its year and not under a month.
  const january = sections("2026-01-05T12:00:00Z", [
    agent("a", "2025-12-20T12:00:00Z"),
    agent("b", "2025-12-01T12:00:00Z"),
  ]);
  expect(january.map(({ id }) => id)).toEqual(["last-30-days", "year-2025"]);
});

// All eleven are undated and so share "Today". Ten are shown until the section is expanded. The
// search ignores spaces around it and case, and matching the project's name "Harbour Lights"
// brings all its agents, without a fold.
it("folds long sections, but not what was searched for", () => {
  const agents = Array.from({ length: 11 }, (_, index) => agent(`chat ${index}`, null));
  const show = (change: Partial<RecencySectionsInput>) =>
    sections("2026-08-20T13:00:00Z", agents, change).map(({ cards, overflowName }) => [cards.length, overflowName]);
  expect(show({})).toEqual([[10, "More, see all 11"]]);
  expect(show({ expandedSectionIds: new Set(["today"]) })).toEqual([[11, "See less"]]);
  expect(show({ searchQuery: " harbour " })).toEqual([[11, null]]);
  expect(show({ searchQuery: "elsewhere" })).toEqual([]);
});

it("moves listed projects among their own places", () => {
  const order = [..."abcdefgh"];
  // The open project is listed last, after the first five.
  const listed = [..."abcdeh"];
  // Listed projects trade only the places they hold in the whole order, so f and g stay put.
  // Moving h up gives a b c d h e for the places 0 to 4 and 7, hence "abcdhfge". A step past
  // either end changes nothing.
  const byStep = (id: string, step: -1 | 1) => moveProjectByStep(order, listed, id, step).join("");
  expect([byStep("h", -1), byStep("a", -1), byStep("h", 1), byStep("a", 1)]).toEqual([
    "abcdhfge",
    "abcdefgh",
    "abcdefgh",
    "bacdefgh",
  ]);
  // A gap is counted among the listed projects. Gaps 1 and 2 lie on either side of b, so it stays;
  // 99 counts as the end. A project that isn't listed, such as f, doesn't move.
  const toGap = (id: string, gap: number, visible = listed) => moveProjectToGap(order, visible, id, gap).join("");
  expect([toGap("b", 1), toGap("b", 2), toGap("b", 99), toGap("f", 0)]).toEqual([
    "abcdefgh",
    "abcdefgh",
    "acdehfgb",
    "abcdefgh",
  ]);
  // The list names x, which the order doesn't know, so the order is left as it is.
  expect(toGap("b", 0, [..."abx"])).toBe("abcdefgh");
});

it("takes in new projects on top, drops deleted ones, and forgets who hasn't written for longest", () => {
  const projects = ["old", "new", "newest"].map((id, index) => ({ id, name: id, updatedAt: `2026-01-0${index + 1}` }));
  // New projects go above the saved ones, the latest updated first, and "gone" is dropped because
  // no such project exists.
  expect(mergeSidebarProjectOrder(["gone", "old"], projects)).toEqual(["newest", "new", "old"]);
  expect(mergeSidebarProjectOrder(undefined, [])).toBeNull();
  const saved = Object.fromEntries(Array.from({ length: 16 }, (_, index) => [`user ${index}`, ["a", "b"]]));
  // Null means that there is nothing to write, as the order is already saved.
  expect(withProjectOrder(saved, "user 0", ["a", "b"])).toBeNull();
  // Writing again moves "user 0" to the end. A seventeenth user then pushes out the first in line,
  // now "user 1". This rests on objects keeping their string keys in order of insertion.
  const rewritten = withProjectOrder(saved, "user 0", ["b", "a"])!;
  const users = Object.keys(withProjectOrder(rewritten, "another", ["a"])!);
  expect(users).toHaveLength(16);
  expect([users.includes("user 1"), users.slice(-2)]).toEqual([false, ["user 0", "another"]]);
});

it("shows an agent at work only while it is, also where the end of its run isn't written", () => {
  const run = {
    runId: "r",
    lifecycle: "running",
    needsApproval: true,
    isAsking: false,
    startedAt: "",
    terminalAt: null,
  } as const;
  const card = { projectId: "p", latestRun: run };
  // In its own project a running run is shown while the agent generates or waits for approval;
  // with neither, nothing is shown.
  expect(presentRun(card, "p", true)).toBe(run);
  expect(presentRun(card, "p", false)).toBe(run);
  expect(presentRun({ ...card, latestRun: { ...run, needsApproval: false } }, "p", false)).toBeNull();
  // Seen from another project, a run still marked as running counts as interrupted and no longer
  // asks for approval. An ended run is returned unchanged, as the same object.
  expect(presentRun(card, "another", false)).toMatchObject({ lifecycle: "interrupted", needsApproval: false });
  expect(presentRun({ ...card, latestRun: { ...run, isAsking: true } }, "another", false)).toBeNull();
  const ended = { ...run, lifecycle: "completed" } as const;
  expect(presentRun({ ...card, latestRun: ended }, "another", false)).toBe(ended);
});

it("lists the open project's chats on this device while the service can't be asked", () => {
  const chat = (id: string, projectId = "p") => ({ id, projectId }) as ProjectChat;
  const other = new Map([["other", []]]);
  const ids = (
    chats = other as ReadonlyMap<string, readonly ProjectChat[]>,
    available = [chat("here"), chat("x", "q")],
  ) =>
    listedChats(chats, "p", available)
      .get("p")
      ?.map(({ id }) => id);
  // The map has no entry for "p", so the available chats stand in, without the one of project "q".
  // With none available, "p" gets no entry at all. Once the map has "p", its list is taken as it
  // is.
  expect(ids()).toEqual(["here"]);
  expect(ids(other, [])).toBeUndefined();
  expect(ids(new Map([["p", [chat("here"), chat("elsewhere")]]]))).toEqual(["here", "elsewhere"]);
});
