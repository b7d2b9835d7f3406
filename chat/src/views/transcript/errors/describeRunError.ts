/*
 * Turns the text and the optional code of a failed run into a headline, a status and what else is
 * worth telling. A code with a headline of its own decides at once; otherwise the cleaned text is
 * tried against an ordered list of patterns, and a text that fits none becomes the headline
 * itself. Nearly all results pass through `headlined`, which keeps the text as reason and details
 * unless the headline already says it.
 */
import { cleanErrorTextForDisplay } from "../../../session/errorTexts.ts";
import { type ErrorHeadline, errorDetails } from "./errorHeadline.ts";

export const RUN_ERROR_CODE_HEADLINES: Readonly<Record<string, string>> = Object.freeze({
  AGENT_STUCK: "The agent got stuck",
  CHAT_INTERNAL_ERROR: "The agent run failed",
  CHAT_STREAM_ERROR: "The response was interrupted",
  CHAT_UPSTREAM_TIMEOUT: "The agent run timed out",
  MODEL_PROVIDER_AUTH_ERROR: "The model provider had a problem",
  MODEL_PROVIDER_ERROR: "The model provider had a problem",
  MODEL_PROVIDER_RATE_LIMIT: "The model is rate limited",
  MODEL_TOOL_CALL_ERROR: "The model sent an invalid request",
});

interface RunErrorPattern {
  readonly text: RegExp;
  readonly headline: string;
  readonly status?: ErrorHeadline["status"];
  /**
   * Any code at all rules the row out, even one that has no headline in the table above.
   */
  readonly onlyWithoutCode?: true;
}

/** The first that fits holds. */
export const RUN_ERROR_PATTERNS: readonly RunErrorPattern[] = Object.freeze([
  { text: /agent run timed out/i, headline: "The agent run timed out" },
  { text: /session expired/i, headline: "Session expired" },
  { text: /^(?:enter|switch on) .*key in settings/i, headline: "The agent needs a model" },
  { text: /^no model answers/i, headline: "The model can't be reached" },
  { text: /^the model couldn't answer/i, headline: "The model had a problem" },
  { text: /^this model has too little room/i, headline: "The model has too little room" },
  { text: /^the answer breaks off/i, headline: "The answer isn't complete" },
  { text: /api key was rejected|refused (?:the|your) key/i, headline: "Couldn't use that API key" },
  { text: /has no credit left/i, headline: "No credit left with the provider" },
  {
    text: /doesn't offer this model|has no model “|can't use the studio's tools|^choose a model of/i,
    headline: "That model can't be used",
  },
  { text: /rate limited/i, headline: "The model is rate limited" },
  { text: /context window is full/i, headline: "This chat is too long" },
  { text: /not enabled for your .+ api key/i, headline: "That model isn't available" },
  { text: /model is currently unavailable/i, headline: "That model isn't available" },
  { text: /invalid tool request/i, headline: "The model sent an invalid request" },
  { text: /stream was interrupted/i, headline: "The response was interrupted" },
  { text: /unable to reach (?:ravo|corvane)|check your connection/i, headline: "Couldn't reach Corvane" },
  { text: /model provider/i, headline: "The model provider had a problem", onlyWithoutCode: true },
  { text: /temporarily unavailable/i, headline: "Corvane is temporarily unavailable" },
  {
    text: /project changed while this request/i,
    headline: "The project changed while this was running",
    status: "conflicted",
  },
  { text: /maximum number of agent generations/i, headline: "Too many generations are running" },
  { text: /another model request is still active/i, headline: "Another request is still running" },
  { text: /already completed/i, headline: "That request already finished" },
  { text: /update or restart ravo desktop/i, headline: "Desktop needs an update" },
  { text: /unable to start the edited message/i, headline: "Couldn't start the edited message" },
  { text: /user cancelled request/i, headline: "Canceled", status: "canceled" },
  { text: /studio ended before/i, headline: "Interrupted: the studio ended", status: "canceled" },
  { text: /something went wrong/i, headline: "Something went wrong" },
]);

/** For a run of the agent that ended early. */
export function describeRunError({ text, code }: { readonly text: string; readonly code?: string }): ErrorHeadline {
  // Where cleaning leaves nothing, the raw text is better than none. A leading "Error:" is then
  // cut off, because several patterns are anchored to the start of the text and would miss it
  // otherwise.
  const cleaned = (cleanErrorTextForDisplay(text) || text.trim()).replace(/^error:\s*/i, "").trim();
  const knownCode = code?.toUpperCase();
  const codeHeadline =
    knownCode && Object.hasOwn(RUN_ERROR_CODE_HEADLINES, knownCode) ? RUN_ERROR_CODE_HEADLINES[knownCode] : undefined;
  // A known code wins over the text, and the status is then "failed" whatever the text says. The
  // details carry the code in capitals: `agent_stuck` with "No progress" gives "AGENT_STUCK: No
  // progress".
  if (codeHeadline) return headlined(codeHeadline, "failed", knownCode, cleaned);

  // The order of the rows matters: "Rate limited by the model provider" fits two of them and takes
  // the headline about the rate limit, which stands higher. A new row with a broad pattern belongs
  // below the narrower ones. The patterns have no `g` flag, so `test` keeps no position from one
  // call to the next.
  const pattern = RUN_ERROR_PATTERNS.find((row) => row.text.test(cleaned) && !(row.onlyWithoutCode && code));
  // Here text and headline are the same, so no reason is given and the details hold at most the
  // code. The fixed sentence is for a text that is empty.
  if (!pattern) return headlined(cleaned || "Something went wrong", "failed", code, cleaned);
  const { headline, status = "failed" } = pattern;
  // Without a code, a canceled run is told by its headline alone. With one, the code and text are
  // kept in the details.
  return status === "canceled" && !code ? { headline, status } : headlined(headline, status, code, cleaned);
}

function headlined(
  headline: string,
  status: ErrorHeadline["status"],
  code: string | undefined,
  text: string,
): ErrorHeadline {
  // Keeps the same sentence from being shown twice. An empty reason is also left out of the
  // details, so a code then stands there without a colon.
  const reason = text === headline ? "" : text;
  const details = errorDetails(code, reason);
  return { headline, status, ...(details && { details }), ...(reason && { reason }) };
}
