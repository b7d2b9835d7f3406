/*
 * Decides which audio encodings an export accepts, and checks that the sound to be rendered fits
 * the chosen one. Input of unknown shape is parsed strictly into a new object with known fields; a
 * request that names no encoding gets a fixed default. The same default rate stands in for a plan
 * without one, so that checking and rendering agree. Two small helpers derive the dialog's filter
 * and the file extension from the format.
 */
import {
  EXPORT_AUDIO_FORMATS,
  EXPORT_BIT_DEPTHS,
  EXPORT_MP3_BITRATES_KBPS,
  EXPORT_SAMPLE_RATES,
  type ExportEncoding,
  type ExportRenderPlan,
  exportAudioFormatLabel,
  FLAC_BIT_DEPTHS,
  MP3_SAMPLE_RATES,
} from "@corvane/agent";
import type { FileFilter } from "@corvane/desktop";
import { isOneOf, isRecord } from "@corvane/sound-catalog";

/** Of a request that says nothing about it. */
export const LEGACY_EXPORT_ENCODING: Readonly<ExportEncoding> = Object.freeze({
  format: "wav",
  bitDepth: "32f",
  sampleRate: 48_000,
});

/** Nothing for what isn't exactly an encoding: the user's choice is written as it is, or not at all. */
export function parseExportEncoding(value: unknown): ExportEncoding | undefined {
  // Each format has exactly three fields, so a fourth key is refused, for instance a bitrate next
  // to a bit depth. A wrong third key passes here but fails below, where the expected field is
  // then undefined.
  if (!isRecord(value) || Object.keys(value).length !== 3) return undefined;
  const { format, bitDepth, bitrateKbps, sampleRate } = value;
  if (!isOneOf(EXPORT_AUDIO_FORMATS, format)) return undefined;
  switch (format) {
    case "wav":
      if (!isOneOf(EXPORT_BIT_DEPTHS, bitDepth) || !isOneOf(EXPORT_SAMPLE_RATES, sampleRate)) return undefined;
      return { format, bitDepth, sampleRate };
    case "flac":
      if (!isOneOf(FLAC_BIT_DEPTHS, bitDepth) || !isOneOf(EXPORT_SAMPLE_RATES, sampleRate)) return undefined;
      return { format, bitDepth, sampleRate };
    case "mp3":
      if (!isOneOf(EXPORT_MP3_BITRATES_KBPS, bitrateKbps) || !isOneOf(MP3_SAMPLE_RATES, sampleRate)) return undefined;
      return { format, bitrateKbps, sampleRate };
    default:
      // Stops compiling when a format is added to the list without a case of its own.
      format satisfies never;
      return undefined;
  }
}

export function parseExportEncodingOrLegacy(value: unknown): ExportEncoding | undefined {
  // Leaving the encoding out is the one way to the default: null or a malformed value is refused.
  // The default is a shared frozen object, so copy it before changing anything.
  return value === undefined ? LEGACY_EXPORT_ENCODING : parseExportEncoding(value);
}

export function resolveExportEncoding(value: unknown): ExportEncoding {
  const encoding = parseExportEncodingOrLegacy(value);
  if (!encoding) throw new Error("encoding is invalid");
  return encoding;
}

/** The message for a request whose sound wouldn't have the encoding's sample rate. */
export function validateExportEncodingInput(request: Readonly<Record<string, unknown>>): string | undefined {
  const encoding = parseExportEncodingOrLegacy(request.encoding);
  if (!encoding) return "encoding is invalid";
  const stems = Array.isArray(request.stemPlans) ? request.stemPlans : [];
  // The mix and all stems are checked against one rate. What isn't a record is passed over, so
  // this says nothing about whether the plans are well formed.
  const plans = [request.mixPlan, ...stems.map((stem: unknown) => (isRecord(stem) ? stem.plan : undefined))];
  return plans.some((plan) => isRecord(plan) && planSampleRate(plan) !== encoding.sampleRate)
    ? "render plan sample rate does not match encoding"
    : undefined;
}

/**
 * A plan without a rate counts as 48,000, and thus fits an encoding of 48,000 and no other.
 */
export function planSampleRate({ sampleRate }: Pick<ExportRenderPlan, "sampleRate">): number {
  return sampleRate ?? LEGACY_EXPORT_ENCODING.sampleRate;
}

export function encodingDialogFilter({ format }: ExportEncoding): FileFilter {
  return { name: exportAudioFormatLabel(format), extensions: [format] };
}

/**
 * "Song.WAV" stays as it is for wav, while "Song.mp3" becomes "Song.mp3.wav": another format's
 * extension is kept as part of the name.
 */
export function withEncodingExtension(fileName: string, { format }: ExportEncoding): string {
  return fileName.toLowerCase().endsWith(`.${format}`) ? fileName : `${fileName}.${format}`;
}
