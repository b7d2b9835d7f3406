/*
 * Tests the inspect tools, the project edit and the conversion to the engine's state against one
 * small song. Most cases take the snapshot from snapshotOf, change a few fields and wrap it with
 * contextOf in the little that the inspect tools need. The song is in 6/8 and has two tracks, with
 * a single clip on the first, from beat 0 to 4. The expected numbers follow from these values, so
 * a change to the fixture shifts several tests at once.
 */
import type { EditProjectUpdates } from "@corvane/agent-contracts";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { applyProjectOperations, workingGeneration } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, it } from "vitest";
import { buildEditProjectOperations, normalizeProjectUpdates } from "./edit/editProject.ts";
import type { InspectToolContext } from "./inspect/inspectCall.ts";
import { runInspectProject } from "./inspect/inspectProject.ts";
import { runInspectTracks } from "./inspect/inspectTracks.ts";
import { buildToolProjectState } from "./toolProjectState.ts";

const [FIRST, SECOND] = [uuid("a", 1), uuid("a", 2)];

/**
 * The given fields replace whole top-level values: a test that changes one map in entities or
 * lists must spread the others itself. A field given as undefined also wins, which is how a test
 * takes the loop bounds away.
 */
function snapshotOf(fields: Partial<AgentProjectSnapshot> = {}): AgentProjectSnapshot {
  const tracks = [testTrack(1, { volume: 0.25 }), testTrack(2, { orderIndex: 0, volume: 0 })];
  const clip = testClip(1, { ravoscript: "N: C4 @2:1 → 1" });
  return {
    projectId: "project",
    projectName: "Song",
    trackId: FIRST,
    activeClipId: null,
    arrangementCursor: null,
    activeCompositionSettings: { tempo: 120, selectedKey: "C", selectedScale: "", timeSignature: "6/8" },
    quantization: 0.25,
    compositionLength: 16,
    loopStart: 4,
    loopEnd: 8,
    loopEnabled: true,
    masterVolumeDb: -55,
    armedTrackIds: [SECOND],
    entities: {
      tracks: new Map(tracks.map((track) => [track.id, { ...track, deviceKind: "synth" }])),
      clips: new Map([[clip.id, clip]]),
      automationLanes: new Map(),
    },
    lists: {
      tracksByProject: new Map([["project", [FIRST, SECOND]]]),
      clipsByTrack: new Map([[FIRST, [clip.id]]]),
      automationLanesByTrack: new Map(),
      masterAutomationLaneIds: [],
    },
    ...fields,
  };
}

/**
 * Only the members that these tools use are there, hence the cast. The 7 comes back as
 * projectRevision.
 */
const contextOf = (snapshot: AgentProjectSnapshot) =>
  ({
    port: { getSnapshot: () => snapshot, getWorkingGeneration: () => workingGeneration(7) },
    isCurrent: () => true,
  }) as unknown as InspectToolContext;

it("tells the project as it is, and each thing that it can't tell once", () => {
  const { data, warnings } = runInspectProject({}, contextOf(snapshotOf()));
  // A 6/8 bar lasts three quarter beats, so the clip's 4 beats reach into the second bar and give
  // 2 bars; the 16 of compositionLength doesn't count here. The master's -55 dB is told as -40.
  expect(data).toMatchObject({
    arrangement: { compositionLengthBars: 2 },
    projectRevision: 7,
    settings: { tempo: 120, key: "C", timeSignature: "6/8", feltBeatsPerBar: 2 },
    masterOutput: { volumeDb: -40 },
  });
  expect(warnings).toEqual([expect.objectContaining({ code: "METRONOME_STATE_UNAVAILABLE" })]);
  // 6.00002 beats are a hair over two bars of 3 and must still give 2, not 3.
  const loop = testClip(1, { lengthBeats: 6.00002 });
  const withLoop = snapshotOf({ entities: { ...snapshotOf().entities, clips: new Map([[loop.id, loop]]) } });
  const ofLoop = runInspectProject({}, contextOf(withLoop)).data;
  expect(ofLoop).toMatchObject({ arrangement: { compositionLengthBars: 2 } });

  const LOOP = "Loop bounds are not available on the current project snapshot.";
  // The loop warning already comes with the snapshot, and the bounds are missing too, yet it may
  // appear only once. A metronome that is known to be off gives no warning, unlike the absent
  // field above.
  const unknown = snapshotOf({
    loopStart: undefined,
    loopEnd: undefined,
    metronomeEnabled: false,
    quantization: undefined,
    snapshotWarnings: [{ code: "LOOP_BOUNDS_UNAVAILABLE", message: LOOP }],
  });
  const partial = runInspectProject({}, contextOf(unknown));
  expect(partial.data).toMatchObject({
    loop: { enabled: true },
    omissions: [{ field: "loop.bounds" }, { field: "grid.quantization" }],
  });
  expect(partial.warnings?.map(({ code }) => code)).toEqual(["GRID_UNAVAILABLE", "LOOP_BOUNDS_UNAVAILABLE"]);

  // The tracks are still among the entities, but the project has no list of them: that is an
  // error, not an empty project.
  const loading = snapshotOf({ lists: { ...snapshotOf().lists, tracksByProject: new Map() } });
  expect(runInspectProject({}, contextOf(loading))).toMatchObject({ error: { code: "PROJECT_STATE_INCOMPLETE" } });
});

