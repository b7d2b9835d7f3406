/*
 * Feeds plain inputs to the zod schemas behind edit_tracks, edit_arrangement and edit_project and
 * compares what they report. A helper flattens a failed parse to one string per issue, and three
 * small wrappers put operations or updates into the input each schema expects. Since the lists are
 * compared whole, each expectation fixes the order of the issues as well as their paths and kinds.
 * Inputs that must pass are compared with the parsed result, or with an empty list of issues.
 */
import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { editArrangementInputSchema, editArrangementOperationSchema } from "./arrangementEdits.ts";
import { dropUnchangedNullUpdates, editProjectInputSchema } from "./projectUpdates.ts";
import { editTracksInputSchema, editTracksUpdateFieldsSchema } from "./trackEdits.ts";

/** The issues in their order: a quoted message for the rules across fields, zod's code for the others. */
function issuesOf(schema: z.ZodType, input: unknown): string[] {
  // safeParse does not throw on bad input, and error is undefined when the input passes. An empty
  // list therefore means "accepted", which several tests below rely on.
  const issues = schema.safeParse(input).error?.issues ?? [];
  // An issue at the root has an empty path, so its text starts with the colon, as in ":
  // unrecognized_keys".
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

const tracks = (...operations: unknown[]) => issuesOf(editTracksInputSchema, { operations });
const clips = (...operations: unknown[]) => issuesOf(editArrangementInputSchema, { operations });
const project = (updates: unknown) => issuesOf(editProjectInputSchema, { updates });

const clip = { trackName: "Bass", clipName: "Verse", expectedVersion: 3 };
/**
 * Valid field by field, because expectedVersion does not count as a change, yet refused by the
 * rule across fields. That makes it a probe: its message appears only when those rules have run.
 */
const emptyUpdate = { op: "update", trackName: "Bass", expectedVersion: 1 };
const NO_FIELD = "track update must include at least one updatable field";
const BLANK = "display name must be non-empty after trim";

describe("the order of a call's issues", () => {
  it("is: count, each operation's fields and unknown keys, the input's unknown keys, rules across fields", () => {
    // That makes 2 + 63 = 65 operations, one more than the list may hold. In the first, -0.5 is
    // neither whole nor at least 0, so one field yields two issues, while two unknown keys share a
    // single one. In the second, the name consists of characters that trim removes, and 8.5 is
    // neither whole nor within 7.
    const operations = [
      { ...emptyUpdate, expectedVersion: -0.5, trackId: 1, clipId: 2 },
      { ...emptyUpdate, trackName: " \u00a0\ufeff", volume: 2, volumeDb: 9, colorIndex: 8.5 },
      ...Array(63).fill(emptyUpdate),
    ];
    // The rules across fields still run after failed bounds and unknown keys, and their issues
    // come last. The 63 plain updates start at index 2, hence index + 2, up to operations.64.
    expect(issuesOf(editTracksInputSchema, { operations, reason: "" })).toEqual([
      "operations: too_big",
      "operations.0.expectedVersion: invalid_type",
      "operations.0.expectedVersion: too_small",
      "operations.0: unrecognized_keys",
      `operations.1.trackName: ${BLANK}`,
      "operations.1.colorIndex: invalid_type",
      "operations.1.colorIndex: too_big",
      "operations.1.volume: too_big",
      "operations.1.volumeDb: too_big",
      ": unrecognized_keys",
      `operations.0.op: ${NO_FIELD}`,
      "operations.1.volumeDb: volume and volumeDb are mutually exclusive",
      ...Array.from({ length: 63 }, (_, index) => `operations.${index + 2}.op: ${NO_FIELD}`),
    ]);
  });

  // Each bad operation stands at index 1, behind an update that changes nothing.
  it.each<[string, unknown, string]>([
    ["a wrong type", { op: "delete", trackName: 7 }, "operations.1.trackName: invalid_type"],
    ["a missing field", { op: "reorder", trackName: "Bass" }, "operations.1.toIndex: invalid_type"],
    ["an unknown kind", { op: "move", trackName: "Bass" }, "operations.1.op: invalid_union"],
    ["no kind", {}, "operations.1.op: invalid_union"],
    ["something else than a record", [], "operations.1: invalid_type"],
  ])("stops before the rules across fields at %s", (_, operation, issue) => {
    // The lone issue proves that the rules across fields were skipped for the whole list: had they
    // run, operations.0.op would be reported too.
    expect(tracks(emptyUpdate, operation)).toEqual([issue]);
  });

  it("starts at the input and the list themselves", () => {
    expect(issuesOf(editTracksInputSchema, "delete all")).toEqual([": invalid_type"]);
    expect(issuesOf(editTracksInputSchema, { operations: {} })).toEqual(["operations: invalid_type"]);
    // Called without arguments, the wrapper sends an empty list, so a call needs at least one
    // operation.
    expect(clips()).toEqual(["operations: too_small"]);
  });
});

describe("edit_tracks", () => {
  it("accepts every field at its ends, and keeps names as they are", () => {
    // With 5 + 59 = 64 operations this is also the longest list allowed. Volume and volumeDb are
    // kept in separate updates because together they would be refused.
    const operations = [
      { op: "update", trackName: " Bass ", volumeDb: -70, pan: -1, colorIndex: 7 },
      { op: "update", trackName: "Bass", volumeDb: 6, pan: 1, colorIndex: 0 },
      { op: "update", trackName: "Bass", volume: 0 },
      { op: "create", trackName: "Pad", trackKind: "audio" },
      { op: "duplicate", trackName: "Bass", name: "Bass 2", toIndex: 0, expectedVersion: 0 },
      ...Array(59).fill({ op: "delete", trackName: "Pad" }),
    ];
    // The name " Bass " comes back with its spaces: trimming serves only to test for blankness and
    // does not change the value.
    expect(editTracksInputSchema.parse({ operations })).toEqual({ operations });
  });

  it("refuses what a kind has no field for", () => {
    expect(tracks({ op: "create", trackName: "Pad", toIndex: 1 })).toEqual(["operations.0: unrecognized_keys"]);
  });

  it("checks the fields of an update alone", () => {
    // Fields checked alone have no op to point at, so the issue lands on the root.
    expect(issuesOf(editTracksUpdateFieldsSchema, {})).toEqual([`: ${NO_FIELD}`]);
    expect(issuesOf(editTracksUpdateFieldsSchema, { volume: 1, volumeDb: 0 })).toEqual([
      "volumeDb: volume and volumeDb are mutually exclusive",
    ]);
  });
});

describe("edit_arrangement", () => {
  it("accepts each kind with the values at its ends", () => {
    // Duplicate and peak normalize need nothing beyond the clip and its version. A fade of 0
    // seconds counts as a fade that was given.
    const operations = [
      { op: "create", trackName: "Bass", clipName: "Verse", startBeat: 0, lengthBeats: 0.25 },
      { op: "move", ...clip, startBeat: 0, contentOffsetBeats: 0 },
      { op: "resize", ...clip, lengthBeats: 0.001 },
      { op: "retarget", ...clip, destinationTrackName: "Lead" },
      { op: "rename", ...clip, name: "Chorus" },
      { op: "duplicate", ...clip },
      { op: "split", ...clip, splitBeat: 4, name: "Right" },
      { op: "delete", ...clip },
      { op: "audio_trim_left", ...clip, sourceDurationSeconds: 0.1 },
      { op: "audio_trim_right", ...clip, sourceDurationSeconds: 0.1 },
      { op: "audio_slip", ...clip, sourceStartSeconds: 0 },
      { op: "audio_set_gain", ...clip, gainDb: -100 },
      { op: "audio_set_reverse", ...clip, reversed: true },
      { op: "audio_set_fades", ...clip, fadeInSeconds: 0 },
      { op: "audio_set_crossfade", ...clip, nextClipName: "Chorus", durationSeconds: 0 },
      { op: "audio_peak_normalize", ...clip },
    ];
    expect(editArrangementInputSchema.parse({ operations })).toEqual({ operations });
  });

  it("refuses an unversioned change, lengths of nothing, ids and fades without a fade", () => {
    const { expectedVersion: _, ...unversioned } = clip;
    expect(clips({ op: "move", ...unversioned, startBeat: 1 })).toEqual(["operations.0.expectedVersion: invalid_type"]);
    // The spread clip brings expectedVersion along, which create does not take. The missing
    // lengthBeats raises no issue, so it is optional there.
    expect(clips({ op: "create", ...clip, startBeat: 1 })).toEqual(["operations.0: unrecognized_keys"]);
    expect(clips({ op: "split", ...clip, splitBeat: 0 })).toEqual(["operations.0.splitBeat: too_small"]);
    expect(clips({ op: "audio_trim_left", ...clip, sourceDurationSeconds: 0 })).toHaveLength(1);
    expect(clips({ op: "delete", ...clip, nextClipId: "x" })).toEqual(["operations.0: unrecognized_keys"]);
    const noFade = "audio_set_fades must include fadeInSeconds or fadeOutSeconds";
    // The valid delete comes first to show that the path carries the index of the operation at
    // fault, here 1.
    expect(clips({ op: "delete", ...clip }, { op: "audio_set_fades", ...clip })).toEqual([
      `operations.1.op: ${noFade}`,
    ]);
    expect(issuesOf(editArrangementOperationSchema, { op: "audio_set_fades", ...clip })).toEqual([`op: ${noFade}`]);
  });
});

describe("edit_project", () => {
  const EMPTY = "updates: updates must include at least one property";

  it("reads null as no change, except where it clears", () => {
    // A null tempo is dropped, and so is a null mood, although mood is not a known field.
    // Description and tags keep their null because there it means clearing the value.
    const updates = { name: "Night", description: null, tags: null, tempo: null, mood: null };
    expect(editProjectInputSchema.parse({ updates })).toEqual({
      updates: { name: "Night", description: null, tags: null },
    });
    // Nulls are dropped before the record is tested for emptiness, so a lone null tempo leaves
    // nothing to update.
    expect(project({ tempo: null })).toEqual([EMPTY]);
    expect(project({ description: "" })).toEqual([]);
  });

  it("lets no unknown key pass with a rename, not even a prototype", () => {
    // JSON.parse creates an own key called __proto__, whereas the same text in an object literal
    // would set the prototype and leave no key to refuse.
    const updates = JSON.parse('{"__proto__": {"name": "x"}}');
    expect(project(updates)).toEqual(["updates: unrecognized_keys", EMPTY]);
    // Copying that key by plain assignment would replace the result's prototype, and a name of "x"
    // would then be readable through inheritance.
    expect(Object.getPrototypeOf(dropUnchangedNullUpdates(updates))).toBe(Object.prototype);
  });

  it.each([
    [{ loopStart: 4, loopEnd: 4 }, "updates.loopEnd: loopEnd must be greater than loopStart when both are supplied"],
    [{ tempo: 19.9 }, "updates.tempo: too_small"],
    [{ tempo: 300.5 }, "updates.tempo: too_big"],
    [{ masterVolumeDb: -40.5 }, "updates.masterVolumeDb: too_small"],
    [{ masterVolumeDb: 1 }, "updates.masterVolumeDb: too_big"],
    [{ key: "" }, "updates.key: too_small"],
    [{ name: "  " }, `updates.name: ${BLANK}`],
    [null, "updates: invalid_type"],
    [["name"], "updates: invalid_type"],
    [undefined, "updates: invalid_type"],
  ])("refuses %j", (updates, issue) => {
    expect(project(updates)).toEqual([issue]);
  });

  it("accepts the ends, and reports the record before what stands beside it", () => {
    // A lone loopEnd passes because the loop rule needs both ends. A key of one space passes too,
    // unlike a blank name, since only its length is checked.
    const ends = { tempo: 20, masterVolumeDb: -40, loopEnd: 2, key: " ", quantization: 0.01 };
    expect(project(ends)).toEqual([]);
    expect(project({ tempo: 300, masterVolumeDb: 0 })).toEqual([]);
    // The loop rule reports before the input's unknown key "why", so it runs with the updates
    // record. In edit_tracks the rules across fields come after the input's unknown keys instead.
    const input = { why: 1, updates: { masterVolumeDb: 1, loopStart: 2, loopEnd: 1, mood: 1 } };
    expect(issuesOf(editProjectInputSchema, input)).toEqual([
      "updates.masterVolumeDb: too_big",
      "updates: unrecognized_keys",
      "updates.loopEnd: loopEnd must be greater than loopStart when both are supplied",
      ": unrecognized_keys",
    ]);
    // A wrong type inside the record stops the loop rule, so the reversed loop from 2 to 1 goes
    // unmentioned.
    expect(project({ tempo: "120", loopStart: 2, loopEnd: 1 })).toEqual(["updates.tempo: invalid_type"]);
  });
});
