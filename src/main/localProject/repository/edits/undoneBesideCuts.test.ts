/*
 * Checks that undoing and redoing a cut gets on with what another device does to the same clip, be
 * it a recording or notes. Devices edit their own working snapshots, and bringInStep lets them
 * learn of each other, so where it stands in a test decides whether two edits or undos happen at
 * the same moment or one after the other. What takeBack returns is compared with how much of the
 * step had to be left out: 0 when all of it was taken back, 1 when a part stays as others have
 * made it.
 */
import {
  audioWindowLengthBeats,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
} from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

const clipId = testId(11);
const take = testAudioClip(1, { id: clipId, startBeat: 8, asset: testAsset(1, { durationSeconds: 10 }) });
const tracks = [testTrack({ trackKind: "audio" }), testTrack({ id: testId(5), name: "Other", orderIndex: 1 })];
tracks[1] = { ...tracks[1]!, trackKind: "audio" };

/**
 * Built from the clip as it stands when the edit is made, since the place of a cut depends on
 * where the clip starts by then.
 */
type Edit = (clip: ClipRecord) => ProjectOperation;

/**
 * Cuts four beats behind the start, wherever that is: at beat 12 for a clip at 8, at 44 for one
 * moved to 40. The front keeps clipId and the end becomes testId(12), which later tests rely on.
 */
const cut: Edit = ({ startBeat }) => {
  return { type: "clip.split", clipId, splitBeat: startBeat + 4, createdClipId: testId(12) };
};
const set =
  (settings: object): Edit =>
  ({ audioState: state }) => {
    const audioState = { ...state!, ...settings };
    // The length has to follow the window of the sound, so both go into one patch. At 120 beats a
    // minute, 3 seconds make 6 beats and 5 seconds make 10. The seed of a test that uses this
    // needs that tempo, or length and sound would disagree.
    return { type: "clip.update", clipId, patch: { lengthBeats: audioWindowLengthBeats(audioState, 120), audioState } };
  };

/**
 * Each name completes the titles of the two tests that run through these. The later end still lies
 * within the sound, which lasts 10 seconds.
 */
const EDITS: [string, Edit][] = [
  ["moves it", () => ({ type: "clip.move", clipId, startBeat: 40 })],
  ["takes it to another track", () => ({ type: "clip.move", clipId, trackId: testId(5) })],
  ["makes it quieter", set({ gainDb: -6 })],
  ["turns it around", set({ reversed: true })],
  ["slips it", set({ sourceStartSeconds: 0.6 })],
  ["makes it end earlier", set({ sourceDurationSeconds: 3 })],
  ["makes it end later", set({ sourceDurationSeconds: 5 })],
  ["fades it out", set({ fadeOutSeconds: 0.5 })],
];

/** What sounds where, whatever the names. */
const soundsOf = ({ clips }: EngineProjectSnapshot) =>
  clips
    .map(({ trackId, startBeat, lengthBeats, audioState }) => ({ trackId, startBeat, lengthBeats, audioState }))
    .toSorted((one, other) => one.startBeat - other.startBeat);

it.each(EDITS)(
  "takes back the cut of a recording and what another device did to it, each by itself: it %s",
  (_, change) => {
    const stores = [openTestStore(), openTestStore()];
    const seed = testSnapshot({ tracks, clips: [take] }, { tempo: 120 });
    const edit = (device: SyncedDevice, made: Edit) =>
      device.edit([made(findClip(device.state.workingSnapshot, clipId)!)], "latest");
    const { service, devices } = connectDevices(stores, seed);
    const [changing, cutting] = devices as [SyncedDevice, SyncedDevice];
    // Brings the devices in step before it reads the service's snapshot, so the sounds are those
    // that the undo led to for everyone, not just on the device that undid.
    const undo = (device: SyncedDevice) => {
      const skipped = device.takeBack("undo");
      bringInStep(devices);
      return { skipped, sounds: soundsOf(service.snapshot) };
    };
    edit(changing, change);
    edit(cutting, cut);
    bringInStep(devices);
    // The take is 8 beats long from beat 8 and plays 4 seconds. Cut at beat 12, each half has 4
    // beats or 2 seconds, and the second one goes on at second 2 of the sound.
    const halves = [
      { startBeat: 8, lengthBeats: 4, audioState: { ...take.audioState, sourceDurationSeconds: 2 } },
      {
        startBeat: 12,
        lengthBeats: 4,
        audioState: { ...take.audioState, sourceStartSeconds: 2, sourceDurationSeconds: 2 },
      },
    ];
    // The change is undone while the cut still stands, so both halves have to lose it, also the
    // one that got its id only from the cut.
    expect(undo(changing)).toMatchObject({ skipped: 0, sounds: halves });
    expect(undo(cutting)).toEqual({ skipped: 0, sounds: soundsOf(seed) });
  },
);

