import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { AudioClipStateV1 } from "../audioClipState.ts";
import { audioWindowLengthBeats } from "../audioTime.ts";
import type { ClipRecord } from "../records.ts";
import { testClip, uuid } from "./project.ts";

export const testAsset: ProjectAssetReference = {
  assetId: uuid("d", 1),
  contentHash: "0".repeat(64),
  byteLength: 1_920_000,
  durationSeconds: 10,
};

/** Two of the asset's ten seconds, with source to spare on both sides. */
export function testAudioState(fields: Partial<AudioClipStateV1> = {}): AudioClipStateV1 {
  return {
    version: 1,
    sourceStartSeconds: 4,
    sourceDurationSeconds: 2,
    gainDb: 0,
    reversed: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
    ...fields,
  };
}

/** Four beats long at 120 beats per minute, one after the other. */
export function testAudioClip(
  number: number,
  state: Partial<AudioClipStateV1> = {},
  fields: Partial<ClipRecord> = {},
): ClipRecord {
  const audioState = testAudioState(state);
  const lengthBeats = audioWindowLengthBeats(audioState, 120);
  return testClip(number, { lengthBeats, asset: testAsset, audioState, ...fields });
}

/** For the state of the clip before the one with this number. */
export function crossfadeTo(number: number, durationSeconds = 1): Pick<AudioClipStateV1, "crossfadeToNext"> {
  return { crossfadeToNext: { nextClipId: uuid("c", number), durationSeconds } };
}
