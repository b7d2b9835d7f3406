/*
 * Chooses what stands in the transcript for a tool call. The tool's definition gives the kind of
 * card, and the registry entry adds what is special to that tool, such as its own visibility test
 * or component. Retired tools get a plain line of their own, and a call for which no card can be
 * drawn still leaves a line with its name and state.
 */
import { getToolDefinition, isRetiredToolName } from "@corvane/agent-contracts";
import type { ReactNode } from "react";
import { DestructiveConfirmationCard } from "../../cards/DestructiveConfirmationCard.tsx";
import { InspectToolCard } from "../../cards/InspectToolCard.tsx";
import { MutationToolCard } from "../../cards/MutationToolCard.tsx";
import { findMutationClipPreview } from "../../cards/mutationClipPreview.ts";
import { RetiredReadToolLine } from "../../cards/RetiredReadToolLine.tsx";
import type { ToolCallView, TranscriptContext, VisibilityContext } from "../../cards/toolCallCard.ts";
import { getToolCallCardEntry } from "../../cards/toolCallCardRegistry.ts";
import { ActivityLine } from "../activity/ActivityStatusRow.tsx";

export function isToolCallVisible(toolName: string, call: ToolCallView, context: VisibilityContext): boolean {
  const card = getToolDefinition(toolName)?.card;
  // A tool without a definition stays visible, because renderToolCall has a line of text for it.
  if (!card) return true;
  return card.kind !== "hidden" && (getToolCallCardEntry(toolName)?.visible?.(call, context) ?? true);
}

/** The place of one call, from its first words to its result. */
export function renderToolCall(toolName: string, call: ToolCallView, transcript: TranscriptContext): ReactNode {
  // Retired names are caught before the definition is looked up, since renderToolCallCard would
  // not give them this line.
  if (isRetiredToolName(toolName)) return <RetiredReadToolLine toolName={toolName} call={call} />;
  return (
    renderToolCallCard(toolName, call, transcript) ?? (
      <ActivityLine>{`${toolName}: ${call.state?.replace("-", " ") ?? "pending"}`}</ActivityLine>
    )
  );
}

const HELD_UP = "Waiting until you approve or reject another change";

/** Null when the tool has no card. */
export function renderToolCallCard(toolName: string, call: ToolCallView, transcript: TranscriptContext): ReactNode {
  const definition = getToolDefinition(toolName);
  // Hidden tools normally don't get this far: isToolCallVisible has already kept them out of the
  // entries.
  if (!definition || definition.card.kind === "hidden") return null;
  const { card, name: tool } = definition;
  const { Card, summarize, details } = getToolCallCardEntry(tool) ?? {};
  // A call without a known state is drawn as one whose input is still arriving. The input is taken
  // out here, so the inspect and mutation cards don't receive it; a custom card gets the whole
  // call.
  const { callId, state = "input-streaming", input: _, ...result } = call;
  const shown = { toolCallId: callId, state, ...result };
  const { label, progress } = card;
  if (card.kind === "custom") {
    // Without a registered component this gives null, and renderToolCall falls back to its line of
    // text.
    return Card ? <Card key={callId} tool={tool} part={{ ...call, state }} transcript={transcript} /> : null;
  }
  if (card.kind === "inspect") {
    return <InspectToolCard key={callId} presentation={{ tool, label, progress, summarize, details }} {...shown} />;
  }
  const confirmations = transcript.destructiveConfirmationsByToolCallId;
  const request = confirmations.get(callId);
  // The question takes the place of the card until its request leaves the map. It is tested before
  // the waiting text is chosen, so the call that asks shows its question while the other changes
  // show that they wait.
  if (request) {
    return (
      <DestructiveConfirmationCard
        key={`${callId}-confirmation`}
        request={request}
        onApprove={transcript.approveDestructiveOperation}
        onReject={transcript.rejectDestructiveOperation}
      />
    );
  }
  // The project's changes are made one after the other, and what is asked may stand in another chat.
  const isHeldUp = confirmations.size > 0 && definition.strategy !== "prepare-then-queue";
  return (
    <MutationToolCard
      key={callId}
      presentation={{ tool, label, progress: isHeldUp ? HELD_UP : progress, summary: card.summary }}
      clipPreview={card.notePreview && findMutationClipPreview(transcript.mutationTurn, call.output, tool)}
      {...shown}
    />
  );
}