it("tells of the tracks that are asked for, and of those that don't exist", () => {
  // Order 1 is the place in tracksByProject, counted from zero, although the track's own
  // orderIndex is 0. Volume 0 has no finite decibel value, hence null.
  const { data, warnings } = runInspectTracks({ trackIds: ["gone", SECOND] }, contextOf(snapshotOf()));
  expect(data).toMatchObject({
    tracks: [{ trackId: SECOND, order: 1, mixer: { volume: 0, volumeDb: null }, recordMonitor: { armed: true } }],
  });
  expect(warnings).toEqual([{ code: "ENTITY_NOT_FOUND", message: "Track not found: gone" }]);
  const all = runInspectTracks({}, contextOf(snapshotOf())).data as { tracks: object[] };
  // The gain is 40 times the decimal logarithm of the volume: 0.25 gives about -24 dB. The empty
  // object only demands that a second track is there.
  expect(all.tracks).toMatchObject([{ clipCount: 1, mixer: { volumeDb: -24 } }, {}]);
  expect(all.tracks[0]).not.toHaveProperty("clips");
});

it("names the clips of a track, or those that lie in a part of the song", () => {
  const namesIn = (input: Parameters<typeof runInspectTracks>[0]) => {
    const { tracks } = runInspectTracks(input, contextOf(snapshotOf())).data as { tracks: { clips: object[] }[] };
    return tracks.map(({ clips }) => clips);
  };
  const clip = { clipName: "Clip 1", startBeat: 0, lengthBeats: 4, version: 1 };
  // toEqual allows no further fields with a value, so an id added to the clip would fail here.
  expect(namesIn({ trackIds: [FIRST] })).toEqual([[clip]]);
  // Beats 3 to 5 overlap the clip by one beat. The second track has no clip there and is left out
  // altogether.
  expect(namesIn({ startBeat: 3, endBeat: 5 })).toEqual([[clip]]);
  // The clip ends at 4, where this part begins; touching is not overlapping.
  expect(namesIn({ startBeat: 4 })).toEqual([]);
  // Copies of a loop begin and end a hair beside the bar lines.
  expect(namesIn({ startBeat: 3.9999 })).toEqual([]);
  // The same tolerance at the other end: the clip begins at 0 and shares just 0.0001 beat with
  // this part.
  expect(namesIn({ endBeat: 0.0001 })).toEqual([]);
});

it("hands the engine the project in its own form", () => {
  const state = buildToolProjectState(snapshotOf());
  expect(state.tracks.map(({ id }) => id)).toEqual([FIRST, SECOND]);
  expect(state).toMatchObject({ revision: 0, project: { tempo: 120, key: "C" }, clips: [{ name: "Clip 1" }] });
});

// The time signature can fail in three ways, each with its own message: the wrong form (6/8/2), a
// number that isn't positive (0/4), and a well-formed meter that isn't on the list (5/4).
it.each([
  [{ key: "c" }, { key: "C" }],
  [{ key: "D♭" }, { key: "C#/D♭" }],
  [{ key: "H" }, /^Invalid key: H\. Valid keys: Any, C, /],
  [{ scale: " minor" }, { scale: "Minor" }],
  [{ tempo: 120.5 }, "Invalid tempo: must be an integer between 20 and 300"],
  [{ timeSignature: " 6/8 " }, { timeSignature: "6/8" }],
  [{ timeSignature: "6/8/2" }, 'Expected format: "beats/noteValue" (e.g., "4/4", "3/4")'],
  [{ timeSignature: "0/4" }, /must be positive integers$/],
  [{ timeSignature: "5/4" }, "Unsupported time signature: 5/4. Supported: 4/4, 3/4, 6/8, 9/8, 12/8"],
] as [EditProjectUpdates, object | string | RegExp][])("reads %j as the studio means it", (updates, expected) => {
  // A string must be contained in the error's message and a pattern must match it; an object is
  // the expected return value.
  if (typeof expected === "string" || expected instanceof RegExp) {
    expect(() => normalizeProjectUpdates(updates)).toThrow(expected);
  } else expect(normalizeProjectUpdates(updates)).toEqual(expected);
});

it("changes the meter together with every clip, and refuses a loop that ends before it begins", () => {
  const snapshot = snapshotOf();
  const operations = buildEditProjectOperations({ updates: { timeSignature: "4/4" } }, snapshot);
  expect(operations.map(({ type }) => type)).toEqual(["project.update", "clip.content.replace"]);
  // Applies both operations together, as the clip's new content has to fit the new meter.
  expect(() => applyProjectOperations(buildToolProjectState(snapshot), operations)).not.toThrow();
  // The song is in 6/8 already, so the clip isn't rewritten and just the project update is left.
  expect(buildEditProjectOperations({ updates: { timeSignature: "6/8" } }, snapshot)).toHaveLength(1);
  // Only loopEnd is given; it is held against the snapshot's loopStart of 4.
  expect(() => buildEditProjectOperations({ updates: { loopEnd: 2 } }, snapshot)).toThrow(
    "Invalid loop bounds: loopEnd (2) must be greater than loopStart (4)",
  );
});
