/*
 * Turns an attachment id from a tool call into a file on this device, or into a ToolError that
 * tells why there is none. Checks that need no download come first, the caller's `accept` among
 * them, and the client fetches the file last. Failures that the client throws are matched by kind
 * and become error values; one that matches no kind is thrown on. `attachmentErrorOfFailure` does
 * the same for a failure while reading MIDI, and shares the matching of absence with the first
 * step.
 */
import {
  type ChatAttachmentNotAvailableReason,
  type ChatAttachmentTarget,
  chatAttachmentInvalidSelection,
  chatAttachmentNotAvailable,
  chatAttachmentNotFound,
  chatAttachmentTooLarge,
  chatAttachmentUnreadable,
  matchEdgeFailure,
} from "@corvane/agent";
import {
  attachmentNotFoundMessage,
  attachmentSizeText,
  attachmentUnavailableMessage,
  type ChatAttachmentData,
} from "@corvane/agent-contracts";
import type { ChatAttachmentsClient } from "../../../state/chatAttachmentsClient.ts";
import type { ToolRunContext } from "../../clientTool.ts";
import type { ToolError } from "../../results/toolResultEnvelope.ts";

/** Whether a tool can do with the attachment what it was asked to, and what it needs to know of it for that. */
export type Acceptance<Accepted> = (
  attachment: ChatAttachmentData,
) => { readonly accepted: Accepted } | { readonly error: ToolError };

export interface ResolvedAttachment<Accepted> {
  readonly accepted: Accepted;
  readonly attachment: ChatAttachmentData;
  readonly client: ChatAttachmentsClient;
  readonly target: ChatAttachmentTarget;
  readonly contentHash: string;
}

/** Finds the attachment in the chat and brings its file onto this device. */
export async function resolveToolAttachment<Accepted>(
  { chatId, projectId, chatAttachment }: Pick<ToolRunContext, "chatId" | "projectId" | "chatAttachment">,
  client: ChatAttachmentsClient | null,
  attachmentId: string,
  accept: Acceptance<Accepted>,
): Promise<ResolvedAttachment<Accepted> | { readonly error: ToolError }> {
  // Without a chat the lookup is skipped, and the result is the same error as for an unknown id.
  const attachment = chatId ? chatAttachment(attachmentId) : null;
  if (!chatId || !attachment) return { error: notFoundError(attachmentId) };
  // From here on the error texts need the attachment's name and kind, so this check can't move
  // above the lookup.
  if (!client) return { error: notAvailableError(attachment, "no_bridge") };
  if (!projectId) return { error: notAvailableError(attachment, "no_project") };
  // Asked before `ensureLocal`, so a refusal costs no download; its error goes back unchanged.
  const acceptance = accept(attachment);
  if ("error" in acceptance) return acceptance;
  const target = { projectId, chatId, attachmentId };
  const { assetId, kind, byteLength } = attachment;
  try {
    // The `await` has to stand inside the `try`: a promise returned without it would reject past
    // the `catch`.
    const { contentHash } = await client.ensureLocal(target, { assetId, kind, byteLength });
    return { ...acceptance, attachment, client, target, contentHash };
  } catch (error) {
    // `rethrow` returns `never`, which lets a throw stand behind `??` and keeps the type at
    // ToolError.
    return { error: absenceError(error, attachment) ?? rethrow(error) };
  }
}

/** Why a MIDI file couldn't be read. What isn't the file's or the call's fault is thrown on. */
export function attachmentErrorOfFailure(error: unknown, attachment: ChatAttachmentData): ToolError {
  const absence = absenceError(error, attachment);
  if (absence) return absence;
  const selection = matchEdgeFailure(chatAttachmentInvalidSelection, error);
  if (selection) return invalidInput(selection.message);
  const fault = matchEdgeFailure(chatAttachmentTooLarge, error) ?? matchEdgeFailure(chatAttachmentUnreadable, error);
  if (!fault) return rethrow(error);
  const message = `The file "${attachment.fileName}" could not be read as MIDI.`;
  return { code: "ATTACHMENT_UNREADABLE", message, retryable: false };
}

export const invalidInput = (message: string): ToolError => ({ code: "INVALID_INPUT", message, retryable: false });

function rethrow(error: unknown): never {
  throw error;
}

/**
 * Undefined means that the failure is no absence, and the caller decides what follows.
 */
function absenceError(error: unknown, attachment: ChatAttachmentData): ToolError | undefined {
  if (matchEdgeFailure(chatAttachmentNotFound, error)) return notFoundError(attachment.attachmentId);
  const absence = matchEdgeFailure(chatAttachmentNotAvailable, error);
  return absence ? notAvailableError(attachment, absence.reason) : undefined;
}

const notFoundError = (attachmentId: string): ToolError => ({
  code: "ATTACHMENT_NOT_FOUND",
  message: attachmentNotFoundMessage(attachmentId),
  retryable: false,
});

type UnavailableReason = ChatAttachmentNotAvailableReason | "no_bridge" | "no_project";

/**
 * The Record over the union makes a reason without a text a type error.
 */
const ATTACHMENT_UNAVAILABLE_REASON_TEXTS: Readonly<Record<UnavailableReason, string>> = {
  local_only_project: "this project is not published to the cloud",
  signed_out: "you are signed out",
  not_in_cloud: "it has not finished uploading from the other device",
  download_failed: "the download failed",
  timeout: "the download took too long",
  missing: "its local copy is gone",
  no_bridge: "attachments need Corvane Studio",
  no_project: "no project is open",
};

function notAvailableError({ kind, fileName, byteLength }: ChatAttachmentData, reason: UnavailableReason): ToolError {
  const code = "ATTACHMENT_NOT_AVAILABLE";
  // Only this pair may be retried: a MIDI file that times out takes the table's text and
  // `retryable: false`.
  if (kind === "audio" && reason === "timeout") {
    const size = attachmentSizeText(byteLength);
    const message = `${fileName} (${size}) is still downloading to this device; try again in a minute.`;
    return { code, message, retryable: true };
  }
  const reasonText = ATTACHMENT_UNAVAILABLE_REASON_TEXTS[reason];
  return { code, message: attachmentUnavailableMessage(fileName, reasonText, kind), retryable: false };
}
