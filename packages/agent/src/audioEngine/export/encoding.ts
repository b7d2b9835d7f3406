/*
 * Turns the user's export settings into the smaller request for one format, leaving out fields the
 * format doesn't use. Settings that were never normalized are fitted here too: FLAC at "32f"
 * becomes 24 bits, and MP3 at 88200 Hz becomes 48000 Hz.
 */
import { isOneOf } from "../values.ts";
import {
  type ExportAudioSettings,
  type ExportBitDepth,
  type ExportMp3BitrateKbps,
  type ExportSampleRate,
  FLAC_BIT_DEPTHS,
  type FlacBitDepth,
  MP3_FALLBACK_SAMPLE_RATE,
  MP3_SAMPLE_RATES,
  type Mp3SampleRate,
} from "./audioSettings.ts";

export const FLAC_FALLBACK_BIT_DEPTH: FlacBitDepth = 24;

/** What one export asks for; nothing but what its format uses. */
export type ExportEncoding =
  | { format: "wav"; bitDepth: ExportBitDepth; sampleRate: ExportSampleRate }
  | { format: "flac"; bitDepth: FlacBitDepth; sampleRate: ExportSampleRate }
  | { format: "mp3"; bitrateKbps: ExportMp3BitrateKbps; sampleRate: Mp3SampleRate };

export function exportEncodingFromSettings({
  format,
  bitDepth,
  sampleRate,
  mp3BitrateKbps,
}: ExportAudioSettings): ExportEncoding {
  // Without a default case, strict type checking reports a format that is added but not handled
  // here.
  switch (format) {
    case "wav":
      return { format, bitDepth, sampleRate };
    case "flac":
      return { format, bitDepth: isOneOf(FLAC_BIT_DEPTHS, bitDepth) ? bitDepth : FLAC_FALLBACK_BIT_DEPTH, sampleRate };
    case "mp3":
      return {
        format,
        bitrateKbps: mp3BitrateKbps,
        sampleRate: isOneOf(MP3_SAMPLE_RATES, sampleRate) ? sampleRate : MP3_FALLBACK_SAMPLE_RATE,
      };
  }
}
