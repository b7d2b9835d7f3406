/*
 * Stores the agent's task list through the writer in the context and answers what was stored,
 * checking around the write that the call is still wanted.
 */
import { updateTasksInputSchema } from "@corvane/agent-contracts";
import { defineClientTool } from "../clientTool.ts";
import { plainToolResults } from "../results/resultFamilies.ts";
import { assertToolStillCurrent } from "../toolCancellation.ts";

export const updateTasksToolEntry = defineClientTool({
  tool: "update_tasks",
  async run(input, context) {
    const { tasks } = updateTasksInputSchema.parse(input);
    const { chatId, projectId, replaceTaskList, runId, stepId } = context;
    if (!chatId || !projectId || !replaceTaskList) throw new Error("Chat task-list persistence is unavailable.");
    assertToolStillCurrent(context);
    const data = await replaceTaskList({ chatId, projectId, tasks });
    // The list is already stored here: a stop during the write changes the call's result, but
    // doesn't take the write back.
    assertToolStillCurrent(context);
    return { status: "success", data, ...(runId && { runId }), ...(stepId && { stepId }) };
  },
  results: plainToolResults,
});
