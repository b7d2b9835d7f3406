import { parentPort } from "node:worker_threads";
import { describeError } from "../hostError.ts";
import type { Tasks, ThreadReply, ThreadRequest } from "./thread.ts";

/** Makes this thread one that does the tasks, several at a time where they wait for something. */
export function serveTasks(tasks: Tasks): void {
  const running = new Map<number, AbortController>();
  const tell = (reply: ThreadReply) => parentPort?.postMessage(reply);
  parentPort?.on("message", async (request: ThreadRequest) => {
    if ("cancel" in request) {
      running.get(request.cancel)?.abort();
      return;
    }
    const { id, task, input } = request;
    const controller = new AbortController();
    running.set(id, controller);
    try {
      tell({ id, answer: await tasks[task](input as never, controller.signal) });
    } catch (error) {
      tell({ id, error: describeError(error) });
    } finally {
      running.delete(id);
    }
  });
}
