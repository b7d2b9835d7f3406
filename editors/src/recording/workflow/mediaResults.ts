// What a media workflow hands out is frozen and holds nothing but what is listed here: no path of the user's disk.
import type { AudioImportResult, InputCaptureStopPayload } from "@corvane/agent";
import type { PublicMediaAudioAsset } from "@corvane/agent-contracts";
import type { NoteValues } from "@corvane/page/project/read";

export type ImportedAudioAsset = Readonly<PublicMediaAudioAsset>;

export function freezeImportedAudioAsset(imported: AudioImportResult): ImportedAudioAsset {
  // The fields are named one by one, because a spread would carry along any extra property of the
  // import, such as a path.
  const { assetId, contentHash, byteLength, mediaType, durationSeconds, durationWarning } = imported;
  const { channels, sampleRate, extension, clipName } = imported;
  return Object.freeze({
    assetId,
    contentHash,
    byteLength,
    mediaType,
    durationSeconds,
    channels,
    sampleRate,
    extension,
    clipName,
    ...(durationWarning !== undefined && { durationWarning }),
  });
}

/**
 * Serves both as the runtime filter and as the source of CaptureTiming, so the two can't drift
 * apart.
 */
const TIMING_FIELDS = [
  "durationSeconds",
  "transportStartSeconds",
  "transportEndSeconds",
  "sampleRate",
  "channels",
  "frameCount",
] as const;

export type CaptureTiming = Readonly<Partial<Pick<InputCaptureStopPayload, (typeof TIMING_FIELDS)[number]>>>;

export function summarizeCaptureTiming(capture: CaptureTiming): CaptureTiming {
  // Number.isFinite drops missing values, NaN and infinities but keeps 0: a duration of 2 with a
  // sample rate of NaN leaves only the duration.
  const known = TIMING_FIELDS.filter((field) => Number.isFinite(capture[field]));
  return Object.freeze(Object.fromEntries(known.map((field) => [field, capture[field]])));
}

/**
 * Copies the list and each note before freezing, so the caller's own notes stay changeable and
 * extra properties are left out.
 */
export const freezeRecordedNotes = (notes: readonly NoteValues[]): readonly NoteValues[] =>
  Object.freeze(
    notes.map(({ pitch, startBeats, durationBeats, velocity }) =>
      Object.freeze({ pitch, startBeats, durationBeats, velocity }),
    ),
  );
