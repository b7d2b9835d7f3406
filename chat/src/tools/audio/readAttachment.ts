/*
 * Describes one chat attachment for the read_attachment tool: the metadata and a first analysis of
 * an audio file, or the notes of a MIDI file. The attachment is resolved first, with a check that
 * the input suits its kind, and its kind then picks the reader. The two readers treat trouble
 * differently: audio still succeeds with its metadata when the analysis fails, while a MIDI file
 * that can't be read is a failure.
 */
import {
  AUDIO_ANALYSIS_UNAVAILABLE_CODE,
  type ChatAttachmentData,
  type ReadAttachmentInput,
  readAttachmentInputSchema,
} from "@corvane/agent-contracts";
import { AudioAnalysisPortError } from "@corvane/playback/host";
import { audioAnalysisServicesPort } from "@corvane/playback/plans";
import { getChatAttachmentsClient } from "../../state/chatAttachmentsClient.ts";
import { defineClientTool } from "../clientTool.ts";
import { adaptInspectToolRun } from "../inspect/inspectCall.ts";
import { type EnvelopeBase, failureToolResult, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope, ToolWarning } from "../results/toolResultEnvelope.ts";
import {
  type AudioAttachment,
  analyzeAudioAttachment,
  attachmentAnalysisWindow,
} from "./analysis/analyzeAudioAttachment.ts";
import {
  type Acceptance,
  attachmentErrorOfFailure,
  invalidInput,
  type ResolvedAttachment,
  resolveToolAttachment,
} from "./attachments/resolveToolAttachment.ts";
import { attachmentTruncationWarning } from "./attachments/truncationWarning.ts";
import { audioToolError, type InspectAudioContext } from "./inspectAudio.ts";

export const readAttachmentToolEntry = defineClientTool({
  tool: "read_attachment",
  run: adaptInspectToolRun(readAttachmentInputSchema, (input, context) =>
    runReadAttachment(input, {
      ...context,
      audioAnalysis: audioAnalysisServicesPort.read(),
      chatAttachments: getChatAttachmentsClient(),
    }),
  ),
  results: inspectToolResults,
});

export async function runReadAttachment(
  input: ReadAttachmentInput,
  context: InspectAudioContext,
): Promise<ToolResultEnvelope> {
  const { runId, stepId, chatAttachments } = context;
  const base = { runId, stepId, operationIds: ["inspect.attachment"] };
  // The input is tested against the attachment during resolution, so an audio file asked for by
  // part or bars is turned away before any analysis begins.
  const resolved = await resolveToolAttachment(context, chatAttachments, input.attachmentId, acceptFor(input));
  if ("error" in resolved) return failureToolResult(resolved.error, base);
  const { attachment } = resolved;
  return attachment.kind === "audio"
    ? readAudio(attachment, resolved.contentHash, context, base)
    : readMidi(input, resolved, base);
}

/**
 * Returns the check as a closure over the input, since the resolver hands it nothing but the
 * attachment.
 */
const acceptFor =
  ({ part, bars }: ReadAttachmentInput): Acceptance<ChatAttachmentData> =>
  (attachment) => {
    // Both fields are compared with undefined, so a part numbered 0 would also count as given.
    if (attachment.kind === "midi" || (part === undefined && bars === undefined)) return { accepted: attachment };
    const message = `part and bars apply to MIDI attachments; to analyze a time range of ${attachment.fileName} call inspect_audio with target {kind:"attachment", attachmentId, startSeconds, endSeconds}.`;
    return { error: invalidInput(message) };
  };

async function readAudio(
  attachment: AudioAttachment,
  contentHash: string,
  context: InspectAudioContext,
  base: EnvelopeBase,
): Promise<ToolResultEnvelope> {
  const { attachmentId, kind, fileName, byteLength, summary } = attachment;
  const { format, durationSeconds, sampleRate, channels } = summary;
  // Both outcomes are built here, so the metadata has the same shape with or without an analysis.
  const tell = (analysis: object | null, warnings: readonly ToolWarning[] = []) => {
    const file = { attachmentId, kind, fileName, format, durationSeconds, sampleRate, channels, byteLength };
    return successToolResult({ ...file, analysis }, base, { warnings });
  };
  try {
    // No range is given, so the window starts at 0 and a long file is measured only up to the
    // limit. Later stretches are left to inspect_audio. It stands inside the try so that a throw
    // here costs the analysis but not the metadata.
    const window = attachmentAnalysisWindow(attachment);
    return tell(await analyzeAudioAttachment(attachment, contentHash, window, context));
  } catch (error) {
    // A null analysis together with a warning marks the failure. The envelope stays a success
    // because the metadata came with the attachment and doesn't depend on the analysis.
    return tell(null, [analysisUnavailableWarning(error, attachmentId)]);
  }
}

function analysisUnavailableWarning(error: unknown, attachmentId: string): ToolWarning {
  // Another try is suggested only where the port itself says that it may help. Any other error,
  // SongTooLargeError among them, gets the plain statement, so the agent isn't sent round in
  // circles.
  const next =
    error instanceof AudioAnalysisPortError && error.retryable
      ? `Call inspect_audio with target {kind:"attachment", attachmentId:"${attachmentId}"} to retry.`
      : "Analysis is unavailable for this attachment.";
  // The text goes through audioToolError, so an unexpected error shows its general message and not
  // its own.
  const message = `Analysis failed (${audioToolError(error).message}); the metadata is still accurate. ${next}`;
  return { code: AUDIO_ANALYSIS_UNAVAILABLE_CODE, message };
}

async function readMidi(
  { part, bars }: ReadAttachmentInput,
  { client, target, attachment }: ResolvedAttachment<unknown>,
  base: EnvelopeBase,
): Promise<ToolResultEnvelope> {
  const { attachmentId, kind, fileName } = attachment;
  try {
    // Fields that weren't asked for are left out altogether, not sent as undefined.
    const reading = await client.readMidi(target, { ...(part !== undefined && { part }), ...(bars && { bars }) });
    const warning = attachmentTruncationWarning(reading);
    // The fields of the reading are spread last. Without a truncation warning the list is
    // undefined, not an array holding undefined.
    return successToolResult({ attachmentId, kind, fileName, ...reading }, base, { warnings: warning && [warning] });
  } catch (error) {
    return failureToolResult(attachmentErrorOfFailure(error, attachment), base);
  }
}
