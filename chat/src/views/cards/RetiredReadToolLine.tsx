/*
 * Words a past call of a retired reading tool as one line, by its state: still running, failed, or
 * read. The result's data is looked into only in the last case, and missing fields there fall back
 * to "unknown" or to a count of 0.
 */
import type { RetiredToolName } from "@corvane/agent-contracts";
import { cleanErrorTextForDisplay } from "../../session/errorTexts.ts";
import { ActivityLine } from "../transcript/activity/ActivityStatusRow.tsx";
import { withoutRetryAdvice } from "../transcript/text/messageText.ts";
import { listOf, presentText, recordOf } from "./resultData.ts";
import { retiredToolData } from "./retiredReadTools.ts";
import type { ToolCallState, ToolCallView } from "./toolCallCard.ts";

interface RetiredReadToolLineProps {
  readonly toolName: RetiredToolName;
  readonly call: ToolCallView;
}

/** The line of a tool that the agent has no more. */
export function RetiredReadToolLine({ toolName, call }: RetiredReadToolLineProps) {
  const { state, output, errorText } = call;
  if (!state) return null;
  // Cuts the prefix off by its length, so "read_track" leaves "track".
  const noun = toolName.slice("read_".length);
  if (state === "input-streaming" || state === "input-available") {
    return <ActivityLine>{progressText(noun, state)}</ActivityLine>;
  }
  const { status, error } = recordOf(output) ?? {};
  const outputError = typeof error === "string" ? error : "";
  // A call may have ended normally and still report a failure in its output, so the status and the
  // error text are checked as well as the state.
  if (state === "output-error" || status === "failure" || outputError) {
    // The text comes from the call itself if it failed, otherwise from its output. When no reason
    // is left, the colon goes too.
    const reason = withoutRetryAdvice(cleanError((state === "output-error" ? errorText : outputError) ?? ""));
    return <ActivityLine>{`Couldn't read ${noun}${reason && `: ${reason}`}`}</ActivityLine>;
  }
  return (
    <ActivityLine>
      <b>Read {noun}:</b> {whatWasRead(toolName, call)}
    </ActivityLine>
  );
}

/** Without a text there is nothing to clean, and no reason to show. */
const cleanError = (text: string): string => (text.trim() ? cleanErrorTextForDisplay(text) : "");

function progressText(noun: string, state: ToolCallState): string {
  return noun === "track" && state === "input-streaming" ? "Preparing to read track" : `Reading ${noun}`;
}

function whatWasRead(toolName: RetiredToolName, { input, output }: ToolCallView): string {
  const data = retiredToolData(output);
  if (toolName === "read_arrangement") {
    return `${listOf(data.tracks).length} tracks, ${listOf(data.clips).length} clips`;
  }
  if (toolName === "read_track") return presentText(data.trackName) ?? "unknown";
  const clip = recordOf(data.clip) ?? {};
  // The clip's own name comes first, then the id in the result, then the id that was asked for.
  const name = presentText(clip.name) ?? presentText(clip.clipId) ?? presentText(recordOf(input)?.clipId) ?? "unknown";
  return typeof clip.trackName === "string" ? `${name} on ${clip.trackName}` : name;
}
