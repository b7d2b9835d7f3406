/*
 * Measures a stretch of an audio file attached to a chat with the same steps that measure a clip
 * of a project. The stretch is settled first, by attachmentAnalysisWindow, and then passed to
 * analyzeAudioAttachment, which builds a song around it, has it captured and measured, and turns
 * the result back into the file's own time. When the stretch was cut short, a warning tells the
 * model which range to ask for next.
 */
import {
  AUDIO_EVIDENCE_MAX_RANGE_SECONDS,
  type AudioEvidenceResult,
  type AudioEvidenceWarning,
  type ChatAttachmentData,
  formatDurationText,
  validateAudioEvidenceSecondsRange,
} from "@corvane/agent-contracts";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { AudioAnalysisPortError } from "@corvane/playback/host";
import { type ClipRecord, createAudioClipState, entityVersion, type TrackRecord } from "@corvane/project-ops";
import { captureAudioTarget } from "./captureAudioTarget.ts";
import { type AudioAnalysisContext, assertStillWanted, measureCapturedAudio } from "./measureCapturedAudio.ts";

export type AudioAttachment = Extract<ChatAttachmentData, { kind: "audio" }>;

/** A stretch of the file, in its own time. */
export interface AnalysisWindow {
  readonly startSeconds: number;
  readonly endSeconds: number;
  /** The file goes on, but one call can't measure more. */
  readonly limited: boolean;
}

/**
 * Without a wanted end, the window runs as far as one call may measure. A range that can't be used
 * is thrown as an AudioAnalysisPortError, so the caller never gets an empty window.
 */
export function attachmentAnalysisWindow(
  { fileName, summary: { durationSeconds } }: AudioAttachment,
  wanted: Partial<Pick<AnalysisWindow, "startSeconds" | "endSeconds">> = {},
): AnalysisWindow {
  const { startSeconds = 0 } = wanted;
  // Written as a negation so that a duration or start that is NaN is refused too, as is a file of
  // no length.
  if (!(durationSeconds > 0 && startSeconds < durationSeconds)) {
    const message = `${fileName} is ${formatDurationText(durationSeconds)} long (${durationSeconds} seconds); startSeconds must be less than that.`;
    throw new AudioAnalysisPortError("AUDIO_RANGE_INVALID", message);
  }
  const latestEnd = startSeconds + AUDIO_EVIDENCE_MAX_RANGE_SECONDS;
  // An end past the file is cut to the file's end. One that only makes the range too long isn't
  // shortened here but goes to the validation as it is.
  const endSeconds = Math.min(durationSeconds, wanted.endSeconds ?? latestEnd);
  const range = validateAudioEvidenceSecondsRange({ startSeconds, endSeconds }, { absoluteEnd: false });
  if (!range.ok) throw new AudioAnalysisPortError(range.error.code, range.error.message);
  // Only a window whose end was left open counts as limited. At 10 minutes per call, a file of
  // 1500 seconds gives 0 to 600 and is limited; a file of exactly 600 isn't.
  return { startSeconds, endSeconds, limited: wanted.endSeconds === undefined && latestEnd < durationSeconds };
}

export async function analyzeAudioAttachment(
  attachment: AudioAttachment,
  contentHash: string,
  window: AnalysisWindow,
  context: AudioAnalysisContext & { readonly projectId: string },
): Promise<AudioEvidenceResult> {
  assertStillWanted(context.isCurrent);
  const { attachmentId, fileName, summary } = attachment;
  const song = songOfAttachment(attachment, contentHash, window, context.projectId);
  const captured = captureAudioTarget(song, { kind: "clip", trackName: TRACK_NAME, clipName: TRACK_NAME });
  return measureCapturedAudio(captured, context, ({ evidence, warnings }, cache) => {
    // The song's target is a clip, so another kind means that the result belongs to something
    // else. The check also narrows the type for the content read below.
    if (evidence.kind !== "clip") {
      throw new AudioAnalysisPortError(
        "AUDIO_RESULT_INVALID",
        "Audio analysis result did not match the requested target.",
      );
    }
    // The captured range counts from the start of the made-up song, where the clip lies at beat 0.
    // For a window of 600 to 1200, a range of 0 to 600 becomes 600 to 1200 in the file.
    const { range } = captured;
    return {
      target: { kind: "attachment", attachmentId, fileName, fileDurationSeconds: summary.durationSeconds },
      resolvedRange: {
        startSeconds: window.startSeconds + range.startSeconds,
        endSeconds: window.startSeconds + range.endSeconds,
      },
      cache,
      warnings: [...warnings, ...(window.limited ? [rangeLimitedWarning(attachment, window)] : [])],
      evidence: { kind: "attachment", content: evidence.content },
      analyzedAudio: true,
      heardAudio: false,
    };
  });
}

