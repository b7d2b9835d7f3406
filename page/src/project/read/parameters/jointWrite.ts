import type { ProjectOperation, TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { commitProjectMutation } from "../../core/mutations/submitProjectMutation.ts";
import type { ParameterPlan } from "./parameterDomain.ts";

/** What is done to several tracks at once, as one edit. */
export interface JointWrite {
  /** Ends when all of it is stored. */
  add(trackId: string, plan: ParameterPlan): Promise<unknown>;
  submit(): void;
}

/** Stored one after the other, a hundred tracks under one fader would keep an undo waiting for half a minute. */
export function beginJointWrite(gesture: HistoryGesture): JointWrite {
  const { projectId } = getAppView();
  const { label, scope } = gesture;
  const ops: ProjectOperation[] = [];
  const tracks: Record<string, Partial<TrackRecord>> = {};
  const written = Promise.withResolvers<unknown>();
  return {
    add(trackId, plan) {
      ops.push(...plan.ops);
      tracks[trackId] = plan.fields;
      return written.promise;
    },
    submit() {
      if (ops.length === 0) return;
      written.resolve(
        commitProjectMutation({ projectId, ops, intent: { tracks }, history: { label, scope, gesture } }),
      );
    },
  };
}
