/*
 * Turns one tool call into a single status row, picking its status and its one line of text from
 * the call's state and result. Result fields go through narrowing helpers first, so a partial
 * result still gives a sentence.
 */
import { ActivityStatusRow, type ActivityStatusRowProps } from "../transcript/activity/ActivityStatusRow.tsx";
import { envelopeOf, listOf, presentText, type ResultData, recordOf } from "./resultData.ts";
import type { ToolCallView } from "./toolCallCard.ts";

/** What the agent did to the user's own presets. */
export const UserPresetToolCard = ({ part }: { readonly part: ToolCallView }) => (
  <ActivityStatusRow testId="tool-card-edit_user_preset" {...rowOf(part)} />
);

/**
 * A call without a state counts as still streaming and shows as running.
 */
function rowOf({ state = "input-streaming", output, errorText }: ToolCallView): ActivityStatusRowProps {
  if (state === "input-streaming" || state === "input-available") {
    return { status: "running", summary: "Updating user presets" };
  }
  const { status, error, data }: ResultData = envelopeOf(output) ?? {};
  // Either sign is enough: the call itself failed, or its result reports failure. The result's
  // message wins over the call's own error text.
  if (state === "output-error" || status === "failure") {
    const reason = presentText(recordOf(error)?.message) ?? presentText(errorText);
    return { status: "failed", summary: reason ?? "User preset request failed" };
  }
  if (status === "canceled") return { status: "canceled", summary: "Canceled" };
  return { status: "completed", summary: whatWasDone(recordOf(data) ?? {}) };
}

const VERBS: Readonly<Record<string, string>> = { duplicate: "Duplicated", rename: "Renamed", overwrite: "Updated" };

function whatWasDone({ op, presets, preset }: ResultData): string {
  if (op === "list") return `Listed ${listOf(presets).length} user presets`;
  if (op === "delete") return "Deleted user preset";
  const name = presentText(recordOf(preset)?.name);
  if (!name) return "Updated user presets";
  // Own keys only: an op such as "toString" must read "Saved", not yield an inherited function.
  const verb = typeof op === "string" && Object.hasOwn(VERBS, op) ? VERBS[op] : "Saved";
  return `${verb} user preset: ${name}`;
}
