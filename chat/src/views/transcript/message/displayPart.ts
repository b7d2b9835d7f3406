/*
 * Reduces a stored message part of unknown shape to a small typed record that the transcript can
 * draw. Fields are checked one by one, so a field of the wrong type is left out while the rest of
 * the part is kept. The tool helpers below work on the reduced record: one tells tool parts from
 * the others, the other gives back the tool's name, whichever of the two places holds it.
 */
import { isRetiredToolName, isToolName } from "@corvane/agent-contracts";
import { recordOf } from "../../cards/resultData.ts";
import { TOOL_CALL_STATES, type ToolCallState, type ToolCallView } from "../../cards/toolCallCard.ts";

const INDICATOR_TYPES = ["working-indicator", "compacting-indicator", "reconnecting-indicator"] as const;
export type IndicatorType = (typeof INDICATOR_TYPES)[number];

export interface ToolDisplayPart extends Partial<Omit<ToolCallView, "callId">> {
  readonly type: `tool-${string}`;
  readonly toolCallId?: string;
  /** Of a tool that the studio doesn't know; its type is "tool-other". */
  readonly toolName?: string;
}

/** A part of a stored message, reduced to what can be shown of it. */
export type DisplayPart =
  | { readonly type: "text"; readonly text?: string }
  | { readonly type: "reasoning"; readonly text?: string; readonly state?: string }
  | { readonly type: IndicatorType }
  | ToolDisplayPart;

/** Undefined for what isn't shown at all. */
export function normalizeMessagePart(part: unknown): DisplayPart | undefined {
  const stored = recordOf(part);
  const type = stored?.type;
  // A part that is no record, or has no usable type, is dropped here, so the code below can rely
  // on a non-empty string.
  if (!stored || typeof type !== "string" || !type) return undefined;
  // Either a record to spread or false; spreading false adds no key, so a missing text stays
  // absent.
  const text = typeof stored.text === "string" && { text: stored.text };
  if (type === "text") return { type, ...text };
  if (type === "reasoning") return { type, ...text, ...(typeof stored.state === "string" && { state: stored.state }) };
  if (isIndicatorType(type)) return { type };
  if (!type.startsWith("tool-")) return undefined;

  const name = type.slice("tool-".length);
  const { state, toolCallId, errorText, input, output } = stored;
  // An unfamiliar state is left out too, and the views then fall back to their own default for a
  // call without one.
  return {
    ...(isToolName(name) || isRetiredToolName(name)
      ? { type: `tool-${name}` as const }
      : { type: "tool-other" as const, toolName: name }),
    ...(isToolCallState(state) && { state }),
    ...(typeof toolCallId === "string" && { toolCallId }),
    ...(input !== undefined && { input }),
    ...(output !== undefined && { output }),
    ...(typeof errorText === "string" && { errorText }),
  };
}

export const isIndicatorType = (type: string): type is IndicatorType =>
  (INDICATOR_TYPES as readonly string[]).includes(type);

export const isToolDisplayPart = (part: DisplayPart): part is ToolDisplayPart => part.type.startsWith("tool-");

/**
 * The stored name must win: for "tool-other" the slice would give "other".
 */
export const toolNameOf = ({ type, toolName }: ToolDisplayPart): string => toolName ?? type.slice("tool-".length);

const isToolCallState = (state: unknown): state is ToolCallState =>
  (TOOL_CALL_STATES as readonly unknown[]).includes(state);
