/*
 * Two devices start from one project at tempo 120, and the tests check when laying a sound over
 * others raises a conflict. `mine` puts a third sound over the second one through
 * `atSlowestTempo`, while `other` makes an edit of its own. Then `bringInStep` syncs both, and its
 * `decide` callback sees whether a device is in conflict.
 */
import { atSlowestTempo, audioWindowLengthBeats, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

const TEMPO = 120;

/**
 * The window is `seconds` long within a recording of 12 seconds, and the length in beats follows
 * from it: 5 seconds at tempo 120 are 10 beats. The clip's id is `testId(10 + number)`, so the
 * second sound is `testId(12)` below.
 */
function sound(number: number, startBeat: number, seconds: number) {
  const clip = testAudioClip(number, {
    id: testId(10 + number),
    name: `Take ${number}`,
    startBeat,
    asset: testAsset(number, { durationSeconds: 12 }),
  });
  const audioState = { ...clip.audioState!, sourceDurationSeconds: seconds };
  return { ...clip, audioState, lengthBeats: audioWindowLengthBeats(audioState, TEMPO) };
}

function create({ version, asset, audioState, ...clip }: ReturnType<typeof sound>): ProjectOperation {
  return { type: "clip.create", clip: { ...clip, asset: asset!, audioState } };
}

// The first is 10 beats long: a faster tempo has laid it over the second, where a third is put now.
const seed = testSnapshot(
  { tracks: [testTrack({ trackKind: "audio" })], clips: [sound(1, 0, 5), sound(2, 8, 4)] },
  { tempo: TEMPO },
);
/**
 * It covers beats 10 to 22, and so lies over the second sound, which covers 8 to 16.
 */
const put = atSlowestTempo([create(sound(4, 10, 6))], TEMPO);

// The new recording covers beats 16 to 20, which the third sound would run over. The split only
// divides 8 to 16 into 8 to 12 and 12 to 16, where that sound lay anyway.
it.each([
  ["a recording that others have put there", [create(sound(5, 16, 2))], true],
  [
    "a part that others have cut off",
    [{ type: "clip.split", clipId: testId(12), splitBeat: 12, createdClipId: testId(31) }],
    false,
  ],
] as const)("among sounds that overlap, asks before one lies over %s", (_, theirs, isAsked) => {
  const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
  const [mine, other] = devices as [SyncedDevice, SyncedDevice];
  mine.edit(put, "latest");
  other.edit(theirs, "latest");
  const asked: SyncedDevice[] = [];
  bringInStep([other, mine], {
    decide(device) {
      if (!device.isInConflict) return;
      asked.push(device);
      device.keepLocal();
    },
  });
  expect(asked).toEqual(isAsked ? [mine] : []);
});

it.each<[string, ProjectOperation]>([
  ["moved away", { type: "clip.update", clipId: testId(12), patch: { startBeat: 60 } }],
  ["deleted", { type: "clip.delete", clipId: testId(12) }],
  ["deleted with its track", { type: "track.delete", trackId: seed.tracks[0]!.id }],
])("asks nothing when what lay below was %s here since", (_, later) => {
  const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
  const [mine, other] = devices as [SyncedDevice, SyncedDevice];
  for (const ops of [put, [later]]) mine.edit(ops, "latest");
  // These places are read before the sync. What `other` adds at beat 100 may come on top of them,
  // hence `arrayContaining`, but it mustn't shift them.
  const { clips } = mine.state.workingSnapshot;
  other.edit([create(sound(5, 100, 2))], "latest");
  bringInStep([other, mine], { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
  const places = mine.state.workingSnapshot.clips.map(({ id, startBeat }) => [id, startBeat]);
  expect(places).toEqual(expect.arrayContaining(clips.map(({ id, startBeat }) => [id, startBeat])));
});
