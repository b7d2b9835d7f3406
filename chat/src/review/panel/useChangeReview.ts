import type { AgentMutationTurn, RevertedEntity } from "@corvane/agent";
import { dominantAgentFeature } from "@corvane/agent-contracts";
import { messageOf } from "@corvane/page/log";
import { getLocalProjectBridge, keepEqual } from "@corvane/page/project/core";
import {
  type AgentRevertOutcome,
  describeRevert,
  queueAgentRevert,
  trackChangeDisposition,
} from "@corvane/page/project/edit";
import { useConfirmedRevision, useWorkingGeneration } from "@corvane/page/project/read";
import { getProjectSyncCoordinator } from "@corvane/page/project/sync";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import { useCallback, useEffect, useRef, useState } from "react";
import { useChatStreamCapacity } from "../../state/index.ts";

/** What is to be taken back, of one run. */
interface RevertRequest {
  readonly receiptReferences: readonly string[];
  readonly runId: string | null;
}

/** A revert that would overwrite later edits, and waits for the user's word. */
interface PendingForce extends RevertRequest {
  readonly affectedEntities: readonly RevertedEntity[];
  readonly intentKey: string;
}

interface FailedRevert extends RevertRequest {
  readonly message: string;
}

interface RevertNotice extends RevertRequest {
  readonly text: string | null;
  /** The newest turn at that time: it is no news of the next one. */
  readonly beside: string;
}

export interface ChangeReview {
  /** The newest first. */
  readonly turns: readonly AgentMutationTurn[];
  readonly isLoading: boolean;
  /** What it has changed is listed once it has finished. */
  readonly isAgentAtWork: boolean;
  /** The agent has begun another turn since the newest that is listed. */
  readonly hasNewerTurn: boolean;
  /** A revert is on its way. */
  readonly isBusy: boolean;
  readonly error: string | null;
  /** What the last revert did besides. */
  readonly revertNotice: string | null;
  readonly pendingForce: PendingForce | null;
  revert(request: RevertRequest): Promise<void>;
  force(remember: boolean): Promise<void>;
  cancelForce(): void;
}

const NO_TURNS: readonly AgentMutationTurn[] = Object.freeze([]);
const REVERT_FAILED = "Revert failed";
const EDITING_PAUSE_MS = 300;