it.each(EDITS)(
  "leads back to the recording as it was when two people undo at the same moment: one has cut it, the other %s",
  (_, change) => {
    // Runs once with either device first in bringInStep, as the result mustn't depend on whose
    // undo arrives first.
    for (const first of [0, 1]) {
      const seed = testSnapshot({ tracks, clips: [take] }, { tempo: 120 });
      const { service, devices } = connectDevices([openTestStore(), openTestStore()], seed);
      for (const [index, made] of [change, cut].entries()) {
        const device = devices[index]!;
        device.edit([made(findClip(device.state.workingSnapshot, clipId)!)], "latest");
      }
      bringInStep(devices);
      // Both undo before they hear of each other's undo, so each plans on a project in which the
      // other's edit still stands.
      expect(devices.map((device) => device.takeBack("undo"))).toEqual([0, 0]);
      bringInStep(first === 0 ? devices : devices.toReversed());
      expect(soundsOf(service.snapshot)).toEqual(soundsOf(seed));
      // An undo that was thrown away while syncing could still leave the right sounds, so dropped
      // operations are looked for as well.
      expect(devices.flatMap(({ news }) => news.flatMap(({ droppedOperations = [] }) => droppedOperations))).toEqual(
        [],
      );
    }
  },
);

it("plays the same part of a recording again when one person undoes a reversal and the other a trim at the same moment", () => {
  const devices = connectTwo(take);
  for (const [index, settings] of [{ reversed: true }, { sourceStartSeconds: 1, sourceDurationSeconds: 3 }].entries()) {
    devices[index]!.edit([set(settings)(findClip(devices[index]!.state.workingSnapshot, clipId)!)], "latest");
    // In step after each edit, the second device trims a recording that is already turned around,
    // and its patch carries the reversal along. Only the undos below happen at the same moment.
    bringInStep(devices);
  }
  for (const device of devices) expect(device.takeBack("undo")).toBe(0);
  bringInStep(devices);
  expect(soundsOf(devices[0].state.workingSnapshot)).toEqual(
    soundsOf({ ...devices[0].state.workingSnapshot, clips: [take] }),
  );
});

const written = testClip({ id: clipId, startBeat: 8, lengthBeats: 8, ravoscript: "N: C4 @1:1 → 8" });
const writeMore = { type: "clip.content.replace", clipId, ravoscript: "N: C4 @1:1 → 8\nN: E4 @2:2 → 1" } as const;

/**
 * Notes need a midi track and recordings an audio one, so the kind follows from whether the clip
 * has an asset.
 */
function connectTwo(clip: ClipRecord) {
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: clip.asset ? "audio" : "midi" })], clips: [clip] });
  return connectDevices([openTestStore(), openTestStore()], seed).devices as [SyncedDevice, SyncedDevice];
}

it.each([take, written])(
  "says so when a cut isn't undone since another person has moved the part that it cut off",
  (clip) => {
    const [cutting, moving] = connectTwo(clip);
    cutting.edit([cut(clip)], "latest");
    bringInStep([cutting, moving]);
    moving.edit([{ type: "clip.move", clipId: testId(12), startBeat: 40 }], "latest");
    bringInStep([cutting, moving]);
    // The end stays at beat 40, where the other person put it, and counts as the one thing left
    // out.
    expect(cutting.takeBack("undo")).toBe(1);
  },
);

