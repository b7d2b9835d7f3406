import type { LocalMutationResult } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { applyCoalescedLocalMutation } from "../repository/edits/coalescedMutation.ts";
import { applyLocalMutation } from "../repository/edits/localMutation.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { PROJECT_ID, TRACK_ID, testId } from "./projects.ts";

/** The same edits in every run, from 0: a clip is made and written in, and the one before it is deleted. */
export function editNumber(number: number): ProjectOperation {
  const round = Math.floor(number / 5);
  const clipId = testId(10_000 + round);
  switch (number % 5) {
    case 0: {
      const clip = { id: clipId, trackId: TRACK_ID, name: `Clip ${round}`, startBeat: 8 + round * 4 };
      return { type: "clip.create", clip };
    }
    case 1:
      if (round > 0) return { type: "clip.delete", clipId: testId(10_000 + round - 1) };
      return { type: "project.update", updates: { tempo: 60 + (round % 100) } };
    default:
      return { type: "clip.update", clipId, patch: { ravoscript: "N: C4 @1:1 → 1\n".repeat(number % 90) } };
  }
}

/** Writing in a clip is a gesture: its requests go into one entry of the log. */
export function applyEditNumber(store: LocalProjectStore, number: number): LocalMutationResult {
  const operation = editNumber(number);
  const input = { projectId: PROJECT_ID, clientOpId: `edit ${number}`, ops: [operation] };
  if (operation.type !== "clip.update") return applyLocalMutation(store, input);
  return applyCoalescedLocalMutation(store, { ...input, coalesceKey: `clip:${operation.clipId}` });
}
