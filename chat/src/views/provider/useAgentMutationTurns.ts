/*
 * Loads the agent's turns through the local project bridge into React state and marks the first
 * one as seen under its dominant feature. A new project or version number empties the list and
 * loads it again.
 */
import type { AgentMutationTurn } from "@corvane/agent";
import { dominantAgentFeature } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { markAgentProjectChangeSeen } from "@corvane/page/project/edit";
import { useEffect, useState } from "react";

/**
 * One shared array stands for "nothing", so resetting an already empty list doesn't change the
 * state.
 */
const NO_TURNS: readonly AgentMutationTurn[] = Object.freeze([]);

/** What the agent has changed in the project, the newest turn first. Read anew whenever a run has ended. */
export function useAgentMutationTurns(
  projectId: string | null,
  runLedgerTerminalVersion: number,
): readonly AgentMutationTurn[] {
  const [turns, setTurns] = useState(NO_TURNS);
  useEffect(() => {
    setTurns(NO_TURNS);
    const bridge = getLocalProjectBridge();
    if (!projectId || !bridge) return;
    let isCurrent = true;
    bridge.listAgentMutationTurns(projectId).then(
      (loaded) => {
        // An answer that comes after the project or version has changed, or after unmounting, is
        // dropped; it would otherwise replace the newer list.
        if (!isCurrent) return;
        setTurns(loaded);
        noteNewestTurn(projectId, loaded[0]);
      },
      (error) => pageLogger.error("[ChatProvider] Failed to load mutation previews:", error),
    );
    return () => {
      isCurrent = false;
    };
  }, [projectId, runLedgerTerminalVersion]);
  return turns;
}

/** What the user does next may be about it. */
function noteNewestTurn(projectId: string, turn: AgentMutationTurn | undefined): void {
  // An empty list has no first turn, and then nothing is marked.
  if (!turn) return;
  const feature = dominantAgentFeature(turn.mutations.map(({ toolName }) => toolName));
  markAgentProjectChangeSeen(projectId, turn.runId, feature);
}
