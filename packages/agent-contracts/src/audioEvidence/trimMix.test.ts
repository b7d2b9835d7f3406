/*
 * Checks how a mix is cut down to a byte budget: inactive entries go first, then band lists from
 * the quietest track upward, while the kept tracks stay in order. The tight budgets are worked out
 * from the serialized size of the fixtures, so that an expectation sits at the very byte where one
 * more list has to go. A result that isn't a mix must come back untouched.
 */
import { describe, expect, it } from "vitest";
import { serializedAudioEvidenceByteLength, validateAudioEvidencePayload } from "./payloadSize.ts";
import type { AudioEvidenceResult } from "./result.ts";
import { clipResult, levelEvidence, mixResult, mixTrack } from "./testing/evidence.ts";
import { trimMixAudioEvidence } from "./trimMix.ts";

const bytes = (result: AudioEvidenceResult) => serializedAudioEvidenceByteLength(result)!;

function mixOf(result: AudioEvidenceResult) {
  if (result.evidence.kind !== "mix") throw new Error("no mix");
  return result.evidence;
}

const withoutBands = (result: AudioEvidenceResult) =>
  mixOf(result)
    .tracks.filter(({ bands }) => bands === undefined)
    .map(({ name }) => name);

describe("trimming a mix", () => {
  it("drops inactive tracks and buses of a mix that fits, and nothing else", () => {
    // Activity decides here, not loudness: 0.009 is below the threshold of 0.01 and goes, while
    // 0.01 at -60 LUFS stays.
    const result = mixResult([
      mixTrack("silent", levelEvidence(null, 0.009)),
      mixTrack("soft", levelEvidence(-60, 0.01)),
    ]);
    mixOf(result).buses.push({ name: "Delay Return", level: levelEvidence(null, 0) });
    const before = structuredClone(result);
    const trimmed = trimMixAudioEvidence(result);
    expect(mixOf(trimmed)).toEqual({
      ...mixOf(before),
      tracks: [mixTrack("soft", levelEvidence(-60, 0.01))],
      buses: [{ name: "Reverb Return", level: levelEvidence() }],
    });
    // Trimming works on new lists, so the incoming result must still have its silent entries.
    expect(result).toEqual(before);
  });

  it("takes the bands of the quietest tracks, one after the other, until the mix fits", () => {
    // Without loudness the rms counts, and without that the sample peak. So "peak only" ranks at
    // -6, above "loud" at -8, and "nothing", with no level at all, ranks lowest.
    const noLoudness = { ...levelEvidence(null), rms: { value: null, unit: "dBFS" } as const };
    const result = mixResult([
      mixTrack("loud", levelEvidence(-8)),
      mixTrack("peak only", noLoudness),
      mixTrack("quiet", levelEvidence(-40)),
      mixTrack("nothing", { ...noLoudness, samplePeak: { value: null, unit: "dBFS" } }),
    ]);
    const order = ["nothing", "quiet", "loud", "peak only"];
    // The size of all four band lists, found by leaving them out. The lists are equal, so a
    // quarter of it is one list.
    const listBytes = bytes(result) - bytes(mixResult(mixOf(result).tracks.map(({ bands, ...track }) => track)));
    for (let lists = 1; lists <= 4; lists++) {
      // The truncated flag saves one byte, so after n lists the size is the original less 1 and
      // less n lists. For lists = 2 the budget is one byte below the size after one list, which
      // forces the second.
      const trimmed = trimMixAudioEvidence(result, bytes(result) - 2 - ((lists - 1) * listBytes) / 4);
      // The names come in track order, not in order of removal, so both sides are sorted.
      expect(withoutBands(trimmed).sort()).toEqual(order.slice(0, lists).sort());
      expect(mixOf(trimmed).truncated).toBe(true);
      expect(mixOf(trimmed).tracks.map(({ name }) => name)).toEqual(mixOf(result).tracks.map(({ name }) => name));
    }
  });

  it("decides between equal levels by the ids of the incoming tracks", () => {
    const tracks = [mixTrack("silent", levelEvidence(-18, 0)), mixTrack("first"), mixTrack("second")];
    // Marking the mix as truncated saves this one byte, yet a list goes all the same.
    const budget = bytes(mixResult(tracks.slice(1))) - 1;
    // Ids go by places in the incoming list: "silent" has a and is dropped, "first" has z and
    // "second" b, so "second" loses its bands. Matching ids after the drop would give a to "first"
    // and turn the outcome round.
    expect(withoutBands(trimMixAudioEvidence(mixResult(tracks), budget, ["a", "z", "b"]))).toEqual(["second"]);
    // Without ids the two tie, and the stable sort keeps their order.
    expect(withoutBands(trimMixAudioEvidence(mixResult(tracks), budget))).toEqual(["first"]);
  });

  it("leaves what it can't make fit to the size check, and other results as they are", () => {
    // The long name alone exceeds the 65,536 bytes, so both lists go and the result still comes
    // back too large.
    const huge = trimMixAudioEvidence(mixResult([mixTrack("x".repeat(70_000)), mixTrack("small")]));
    expect(withoutBands(huge)).toHaveLength(2);
    expect(validateAudioEvidencePayload(huge).ok).toBe(false);
    const clip = clipResult();
    // The same object is expected, even for a budget it can't meet.
    expect(trimMixAudioEvidence(clip, 1)).toBe(clip);
  });
});
