/*
 * Measures audio for the inspect_audio tool, either from the open project or from a file attached
 * to the chat, and answers with a success or failure envelope. A call is first checked to be still
 * wanted, then splits on the kind of its target. A project target is captured from one snapshot
 * before it is measured, while an attachment is resolved and accepted before it is analyzed.
 * Errors thrown on either path end in audioToolError, which decides how much of their text is
 * passed on.
 */
import {
  type AudioEvidenceResult,
  type InspectAudioInput,
  inspectAudioInputSchema,
  trimMixAudioEvidence,
} from "@corvane/agent-contracts";
import { AudioAnalysisPortError } from "@corvane/playback/host";
import { type AudioAnalysisServices, audioAnalysisServicesPort, SongTooLargeError } from "@corvane/playback/plans";
import { type ChatAttachmentsClient, getChatAttachmentsClient } from "../../state/chatAttachmentsClient.ts";
import { defineClientTool } from "../clientTool.ts";
import { adaptInspectToolRun, type InspectToolContext } from "../inspect/inspectCall.ts";
import { failureToolResult, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import {
  type AnalysisWindow,
  type AudioAttachment,
  analyzeAudioAttachment,
  attachmentAnalysisWindow,
} from "./analysis/analyzeAudioAttachment.ts";
import { captureAudioTarget } from "./analysis/captureAudioTarget.ts";
import { soloIgnoredWarning } from "./analysis/hostEvidence.ts";
import { assertStillWanted, measureCapturedAudio } from "./analysis/measureCapturedAudio.ts";
import { type Acceptance, resolveToolAttachment } from "./attachments/resolveToolAttachment.ts";

/**
 * The services and the attachments client are looked up inside the callback, so each call works
 * with what is bound at that moment and not with what was there when the module loaded.
 */
export const inspectAudioToolEntry = defineClientTool({
  tool: "inspect_audio",
  run: adaptInspectToolRun(inspectAudioInputSchema, (input, context) =>
    runInspectAudio(input, {
      ...context,
      audioAnalysis: audioAnalysisServicesPort.read(),
      chatAttachments: getChatAttachmentsClient(),
    }),
  ),
  results: inspectToolResults,
});

export interface InspectAudioContext extends InspectToolContext {
  readonly audioAnalysis: AudioAnalysisServices;
  readonly chatAttachments: ChatAttachmentsClient | null;
}

type Target = InspectAudioInput["target"];
type AttachmentTarget = Extract<Target, { kind: "attachment" }>;

async function runInspectAudio(
  { target, range }: InspectAudioInput,
  context: InspectAudioContext,
): Promise<ToolResultEnvelope> {
  const { runId, stepId, isCurrent } = context;
  const base = { runId, stepId, operationIds: ["inspect.audio"] };
  try {
    // Checked inside the try, so a call that is no longer wanted ends as a failure envelope and
    // not as a rejected promise.
    assertStillWanted(isCurrent);
    // The await has to stay here: without it a rejected measurement would slip past the catch
    // below.
    if (target.kind !== "attachment") return successToolResult(await inspectProject(target, range, context), base);
    const resolved = await resolveToolAttachment(context, context.chatAttachments, target.attachmentId, (attachment) =>
      acceptAudio(attachment, target),
    );
    // An attachment that can't be used comes back as a value, not as a throw, so its error keeps
    // its own code and doesn't pass through audioToolError.
    if ("error" in resolved) return failureToolResult(resolved.error, base);
    const { accepted, contentHash } = resolved;
    return successToolResult(
      await analyzeAudioAttachment(accepted.attachment, contentHash, accepted.window, context),
      base,
    );
  } catch (error) {
    return failureToolResult(audioToolError(error), base);
  }
}

/**
 * Only a port error brings its own code and retry advice. Of the others, SongTooLargeError alone
 * keeps its message, and the rest get a general sentence, so that internal error text is not
 * shown.
 */
export function audioToolError(error: unknown) {
  if (!(error instanceof AudioAnalysisPortError)) {
    const message = error instanceof SongTooLargeError ? error.message : "Audio analysis failed.";
    return { code: "AUDIO_ANALYSIS_FAILED", message, retryable: false };
  }
  const { code, message, retryable, retryAfterMs } = error;
  // Compared with undefined, so a wait of 0 ms is still passed on.
  return { code, message, retryable, ...(retryAfterMs !== undefined && { retryAfterMs }) };
}

function acceptAudio(
  attachment: Parameters<Acceptance<unknown>>[0],
  target: AttachmentTarget,
): ReturnType<Acceptance<{ readonly attachment: AudioAttachment; readonly window: AnalysisWindow }>> {
  if (attachment.kind === "audio") {
    // The window is worked out during acceptance, so a range that attachmentAnalysisWindow refuses
    // with a throw stops the call before any analysis.
    return { accepted: { attachment, window: attachmentAnalysisWindow(attachment, target) } };
  }
  const message = `${attachment.fileName} is a MIDI attachment; inspect_audio analyzes audio attachments. Read MIDI with read_attachment.`;
  return { error: { code: "ATTACHMENT_KIND_UNSUPPORTED", message, retryable: false } };
}

function inspectProject(
  target: Exclude<Target, AttachmentTarget>,
  span: InspectAudioInput["range"],
  context: InspectAudioContext,
): Promise<AudioEvidenceResult> {
  // Range and soloed tracks come from the same capture as the audio to be measured, so edits made
  // during the wait can't make the result describe another state.
  const captured = captureAudioTarget(context.port.getSnapshot(), target, span);
  const { range, soloedTrackNames } = captured;
  return measureCapturedAudio(captured, context, ({ evidence, warnings, trackIds }, cache) => {
    // The evidence must be of the kind that was asked for. A port error is thrown because
    // audioToolError keeps its code, where a plain Error would turn into AUDIO_ANALYSIS_FAILED.
    if (evidence.kind !== target.kind) {
      throw new AudioAnalysisPortError(
        "AUDIO_RESULT_INVALID",
        "Audio analysis result did not match the requested target.",
      );
    }
    const solo = soloedTrackNames.length > 0 ? [soloIgnoredWarning(soloedTrackNames)] : [];
    const result: AudioEvidenceResult = {
      resolvedRange: range,
      cache,
      warnings: [...warnings, ...solo],
      analyzedAudio: true,
      heardAudio: false,
      target,
      evidence,
    };
    return trimMixAudioEvidence(result, undefined, trackIds);
  });
}
