/*
 * Starts from fixtures that pass, changes a dotted path in a copy and expects the guards to refuse
 * it or, where a rule allows the change, to accept it. Faults are tried on the lenient guard,
 * which takes whatever the strict one takes, so a refusal there holds for both. The strict guard
 * comes in for the untouched fixtures and for the missing key.
 */
import { describe, expect, it } from "vitest";
import { isAudioEvidenceResult, isInspectAudioResultData } from "./result.ts";
import { isSignalEvidence } from "./signalEvidence.ts";
import { attachmentResult, clipResult, mixResult, trackResult } from "./testing/evidence.ts";

type Fields = Record<string, unknown>;

/** A copy of a result with the value at a dotted path replaced, or taken out. */
function changed(result: object, path: string, value?: unknown): unknown {
  const copy = structuredClone(result);
  const keys = path.split(".");
  const last = keys.pop()!;
  const parent = keys.reduce((record, key) => record[key] as Fields, copy as Fields);
  // On an array, delete leaves a hole and keeps the length. A band list without entry 7 therefore
  // still counts 8, and the check of the entry itself has to refuse it.
  if (value === undefined) delete parent[last];
  else parent[last] = value;
  return copy;
}

describe("an analysis result", () => {
  it("passes for each kind of target", () => {
    for (const result of [clipResult(), attachmentResult(), trackResult(), mixResult()]) {
      expect(isAudioEvidenceResult(result, isSignalEvidence)).toBe(true);
    }
    expect(isInspectAudioResultData(undefined)).toBe(false);
  });

  // A row with a path alone takes the field out, since its value stays undefined. Null is put in
  // as a value: attack may be absent, but not null.
  it.each([
    ["heardAudio", true],
    ["target.kind", "track"],
    ["target.clipName", ""],
    ["resolvedRange.endBeat"],
    ["resolvedRange.endSeconds", 700],
    ["cache.status", "new"],
    ["warnings.0.code", "LOUD"],
    ["warnings.0.message", "x".repeat(257)],
    ["warnings.0.extra", 1],
    ["warnings.0.measurement", { value: 1, unit: "dB", threshold: 1 }],
    ["evidence.content.level.integratedLoudness.method", "ITU-R BS.1770-4"],
    ["evidence.content.level.activityRatio.value", 1.01],
    ["evidence.content.frequencyBands.0.lowHz", 19],
    ["evidence.content.frequencyBands.7"],
    ["evidence.content.clippedSamples.value", 1.5],
    ["evidence.content.attack", null],
    ["evidence.content.tempo.bpm.value", 0],
    ["evidence.content.tempo.alternateBpm", 0],
    ["evidence.content.tempo.status", "no_clear_tempo"],
    ["evidence.content.key.tonic", "Db"],
    ["evidence.content.key.confidence", 1.01],
  ])("is refused when %s is wrong", (path, value?: unknown) => {
    expect(isInspectAudioResultData(changed(clipResult(), path, value))).toBe(false);
  });

  it("needs its tempo and key only where the caller says so", () => {
    // Tempo stays in place, so the missing key alone decides.
    const older = changed(clipResult(), "evidence.content.key");
    expect(isAudioEvidenceResult(older, isSignalEvidence)).toBe(false);
    expect(isInspectAudioResultData(older)).toBe(true);
  });

  it("may leave out bands of a mix only when marked as truncated", () => {
    const withoutBands = changed(mixResult(), "evidence.tracks.0.bands") as object;
    expect(isInspectAudioResultData(withoutBands)).toBe(false);
    expect(isInspectAudioResultData(changed(withoutBands, "evidence.truncated", true))).toBe(true);
    // The flag is required even when the tracks have their bands.
    expect(isInspectAudioResultData(changed(mixResult(), "evidence.truncated"))).toBe(false);
    expect(isInspectAudioResultData(changed(mixResult(), "evidence.buses.0.name", ""))).toBe(false);
  });

  it("checks what a track's effects change", () => {
    // A difference may be negative, like the fixture's -4, but it can't be half a sample.
    expect(isInspectAudioResultData(changed(trackResult(), "evidence.delta.clippedSamples.value", 0.5))).toBe(false);
    // The id is in the band table, but place 1 belongs to bass.
    expect(isInspectAudioResultData(changed(trackResult(), "evidence.delta.frequencyBands.1.id", "sub"))).toBe(false);
    expect(isInspectAudioResultData(changed(trackResult(), "evidence.postFader"))).toBe(false);
  });
});
