import type { MixTrackEvidence, NamedLevelEvidence } from "./mixEntries.ts";
import { serializedAudioEvidenceByteLength } from "./payloadSize.ts";
import type { AudioEvidenceResult, MixEvidence } from "./result.ts";
import type { LevelEvidence } from "./signalEvidence.ts";
import { AUDIO_EVIDENCE_MAX_RESULT_BYTES, AUDIO_EVIDENCE_THRESHOLDS } from "./tables.ts";

/**
 * Fits a mix into the byte budget: without its inactive tracks and buses, and, when that is not enough, without the
 * band lists of as many of its quietest tracks as it takes. Any other result comes back as it is.
 *
 * `stableIds` has one id for each incoming track; it decides which of two equally loud tracks loses its bands first.
 */
export function trimMixAudioEvidence<Content>(
  result: AudioEvidenceResult<Content>,
  budgetBytes = AUDIO_EVIDENCE_MAX_RESULT_BYTES,
  stableIds: readonly string[] = [],
): AudioEvidenceResult<Content> {
  const { evidence } = result;
  if (evidence.kind !== "mix") return result;

  const kept = evidence.tracks
    .map((track, index) => ({ track, stableId: stableIds[index] ?? "" }))
    .filter(({ track }) => isActive(track));
  const tracks = kept.map(({ track }) => track);
  const mix: MixEvidence<Content> = { ...evidence, tracks, buses: evidence.buses.filter(isActive) };
  const trimmed: AudioEvidenceResult<Content> = { ...result, target: { kind: "mix" }, evidence: mix };
  if (fits(trimmed, budgetBytes)) return trimmed;

  mix.truncated = true;
  for (const index of quietestFirst(kept)) {
    if (tracks[index].bands === undefined) continue;
    const { bands: _, ...withoutBands } = tracks[index];
    tracks[index] = withoutBands;
    if (fits(trimmed, budgetBytes)) break;
  }
  return trimmed;
}

function isActive({ level }: NamedLevelEvidence): boolean {
  return level.activityRatio.value >= AUDIO_EVIDENCE_THRESHOLDS.silenceActivityRatio;
}

function fits(result: unknown, budgetBytes: number): boolean {
  const byteLength = serializedAudioEvidenceByteLength(result);
  return byteLength !== null && byteLength <= budgetBytes;
}

function quietestFirst(kept: readonly { track: MixTrackEvidence; stableId: string }[]): number[] {
  return kept
    .map(({ track, stableId }, index) => ({ loudness: loudness(track.level), stableId, index }))
    .sort((a, b) => compare(a.loudness, b.loudness) || compare(a.stableId, b.stableId))
    .map(({ index }) => index);
}

function loudness({ integratedLoudness, rms, samplePeak }: LevelEvidence): number {
  return integratedLoudness.value ?? rms.value ?? samplePeak.value ?? Number.NEGATIVE_INFINITY;
}

function compare<Value extends number | string>(a: Value, b: Value): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
