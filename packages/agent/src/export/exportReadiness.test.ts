/*
 * Checks which blockers an export gets for a given project, kind and format hint, and in which
 * order. Each case changes a small project through evaluate, which calls evaluateExportReadiness
 * with a ready engine and one clip of notes. Further cases cover tying a readiness to the export
 * it was made for, and the choice of tracks that become stems.
 */
import { workingGeneration } from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH } from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import { listExportableStemTrackIds } from "./exportableContent.ts";
import { type ExportReadinessInput, type ExportReadinessQuery, evaluateExportReadiness } from "./exportReadiness.ts";
import { boundReadinessMissingAssetIds, validateExportReadinessBinding } from "./readinessBinding.ts";

/**
 * The hash is in capitals, which the pattern for hashes accepts as well.
 */
const asset = { assetId: "loop", contentHash: "A".repeat(64), byteLength: 10 };
const present = { ...asset, localState: "present" };
const notes = { id: "1", trackId: "t", ravoscript: "C4 q" };
/**
 * Names its asset by id alone, so there is no metadata that could contradict the catalog.
 */
const audio = { id: "2", trackId: "t", asset: { assetId: "loop" } };

/**
 * The clip of notes keeps EMPTY_ARRANGEMENT out of the cases that aren't about it. What `content`
 * gives replaces these values whole, the clips included.
 */
const evaluate = (query: ExportReadinessQuery, content: Partial<ExportReadinessInput> = {}) =>
  evaluateExportReadiness({
    projectId: "p",
    workingGeneration: workingGeneration(3),
    engineReady: true,
    query,
    clips: [notes],
    ...content,
  });
const codes = (...input: Parameters<typeof evaluate>) => evaluate(...input).blockers.map(({ code }) => code);