function rangeLimitedWarning(
  { attachmentId, summary: { durationSeconds } }: AudioAttachment,
  { startSeconds, endSeconds }: AnalysisWindow,
): AudioEvidenceWarning {
  const [start, end, whole] = [startSeconds, endSeconds, durationSeconds].map((each) => formatDurationText(each));
  // Goes on where this window ended: for 1500 seconds, 0 to 600 is followed by 600 to 1200, and
  // that by 1200 to 1500.
  const nextEnd = Math.min(durationSeconds, endSeconds + AUDIO_EVIDENCE_MAX_RANGE_SECONDS);
  return {
    code: "RANGE_LIMITED",
    message: `Analyzed ${start}–${end} of ${whole} (analysis is limited to 10 minutes per call). Call inspect_audio with target {kind:"attachment", attachmentId:"${attachmentId}", startSeconds: ${endSeconds}, endSeconds: ${nextEnd}} for more.`,
  };
}

const TRACK_ID = "attachment-analysis-track";
const CLIP_ID = "attachment-analysis-clip";
const TRACK_NAME = "Attachment";
/** One beat is one second. */
const TEMPO_BPM = 60;

/** A song that is nothing but the file, so that it is measured as any clip is. */
function songOfAttachment(
  { assetId, byteLength, mediaType, summary }: AudioAttachment,
  contentHash: string,
  { startSeconds, endSeconds }: AnalysisWindow,
  projectId: string,
): AgentProjectSnapshot {
  const { durationSeconds, channels, sampleRate } = summary;
  // Describes the whole file; which part of it is heard is said by the clip's audio state alone.
  const asset = { assetId, contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate };
  const sourceDurationSeconds = endSeconds - startSeconds;
  const track: TrackRecord = {
    id: TRACK_ID,
    name: TRACK_NAME,
    projectId,
    trackKind: "audio",
    ravoscript: "",
    version: entityVersion(1),
    orderIndex: 0,
    recordArmed: false,
    monitorEnabled: false,
    volume: 0.85,
    pan: 0,
    muted: false,
    solo: false,
  };
  // The window's seconds serve as the length in beats, which holds only at 60 beats per minute.
  // The source start and duration come after the spread, as they have to replace the defaults.
  const clip: ClipRecord = {
    id: CLIP_ID,
    trackId: TRACK_ID,
    name: TRACK_NAME,
    ravoscript: "",
    version: entityVersion(1),
    startBeat: 0,
    lengthBeats: sourceDurationSeconds,
    contentOffsetBeats: 0,
    asset,
    audioState: { ...createAudioClipState(asset), sourceStartSeconds: startSeconds, sourceDurationSeconds },
  };
  const song: Partial<Record<keyof AgentProjectSnapshot, unknown>> = {
    projectId,
    activeCompositionSettings: { tempo: TEMPO_BPM, timeSignature: "4/4" },
    loopStart: 0,
    loopEnd: 0,
    loopEnabled: false,
    masterVolumeDb: 0,
    entities: {
      tracks: new Map([[TRACK_ID, track]]),
      clips: new Map([[CLIP_ID, clip]]),
      automationLanes: new Map(),
    },
    lists: {
      tracksByProject: new Map([[projectId, [TRACK_ID]]]),
      clipsByTrack: new Map([[TRACK_ID, [CLIP_ID]]]),
      automationLanesByTrack: new Map(),
      masterAutomationLaneIds: [],
    },
  };
  // Only the names of the fields are checked above, not their values or whether one is left out.
  // If capturing comes to read another field, it has to be added here, or it will be undefined.
  return song as AgentProjectSnapshot;
}
