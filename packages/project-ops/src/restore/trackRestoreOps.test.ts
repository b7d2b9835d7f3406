/*
 * Checks the way back from a later track state to an earlier one. Some cases compare the exact
 * operations or the refusal; others run the operations on the later track through `trackAfter` and
 * compare the instrument settings that result. The earlier state is the first argument throughout.
 */
import { describe, expect, it } from "vitest";
import type { TrackRecord } from "../records.ts";
import { testAsset } from "../testing/audioClips.ts";
import { testTrack, uuid } from "../testing/project.ts";
import { trackAfter } from "./trackAfter.ts";
import { buildTrackRestoreOps } from "./trackRestoreOps.ts";

const trackId = uuid("a", 1);
const saw = { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth" } as const;
const violin = { presetId: "Violin", instrumentId: "Violin", deviceKind: "sampler" } as const;
const samplerSample = { asset: testAsset, rootMidiNote: 60, label: "Kick" };

function restore(before: Partial<TrackRecord>, after: Partial<TrackRecord>) {
  return buildTrackRestoreOps(testTrack(1, before), testTrack(1, after));
}

/** What taking the track back to `before` makes of `after`. */
function restored(before: TrackRecord, after: TrackRecord): TrackRecord | undefined {
  const result = buildTrackRestoreOps(before, after);
  // Undefined stands for a refusal by the builder as well as by the engine, so either one fails a
  // comparison with real settings.
  return result.supported ? trackAfter(after, result.ops) : undefined;
}

describe("the operations that take a track back", () => {
  it("write plain fields at once, but none that the earlier state lacks", () => {
    const earlier = { name: "Bass", volume: 0.5 };
    // `colorIndex` 3 stays out of the updates, since the earlier track has no value to put in its
    // place.
    expect(restore(earlier, { name: "Lead", volume: 1, colorIndex: 3 })).toEqual({
      supported: true,
      ops: [{ type: "track.update", trackId, updates: earlier }],
    });
  });

  it("assign an earlier preset, and bring back a sample of the track's own", () => {
    expect(restore({ ...violin, presetId: "Violin:soft" }, violin)).toEqual({
      supported: true,
      ops: [{ type: "device.assign", trackId, ...violin, presetId: "Violin:soft" }],
    });
    // With a sample but no instrument there is nothing to assign, so a plain update does it. Its
    // `presetId` is null because the later track has "Violin" to clear, and the sample travels in
    // the same operation.
    const own = { instrumentId: null, deviceKind: "sampler", instrumentSource: { samplerSample } } as const;
    const updates = { presetId: null, deviceKind: "sampler", instrumentSource: { samplerSample } };
    expect(restore(own, { ...violin, instrumentSource: {} })).toEqual({
      supported: true,
      ops: [{ type: "track.update", trackId, updates }],
    });
  });

  it.each<[string, Partial<TrackRecord>, Partial<TrackRecord>]>([
    ["first-time device.assign on track %: before state has no instrumentId/presetId", {}, violin],
    ["device.assign on track %: before state has no instrumentId", { presetId: "Violin" }, violin],
    ["device.assign on track %: before state has no presetId", { instrumentId: "Violin" }, violin],
    ["device.assign on track %: before state has no deviceKind", { ...violin, deviceKind: undefined }, violin],
  ])("are refused: %s", (fault, before, after) => {
    // The % in each row takes the track's id, which gives the full reason word for word.
    const reason = `Cannot inverse ${fault.replace("%", trackId)} to restore with supported ops`;
    expect(restore(before, after)).toEqual({ supported: false, reason });
  });

  // In the first case `q` exists only in the later state. Setting `cutoffHz` back to 800 would
  // leave `q` at 4, so the settings have to be written whole.
  it.each<[string, Partial<TrackRecord>, Partial<TrackRecord>]>([
    [
      "a setting that the change made for the first time",
      { ...saw, instrumentSource: { synthPatch: { filter: { cutoffHz: 800 } } } },
      { ...saw, instrumentSource: { synthPatch: { filter: { cutoffHz: 2000, q: 4 } } } },
    ],
    [
      "a macro that changed together with a synthesizer's parameter",
      { ...saw, instrumentSource: { tone: 0.5, synthPatch: { filter: { cutoffHz: 800 } } } },
      { ...saw, instrumentSource: { tone: 0.1, synthPatch: { filter: { cutoffHz: 2000 } } } },
    ],
  ])("don't leave half of the instrument's settings: %s", (_, before, after) => {
    // As the engine stores them.
    const macros = { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 };
    // A case's own values win over the macros: the second case goes from `tone` 0.1 back to 0.5,
    // the first has 0.5 on both sides.
    const [earlier, later] = [before, after].map(({ instrumentSource, ...fields }) =>
      testTrack(1, { ...fields, instrumentSource: { ...macros, ...instrumentSource } }),
    );
    expect(restored(earlier!, later!)?.instrumentSource).toEqual(earlier!.instrumentSource);
  });

  it("keep the pads of a kit that is put back", () => {
    const kit = { presetId: "Tr808:default", instrumentId: "Tr808", deviceKind: "drums" } as const;
    const instrumentSource = { drumPads: { 36: { asset: testAsset, label: "Kick" } } };
    // The pads are the same in both states, so comparing these two alone would show no difference.
    // The builder compares again after the preset is assigned, and writes back pads that the
    // assignment took away.
    const [earlier, later] = [kit.presetId, "Tr808:hard"].map((presetId) =>
      testTrack(1, { ...kit, presetId, instrumentSource }),
    );
    expect(restored(earlier!, later!)?.instrumentSource).toEqual(instrumentSource);
  });
});
