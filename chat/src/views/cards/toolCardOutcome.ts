/*
 * Turns a call's state and output into what its card shows: a progress text, one line, or a
 * success that the card renders itself. `readToolCall` decides in a fixed order, first by the
 * state, then by whether the output is an envelope, and last by the envelope's status. Once the
 * kind is "success", the envelope is sure to be there.
 */
import type { ReactNode } from "react";
import type { ActivityStatus } from "../transcript/activity/ActivityStatusRow.tsx";
import { describeToolActionError, readToolError } from "../transcript/errors/describeToolActionError.ts";
import { countOf, envelopeOf, listOf, type ResultData } from "./resultData.ts";
import type { ToolCallView } from "./toolCallCard.ts";

/** What a card says of its call: that it runs, one line, or what came of it. */
export type ToolCardOutcome<Success> =
  { readonly kind: "loading"; readonly text: string } | ToolCardLine | ({ readonly kind: "success" } & Success);

export interface ToolCardLine {
  readonly kind: "line";
  readonly text: string;
  readonly status: ActivityStatus;
  readonly details?: ReactNode;
}

export interface ToolResultSummary {
  readonly label: string;
  readonly summary: string;
  readonly warningText?: string;
  /** Of a change to the project. */
  readonly revertText?: string;
}

/** The part of a call that its card reads. */
export type ToolCallResult = Omit<ToolCallView, "callId" | "input">;

export interface ToolCardNames {
  readonly tool: string;
  readonly label: string;
  readonly progress: string;
}

export type ToolEnvelope = ResultData & { readonly status: string };

/** Everything but a success reads the same for all tools. */
export function readToolCall(
  { tool, label, progress }: ToolCardNames,
  { state = "input-streaming", output, errorText }: ToolCallResult,
): ToolCardOutcome<{ readonly envelope: ToolEnvelope }> {
  // A call without a state counts as streaming through the default above, so it shows progress
  // even when it has output.
  if (state === "input-streaming" || state === "input-available") return { kind: "loading", text: progress };
  if (state === "output-error") return errorLine({ label, errorText });
  const envelope = envelopeOf(output);
  // Output that isn't a record with a text as its `status` ends here.
  if (!envelope) return unavailableLine(label);
  const { status, error } = envelope;
  if (status === "failure" || status === "canceled") {
    // The spread stands last, so a field read from the error would replace one of the same name
    // given before it.
    return errorLine({ label, tool, envelopeStatus: status, ...readToolError(error) });
  }
  if (status === "awaiting_user") return { kind: "line", text: `${label}: awaiting user`, status };
  // Any status not handled above arrives here, not just "success". A card for which the difference
  // matters has to look at `envelope.status`.
  return { kind: "success", envelope };
}

export const unavailableLine = (label: string): ToolCardLine => ({
  kind: "line",
  text: `${label}: unavailable`,
  status: "failed",
});

/**
 * The parameter's type is borrowed from the function that it calls, so a new field there can be
 * passed here at once.
 */
export function errorLine(error: Parameters<typeof describeToolActionError>[0]): ToolCardLine {
  const { headline, status, details } = describeToolActionError(error);
  return { kind: "line", text: headline, status, details };
}

/** " · 2 warnings" */
export function warningTextOf({ warnings }: ResultData): string | undefined {
  // Missing or malformed warnings count as an empty list, which gives no text instead of "0
  // warnings". A single one gives " · 1 warning".
  const { length } = listOf(warnings);
  return length > 0 ? ` · ${countOf(length, "warning")}` : undefined;
}

/**
 * Statuses that aren't listed, such as "canceled", are shown as they are. The own-property check
 * below keeps a status like "constructor" from finding something on the object's prototype.
 */
const STATUS_WORDS: Readonly<Record<string, string>> = {
  success: "ok",
  failure: "failed",
  awaiting_user: "awaiting user",
};

/** How a result's line names the envelope's status. */
export const toolStatusWord = (status: string): string =>
  Object.hasOwn(STATUS_WORDS, status) ? STATUS_WORDS[status]! : status;
