/*
 * Checks how export settings are read from storage, turned into an encoding and described in
 * words. Each case gives its settings as changes to the defaults, and a helper fills in the rest
 * before the comparison.
 */
import { expect, it } from "vitest";
import {
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  describeExportAudioSettings,
  type ExportAudioSettings,
  normalizeExportAudioSettings,
} from "./audioSettings.ts";
import { exportEncodingFromSettings } from "./encoding.ts";

const settings = (fields: Partial<ExportAudioSettings> = {}) => ({ ...DEFAULT_EXPORT_AUDIO_SETTINGS, ...fields });

// The right-hand side lists what differs from the defaults afterwards. FLAC turns "32f" into 24,
// and MP3 takes neither 96000 Hz nor 64 kbps, so those two go back to 48000 and 320.
it.each<[unknown, Partial<ExportAudioSettings>]>([
  [undefined, {}],
  [[], {}],
  [{ format: "ogg", sampleRate: "48000" }, {}],
  [
    { format: "flac", bitDepth: "32f" },
    { format: "flac", bitDepth: 24 },
  ],
  [{ format: "mp3", sampleRate: 96000, mp3BitrateKbps: 64 }, { format: "mp3" }],
  [
    { sampleRate: 88200, bitDepth: 16, other: 1 },
    { sampleRate: 88200, bitDepth: 16 },
  ],
])("reads the stored %j", (stored, fields) => {
  expect(normalizeExportAudioSettings(stored)).toEqual(settings(fields));
});

it.each<[Partial<ExportAudioSettings>, object, string]>([
  [{}, { format: "wav", bitDepth: "32f", sampleRate: 48000 }, "WAV, 32-bit float, 48 kHz"],
  [
    { format: "flac", bitDepth: 24, sampleRate: 88200 },
    { format: "flac", bitDepth: 24, sampleRate: 88200 },
    "FLAC, 24-bit, 88.2 kHz",
  ],
  [
    { format: "mp3", mp3BitrateKbps: 192, sampleRate: 44100 },
    { format: "mp3", bitrateKbps: 192, sampleRate: 44100 },
    "MP3, 192 kbps, 44.1 kHz",
  ],
])("asks for %j as %j", (fields, encoding, description) => {
  expect(exportEncodingFromSettings(settings(fields))).toEqual(encoding);
  expect(describeExportAudioSettings(settings(fields))).toBe(description);
});

it("encodes settings that don't fit their format as near as it can", () => {
  // The bit depth here is the default "32f", which FLAC can't hold, so it becomes 24; the rate is
  // kept.
  expect(exportEncodingFromSettings(settings({ format: "flac", sampleRate: 96000 }))).toEqual({
    format: "flac",
    bitDepth: 24,
    sampleRate: 96000,
  });
  expect(exportEncodingFromSettings(settings({ format: "mp3", sampleRate: 88200 }))).toMatchObject({
    sampleRate: 48000,
  });
});
