/*
 * Checks how long attachments are cut into portions and how the warnings tell the agent to fetch
 * the rest. The first test takes a window for an audio file and passes it to the analysis, and the
 * second feeds capped MIDI readings to the truncation warning.
 */
import { AudioAnalysisSessionCache } from "@corvane/playback/plans";
import { expect, it } from "vitest";
import {
  type AudioAttachment,
  analyzeAudioAttachment,
  attachmentAnalysisWindow,
} from "./analysis/analyzeAudioAttachment.ts";
import { attachmentTruncationWarning } from "./attachments/truncationWarning.ts";

it("measures the first ten minutes of a long file, and says how to go on", async () => {
  const file = {
    attachmentId: "a",
    assetId: "b",
    kind: "audio",
    fileName: "set.wav",
    mediaType: "audio/wav",
    byteLength: 9,
    summary: { format: "wav", durationSeconds: 1500, sampleRate: 48_000, channels: 2 },
  } as AudioAttachment;
  const window = attachmentAnalysisWindow(file);
  // The file lasts 1500 seconds and a window holds at most 600, so it ends at 600 and is marked as
  // limited.
  expect(window).toEqual({ startSeconds: 0, endSeconds: 600, limited: true });
  // The port can do nothing but answer from its cache, so the analysis has to be satisfied with
  // that entry.
  const audioAnalysisPort = { readAssetCache: async () => ({ evidence: {}, warnings: [] }) } as never;
  const audioAnalysis = { audioAnalysisPort, audioAnalysisSessionCache: new AudioAnalysisSessionCache() };
  const context = { audioAnalysis, isCurrent: () => true, projectId: "song" };
  const { warnings } = await analyzeAudioAttachment(file, "c", window, context);
  expect(warnings.map(({ message }) => message)).toEqual([
    'Analyzed 0:00–10:00 of 25:00 (analysis is limited to 10 minutes per call). Call inspect_audio with target {kind:"attachment", attachmentId:"a", startSeconds: 600, endSeconds: 1200} for more.',
  ]);
  // From 1200 only 300 seconds are left, which fit in one window, so nothing is cut off.
  expect(attachmentAnalysisWindow(file, { startSeconds: 1200 })).toMatchObject({ endSeconds: 1500, limited: false });
  // An end the caller names is refused when it lies too far away, not quietly shortened: 0 to 700
  // is over 600.
  expect(() => attachmentAnalysisWindow(file, { endSeconds: 700 })).toThrow("cannot exceed 600 seconds");
});

// Each row gives the part, the first bar, where the reading broke off, and the advice expected. In
// the first, bar 9 of 40 is only partly shown, so it must be read again before going on from 10.
// In the second a single part was already chosen, so narrowing further can't help.
it.each([
  [
    ...([null, 1, { throughBar: 9, nextBar: 10, lastBar: 40, partialBar: true }] as const),
    "bars 1–9 of 40. Call read_attachment with a part and bars {start: 9, end: 9} to read that bar one part at a time, then bars {start: 10, end: 40}.",
  ],
  [
    ...([2, 9, { throughBar: 9, nextBar: 10, lastBar: 9, partialBar: true }] as const),
    "bar 9 (partly) of 9. Bar 9 of part 2 is too dense to show whole; the lines shown are its earliest notes.",
  ],
  [
    ...([null, 3, { throughBar: 8, nextBar: 9, lastBar: 12 }] as const),
    "bars 3–8 of 12. Call read_attachment with bars {start: 9, end: 12} (and a part, to fit more bars) for the rest.",
  ],
])("tells how to read on in part %s from bar %s", (part, start, truncated, told) => {
  const selection = { part, bars: { start, end: truncated.lastBar } };
  expect(attachmentTruncationWarning({ selection, truncated })?.message).toBe(
    `Output capped at 24,000 characters: showing ${told}`,
  );
});
