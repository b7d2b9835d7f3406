/*
 * Turns a tool's call that failed or was stopped into a headline, a status and details. A refusal
 * by the user is settled first, then cancellation, and for the rest the headline is looked for
 * from the most exact source to the vaguest: the code, the tool's own sentence, the group of
 * playback codes, and last the card's label. `readToolError` brings an error of unknown shape into
 * the code and message that the description takes.
 */
import { cleanToolErrorText } from "../../../session/errorTexts.ts";
import { recordOf } from "../../cards/resultData.ts";
import { type ErrorHeadline, errorDetails } from "./errorHeadline.ts";

export interface ToolActionErrorInput {
  /** The card's. */
  readonly label: string;
  readonly tool?: string;
  readonly envelopeStatus?: "failure" | "canceled";
  readonly code?: string;
  readonly message?: string;
  readonly errorText?: string;
}

export const TRANSPORT_ERROR_CODES: readonly string[] = Object.freeze([
  "ENGINE_WARMING",
  "ENGINE_UNAVAILABLE",
  "ENGINE_PREP_FAILED",
  "TRANSPORT_START_FAILED",
  "TRANSPORT_REFRESH_FAILED",
  "TEMPO_UPDATE_FAILED",
  "AUDITION_TARGET_INVALID",
  "DISPOSED",
  "TRANSPORT_COMMAND_FAILED",
]);

/** Codes by which some tools say, in a sentence for the user, what is wrong, and often what to do. */
export const TOOL_MESSAGE_HEADLINE_CODES: Readonly<Record<string, readonly string[]>> = Object.freeze({
  ATTACHMENT_KIND_UNSUPPORTED: ["read_attachment", "import_attachment", "inspect_audio"],
  INVALID_INPUT: ["read_attachment", "import_attachment"],
  EXPORT_NOT_READY: ["request_media_action"],
  EXPORT_FAILED: ["request_media_action"],
  EXPORT_PARTIAL: ["request_media_action"],
  MISSING_ASSET: ["request_media_action"],
  COMMIT_ERROR: ["request_media_action"],
  CAPTURE_ERROR: ["request_media_action"],
  PICKER_ERROR: ["request_media_action"],
  PERMISSION_DENIED: ["request_media_action"],
  DEVICE_UNAVAILABLE: ["request_media_action"],
});

/**
 * A longer message doesn't become the headline, but is still found in the details. One of exactly
 * 200 characters is let through.
 */
export const TOOL_ERROR_HEADLINE_MAX_CHARS = 200;

const CODE_HEADLINES: Readonly<Record<string, string>> = {
  REVISION_CONFLICT: "The project changed while this was running",
  ENTITY_NOT_FOUND: "Couldn't find that item",
  ATTACHMENT_NOT_FOUND: "Couldn't find that attachment in this chat",
  ATTACHMENT_NOT_AVAILABLE: "That attachment isn't on this device",
  PROJECT_CONTEXT_MISMATCH: "This action doesn't apply to the current project",
};

/** For a tool's call that failed or was stopped. */
export function describeToolActionError(input: ToolActionErrorInput): ErrorHeadline {
  const { code = "" } = input;
  // The user has said no, and so it isn't news for them either.
  if (code === "DESTRUCTIVE_OPERATION_REJECTED") {
    return { headline: "Rejected: nothing was changed", status: "canceled" };
  }
  // The second text counts when the first is missing or has nothing left after cleaning.
  const message = cleanToolErrorText(input.message ?? "") || cleanToolErrorText(input.errorText ?? "");
  const status = toolErrorStatus(input);
  const details = errorDetails(code, message);
  // A canceled call doesn't get a headline from its code or message, though both stay in the
  // details.
  const headline = status === "canceled" ? "Canceled" : toolErrorHeadline(input, message);
  return { headline, status, ...(details && { details }) };
}

function toolErrorStatus({ envelopeStatus, code = "" }: ToolActionErrorInput): ErrorHeadline["status"] {
  // Cancellation is looked at first: a call stopped with `REVISION_CONFLICT` is "canceled", while
  // the same code on a failure is "conflicted".
  if (envelopeStatus === "canceled" || code === "TOOL_CANCELED") return "canceled";
  return code.includes("CONFLICT") ? "conflicted" : "failed";
}

function toolErrorHeadline({ label, tool = "", code = "" }: ToolActionErrorInput, message: string): string {
  // The code comes as it was given, so an inherited name such as `constructor` must not be taken
  // for an entry. The comparison minds capitals, unlike that for a run's code.
  if (Object.hasOwn(CODE_HEADLINES, code)) return CODE_HEADLINES[code]!;
  const speaking = Object.hasOwn(TOOL_MESSAGE_HEADLINE_CODES, code) ? TOOL_MESSAGE_HEADLINE_CODES[code]! : [];
  // The same code may come from other tools whose message isn't meant as a headline, so code and
  // tool must both fit. `EXPORT_FAILED` from `request_media_action` shows the message; from
  // another tool it falls through to the label.
  if (speaking.includes(tool) && message && message.length <= TOOL_ERROR_HEADLINE_MAX_CHARS) return message;
  if (TRANSPORT_ERROR_CODES.includes(code)) return "Couldn't control playback";
  return `Couldn't ${toolActionVerbPhrase(label)}`;
}

/** "Inspect project" becomes "inspect the project". */
export function toolActionVerbPhrase(label: string): string {
  const trimmed = label.trim();
  if (!trimmed) return "complete that action";
  if (trimmed.toLowerCase() === "media request") return "complete that media request";
  const [verb = "", ...words] = trimmed.split(/\s+/);
  // Cut from the label rather than joined from the words, so the spacing between them stays as it
  // was.
  const rest = trimmed.slice(verb.length).trim();
  if (!rest) return verb.toLowerCase();
  // Just a single word after the verb gets an article and small letters. "Import MIDI" becomes
  // "import MIDI", and "Read Project File" becomes "read Project File", with its capitals kept.
  const takesArticle = words.length === 1 && !/^(?:audio|midi|ravoscript)$/i.test(rest);
  return takesArticle ? `${verb.toLowerCase()} the ${rest.toLowerCase()}` : `${verb.toLowerCase()} ${rest}`;
}

/** What a tool said went wrong: a sentence, or a code with one. */
export function readToolError(error: unknown): { readonly code?: string; readonly message: string } {
  if (typeof error === "string") return { message: cleanToolErrorText(error) };
  // An error that isn't a record yields an empty message and no code, so the caller needn't check
  // its shape. A code that isn't a string is dropped too.
  const { code, message } = recordOf(error) ?? {};
  return {
    ...(typeof code === "string" && { code }),
    message: typeof message === "string" ? cleanToolErrorText(message) : "",
  };
}
