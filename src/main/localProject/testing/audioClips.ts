import type { ClipRecord } from "@corvane/project-ops";
import { testAsset, testClip } from "./projects.ts";

/** A clip of four seconds on an audio track: 8 beats at 120 BPM. */
export function testAudioClip(assetNumber: number, fields: Partial<ClipRecord> = {}): ClipRecord {
  return testClip({
    lengthBeats: 8,
    asset: testAsset(assetNumber, { durationSeconds: 4 }),
    audioState: {
      version: 1,
      sourceStartSeconds: 0,
      sourceDurationSeconds: 4,
      gainDb: 0,
      reversed: false,
      fadeInSeconds: 0,
      fadeOutSeconds: 0,
    },
    ...fields,
  });
}
