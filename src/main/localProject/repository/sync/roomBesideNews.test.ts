import { atSlowestTempo, audioWindowLengthBeats, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

const TEMPO = 120;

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

it.each([
  ["a recording that others have put there", [create(sound(5, 16, 2))], true],
  [
    "a part that others have cut off",
    [{ type: "clip.split", clipId: testId(12), splitBeat: 12, createdClipId: testId(31) }],
    false,
  ],
] as const)("among sounds that overlap, asks before one lies over %s", (_, theirs, isAsked) => {
  // The first is 10 beats long: a faster tempo has laid it over the second, where a third is put now.
  const clips = [sound(1, 0, 5), sound(2, 8, 4)];
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips }, { tempo: TEMPO });
  const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
  const [mine, other] = devices as [SyncedDevice, SyncedDevice];
  mine.edit(atSlowestTempo([create(sound(4, 10, 6))], TEMPO), "latest");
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
