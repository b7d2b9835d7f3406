/*
 * Defines which export settings exist, repairs stored ones and words them for display. Unknown
 * input becomes complete settings field by field, and the result then goes through the same
 * function that changes the format, so both paths end with a sample rate, and where it matters a
 * bit depth, that the format takes. The value lists are the one source for both the types and the
 * checks.
 */
import { isRecord } from "@corvane/sound-catalog";
import { isOneOf } from "../values.ts";

export const EXPORT_AUDIO_FORMATS = ["wav", "flac", "mp3"] as const;
export type ExportAudioFormat = (typeof EXPORT_AUDIO_FORMATS)[number];

/** "32f" is 32-bit float. */
export const EXPORT_BIT_DEPTHS = [16, 24, "32f"] as const;
export type ExportBitDepth = (typeof EXPORT_BIT_DEPTHS)[number];
export const FLAC_BIT_DEPTHS = [16, 24] as const;
export type FlacBitDepth = (typeof FLAC_BIT_DEPTHS)[number];

export const EXPORT_SAMPLE_RATES = [44100, 48000, 88200, 96000] as const;
export type ExportSampleRate = (typeof EXPORT_SAMPLE_RATES)[number];
export const MP3_SAMPLE_RATES = [44100, 48000] as const;
export type Mp3SampleRate = (typeof MP3_SAMPLE_RATES)[number];
/**
 * Must be in the MP3 list. Only MP3 ever needs it, as the other formats take every rate.
 */
export const MP3_FALLBACK_SAMPLE_RATE: Mp3SampleRate = 48000;

export const EXPORT_MP3_BITRATES_KBPS = [128, 192, 256, 320] as const;
export type ExportMp3BitrateKbps = (typeof EXPORT_MP3_BITRATES_KBPS)[number];

/**
 * The order matters: the last entry is what an unfit bit depth becomes. With MP3's empty list
 * there is no last entry, so the depth is left as it was.
 */
const BIT_DEPTHS_BY_FORMAT: Record<ExportAudioFormat, readonly ExportBitDepth[]> = {
  wav: EXPORT_BIT_DEPTHS,
  flac: FLAC_BIT_DEPTHS,
  mp3: [],
};

const FORMAT_LABELS: Record<ExportAudioFormat, string> = { wav: "WAV", flac: "FLAC", mp3: "MP3" };

/** The user's choice. What a format has no use for is kept until the format changes again. */
export interface ExportAudioSettings {
  format: ExportAudioFormat;
  bitDepth: ExportBitDepth;
  sampleRate: ExportSampleRate;
  mp3BitrateKbps: ExportMp3BitrateKbps;
}

export const DEFAULT_EXPORT_AUDIO_SETTINGS: Readonly<ExportAudioSettings> = Object.freeze({
  format: "wav",
  bitDepth: "32f",
  sampleRate: 48000,
  mp3BitrateKbps: 320,
});

/** Complete settings, which fit their format, from whatever was stored. */
export function normalizeExportAudioSettings(stored: unknown): ExportAudioSettings {
  const fields = isRecord(stored) ? stored : {};
  const fallback = DEFAULT_EXPORT_AUDIO_SETTINGS;
  // Each field falls back by itself, so one bad value doesn't discard the others. A field may
  // still clash with the format here, such as "32f" with FLAC.
  const settings: ExportAudioSettings = {
    format: isOneOf(EXPORT_AUDIO_FORMATS, fields.format) ? fields.format : fallback.format,
    bitDepth: isOneOf(EXPORT_BIT_DEPTHS, fields.bitDepth) ? fields.bitDepth : fallback.bitDepth,
    sampleRate: isOneOf(EXPORT_SAMPLE_RATES, fields.sampleRate) ? fields.sampleRate : fallback.sampleRate,
    mp3BitrateKbps: isOneOf(EXPORT_MP3_BITRATES_KBPS, fields.mp3BitrateKbps)
      ? fields.mp3BitrateKbps
      : fallback.mp3BitrateKbps,
  };
  return withExportFormat(settings, settings.format);
}

/**
 * Returns a new object and leaves the given one alone. From WAV at "32f" and 96000 Hz, FLAC gives
 * 24 bits at 96000 Hz, while MP3 keeps "32f" and gives 48000 Hz. The bitrate passes through for
 * every format.
 */
export function withExportFormat(settings: ExportAudioSettings, format: ExportAudioFormat): ExportAudioSettings {
  const { bitDepth, sampleRate, mp3BitrateKbps } = settings;
  const bitDepths = bitDepthsForFormat(format);
  return {
    format,
    bitDepth: bitDepths.includes(bitDepth) ? bitDepth : (bitDepths.at(-1) ?? bitDepth),
    sampleRate: sampleRatesForFormat(format).includes(sampleRate) ? sampleRate : MP3_FALLBACK_SAMPLE_RATE,
    mp3BitrateKbps,
  };
}

/** None for MP3. */
export function bitDepthsForFormat(format: ExportAudioFormat): readonly ExportBitDepth[] {
  return BIT_DEPTHS_BY_FORMAT[format];
}

export function sampleRatesForFormat(format: ExportAudioFormat): readonly ExportSampleRate[] {
  return format === "mp3" ? MP3_SAMPLE_RATES : EXPORT_SAMPLE_RATES;
}

/** "MP3, 192 kbps, 44.1 kHz" */
export function describeExportAudioSettings(settings: ExportAudioSettings): string {
  const { format, bitDepth, sampleRate, mp3BitrateKbps } = settings;
  const quality = format === "mp3" ? exportBitrateLabel(mp3BitrateKbps) : exportBitDepthLabel(bitDepth);
  return [exportAudioFormatLabel(format), quality, exportSampleRateLabel(sampleRate)].join(", ");
}

export function exportAudioFormatLabel(format: ExportAudioFormat): string {
  return FORMAT_LABELS[format];
}

export function exportBitDepthLabel(bitDepth: ExportBitDepth): string {
  return bitDepth === "32f" ? "32-bit float" : `${bitDepth}-bit`;
}

export function exportSampleRateLabel(sampleRate: number): string {
  // Gives "88.2 kHz" for 88200 and "48 kHz" for 48000, without trailing zeros.
  return `${sampleRate / 1000} kHz`;
}

export function exportBitrateLabel(kbps: number): string {
  return `${kbps} kbps`;
}
