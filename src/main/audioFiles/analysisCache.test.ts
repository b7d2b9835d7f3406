/*
 * Takes one real measurement from the audio host through the cache and then tries keys and entries
 * that must be refused. The test's steps build on each other: the cache starts empty, one entry is
 * written twice, and after the refused writes that entry must still be there.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { type AudioAnalysisCacheKey, playbackPlanSimpleSynthClip } from "@corvane/agent";
import type { SignalEvidence } from "@corvane/agent-contracts";
import { expect, it } from "vitest";
import { getAudioSidecarService } from "../audioSidecar/index.ts";
import { readAudioAnalysisCache, writeAudioAnalysisCache } from "./analysisCache.ts";
import { openStudio } from "./testing/openStudio.ts";

/**
 * Frames 0 to 48,000 are the one second that analyze() asks for at 48,000 frames a second. The
 * hash is made up, since the cache checks only its form.
 */
const key: AudioAnalysisCacheKey = {
  contentHash: "a".repeat(64),
  sourceStartFrame: 0,
  sourceEndFrame: 48_000,
  evidenceProfile: "content",
  analyzerVersion: "ravo-audio-evidence-v3",
};
const warning = { code: "CLIPPING", message: "It clips." };

/** What the audio host really finds in a sound. */
async function analyze(): Promise<SignalEvidence> {
  const analysis = await getAudioSidecarService().analyzeOffline("analysis", {
    config: {
      version: 4,
      sampleRate: 48_000,
      blockSize: 128,
      maxTracks: 16,
      maxBuses: 4,
      maxEffectsPerTrack: 8,
      maxVoices: 16,
    },
    setupBatch: { version: 4, sequence: 1, commands: [] },
    playbackPlan: playbackPlanSimpleSynthClip,
    target: { kind: "mix" },
    rangeStartSeconds: 0,
    rangeEndSeconds: 1,
  });
  // The check also narrows the type, so that `master` can be read below.
  if (analysis.kind !== "mix") throw new Error(analysis.kind);
  return analysis.master;
}

it("keeps an analysis for the very same question", async () => {
  const { userData } = await openStudio();
  const evidence = await analyze();
  const entry = { evidence, warnings: [] };
  expect(readAudioAnalysisCache(userData, key)).toBeNull();
  // The second write meets a file that is already there. It must replace it and leave no temporary
  // file beside it.
  for (let times = 0; times < 2; times++) writeAudioAnalysisCache(userData, key, entry);
  expect(readAudioAnalysisCache(userData, { ...key })).toEqual(entry);
  expect(readdirSync(join(userData, "audio-analysis-cache"))).toEqual([expect.stringMatching(/^[0-9a-f]{64}\.json$/)]);

  // The values are the same, but contentHash now comes last, so the JSON text and its digest
  // differ.
  const { contentHash, ...rest } = key;
  expect(readAudioAnalysisCache(userData, { ...rest, contentHash })).toBeNull();

  const malformed = "Audio analysis cache entry is malformed";
  const write = (wrongKey: object, wrongEntry: unknown = entry) =>
    expect(() => writeAudioAnalysisCache(userData, { ...key, ...wrongKey }, wrongEntry)).toThrow(malformed);
  write({ sourceEndFrame: 0 });
  write({ evidenceProfile: "mix" });
  // One character more than a version may have.
  write({ analyzerVersion: "v".repeat(129) });
  // One more than the 16 warnings that an entry may hold.
  write({}, { evidence, warnings: Array(17).fill(warning) });
  write({}, { evidence: {}, warnings: [] });
  // The type check lets an extra field pass, so it is the size limit that has to refuse this
  // entry.
  const large = { ...entry, note: "x".repeat(65_536) };
  expect(() => writeAudioAnalysisCache(userData, key, large)).toThrow("cannot exceed 65536 bytes");
  expect(readAudioAnalysisCache(userData, key)).toEqual(entry);
});