it.each([take, written])("says so when only some of the parts are joined again", (clip) => {
  const [cutting, moving] = connectTwo(clip);
  const again = { type: "clip.split", clipId: testId(12), splitBeat: 14, createdClipId: testId(13) } as const;
  // Both cuts are one step, so one undo takes them back together. They leave parts at beats 8, 12
  // and 14, of 4, 2 and 2 beats.
  cutting.edit([cut(clip), again], "latest");
  bringInStep([cutting, moving]);
  moving.edit([{ type: "clip.move", clipId: testId(13), startBeat: 40 }], "latest");
  bringInStep([cutting, moving]);
  expect(cutting.takeBack("undo")).toBe(1);
  const places = cutting.state.workingSnapshot.clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]);
  // The first two parts are joined to 6 beats, from 8 to 14. The moved one keeps its 2 beats at
  // 40, so nothing sounds twice.
  expect(places).toEqual([
    [8, 6],
    [40, 2],
  ]);
});

it.each<[string, ProjectOperation]>([
  ["trims its end", { type: "clip.resize", clipId, lengthBeats: 6 }],
  ["cuts it, too, before that place", { type: "clip.split", clipId, splitBeat: 10, createdClipId: testId(13) }],
])(
  "leads back to the notes as they were when two people undo at the same moment: one has cut the clip, the other %s",
  (_, change) => {
    const verse = { ...written, ravoscript: "N: C4 @1:1 → 1\nN: A4 @2:3 → 1" };
    for (const first of [0, 1]) {
      const devices = connectTwo(verse);
      for (const [index, op] of [change, cut(verse)].entries()) devices[index]!.edit([op], "latest");
      bringInStep(devices);
      for (const device of devices) expect(device.takeBack("undo")).toBe(0);
      // Fails the test if a device that bringInStep hands over is in conflict: two undos at once
      // mustn't leave anyone a choice to make.
      const decide = ({ isInConflict }: SyncedDevice) => expect(isInConflict).toBe(false);
      bringInStep(first === 0 ? devices : devices.toReversed(), { decide });
      const { clips } = devices[0].state.workingSnapshot;
      expect(clips).toMatchObject([{ startBeat: 8, lengthBeats: 8, ravoscript: verse.ravoscript }]);
    }
  },
);

it.each([
  ["a recording", take],
  ["notes", written],
])("takes back a cut of %s that another device has cut before that place at the same time", (_, clip) => {
  const devices = connectTwo(clip);
  const [here, there] = devices;
  here.edit([cut(clip)], "latest");
  there.edit([{ type: "clip.split", clipId, splitBeat: 10, createdClipId: testId(13) }], "latest");
  bringInStep(devices);
  expect(here.takeBack("undo")).toBe(0);
  bringInStep(devices);
  const sounds = soundsOf(there.state.workingSnapshot);
  // Only the other device's cut at beat 10 is left. Behind it, everything up to 16 is one clip
  // again, although the cut at 12 was made on the whole clip.
  expect(sounds).toMatchObject([
    { startBeat: 8, lengthBeats: 2 },
    { startBeat: 10, lengthBeats: 6 },
  ]);
  // Beat 10 lies 2 beats or 1 second into the take, so 3 of its 4 seconds remain. Notes have no
  // audio state to compare.
  if (clip.asset) expect(sounds[1]!.audioState).toMatchObject({ sourceStartSeconds: 1, sourceDurationSeconds: 3 });
});

it.each([
  ["a recording", take],
  ["notes", written],
])("leaves the end of %s when its cut is undone after another device has deleted the front", (_, clip) => {
  const devices = connectTwo(clip);
  const [here, there] = devices;
  here.edit([cut(clip)], "latest");
  bringInStep(devices);
  there.edit([{ type: "clip.delete", clipId }], "latest");
  bringInStep(devices);
  expect(here.takeBack("undo")).toBe(1);
  bringInStep(devices);
  // The deleted front doesn't come back with the undo, and the end isn't stretched over its place.
  expect(soundsOf(there.state.workingSnapshot)).toMatchObject([{ startBeat: 12, lengthBeats: 4 }]);
});

