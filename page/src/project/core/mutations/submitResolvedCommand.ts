import {
  type applyResolvedCommandInput,
  EdgeError,
  type EdgeInput,
  type KeptStep,
  type ResolvedCommandReply,
  type ResolvedCommandTally,
} from "@corvane/agent";
import { createdIds, type HistoryStepBasis } from "@corvane/project-ops";
import { type AppView, getAppView } from "../../../appState/appView.ts";
import type { IntentPatch } from "../changeIntent.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import { projectSessionFor } from "../projectSession.ts";
import { requireLocalProjectBridge } from "../store/localProjectBridge.ts";
import { adoptAppliedMutation } from "./adoptAppliedMutation.ts";
import type { FailedMutation, ProjectMutationOutcome } from "./mutationOutcome.ts";
import { dropSessionIntent, scheduleReread } from "./shownIntent.ts";
import { submitChange } from "./submitChange.ts";

type CommandRequest = EdgeInput<typeof applyResolvedCommandInput>;

/** A change that is said by what it is to achieve: an undo, a redo, another meter. */
type ResolvedCommand = CommandRequest["command"];

interface ResolvedCommandInput {
  readonly projectId: string;
  readonly requestKey: string;
  readonly command: ResolvedCommand;
  readonly intent?: IntentPatch;
  readonly history?: HistoryOptions;
  /** Called when the page has the change, and before it is rendered. `before` is what the page had until then. */
  readonly onAdopted?: (createdClipIds: readonly string[], before: AppView) => void;
}

export interface AcceptedCommand extends ResolvedCommandTally {
  readonly status: "accepted";
  readonly requestKey: string;
  /** False when there was nothing to do, or the store refused. */
  readonly applied: boolean;
  readonly createdClipIds: readonly string[];
  readonly step: HistoryStepBasis | KeptStep | null;
  /** Whether the store can be asked for the step at any time. */
  readonly isStepKept?: boolean;
}

type ResolvedCommandResult = AcceptedCommand | FailedMutation;

interface CommandEnd {
  readonly outcome: ProjectMutationOutcome;
  readonly result: ResolvedCommandResult;
}

/** Only the store can work these out, since only it has the project as it is by then. */
export async function submitResolvedCommand(input: ResolvedCommandInput): Promise<ResolvedCommandResult> {
  const { projectId, requestKey, command, intent, history, onAdopted } = input;
  const bridge = requireLocalProjectBridge();
  const session = projectSessionFor(projectId, getAppView().projectId);
  const request = { projectId, clientOpId: requestKey, command };

  async function run(): Promise<CommandEnd> {
    let reply: ResolvedCommandReply;
    try {
      // A repeated request gets the answer that was lost.
      reply = await bridge.applyResolvedCommand(request).catch((error) => {
        if (error instanceof EdgeError) throw error;
        return bridge.applyResolvedCommand(request).catch(() => Promise.reject(error));
      });
    } catch (error) {
      dropSessionIntent(session, requestKey);
      const status = error instanceof EdgeError || (await isUnwritten(projectId, requestKey)) ? "rejected" : "unknown";
      if (status === "unknown") scheduleReread(session);
      const failed = { status, requestKey, error } as const;
      return { outcome: failed, result: failed };
    }

    const { applied, ...tally } = reply;
    const accepted = { status: "accepted", requestKey, ...tally } as const;
    if (!applied) {
      dropSessionIntent(session, requestKey);
      return {
        outcome: { status: "rejected", requestKey, error: tally.rejected ?? null },
        result: { ...accepted, applied: false, createdClipIds: [], step: null },
      };
    }
    const createdClipIds = applied.operation.ops.filter(({ type }) => type.startsWith("clip.")).flatMap(createdIds);
    const before = getAppView();
    const outcome = await adoptAppliedMutation(session, requestKey, applied, () => onAdopted?.(createdClipIds, before));
    const { step, isStepKept } = outcome;
    return { outcome, result: { ...accepted, applied: true, createdClipIds, step, isStepKept } };
  }

  return (await submitChange({ session, requestKey, intent, history }, run)).result;
}

/** The store has nothing of the change, such as on a full disk: then its own words say what to do. */
export const isUnwritten = (projectId: string, requestKey: string): Promise<boolean> =>
  requireLocalProjectBridge()
    .getLocalMutationByClientOpId(projectId, requestKey)
    .then(
      (record) => record === null,
      () => false,
    );

/** Null when no project is open. */
export async function changeProjectMeter(
  timeSignature: string,
  projectId: string = getAppView().projectId,
): Promise<ResolvedCommandResult | null> {
  if (!projectId) return null;
  return submitResolvedCommand({
    projectId,
    requestKey: crypto.randomUUID(),
    command: { kind: "meter.change", timeSignature },
    history: { label: "meter" },
  });
}
