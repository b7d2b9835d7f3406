/*
 * Plans the import of an audio file as one clip and gathers what the agent is told of it. The
 * first call fixes the file and the input; the function it returns works from the project it is
 * handed, and can run again on a newer one. The builder collects the edits, and the reported
 * names, tempo and meter are read once the plan is made.
 */
import {
  audioImportDurationWarning,
  formatDurationText,
  type ImportAttachmentInput,
  SOURCE_TEMPO_NOT_MEASURED_NOTE,
} from "@corvane/agent-contracts";
import { ImportOpsBuilder, importedClipLengthBeats, planAudioImport } from "@corvane/page/project/edit";
import { importedTrackBaseName } from "@corvane/page/project/read";
import type { AudioAttachment } from "../analysis/analyzeAudioAttachment.ts";
import { attachmentDestination, importPositionText, type PlanAttachmentImport } from "./importPlan.ts";

export const planAudioAttachment =
  (attachment: AudioAttachment, contentHash: string, input: ImportAttachmentInput): PlanAttachmentImport =>
  (basis) => {
    const { attachmentId, assetId, kind, fileName, byteLength, mediaType, summary } = attachment;
    const { durationSeconds, channels, sampleRate } = summary;
    const baseName = importedTrackBaseName(fileName);
    const asset = {
      assetId,
      contentHash,
      byteLength,
      mediaType,
      durationSeconds,
      channels,
      sampleRate,
      clipName: baseName,
    };
    const { startBeat = 0 } = input;
    // A new builder for each run, so a repeated plan doesn't carry over edits from an earlier one.
    const builder = new ImportOpsBuilder(basis);
    // Throws an ImportAttachmentError when the named track isn't found or is a MIDI track, before
    // any edit is planned.
    const destination = attachmentDestination(attachment, input, basis);
    // The names told to the agent are those that the plan returns, not the base name that was
    // passed in.
    const { trackName, clipName } = planAudioImport(builder, { asset, startBeat, trackName: baseName, destination });

    const isNewTrack = destination.kind === "new-track";
    const { tempo: projectTempo, timeSignature } = builder.context;
    const durationWarning = audioImportDurationWarning(durationSeconds);
    const onto = `${isNewTrack ? "new audio track " : ""}"${trackName}"`;
    // With 4 beats to a bar, beat 8 reads "bar 3" and beat 8.5 reads "beat 8.5".
    const at = importPositionText(startBeat, timeSignature);
    const duration = formatDurationText(durationSeconds, true);
    const data = {
      attachmentId,
      kind,
      fileName,
      startBeat,
      trackName,
      clipName,
      ...(isNewTrack && { newTrack: true }),
      durationSeconds,
      lengthBeats: importedClipLengthBeats({ kind: "audio", asset }, builder.context),
      projectTempo,
      sourceTempo: { status: "not_measured", note: SOURCE_TEMPO_NOT_MEASURED_NOTE },
      ...(durationWarning && { durationWarning }),
      musicalSummary: `Imported ${fileName} onto ${onto} at ${at} · ${duration} · plays at its own speed (not stretched to ${projectTempo} BPM)`,
    };
    return { builder, data };
  };
