import { type ApiErrorDescription, describeApiError } from "@corvane/page/api";
import { isRecord } from "@corvane/sound-catalog";

const API_PREFIX = /^api request failed \(\d{3}\):\s*/i;
const PROJECT_CONTENT = /"(?:snapshot|ravoscript|tracks|clips)"|provisionalravoscript/;
const MAX_SHOWN_CHARS = 200;

/** "API request failed (422): Name is taken" becomes "Name is taken". */
export const stripApiErrorPrefix = (text: string): string => text.replace(API_PREFIX, "").trim();

/** Whether it is data, a gateway's page, or quotes a project: none of them is a sentence for the user. */
export const looksLikePayloadText = (text: string): boolean =>
  /^[{[<]/.test(text.trim()) || PROJECT_CONTENT.test(text.toLowerCase());

export function apiErrorFallbackText(text: string): string {
  const status = /api request failed \((\d{3})\)/i.exec(text)?.[1];
  return status ? `API request failed (${status})` : "Something went wrong";
}

export const cleanErrorTextForDisplay = (text: string): string =>
  clean(text, (stripped) => stripped.length > MAX_SHOWN_CHARS || looksLikePayloadText(stripped));

/** For the model, which can read a long text. */
export const cleanToolErrorText = (text: string): string => clean(text, looksLikePayloadText);

function clean(text: string, isUnfit: (stripped: string) => boolean): string {
  const stripped = stripApiErrorPrefix(text.trim());
  return isUnfit(stripped) ? apiErrorFallbackText(text.trim()) : stripped;
}

/** Where the text is to be read: by the model, beside an edit that is being previewed, or in the chat. */
type ChatErrorContext = "tool" | "preview" | "chat";

export function describeChatApiError(error: unknown, context: ChatErrorContext = "tool"): string {
  const description = toErrorDescription(error);
  const { status } = description;
  if (status === 401) return "Session expired. Please sign in again and retry.";

  const isConflict = status === 409 || isRevisionConflictError(description);
  const text =
    cleanErrorTextForDisplay(description.payloadMessage ?? "") || cleanErrorTextForDisplay(description.message ?? "");
  if (context === "preview") {
    if (status === 404 || /track not found/i.test(text)) return "Track not found";
    if (isConflict || /version mismatch|missing track/i.test(text)) {
      return "Edit could not be applied because the clip changed. Please retry.";
    }
    return text || "Edit failed to apply";
  }
  const statusText = typeof status === "number" ? `API request failed (${status})` : undefined;
  if (isConflict) {
    return context === "chat"
      ? "The project changed while this request was running. Please retry."
      : (statusText ?? "API request failed");
  }
  return text || statusText || "Something went wrong";
}

export const isRevisionConflictError = ({ payloadMessage, message }: Partial<ApiErrorDescription>): boolean =>
  /revision conflict|version mismatch|missing track/.test(`${payloadMessage ?? ""} ${message ?? ""}`.toLowerCase());

const DESCRIPTION_FIELDS = ["status", "message", "payloadMessage", "code", "raw", "payload"];

/** What is a description already stays as it is. */
export function toErrorDescription(error: unknown): ApiErrorDescription {
  const isDescription =
    isRecord(error) && !(error instanceof Error) && DESCRIPTION_FIELDS.some((field) => error[field] !== undefined);
  return isDescription ? (error as unknown as ApiErrorDescription) : describeApiError(error);
}
