/*
 * Tests the text that describes a preset's source and the choice of its preview sample. The first
 * test calls the formatters directly with made-up samples; the second goes through the manifest,
 * which a stubbed fetch supplies. After each test the manifest cache is cleared along with the
 * stubs, so that one test's library doesn't reach the next.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { remoteInstrumentBaseUrl } from "../manifest/instrumentAddresses.ts";
import { clearManifestCache } from "../manifest/instrumentManifest.ts";
import { resolvePreviewSample } from "./presetSamples.ts";
import { describePresetSource, describeSynthSource, formatByteSize } from "./presetSource.ts";

const LIBRARY = remoteInstrumentBaseUrl();

beforeEach(() => {
  for (const level of ["warn", "debug"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  clearManifestCache();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const sample = (midiNote: number, more: object = {}) => ({ url: `${midiNote}.wav`, midiNote, ...more });

it("describes an instrument in one line", () => {
  const stereo = { channelLayout: "stereoSplit", sampleRate: 44_100 };
  const summaryOf = (source: Partial<Parameters<typeof describePresetSource>[0]>) =>
    describePresetSource({ samples: [], presetId: "Piano:default", ...source }).summary;
  // The third sample names another preset, so it must affect neither the count nor the range: 21
  // is A0 and 108 is C8.
  expect(
    summaryOf({
      category: "piano",
      samples: [sample(21, stereo), sample(108, stereo), sample(60, { presetId: "Piano:other" })],
      bytesStored: 12.3 * 1024 ** 2,
    }),
  ).toBe("Piano · 2 samples · A0–C8 · 44.1 kHz · Stereo · 12.3 MB");
  // 48 kHz wins by two samples to one although 44.1 kHz comes first, and a range of one key shows
  // as a single note.
  const rates = [44_100, 48_000, 48_000].map((sampleRate) => sample(60, { keyLow: 60, keyHigh: 60, sampleRate }));
  expect(summaryOf({ samples: rates })).toBe("Misc · 3 samples · C4 · 48 kHz · Mono");
  expect(summaryOf({ category: "keys", samples: [sample(60)] })).toBe("Misc · 1 sample · C4 · Mono");
  expect(describeSynthSource().summary).toBe("Synth Lead · Oscillator");
  expect([1023, 1024, 1024 ** 2].map(formatByteSize)).toEqual(["1023 B", "1.0 KB", "1.0 MB"]);
});

it("shows the sample next to the middle, or a kit's snare, and none for the synthesizer", async () => {
  // The samples name no preset, so the lookup has to fall through to the instrument. Keys 63 and
  // 57 both lie 3 from 60, and the lower wins.
  const samples = [63, 57, 30].map((midiNote) => ({ path: `${midiNote}.wav`, midiNote }));
  vi.stubGlobal("fetch", async () => Response.json({ version: 4, instruments: [{ id: "Piano", samples }] }));
  const cacheKeys = ["Piano", "AcousticDrumKit", "Saw Wave", "Unknown"].map(
    async (id) => (await resolvePreviewSample(id))?.cacheKey,
  );
  expect(await Promise.all(cacheKeys)).toEqual([
    "57.wav",
    "og-multisampled/AcousticDrumKit/Snare-1.wav",
    undefined,
    undefined,
  ]);
  // With 20 as the target, 30 is nearest at a distance of 10, against 37 for 57.
  expect(await resolvePreviewSample("Piano:default", 20)).toMatchObject({
    instrumentId: "Piano",
    samplePath: "30.wav",
    sample: { url: `${LIBRARY}30.wav` },
  });
});