/** What the agent has changed in one project, and the way back. */
export function useChangeReview(projectId: string | null): ChangeReview {
  const [turns, setTurns] = useState(NO_TURNS);
  /** The song on which the newest turn that hasn't ended began. */
  const [openSince, setOpenSince] = useState(Number.NEGATIVE_INFINITY);
  const [isLoading, setLoading] = useState(true);
  const [isBusy, setBusy] = useState(false);
  const [loadError, setLoadError] = useState<string | null>(null);
  /** A new list, which comes with every edit, clears the other one. */
  const [failedRevert, setFailedRevert] = useState<FailedRevert | null>(null);
  const [notice, setNotice] = useState<RevertNotice | null>(null);
  const [pendingForce, setPendingForce] = useState<PendingForce | null>(null);
  const forcesOnConflict = useUserSetting("suppress_force_revert_warning");
  const { updateUserSettings } = useUserSettingsActions();
  const latestLoad = useRef<Promise<void> | null>(null);
  /** That hasn't begun yet. */
  const nextLoad = useRef<Promise<void> | null>(null);

  const read = useCallback(async () => {
    const bridge = getLocalProjectBridge();
    setLoading(true);
    try {
      // Before the list: whichever ends in between is in both.
      const open = projectId && bridge ? await bridge.listNonterminalAgentRuns(projectId) : [];
      const loaded = projectId && bridge ? await bridge.listAgentMutationTurns(projectId) : NO_TURNS;
      setTurns((before) => keepSameTurns(before, loaded));
      const starts = open.map(({ startingWorkingGeneration }) => startingWorkingGeneration ?? Number.NEGATIVE_INFINITY);
      setOpenSince(Math.max(...starts));
      setLoadError(null);
    } catch (failure) {
      setLoadError(messageOf(failure, "Unable to load changes"));
    }
    setLoading(false);
  }, [projectId]);

  /** One after the other, and each answer is shown: whoever edits without a pause would wait for ever for the latest. */
  const load = useCallback((): Promise<void> => {
    nextLoad.current ??= (latestLoad.current ?? Promise.resolve()).then(() => {
      nextLoad.current = null;
      return read();
    });
    latestLoad.current = nextLoad.current;
    return nextLoad.current;
  }, [read]);

  const changeCount = `${useConfirmedRevision()}:${useWorkingGeneration()}`;
  const { runLedgerTerminalVersion, activeGenerationsForProject } = useChatStreamCapacity();
  // The list is another one after each change and each run. In a large song the store needs a while for it, in which the
  // user's next edit would have to wait.
  useEffect(() => {
    const waiting = setTimeout(load, latestLoad.current ? EDITING_PAUSE_MS : 0);
    return () => clearTimeout(waiting);
  }, [load, changeCount, runLedgerTerminalVersion]);

  async function submit(request: RevertRequest, asked?: PendingForce): Promise<void> {
    if (!projectId || !getLocalProjectBridge() || isBusy) return;
    setBusy(true);
    setFailedRevert(null);
    try {
      const { receiptReferences } = request;
      const outcome = await queueAgentRevert({
        projectId,
        receiptReferences,
        mode: asked ? "force" : "guarded",
        intentKey: asked?.intentKey,
        forceOnConflict: forcesOnConflict,
        agreed: asked?.affectedEntities,
      });
      if (outcome.status === "conflict") {
        const { affectedEntities } = outcome.result;
        setPendingForce({ ...request, affectedEntities, intentKey: outcome.intentKey });
      } else if (outcome.status === "reverted") {
        setPendingForce(null);
        const text = describeRevert(outcome.result, outcome.inTheWay ?? pendingForce?.affectedEntities);
        setNotice({ ...request, text, beside: turns[0]!.assistantMessageId });
        reportRevert(projectId, request, turns, outcome.result.revertedReceiptReferences);
        getProjectSyncCoordinator().kickDrain(projectId);
        await load();
      } else {
        setFailedRevert({ ...request, message: describeFailure(outcome) });
        // It may be saved, and only the answer lost.
        await load();
      }
    } catch (failure) {
      setFailedRevert({ ...request, message: messageOf(failure, REVERT_FAILED) });
    } finally {
      setBusy(false);
    }
  }

  // Their times don't say that where the clock was set back.
  const changedUntil = turns[0]?.mutations.map((mutation) => mutation.resultingWorkingGeneration ?? 0);
  const hasNewerTurn = changedUntil !== undefined && openSince >= Math.max(...changedUntil);
  return {
    turns,
    isLoading,
    isAgentAtWork: hasNewerTurn || (projectId !== null && activeGenerationsForProject(projectId).length > 0),
    hasNewerTurn,
    isBusy,
    error: failedRevert && !isReverted(turns, failedRevert) ? failedRevert.message : loadError,
    // Whoever has undone the revert needs no news of it either.
    revertNotice:
      notice && notice.beside === turns[0]?.assistantMessageId && isReverted(turns, notice) ? notice.text : null,
    pendingForce,
    revert: (request) => submit(request),
    async force(remember) {
      if (!pendingForce) return;
      if (remember) updateUserSettings({ suppress_force_revert_warning: true });
      await submit(pendingForce, pendingForce);
    },
    cancelForce: () => setPendingForce(null),
  };
}

/** They come anew after every edit of the song, and what they hold takes long to read. */
function keepSameTurns(
  before: readonly AgentMutationTurn[],
  loaded: readonly AgentMutationTurn[],
): readonly AgentMutationTurn[] {
  const known = new Map(before.map((turn) => [turn.assistantMessageId, turn]));
  const turns = loaded.map((turn) => keepEqual(known.get(turn.assistantMessageId), turn));
  return turns.length === before.length && turns.every((turn, index) => turn === before[index]) ? before : turns;
}

/** As far as it is listed. */
const isReverted = (turns: readonly AgentMutationTurn[], { receiptReferences }: RevertRequest): boolean =>
  turns
    .flatMap(({ mutations }) => mutations)
    .every(
      ({ receiptReference, revertStatus }) =>
        revertStatus === "reverted" || !receiptReferences.includes(receiptReference),
    );

function describeFailure(outcome: Exclude<AgentRevertOutcome, { status: "reverted" | "conflict" }>): string {
  if (outcome.status === "unknown") {
    return "Could not confirm the undo was saved. Try again; it will apply only once.";
  }
  return outcome.status === "rejected" ? messageOf(outcome.error, REVERT_FAILED) : REVERT_FAILED;
}

function reportRevert(
  projectId: string,
  { runId }: RevertRequest,
  turns: readonly AgentMutationTurn[],
  revertedReceipts: readonly string[],
): void {
  const reverted = turns
    .flatMap(({ mutations }) => mutations)
    .filter(({ receiptReference }) => revertedReceipts.includes(receiptReference));
  const feature = dominantAgentFeature(reverted.map(({ toolName }) => toolName));
  trackChangeDisposition({ action: "undo", projectId, runId, feature });
}
