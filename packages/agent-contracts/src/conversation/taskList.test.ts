/*
 * Tests the limits of a task list, its stored snapshot and, at the end, the follow-up suggestions.
 * The helper messages validates through updateTasksInputSchema and gives undefined when nothing is
 * wrong. Creating and parsing a snapshot share one schema but fail differently: the first throws,
 * the second gives undefined.
 */
import { describe, expect, it } from "vitest";
import { suggestFollowUpsInputSchema } from "../tools/suggest_follow_ups.ts";
import {
  type AgentTask,
  createAgentTaskListSnapshot,
  parseAgentTaskListSnapshot,
  updateTasksInputSchema,
} from "./taskList.ts";

const task: AgentTask = { content: "Write the bass line", status: "pending" };
const active: AgentTask = { ...task, status: "in_progress" };
const messages = (...tasks: unknown[]) =>
  updateTasksInputSchema.safeParse({ tasks }).error?.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);

describe("the task list", () => {
  it("takes up to twelve tasks, one of them in progress", () => {
    expect(messages()).toBeUndefined();
    expect(messages(active, ...Array(11).fill(task))).toBeUndefined();
    // Thirteen tasks with two in progress break both rules, and both are reported, because the
    // refinement also runs on a list that is too long.
    expect(messages(active, active, ...Array(11).fill(task))).toEqual([
      "tasks: Too big: expected array to have <=12 items",
      "tasks: tasks may contain at most one in_progress task",
    ]);
  });

  // One fault at a time: a character over the limit of 160, content that is blank once trimmed, an
  // unlisted status, an unknown key.
  it.each([{ content: "x".repeat(161) }, { content: " " }, { status: "done" }, { note: "" }])(
    "refuses %j",
    (fields) => {
      expect(messages({ ...task, ...fields })).toHaveLength(1);
    },
  );

  it("is stored with its time and read back only when it is sound", () => {
    const snapshot = createAgentTaskListSnapshot([{ ...task, content: ` ${task.content} ` }]);
    expect(snapshot).toEqual({ version: 1, tasks: [task], updatedAt: expect.stringMatching(/Z$/) });
    expect(parseAgentTaskListSnapshot(JSON.parse(JSON.stringify(snapshot)))).toEqual(snapshot);
    // Times with an offset can be read back, although new snapshots are written in UTC.
    expect(parseAgentTaskListSnapshot({ ...snapshot, updatedAt: "2026-03-01T10:00:00+02:00" })).toBeDefined();
    expect(parseAgentTaskListSnapshot({ ...snapshot, updatedAt: "yesterday" })).toBeUndefined();
    expect(parseAgentTaskListSnapshot({ ...snapshot, version: 2 })).toBeUndefined();
    expect(() => createAgentTaskListSnapshot([active, active])).toThrow("at most one in_progress");
  });
});

it("offers two or three follow-ups", () => {
  const parse = (...suggestions: string[]) => suggestFollowUpsInputSchema.safeParse({ suggestions, more: 1 });
  // Here the unknown key is dropped and not refused, unlike in the task schemas, and empty
  // suggestions count towards the two.
  expect(parse("", "").data).toEqual({ suggestions: ["", ""] });
  expect([parse("a").success, parse("a", "b", "c", "d").success]).toEqual([false, false]);
});