it.each<[string, ClipRecord, ProjectOperation, object]>([
  ["a recording that they have moved", take, { type: "clip.move", clipId, startBeat: 40 }, { startBeat: 44 }],
  ["notes that they have moved", written, { type: "clip.move", clipId, startBeat: 40 }, { startBeat: 44 }],
  ["a recording that they have made quieter", take, set({ gainDb: -6 })(take), { audioState: { gainDb: -6 } }],
  ["notes that they have added to", written, writeMore, { ravoscript: writeMore.ravoscript }],
])("does a cut again on what others have made of the clip since it was undone: %s", (_, clip, change, expected) => {
  const devices = connectTwo(clip);
  const [here, there] = devices;
  here.edit([cut(clip)], "latest");
  // Undone before the devices are in step, so the other one changes a whole clip, and the redo
  // meets that change.
  here.takeBack("undo");
  bringInStep(devices);
  there.edit([change], "latest");
  bringInStep(devices);
  expect(here.takeBack("redo")).toBe(0);
  bringInStep(devices);
  const [front, end] = [clipId, testId(12)].map((id) => findClip(there.state.workingSnapshot, id)!);
  // The end has to carry the change too, though the cut was first made without it. For notes it
  // keeps the whole script, as a cut doesn't divide the text.
  expect(end).toMatchObject(expected);
  expect(end!.startBeat - front!.startBeat).toBe(4);
});

// The number is the length of the notes put in place: 4 beats for the front alone while the cut
// stands, 8 for the whole clip once it is undone.
it.each([
  ["undone", 4],
  ["done again", 8],
])(
  "leaves all as it is when a cut is %s after another device has put other notes in the clip's place",
  (when, beats) => {
    const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [written] }));
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    here.edit([cut(written)], "latest");
    if (when === "done again") here.takeBack("undo");
    bringInStep(devices);
    const { trackId, startBeat } = written;
    const clip = {
      id: testId(13),
      trackId,
      name: "Other",
      startBeat,
      lengthBeats: beats,
      ravoscript: "N: E4 @1:1 → 1",
    };
    there.edit(
      [
        { type: "clip.delete", clipId },
        { type: "clip.create", clip },
      ],
      "latest",
    );
    bringInStep(devices);
    const { clips } = there.state.workingSnapshot;
    expect(here.takeBack(when === "undone" ? "undo" : "redo")).toBe(1);
    bringInStep(devices);
    // Whole clips are compared here, ids included, so neither the deleted clip nor a part of it
    // may return under the new notes.
    expect(there.state.workingSnapshot.clips).toEqual(clips);
  },
);

it.each<[string, ClipRecord, ProjectOperation]>([
  ["recording", take, set({ gainDb: -6 })(take)],
  ["riff", written, writeMore],
])("takes back the cut of a %s that was pasted over one that another person had worked on", (_, clip, change) => {
  const devices = connectTwo(clip);
  const [here, there] = devices;
  there.edit([change], "latest");
  bringInStep(devices);
  const { version: _version, asset, audioState, ...rest } = clip;
  // Copied from the clip as it was before the other person's change, so it differs from the one it
  // replaces. Asset and audio state go in together or not at all, which leaves notes without
  // either key.
  const copy = { ...rest, id: testId(13), ...(asset && audioState && { asset, audioState }) };
  here.edit(
    [
      { type: "clip.delete", clipId },
      { type: "clip.create", clip: copy },
    ],
    "latest",
  );
  bringInStep(devices);
  const places = () => here.state.workingSnapshot.clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]);
  const pasted = places();
  here.edit([{ type: "clip.split", clipId: testId(13), splitBeat: 12, createdClipId: testId(14) }], "latest");
  bringInStep(devices);
  expect(here.takeBack("undo")).toBe(0);
  // Must give the pasted clip its full length again, without bringing back the one deleted beneath
  // it.
  expect(places()).toEqual(pasted);
});