describe("the readiness of an export", () => {
  it("says what is missing in an empty project", () => {
    const empty = { clips: [], tracks: [{ id: "t" }] };
    expect(evaluate({ kind: "midi" }, empty).blockers[0].message).toBe("Arrangement has no renderable MIDI content.");
    // The engine is reported before the lack of content, whatever order the causes have in the
    // project.
    expect(codes({ kind: "mix" }, { ...empty, engineReady: false })).toEqual(["ENGINE_NOT_READY", "EMPTY_ARRANGEMENT"]);
    // For a bundle, a single track without notes is content enough.
    expect(codes({ kind: "project_bundle" }, empty)).toEqual([]);
  });

  // After the project come the code expected for a mix and the one for a bundle; undefined stands
  // for no blocker. A missing hash stops only the bundle. In the last row the clip claims 11 bytes
  // where the catalog has 10.
  it.each<[string, Partial<ExportReadinessInput>, string | undefined, string | undefined]>([
    ["is there", { assets: [present] }, undefined, undefined],
    ["isn't known", { assets: [] }, "MISSING_ASSET_REFERENCE", "MISSING_ASSET_REFERENCE"],
    ["is missing", { assets: [{ ...present, localState: "missing" }] }, "ASSET_NOT_PRESENT", "ASSET_NOT_PRESENT"],
    ["has no hash", { assets: [{ ...present, contentHash: undefined }] }, undefined, "INVALID_ASSET_HASH"],
    [
      "is another one",
      { assets: [present], clips: [notes, { ...audio, asset: { ...asset, byteLength: 11 } }] },
      "ASSET_METADATA_MISMATCH",
      "ASSET_METADATA_MISMATCH",
    ],
  ])("of a project whose sound %s", (_, content, mix, bundle) => {
    // The row comes last, so that its own clips can take the place of these.
    const project = { clips: [notes, audio], ...content };
    expect(codes({ kind: "mix" }, project)).toEqual(mix ? [mix] : []);
    // The list holds each asset that can't be used, also one that is there but doesn't match.
    expect(evaluate({ kind: "mix" }, project).missingAssetIds).toEqual(mix ? ["loop"] : []);
    expect(codes({ kind: "project_bundle" }, project)).toEqual(bundle ? [bundle] : []);
    // MIDI refers to no assets, so none of these faults matters to it.
    expect(evaluate({ kind: "midi" }, project)).toMatchObject({ ready: true, missingAssetIds: [] });
  });

  // No catalog is given here, so a sample that is needed shows itself as MISSING_ASSET_REFERENCE.
  it("needs no sample that nobody hears, except in a bundle", () => {
    const sample = { mode: "sample", sampleRef: { kind: "projectAsset", asset } };
    const { oscA } = DEFAULT_SYNTH_PATCH;
    const withOscillator = (changes: object) => {
      const synthPatch = { ...DEFAULT_SYNTH_PATCH, oscA: { ...oscA, ...changes } };
      return { tracks: [{ id: "t", instrumentSource: { synthPatch } }] } as Partial<ExportReadinessInput>;
    };
    // Two ways of going unheard: the oscillator merely remembers the sample while its source is
    // another, or it has the sample as its source but is switched off.
    const unheard = [{ lastSampleSource: sample }, { enabled: false, source: sample }].map(withOscillator);
    for (const project of unheard) {
      expect(codes({ kind: "stems" }, project)).toEqual([]);
      expect(codes({ kind: "project_bundle" }, project)).toEqual(["MISSING_ASSET_REFERENCE"]);
    }
    expect(codes({ kind: "mix" }, withOscillator({ enabled: true, source: sample }))).toEqual([
      "MISSING_ASSET_REFERENCE",
    ]);
    // Such a reference has no asset to look up, so its blocker comes from the oscillators and not
    // from the catalog.
    const lost = { mode: "sample", sampleRef: { kind: "unavailableLegacy", legacySampleId: "old" } };
    const project = withOscillator({ enabled: true, source: lost });
    expect(evaluate({ kind: "mix" }, project).blockers[0].message).toBe("Synth source is unavailable: old");
    expect(codes({ kind: "midi" }, project)).toEqual([]);
  });

  // The only clip lies on the track "t", which falls silent by its own mute or by the solo of
  // another track.
  it("needs no sound of a track that is silent in the mix, except for stems and a bundle", () => {
    const [voice, drums] = [{ id: "t" }, { id: "drums" }];
    for (const tracks of [
      [{ ...voice, muted: true }, drums],
      [voice, { ...drums, solo: true }],
    ]) {
      // The mix is ready although its one clip is silent, because the check for content counts the
      // clips of all tracks.
      const project = { clips: [audio], tracks };
      expect(evaluate({ kind: "mix" }, project)).toMatchObject({ ready: true, missingAssetIds: [] });
      for (const kind of ["stems", "project_bundle"] as const) {
        expect(codes({ kind }, project)).toEqual(["MISSING_ASSET_REFERENCE"]);
      }
    }
    // With the solo on its own track the clip is heard again, and its sound is needed.
    const soloed = [{ ...voice, solo: true }, drums];
    expect(codes({ kind: "mix" }, { clips: [audio], tracks: soloed })).toEqual(["MISSING_ASSET_REFERENCE"]);
  });

  // The clip's asset is in no catalog. With an unsupported hint it is still listed in
  // missingAssetIds but adds no blocker, since only the modes for WAV and bundles report assets.
  // The kind "midi" with the hint "wav" is judged as WAV, so the asset comes first and the clash
  // of kind and hint after it. A range needs both of its ends.
  it.each<[ExportReadinessQuery, object, string[]]>([
    [{ formatHint: " MID " }, { kind: "midi", formatHintSupported: true }, []],
    [{ formatHint: "" }, { kind: "mix", formatHintSupported: false }, ["UNSUPPORTED_FORMAT_HINT"]],
    [{ formatHint: "mp3" }, { kind: "mix", missingAssetIds: ["loop"] }, ["UNSUPPORTED_FORMAT_HINT"]],
    [{ kind: "midi", formatHint: "wav" }, {}, ["MISSING_ASSET_REFERENCE", "UNSUPPORTED_FORMAT_HINT"]],
    [{ formatHint: "midi", rangeStartBeat: 0, rangeEndBeat: 8 }, { rangeHintValid: true }, []],
    [{ formatHint: "midi", rangeStartBeat: 0 }, { rangeHintValid: false }, ["INVALID_RANGE_HINT"]],
  ])("asked for as %j", (query, expected, blockers) => {
    const readiness = evaluate(query, { clips: [notes, audio] });
    expect(readiness).toMatchObject(expected);
    expect(readiness.blockers.map(({ code }) => code)).toEqual(blockers);
  });

  it("holds for its own export only", () => {
    const readiness = evaluate({ kind: "mix" }, { clips: [audio] });
    const expected = {
      expectedProjectId: "p",
      expectedWorkingGeneration: workingGeneration(3),
      expectedKind: "mix" as const,
    };
    const own = validateExportReadinessBinding({ readiness, ...expected });
    // When everything matches, the blockers are those of the readiness itself, and its missing ids
    // may be used.
    expect([own, boundReadinessMissingAssetIds(readiness, own)]).toEqual([readiness.blockers, ["loop"]]);
    const others = [{ expectedProjectId: "q" }, { expectedWorkingGeneration: workingGeneration(4) }];
    // Each entry overrides one expectation, the last one the readiness itself. The ids are then
    // withheld, though the full readiness is handed over.
    for (const other of [...others, { expectedKind: "stems" as const }, { readiness: undefined }]) {
      const blockers = validateExportReadinessBinding({ readiness, ...expected, ...other });
      expect(blockers[0].code).toMatch(/^READINESS_/);
      expect(boundReadinessMissingAssetIds(readiness, blockers)).toBeUndefined();
    }
  });
});

// A blank text isn't notes, so "empty" drops out. The others qualify by their own notation, by an
// audio clip and by the notes in the map, and keep the order of the tracks.
it("makes stems of the tracks that play something", () => {
  const tracks = [{ id: "empty" }, { id: "own", ravoscript: "C4 q" }, { id: "t" }, { id: "played" }];
  const clips = [{ trackId: "empty", ravoscript: " " }, audio];
  const notesByTrack = new Map([["played", [1]]]);
  expect(listExportableStemTrackIds({ tracks, clips, notesByTrack })).toEqual(["own", "t", "played"]);
});
