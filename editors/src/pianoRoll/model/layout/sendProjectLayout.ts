import type { ProjectLayoutSnapshot } from "@corvane/api-contracts";
import { getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { isUnpublishedLifecycle } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge, localProjectLifecycle } from "@corvane/page/project/core";
import { sleep } from "@corvane/page/time";

type LayoutFields = Partial<ProjectLayoutSnapshot>;

/** Until the next request: else each step of a zoom would ask the main process where its layout belongs. */
const PAUSE_MS = 200;

/** What is still to be sent, and for which projects a request is under way. */
const waiting = new Map<string, LayoutFields>();
const sending = new Set<string>();

/** A zoom changes the layout with every frame: one request is under way at a time, and the newest values follow it. */
export function sendProjectLayout(projectId: string, layout: LayoutFields): void {
  waiting.set(projectId, { ...waiting.get(projectId), ...layout });
  if (!sending.has(projectId)) void sendWaiting(projectId);
}

async function sendWaiting(projectId: string): Promise<void> {
  sending.add(projectId);
  for (let layout = takeWaiting(projectId); layout; layout = takeWaiting(projectId)) {
    try {
      if (!(await isProjectLocalOnly(projectId))) await getAgentApiService().updateProjectLayout(projectId, { layout });
    } catch (error) {
      // Each change sends all of it again.
      pageLogger.error("[ProjectLayout] Failed to persist layout", error);
    }
    await sleep(PAUSE_MS);
  }
  sending.delete(projectId);
}

function takeWaiting(projectId: string): LayoutFields | undefined {
  const layout = waiting.get(projectId);
  waiting.delete(projectId);
  return layout;
}

/** The hosted service doesn't know the project yet. */
export async function isProjectLocalOnly(projectId: string): Promise<boolean> {
  if (!hasLocalProjectBridge()) return false;
  try {
    return isUnpublishedLifecycle(await localProjectLifecycle(projectId));
  } catch {
    return false;
  }
}
