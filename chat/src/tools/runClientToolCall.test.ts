/*
 * Checks what becomes of a tool call at three levels: the answers of runClientToolCall, the turns
 * that the strategy runners give to changes, and the codes that toToolError makes of errors. The
 * first two tests use a fake context together with a state object that they alter on the way, to
 * end the request or to open another project.
 */
import { AgentApiError } from "@corvane/page/api";
import { ProjectOpError } from "@corvane/project-ops";
import { expect, it, vi } from "vitest";
import { z } from "zod";
import { MutationQueue } from "../session/mutationQueue.ts";
import { toToolError } from "./results/toolError.ts";
import { runClientToolCall, type ToolExecutionContext } from "./runClientToolCall.ts";
import { toolStrategyRunners } from "./toolStrategyRunners.ts";

function contextOf(projectId = "project") {
  // Both the snapshot and isCurrent read this object when asked, so writing to it also affects
  // calls that are already waiting.
  const state = { isCurrent: true, openProject: "project" };
  const context = {
    port: {
      getSnapshot: () => ({ projectId: state.openProject }),
      getWorkingGeneration: () => 1,
    },
    projectId,
    mutationQueue: new MutationQueue(),
    invocation: { token: 1, chatId: "chat", cancelled: false, isCurrent: () => state.isCurrent },
  } as unknown as ToolExecutionContext;
  return { state, context };
}

it("answers each call in its tool's own way, whatever goes wrong", async () => {
  // Keeps the output quiet: a canceled call with invalid input writes a debug message.
  vi.spyOn(console, "debug").mockImplementation(() => {});
  const { state, context } = contextOf();
  const run = async (toolName: string, input: unknown = {}, dynamic?: boolean) =>
    runClientToolCall({ toolCallId: "call", toolName, input, dynamic }, context);
  expect(await run("read_minds")).toEqual({
    toolResultSent: true,
    output: { status: "failure", error: "Unsupported tool: read_minds" },
  });
  // A dynamic call gets no answer, although the tool's name is a known one.
  expect(await run("edit_project", {}, true)).toEqual({ toolResultSent: false });
  expect((await run("update_tasks", { tasks: [] })).output).toEqual({
    status: "failure",
    error: "Chat task-list persistence is unavailable. Please retry.",
  });
  expect((await run("edit_device", { workflow: 1 })).output).toMatchObject({ error: { code: "INVALID_INPUT" } });
  expect((await run("inspect_tracks", { trackIds: "Bass" })).output).toMatchObject({
    error: { code: "INVALID_INPUT" },
  });

  state.isCurrent = false;
  expect(await run("read_minds")).toEqual({ toolResultSent: false });
  // The same invalid input as above. Now that the request is over, the cancellation outranks the
  // validation error.
  expect((await run("edit_device", { workflow: 1 })).output).toMatchObject({ status: "canceled", stepId: "call" });
  expect((await run("suggest_follow_ups")).output).toEqual({ status: "failure", error: "Tool invocation cancelled" });
});

it("lets a change wait for its turn, and drops it when the project or the request is gone by then", async () => {
  const { state, context } = contextOf();
  const { queued, unqueued, "prepare-then-queue": prepares } = toolStrategyRunners;
  // Keeps the first change in its turn until the test lets go, so that the others have something
  // to wait for.
  const held = Promise.withResolvers<void>();
  const order: string[] = [];
  const first = queued.run(context, async () => {
    await held.promise;
    // The body has the turn already.
    await queued.commit(context, "edit")(() => order.push("first"));
  });
  const second = prepares.run(context, async () => {
    order.push("prepared");
    await prepares.commit(context, "generate")(() => order.push("second"));
  });
  const third = vi.fn();
  // The project is still the same when this one's turn comes, so it runs. That single call is the
  // count against which the refused one is measured below.
  const tooLate = queued.run(context, third);
  // The one entry is "prepared": the second body starts while the first still holds the turn, and
  // only its commit has to wait.
  await vi.waitUntil(() => order.length === 1);
  held.resolve();
  await Promise.all([first, second]);
  expect(order).toEqual(["prepared", "first", "second"]);
  await tooLate;
  expect(third).toHaveBeenCalledOnce();

  const blocked = Promise.withResolvers<void>();
  // Occupies the project's queue directly, so that the next change is still waiting when the other
  // project is opened.
  const blocking = context.mutationQueue.run("project", () => blocked.promise);
  const left = queued.run(context, third);
  state.openProject = "another";
  blocked.resolve();
  await blocking;
  await expect(left).rejects.toThrow("Project context mismatch");
  // Still the one call from before: the body of the refused change was never started.
  expect(third).toHaveBeenCalledOnce();
  await expect(unqueued.commit(context, "inspect_clip")(third)).rejects.toThrow(/^inspect_clip runs unqueued/);
});

// The first message contains "(500)" and must still yield the error's own code, not that of a
// server error. In the third row the code sent along wins over API_ERROR, which status 422 would
// give by itself.
it.each([
  [new ProjectOpError('No track "Take (500)"', "UNKNOWN_NAME"), "UNKNOWN_NAME", false],
  [new AgentApiError("Busy", { status: 503 }), "SERVER_ERROR", true],
  [new AgentApiError("Bad", { status: 422, code: "BAD_INPUT" }), "BAD_INPUT", false],
  [new TypeError("Failed to fetch"), "TRANSPORT_ERROR", true],
  [new Error("Project context mismatch"), "PROJECT_CONTEXT_MISMATCH", true],
  [new Error(" "), "MUTATION_FAILED", false],
  [z.object({ a: z.object({ b: z.string() }) }).safeParse({ a: {} }).error, "INVALID_INPUT", false],
])("tells the model of %s what it can do about it", (error, code, retryable) => {
  // The blank message " " is among the cases, so this also proves that a readable text takes its
  // place.
  expect(toToolError(error)).toMatchObject({ code, retryable, message: expect.stringMatching(/\S/) });
  if (code === "INVALID_INPUT") expect(toToolError(error).message).toMatch(/ at a\.b$/);
});
