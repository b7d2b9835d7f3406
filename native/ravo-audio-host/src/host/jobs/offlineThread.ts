/*
 * Runs as the body of a worker thread: it first sets the render priority, then serves two tasks by
 * name.
 */
import { serveTasks } from "../threads/serveTasks.ts";
import { RENDER_PRIORITY, setThreadPriority } from "../threads/threadPriority.ts";
import { analyzePlan } from "./analyzePlan.ts";
import { renderPlan } from "./renderPlan.ts";

const tasks = { render: renderPlan, analyze: analyzePlan };
export type OfflineTasks = typeof tasks;

setThreadPriority(RENDER_PRIORITY);
serveTasks(tasks);
