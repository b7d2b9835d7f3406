/*
 * Plays out edits of one recording on two devices that do not know of each other's work yet,
 * brings them in step, and compares which seconds of sound lie at which beats. An edit is a
 * function that takes a device, so a table row can list edits and a test can run them on either
 * side. Nearly all of them work on the same seeded clip, and the parts cut off it get fixed ids by
 * which later edits and checks find them. Many tests swap who goes first, as the outcome must not
 * hang on that, and many then undo and redo on one side. Expected rows read as first beat, last
 * beat, first second heard, last second heard.
 */
import {
  type AudioClipStateV1,
  buildAudioClipFadeOps,
  buildClearSpanOps,
  type ClipRecord,
  type ClipWindow,
  findClip,
  trimClipEndToBeat,
  trimClipStartToBeat,
} from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

// One device slips a recording within its clip, or turns it around, while another one cuts, trims or moves that. The clip has eight
// beats, and plays the seconds 1 to 5 of six.

const take = testAudioClip(1, { name: "Take", startBeat: 0, asset: testAsset(1, { durationSeconds: 6 }) });
/**
 * A second of sound stays unheard on either side, which leaves room to slip by half a second and
 * to draw the end out. At tempo 120 a second takes two beats, so beat b of the untouched clip
 * plays second 1 + b / 2: a cut at beat 2 falls on second 2, one at beat 6 on second 4.
 */
const clip: ClipRecord = { ...take, audioState: { ...take.audioState!, sourceStartSeconds: 1 } };
/**
 * Set beforehand, so that a test can name a part before it exists, and so that both devices can
 * cut the same clip without giving two parts one id.
 */
const [PIECE, FIRST, THEIRS, THEIR_LAST] = [testId(300), testId(301), testId(302), testId(303)];

/**
 * Both stores start from one seed, so whatever differs later comes from the edits of a test. Tests
 * take the pair apart as `[here, there]` or `[there, here]`, which decides whose changes come
 * first in `devices`.
 */
function connectTwo(clips = [clip]) {
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips }, { tempo: 120 });
  return connectDevices([openTestStore(), openTestStore()], seed).devices as [SyncedDevice, SyncedDevice];
}

/**
 * The result is open because some steps pass on what `edit` or `takeBack` returns, and nobody
 * reads it.
 */
type Step = (device: SyncedDevice) => unknown;

/**
 * `change` is given the seeded clip, not the one on the device: `slip` thus sets second 1.5 even
 * if it runs on a clip that was slipped before. It only reaches the clip with the first id, which
 * is the front part once there was a cut.
 */
const set =
  (change: (clip: ClipRecord) => Partial<AudioClipStateV1>): Step =>
  (device) => {
    // The rest of the state is taken from the device, so that settings it already knows of go into
    // the patch unchanged.
    const { audioState } = findClip(device.state.workingSnapshot, clip.id)!;
    const patch = { audioState: { ...audioState!, ...change(clip) } };
    device.edit([{ type: "clip.update", clipId: clip.id, patch }], "latest");
  };
const slip = set(({ audioState }) => ({ sourceStartSeconds: audioState!.sourceStartSeconds + 0.5 }));
const turn = set(({ audioState }) => ({ reversed: !audioState!.reversed }));

/**
 * Writes a trimmed window to the clip. The window brings its whole audio state along, so one that
 * was reckoned from the seed also carries the seed's start and direction; a device that knows of a
 * slip or a turn needs a window reckoned from its own clip.
 */
const show =
  ({ startBeat, lengthBeats, audioState }: ClipWindow): Step =>
  (device) => {
    // A start that did not change is left out, so that trimming the end does not count as placing
    // the clip as well.
    const place = startBeat === clip.startBeat ? {} : { startBeat };
    const patch = { ...place, lengthBeats, audioState: audioState! };
    device.edit([{ type: "clip.update", clipId: clip.id, patch }], "latest");
  };
/**
 * Reckoned from the seed: leaves beats 2 to 8 with the seconds 2 to 5. For a device that has not
 * heard of any other change.
 */
const trimFront = show(trimClipStartToBeat(clip, 2, 120, { minimumLengthBeats: 1 }));
/**
 * Reckons from the clip as the device has it now. After a slip, beats 2 to 8 play 2.5 to 5.5;
 * after a turn, the front that goes is second 5 down to 4, and 4 down to 1 stays.
 */
const trimSlippedFront: Step = (device) => {
  const slipped = findClip(device.state.workingSnapshot, clip.id)!;
  show(trimClipStartToBeat(slipped, 2, 120, { minimumLengthBeats: 1 }))(device);
};
/**
 * The same for the end: of a turned clip this takes off the seconds 2 down to 1, not 4 to 5.
 */
const trimSlippedEnd: Step = (device) => {
  const slipped = findClip(device.state.workingSnapshot, clip.id)!;
  show(trimClipEndToBeat(slipped, 6, 120, { minimumLengthBeats: 1 }))(device);
};
/**
 * Leaves beats 0 to 6 with the seconds 1 to 4.
 */
const trimEnd = show(trimClipEndToBeat(clip, 6, 120, { minimumLengthBeats: 1 }));
/**
 * Ten beats take five seconds, 1 to 6, which is all the sound there is from the seeded start on.
 * Any slip forward therefore leaves too little for them.
 */
const drawOut = show(trimClipEndToBeat(clip, 10, 120, { minimumLengthBeats: 1 }));
/**
 * `splitBeat` counts on the timeline, not from the start of the clip. The left part keeps its id
 * and the right one gets `createdClipId`, so to cut a part once more, its id is passed as
 * `clipId`.
 */
const cutAt =
  (splitBeat: number, createdClipId = PIECE, clipId = clip.id): Step =>
  (device) => {
    // Each device counts its own parts, so that both give the same names.
    const rightClipName = `Take ${device.state.workingSnapshot.clips.length + 1}`;
    device.edit([{ type: "clip.split", clipId, splitBeat, createdClipId, rightClipName }], "latest");
  };
/**
 * Leaves beats 0 to 2 with the seconds 1 to 2, and PIECE at beats 2 to 8 with the seconds 2 to 5.
 */
const cut = cutAt(2);
/**
 * Takes an id, unlike `set`, and so can write to a part that was cut off. The patch holds the
 * part's whole audio state, its window included, which is what makes it hard to join with a trim
 * or slip from elsewhere.
 */
const fadeIn =
  (clipId: string): Step =>
  (device) => {
    const { audioState } = findClip(device.state.workingSnapshot, clipId)!;
    const patch = { audioState: { ...audioState!, fadeInSeconds: 0.25 } };
    device.edit([{ type: "clip.update", clipId, patch }], "latest");
  };
/** Plays the seconds 1 to 5, too, behind the first. */
const next: ClipRecord = { ...clip, id: testId(310), name: "Next", startBeat: 8 };
/**
 * Sets it on the first clip, whatever is left of that; `crossfadeFrom` sets it on a given part,
 * towards `next`.
 */
const crossfadeTo = (nextClipId: string) => set(() => ({ crossfadeToNext: { nextClipId, durationSeconds: 1 } }));
const crossfadeFrom =
  (clipId: string): Step =>
  (device) => {
    const { audioState } = findClip(device.state.workingSnapshot, clipId)!;
    const crossfadeToNext = { nextClipId: next.id, durationSeconds: 1 };
    device.edit(
      [{ type: "clip.update", clipId, patch: { audioState: { ...audioState!, crossfadeToNext } } }],
      "latest",
    );
  };
/**
 * Lays a new clip of two beats over the recording. Room is made first and the clip created after,
 * all in one edit, so one undo brings the recording back whole. At beat 2 this leaves the front at
 * 0 to 2 and PIECE at 4 to 8, with the seconds 3 to 5. Every new part would be named PIECE, so a
 * span may split one clip at most.
 */
const coverAt =
  (startBeat: number): Step =>
  (device) => {
    const span = { trackId: clip.trackId, startBeat, lengthBeats: 2 };
    const options = { tempo: 120, normalize: String, createClipId: () => PIECE };
    const { version, ...over } = { ...clip, ...span, id: THEIRS, name: "Over", asset: clip.asset! };
    // One second is what the two beats of the span take at tempo 120.
    const audioState = { ...clip.audioState!, sourceDurationSeconds: 1 };
    const ops = buildClearSpanOps(device.state.workingSnapshot.clips, span, options);
    device.edit([...ops, { type: "clip.create", clip: { ...over, audioState } }], "latest");
  };
const cover = coverAt(2);
/**
 * Turns first, so the cut goes through sound that already runs backwards: 5 down to 4 before it, 4
 * down to 1 behind it.
 */
const turnAndCut: Step = (device) => {
  turn(device);
  cut(device);
};
/**
 * Ends where `turn` does, but by way of an undo and a redo, which must merge with the other
 * device's work just as the first edit would.
 */
const turnAgain: Step = (device) => {
  turn(device);
  device.takeBack("undo");
  device.takeBack("redo");
};
/**
 * Takes the last beat, half a second, off the cut-off end. PIECE must be there already and reach
 * beyond beat 7. Its start stays, so the patch does not name it.
 */
const trimPieceEnd: Step = (device) => {
  const piece = findClip(device.state.workingSnapshot, PIECE)!;
  const { lengthBeats, audioState } = trimClipEndToBeat(piece, 7, 120, { minimumLengthBeats: 1 })!;
  device.edit([{ type: "clip.update", clipId: PIECE, patch: { lengthBeats, audioState: audioState! } }], "latest");
};
/**
 * Reads the front from the device, since it was cut before and may have been turned: there beat 1
 * is half a second in, from whichever side it plays.
 */
const trimFrontEnd: Step = (device) => {
  const front = findClip(device.state.workingSnapshot, clip.id)!;
  show(trimClipEndToBeat(front, 1, 120, { minimumLengthBeats: 1 }))(device);
};
const deletePiece: Step = (device) => device.edit([{ type: "clip.delete", clipId: PIECE }], "latest");
const deleteFront: Step = (device) => device.edit([{ type: "clip.delete", clipId: clip.id }], "latest");
const movePiece: Step = (device) =>
  device.edit([{ type: "clip.update", clipId: PIECE, patch: { startBeat: 20 } }], "latest");
/**
 * Two edits, and so two steps to undo: the move first, then the cut.
 */
const cutAndMove: Step = (device) => {
  cut(device);
  movePiece(device);
};

/** The beats that each part takes, and the seconds that it plays there. */
const partsOf = ({ state }: SyncedDevice) =>
  state.workingSnapshot.clips.map(({ startBeat, lengthBeats, audioState }) => {
    // The start is the lower second, also in a reversed clip, so the pair is swapped there to give
    // the order in which it is heard: `[2, 8, 4, 1]` begins at second 4 and runs back to 1.
    const { sourceStartSeconds: start, sourceDurationSeconds, reversed } = audioState!;
    const seconds = [start, start + sourceDurationSeconds];
    return [startBeat, startBeat + lengthBeats, ...(reversed ? seconds.reverse() : seconds)];
  });

// Undoing a turn mirrors the parts within the whole clip, not each within itself. Turned and then
// cut, the front plays 5 to 4 and the end 4 to 1; with the turn undone, they play 1 to 2 and 2 to
// 5, as if the cut had gone through the unturned clip. Similarly, undoing a slip takes half a
// second off the start of both parts.
it.each<[string, Step, Step, number[][]]>([
  ["slipped, and cut since", slip, cut, [[0, 2, 1, 2], [2, 8, 2, 5]]], // biome-ignore format: a row
  ["slipped, and its front was trimmed since", slip, trimSlippedFront, [[2, 8, 2, 5]]],
  ["slipped, and turned around and cut since", slip, turnAndCut, [[0, 2, 5, 4], [2, 8, 4, 1]]], // biome-ignore format: a row
  ["turned around, and cut since", turn, cut, [[0, 2, 1, 2], [2, 8, 2, 5]]], // biome-ignore format: a row
  ["turned around, and cut since, and its end was moved", turn, cutAndMove, [[0, 2, 1, 2], [20, 26, 2, 5]]], // biome-ignore format: a row
  ["turned around, and its front was trimmed since", turn, trimSlippedFront, [[2, 8, 2, 5]]],
])(
  "undoes it in all of a recording that was %s by another device, which can undo its part",
  (_, mine, theirs, expected) => {
    const devices = connectTwo();
    const [here, there] = devices;
    mine(here);
    bringInStep(devices);
    theirs(there);
    bringInStep(devices);
    const both = partsOf(here);
    expect(here.takeBack("undo")).toBe(0);
    expect(partsOf(here)).toEqual(expected);
    here.takeBack("redo");
    expect(partsOf(here)).toEqual(both);
    // Leaves the first device's change undone before the other one starts to undo, so that what it
    // joins again is neither slipped nor turned.
    here.takeBack("undo");
    bringInStep(devices);
    // Some rows made two edits there, so it goes on until nothing is left to undo. The cut must
    // join up again although its parts changed after it was made.
    while (there.nextStep("undo")) expect(there.takeBack("undo")).toBe(0);
    expect(partsOf(there)).toEqual([[0, 8, 1, 5]]);
  },
);

// Here neither knows of the other's edit, so a turn applies to what the cut left: the front plays
// 2 to 1 and the end 5 to 2, unlike a clip that was turned before it was cut. A trim likewise
// keeps the sound it was made for: without its front, the turned clip plays 5 to 2. Drawn out to
// ten beats but slipped to second 1.5, it has 4.5 seconds left and ends at beat 9.
it.each<[string, Step, readonly Step[], number[][]]>([
  ["slips it, and the other trims its front", slip, [trimFront], [[2, 8, 2.5, 5.5]]],
  ["slips it, and the other trims its end", slip, [trimEnd], [[0, 6, 1.5, 4.5]]],
  ["slips it, and the other draws it out to where it has no more sound", slip, [drawOut], [[0, 9, 1.5, 6]]],
  ["slips it, and the other cuts it", slip, [cut], [[0, 2, 1.5, 2.5], [2, 8, 2.5, 5.5]]], // biome-ignore format: a row
  ["slips it, and the other cuts it and moves the end", slip, [cut, movePiece], [[0, 2, 1.5, 2.5], [20, 26, 2.5, 5.5]]], // biome-ignore format: a row
  ["slips it, and the other turns it around", slip, [turn], [[0, 8, 5.5, 1.5]]],
  ["turns it around, and the other trims its front", turn, [trimFront], [[2, 8, 5, 2]]],
  ["turns it around, undoes and redoes that, and the other trims its front", turnAgain, [trimFront], [[2, 8, 5, 2]]],
  ["turns it around, and the other trims its end", turn, [trimEnd], [[0, 6, 4, 1]]],
  ["turns it around, and the other cuts it", turn, [cut], [[0, 2, 2, 1], [2, 8, 5, 2]]], // biome-ignore format: a row
  ["turns it around, and the other cuts its end off", turn, [cut, deletePiece], [[0, 2, 2, 1]]],
])("does both to a recording, whoever is first, when one device %s", (_, one, other, expected) => {
  // The devices stay in the same order while the edits swap sides, so each edit is once the
  // earlier and once the later one.
  for (const isFirst of [true, false]) {
    const devices = connectTwo();
    const [first, second] = devices;
    one(isFirst ? first : second);
    for (const step of other) step(isFirst ? second : first);
    // Both edits can be kept in full, so nobody may be asked to choose between them.
    bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
    for (const device of devices) expect(partsOf(device)).toEqual(expected);
  }
});

// One edit sets three things that a cut shares out differently: both parts get the level, the
// front keeps the fade-in and the end gets the fade-out. The undo has to find each of them where
// it went, PIECE included, although the edit only ever named the first clip.
it("takes back all that one edit has set of a recording that another device has cut since", () => {
  const devices = connectTwo();
  const [here, there] = devices;
  const settings = ({ state }: SyncedDevice) =>
    state.workingSnapshot.clips.map(({ audioState }) => {
      const { gainDb, fadeInSeconds, fadeOutSeconds } = audioState!;
      return [gainDb, fadeInSeconds, fadeOutSeconds];
    });
  set(() => ({ gainDb: -6, fadeInSeconds: 0.5, fadeOutSeconds: 1 }))(here);
  bringInStep(devices);
  cut(there);
  bringInStep(devices);
  expect(settings(here)).toEqual([[-6, 0.5, 0], [-6, 0, 1]]); // biome-ignore format: a row
  expect(here.takeBack("undo")).toBe(0);
  expect(settings(here)).toEqual([[0, 0, 0], [0, 0, 0]]); // biome-ignore format: a row
});

// The fade is meant for the edge at beat 8, which belongs to PIECE after the cut. Left on the id
// it was set for, it would sound at beat 2, in the middle of the recording.
it("fades a recording out at its end, which another device has cut off meanwhile, and takes that back there", () => {
  const fade = set(() => ({ fadeOutSeconds: 1 }));
  const fades = ({ state }: SyncedDevice) =>
    state.workingSnapshot.clips.map(({ audioState }) => audioState!.fadeOutSeconds);
  for (const isFirst of [true, false]) {
    const devices = connectTwo();
    const [here, there] = devices;
    fade(here);
    cut(there);
    // In the other order PIECE has been trimmed to beat 7 as well, and the fade must still reach
    // its end.
    if (!isFirst) trimPieceEnd(there);
    bringInStep(isFirst ? devices : [there, here]);
    bringInStep(devices);
    for (const device of devices) expect(fades(device)).toEqual([0, 1]);
    expect(here.takeBack("undo")).toBe(0);
    expect(fades(here)).toEqual([0, 0]);
    here.takeBack("redo");
    bringInStep(devices);
    for (const device of devices) expect(fades(device)).toEqual([0, 1]);
  }
});

// The expected pair tells where the front and PIECE fade over to. Only the part that touches
// `next` may lead there, so the front ends up with nothing, or with the crossfade into PIECE that
// the other device gave it.
it.each<[string, readonly Step[], (string | undefined)[]]>([
  ["cut the first", [cut], [undefined, next.id]],
  ["cut the first, and crossfaded there", [cut, crossfadeTo(PIECE)], [PIECE, next.id]],
  ["put something over the first one's middle", [cover], [undefined, next.id]],
])("crossfades two recordings of which another device has meanwhile %s", (_, theirs, expected) => {
  for (const isFirst of [true, false]) {
    const devices = connectTwo([clip, next]);
    const [here, there] = devices;
    crossfadeTo(next.id)(here);
    for (const step of theirs) step(there);
    bringInStep(isFirst ? devices : [there, here]);
    bringInStep(devices);
    const crossfades = ({ state }: SyncedDevice) =>
      [clip.id, PIECE].map((id) => findClip(state.workingSnapshot, id)?.audioState?.crossfadeToNext?.nextClipId);
    for (const device of devices) expect(crossfades(device)).toEqual(expected);
  }
});

// The sound settings have to pass two cuts: at beat 2 into THEIRS, and from there at beat 4 into
// THEIR_LAST. The last part was also faded in by its own device, so its audio state was written
// with the old level and without a crossfade, and that must not win over the new ones.
it("keeps a recording's level and crossfade in the end that another device has meanwhile cut off it and faded in", () => {
  const settings = { gainDb: -6, crossfadeToNext: { nextClipId: next.id, durationSeconds: 1 } };
  for (const isFirst of [true, false]) {
    const devices = connectTwo([clip, next]);
    const [here, there] = devices;
    set(() => settings)(here);
    for (const step of [cutAt(2, THEIRS), cutAt(4, THEIR_LAST, THEIRS), fadeIn(THEIR_LAST)]) step(there);
    bringInStep(isFirst ? devices : [there, here]);
    bringInStep(devices);
    for (const { state } of devices) {
      const end = findClip(state.workingSnapshot, THEIR_LAST)?.audioState;
      expect(end).toMatchObject({ ...settings, fadeInSeconds: 0.25 });
    }
  }
});

// Trimming to beat 6 falls within PIECE, which the covering left at beats 4 to 8. The fade-in then
// wrote PIECE's state with its full two seconds; the trim must hold all the same, and leave beats
// 4 to 6 with the seconds 3 to 4.
it("leaves a recording's end trimmed that another device has covered the middle of meanwhile, and faded what follows in", () => {
  for (const isFirst of [true, false]) {
    const devices = connectTwo();
    const [here, there] = devices;
    trimEnd(here);
    for (const step of [cover, fadeIn(PIECE)]) step(there);
    bringInStep(isFirst ? devices : [there, here]);
    bringInStep(devices);
    for (const device of devices) expect(partsOf(device)).toContainEqual([4, 6, 3, 4]);
  }
});

/**
 * Moves by an update of the start, whereas `move` further down uses the operation made for it.
 */
const moveTo =
  (startBeat: number): Step =>
  (device) =>
    device.edit([{ type: "clip.update", clipId: clip.id, patch: { startBeat } }], "latest");

// Once the recording lies at 50, the covering clip at beat 2 hides nothing of it, so the front
// takes its middle back and reaches from 50 to 54. If the front was deleted, PIECE takes the
// middle instead and starts at 52. Both parts have to go along with the move, though it only named
// the first clip.
it.each<[string, readonly Step[], Step, number[][]]>([
  ["faded what follows in", [moveTo(30), moveTo(50)], fadeIn(PIECE), [[50, 54, 1, 3], [54, 58, 3, 5]]], // biome-ignore format: a row
  ["deleted what is before", [moveTo(50)], deleteFront, [[52, 58, 2, 5]]],
  ["faded in what was trimmed as well", [trimEnd, moveTo(30), moveTo(50)], fadeIn(PIECE), [[50, 54, 1, 3], [54, 56, 3, 4]]], // biome-ignore format: a row
])(
  "leaves a recording where it was moved when another device has covered its middle, and %s",
  (_, mine, step, expected) => {
    const devices = connectTwo();
    const [here, there] = devices;
    for (const each of [cover, step]) each(there);
    // Sends the moves one at a time, so the other device has to carry its own edits over 30 and
    // then on to 50.
    for (const each of mine) {
      each(here);
      here.send();
      there.catchUp();
    }
    bringInStep(devices);
    // The clip laid over the middle stays at beat 2 and is no part of the recording, so it is left
    // out.
    for (const device of devices) expect(partsOf(device).filter(([start]) => start !== 2)).toEqual(expected);
  },
);

// The crossfade belongs to the edge before `next`, not to an id: it is set on PIECE, passes to the
// first clip when the cut is undone, and returns to PIECE with the redo. Each step names the one
// clip that should have it afterwards.
it.each<[string, Step]>([
  ["else", () => undefined],
  ["but its level", set(() => ({ gainDb: -3 }))],
])(
  "keeps a crossfade at a recording's end, of which others had changed nothing %s, when the cut before is undone",
  (_, first) => {
    const devices = connectTwo([clip, next]);
    const [here, there] = devices;
    const steps: (readonly [SyncedDevice, Step, string | undefined])[] = [
      [there, first, undefined],
      [here, cut, undefined],
      [there, crossfadeFrom(PIECE), PIECE],
      [here, (device) => device.takeBack("undo"), clip.id],
      [here, (device) => device.takeBack("redo"), PIECE],
      [here, (device) => device.takeBack("undo"), clip.id],
    ];
    for (const [device, step, joinedId] of steps) {
      step(device);
      bringInStep(devices);
      const joined = here.state.workingSnapshot.clips.filter(({ audioState }) => audioState?.crossfadeToNext);
      expect(joined.map(({ id }) => id)).toEqual(joinedId ? [joinedId] : []);
    }
  },
);

// The crossfade is there from the start, at half a second, and the other device makes it a second
// long or removes it after the first edit. Undoing that edit must not restore the old length, nor
// bring back a crossfade that is gone.
it.each<[string, Step]>([
  ["its level", set(() => ({ gainDb: -3 }))],
  ["a cut", cut],
])("leaves a crossfade as others have changed it when %s is undone", (_, first) => {
  for (const changed of [1, undefined]) {
    const crossfadeToNext = { nextClipId: next.id, durationSeconds: 0.5 };
    const devices = connectTwo([{ ...clip, audioState: { ...clip.audioState!, crossfadeToNext } }, next]);
    const [here, there] = devices;
    const crossfades = () =>
      here.state.workingSnapshot.clips.flatMap(({ audioState }) => audioState?.crossfadeToNext?.durationSeconds ?? []);
    // Looks for whichever clip has the crossfade, as after a cut that is PIECE and otherwise the
    // first clip.
    const change: Step = (device) => {
      const { id, audioState } = device.state.workingSnapshot.clips.find((each) => each.audioState?.crossfadeToNext)!;
      // The key is taken out and only put back for a new length: spreading `undefined` adds
      // nothing, so in the second round the patch has no crossfade at all.
      const { crossfadeToNext: _, ...state } = audioState!;
      const longer = changed && { crossfadeToNext: { ...crossfadeToNext, durationSeconds: changed } };
      device.edit([{ type: "clip.update", clipId: id, patch: { audioState: { ...state, ...longer } } }], "latest");
    };
    first(here);
    bringInStep(devices);
    change(there);
    bringInStep(devices);
    for (const direction of ["undo", "redo"] as const) {
      expect(here.takeBack(direction)).toBe(0);
      expect(crossfades()).toEqual(changed ? [changed] : []);
    }
  }
});

// The first device has undone the covering, but the other still sees PIECE and sets something on
// it. Its change must show on the whole clip, which has that end again, and go back to PIECE when
// the covering is redone.
it.each<[string, Partial<AudioClipStateV1>]>([
  ["crossfade", { crossfadeToNext: { nextClipId: next.id, durationSeconds: 1 } }],
  ["fade-out", { fadeOutSeconds: 0.5 }],
])("keeps the %s of a recording's end that others set while what covers its middle is undone", (_, change) => {
  const devices = connectTwo([clip, next]);
  const [here, there] = devices;
  cover(here);
  bringInStep(devices);
  here.takeBack("undo");
  const { audioState } = findClip(there.state.workingSnapshot, PIECE)!;
  there.edit([{ type: "clip.update", clipId: PIECE, patch: { audioState: { ...audioState!, ...change } } }], "latest");
  bringInStep([there, here]);
  // Looks before it steps: the first round sees the covering undone, the second sees it redone.
  for (const direction of ["redo", "undo"] as const) {
    for (const { state } of devices) {
      // Found by where it ends, since the id changes: the first clip while the covering is undone,
      // PIECE while it is there.
      const end = state.workingSnapshot.clips.find((each) => each.startBeat + each.lengthBeats === next.startBeat);
      expect(end?.audioState).toMatchObject(change);
    }
    here.takeBack(direction);
    bringInStep(devices);
  }
});

/** Drags the next one over its end. */
const coverWithNext: Step = (device) => {
  // The span is as long as `next` and begins where that is going. `next` itself is excluded from
  // the clearing, or it would be trimmed by its own new place, of which it already takes beats 8
  // to 14.
  const span = { trackId: clip.trackId, startBeat: 6, lengthBeats: next.lengthBeats };
  const options = { tempo: 120, normalize: String, createClipId: () => PIECE, excludeClipId: next.id };
  const ops = buildClearSpanOps(device.state.workingSnapshot.clips, span, options);
  device.edit([...ops, { type: "clip.update", clipId: next.id, patch: { startBeat: 6 } }], "latest");
};

// The other device fades an edge that only exists through the change, such as beat 2 after a cut.
// With the change undone that edge is gone, and the outer edges must have their own fades of one
// second again, not the 0.5 or 0.8 set at the inner one.
it.each<[string, Step, "fadeInSeconds" | "fadeOutSeconds"]>([
  ["cut", cut, "fadeOutSeconds"],
  ["what covers its middle", cover, "fadeOutSeconds"],
  ["what covers its end", coverAt(6), "fadeOutSeconds"],
  ["the next one's move over its end", coverWithNext, "fadeOutSeconds"],
  ["what covers its start", coverAt(0), "fadeInSeconds"],
])("fades no other edge of a recording when %s is undone that others have faded beside", (_, change, fade) => {
  // The undoing device either knows of the fades beforehand, or they cross with its undo, which
  // then comes in before or after them.
  for (const order of ["known", "undone first", "faded first"]) {
    const own = { fadeInSeconds: 1, fadeOutSeconds: 1 };
    const devices = connectTwo([{ ...clip, audioState: { ...clip.audioState!, ...own } }, next]);
    const [here, there] = devices;
    change(here);
    bringInStep(devices);
    for (const seconds of [0.5, 0.8]) {
      const rest = findClip(there.state.workingSnapshot, clip.id)!;
      there.edit(buildAudioClipFadeOps(rest, { [fade]: seconds }, 120), "latest");
    }
    if (order === "known") bringInStep(devices);
    here.takeBack("undo");
    bringInStep(order === "undone first" ? devices : devices.toReversed());
    bringInStep(devices);
    for (const { state } of devices) {
      expect(findClip(state.workingSnapshot, clip.id), order).toMatchObject({ lengthBeats: 8, audioState: own });
    }
  }
});

// Here the end that was faded at beat 8 and the one drawn out to beat 10 are the same edge of the
// same clip, so the fade moves out with it. `next` has to be deleted first, as it lies on the
// beats that are drawn over.
it("fades a recording out that others have drawn out where they deleted the next one", () => {
  const devices = connectTwo([clip, next]);
  const [here, there] = devices;
  here.edit([{ type: "clip.delete", clipId: next.id }], "latest");
  drawOut(here);
  there.edit(buildAudioClipFadeOps(clip, { fadeOutSeconds: 0.5 }, 120), "latest");
  bringInStep([here]);
  bringInStep(devices);
  for (const { state } of devices) {
    expect(state.workingSnapshot.clips).toMatchObject([{ lengthBeats: 10, audioState: { fadeOutSeconds: 0.5 } }]);
  }
});

// With the cut undone there is no PIECE left, and a fade-in at beat 20 has no matching edge in the
// joined clip. The device that made it is told that one operation was dropped.
it("tells who has faded, apart, a recording's moved end that its cut is undone", () => {
  const devices = connectTwo();
  const [here, there] = devices;
  cutAndMove(here);
  bringInStep(devices);
  fadeIn(PIECE)(there);
  // Twice, as `cutAndMove` made two edits; each undo comes in by itself.
  for (let undone = 0; undone < 2; undone++) {
    here.takeBack("undo");
    bringInStep([here]);
  }
  bringInStep(devices);
  expect(partsOf(there)).toEqual([[0, 8, 1, 5]]);
  expect(there.news).toContainEqual(expect.objectContaining({ droppedOperations: [expect.anything()] }));
});

// A cut stays with the sound it was made at. Turned and cut by the others, the end plays 4 to 1 at
// beats 2 to 8; the own cut at second 2 then splits that into 2 to 1 and 4 to 2, and with the
// front's 5 to 4 every second is heard once. Where both cut at the same sound and one deletes its
// end, the other's end goes too, or the deleted sound would still be heard from there.
it.each<[string, readonly Step[], readonly Step[], number[][]]>([
  ["cuts what they have slipped, and trims the end", [slip], [cutAt(0.5), trimPieceEnd], [[0, 0.5, 1.5, 1.75], [0.5, 7, 1.75, 5]]], // biome-ignore format: a row
  ["cuts what they have slipped and cut there, and deletes the end", [slip, cutAt(2, THEIRS)], [cut, deletePiece], [[0, 2, 1.5, 2.5]]], // biome-ignore format: a row
  ["cuts what they have slipped where it heard what begins their end", [slip, cutAt(2, THEIRS)], [cutAt(3), deletePiece], [[0, 2, 1.5, 2.5], [2, 3, 2.5, 3]]], // biome-ignore format: a row
  ["cuts what they have slipped twice as they did, and deletes the end", [slip, cutAt(2, THEIRS), cutAt(3, THEIR_LAST, THEIRS)], [cutAt(2, FIRST), cutAt(3, PIECE, FIRST), deletePiece], [[0, 2, 1.5, 2.5], [2, 3, 2.5, 3]]], // biome-ignore format: a row
  ["slips it, cuts it as they did, and deletes the end", [cutAt(2, THEIRS)], [slip, cut, deletePiece], [[0, 2, 1.5, 2.5]]], // biome-ignore format: a row
  ["slips it, cuts off what they have trimmed off, and trims the end", [trimFront], [slip, cut, trimPieceEnd], [[2, 7, 2.5, 5]]], // biome-ignore format: a row
  ["cuts what they have turned around and cut", [turn, cutAt(2, THEIRS)], [cut], [[0, 2, 5, 4], [2, 4, 2, 1], [4, 8, 4, 2]]], // biome-ignore format: a row
  ["cuts what they have turned around and cut, and trims the end of the front", [turn, cutAt(4, THEIRS)], [cut, trimFrontEnd], [[0, 4, 5, 3], [4, 5, 1.5, 1], [6, 8, 3, 2]]], // biome-ignore format: a row
  ["turns around what they have cut, and trims its front", [cutAt(2, THEIRS)], [turn, trimSlippedFront], [[0, 2, 2, 1], [4, 8, 4, 2]]], // biome-ignore format: a row
  ["turns around what they have cut, cuts it elsewhere, and deletes the front", [cutAt(4, THEIRS)], [turn, cut, deleteFront], [[0, 4, 3, 1], [6, 8, 4, 3]]], // biome-ignore format: a row
  ["turns around what they have cut, cuts it elsewhere, and deletes the end", [cutAt(4, THEIRS)], [turn, cut, deletePiece], [[4, 6, 5, 4]]], // biome-ignore format: a row
  ["turns it around, cuts off what they have trimmed off, and trims the end", [trimEnd], [turn, cut, trimPieceEnd], [[0, 5, 4, 1.5]]], // biome-ignore format: a row
])(
  "lets a recording sound once, after all that others have done with it, when one device %s",
  (_, theirs, mine, expected) => {
    const devices = connectTwo();
    const [there, here] = devices;
    for (const step of theirs) step(there);
    // Their edits come in first, so the device that is checked has to fit its own onto them.
    bringInStep([there]);
    for (const step of mine) step(here);
    bringInStep(devices);
    expect(partsOf(here)).toEqual(expected);
  },
);

// `atOnce` is done without knowing of the turn, `since` with it in view. Undoing the turn leaves
// the other's work alone: a front slipped since stays at 1.5 to 2.5, and a clip trimmed to 1 to 4
// is mirrored within those three seconds, so its parts play 1 to 2 and 2 to 4.
it.each<[string, readonly Step[], readonly Step[], number[][]]>([
  ["cuts it and moves the end", [cut, movePiece], [], [[0, 2, 1, 2], [20, 26, 2, 5]]], // biome-ignore format: a row
  ["cuts it, and slips the front since", [cut], [slip], [[0, 2, 1.5, 2.5], [2, 8, 2, 5]]], // biome-ignore format: a row
  ["trims it, and cuts it since", [trimEnd], [cut], [[0, 2, 1, 2], [2, 6, 2, 4]]], // biome-ignore format: a row
])(
  "takes the reversal of a recording back in all that is left of it when the other device %s",
  (_, atOnce, since, expected) => {
    for (const isFirst of [true, false]) {
      const devices = connectTwo();
      const [here, there] = devices;
      turn(here);
      for (const step of atOnce) step(there);
      bringInStep(isFirst ? devices : devices.toReversed());
      for (const step of since) step(there);
      bringInStep(devices);
      expect(here.takeBack("undo")).toBe(0);
      expect(partsOf(here)).toEqual(expected);
      here.takeBack("redo");
      here.takeBack("undo");
      expect(partsOf(here)).toEqual(expected);
    }
  },
);

// The turn only concerned the front, so the redo must not spread it over the whole clip that was
// there in between. The redone cut keeps to its sound: after the slip, second 2 is heard at beat
// 1, so the front is just one beat long and plays 2 to 1.5.
it.each<[string, Step, number[][]]>([
  ["", () => {}, [[0, 2, 2, 1], [2, 8, 2, 5]]], // biome-ignore format: a row
  [", and another device has slipped the recording", slip, [[0, 1, 2, 1.5], [1, 8, 2, 5.5]]], // biome-ignore format: a row
])(
  "turns only the part around again that was, when its cut is undone and done again before%s",
  (_, theirs, expected) => {
    const devices = connectTwo();
    const [here, there] = devices;
    cut(here);
    turn(here);
    for (let step = 0; step < 2; step++) here.takeBack("undo");
    bringInStep(devices);
    theirs(there);
    bringInStep(devices);
    for (let step = 0; step < 2; step++) here.takeBack("redo");
    expect(partsOf(here)).toEqual(expected);
  },
);

const turnBack = set(() => ({ reversed: false }));
/**
 * Leaves the same beats and seconds as the front of `cut`, but with no second part that holds the
 * rest.
 */
const trimToFirst = show(trimClipEndToBeat(clip, 2, 120, { minimumLengthBeats: 1 }));
/**
 * Two operations in one edit, so a single undo must take back both the turn and the slip.
 */
const turnAndSlipFront: Step = (device) => {
  const { audioState } = findClip(device.state.workingSnapshot, clip.id)!;
  const settings = [{ reversed: true }, { reversed: true, sourceStartSeconds: 2 }];
  // Both patches build on the state from before the edit, so the second has to repeat the turn, or
  // it would set the old direction again.
  const ops = settings.map((change) => {
    const patch = { audioState: { ...audioState!, ...change } };
    return { type: "clip.update", clipId: clip.id, patch } as const;
  });
  device.edit(ops, "latest");
};
const undo: Step = (device) => device.takeBack("undo");
const redo: Step = (device) => device.takeBack("redo");

// In each row the undos take back every change of direction, so no part may still run backwards.
// In the first row the cut itself is not undone, and both parts stay; in the others the whole clip
// is back.
it.each<[string, readonly (readonly [device: 0 | 1, step: Step])[], readonly (0 | 1)[], number[][]]>([
  ["turns it around, and the other cuts it and turns a part back", [[0, turn], [1, cut], [1, turnBack]], [0, 1], [[0, 2, 1, 2], [2, 8, 2, 5]]], // biome-ignore format: a row
  ["trims it, and the other turns it around and back", [[0, trimToFirst], [1, turn], [1, turnBack]], [0, 1, 1], [[0, 8, 1, 5]]], // biome-ignore format: a row
  ["turns it around, and the other cuts it and deletes the end", [[0, turn], [1, cut], [1, deletePiece]], [0, 1, 1], [[0, 8, 1, 5]]], // biome-ignore format: a row
  ["turns it around, and the other cuts it and deletes the front", [[0, turn], [1, cut], [1, deleteFront]], [0, 1, 1], [[0, 8, 1, 5]]], // biome-ignore format: a row
  ["turns the front around and slips it, from which the other has cut and deleted the end", [[1, cut], [1, deletePiece], [0, turnAndSlipFront]], [1, 0, 1], [[0, 8, 1, 5]]], // biome-ignore format: a row
  ["turns it around again after the other has got its end back", [[0, turn], [1, cut], [1, deletePiece], [0, undo], [1, undo], [0, redo]], [0, 1], [[0, 8, 1, 5]]], // biome-ignore format: a row
])("lets a recording play its own sound again when one device %s, and both undo that", (_, steps, undos, expected) => {
  const devices = connectTwo();
  // The undos are run like further steps, so the devices are in step again after each of them too.
  for (const [index, step] of [...steps, ...undos.map((index) => [index, undo] as const)]) {
    step(devices[index]);
    bringInStep(devices);
  }
  expect(partsOf(devices[0])).toEqual(expected);
});

// PIECE is deleted while the recording is turned, and returns just as the other device changes the
// direction. It has to take the direction the front gets, not the one it was deleted with.
it.each([
  ["undo", [[0, 2, 1, 2], [2, 8, 2, 5]]], // biome-ignore format: a row
  ["redo", [[0, 2, 5, 4], [2, 8, 4, 1]]], // biome-ignore format: a row
] as const)(
  "turns a part of a recording along that returns at the moment of another device's %s",
  (direction, expected) => {
    for (const isFirst of [true, false]) {
      const devices = connectTwo();
      const [here, there] = devices;
      for (const [device, step] of [
        [here, turn],
        [there, cut],
        [there, deletePiece],
      ] as const) {
        step(device);
        bringInStep(devices);
      }
      if (direction === "redo") here.takeBack("undo");
      bringInStep(devices);
      here.takeBack(direction);
      there.takeBack("undo");
      bringInStep(isFirst ? devices : devices.toReversed());
      expect(partsOf(here)).toEqual(expected);
      expect(there.takeBack("undo")).toBe(0);
      // Undoing the cut as well joins the parts in the direction they now share.
      expect(partsOf(there)).toEqual([direction === "undo" ? [0, 8, 1, 5] : [0, 8, 5, 1]]);
    }
  },
);

// Both devices set the same direction, so one undo only withdraws one of the two wishes, and the
// other still holds, also in the part that was cut off after.
it("leaves a recording turned around in all its parts that another device had turned as well, when one undoes that", () => {
  const devices = connectTwo();
  const [there, here] = devices;
  for (const device of devices) turn(device);
  bringInStep(devices);
  cut(there);
  bringInStep(devices);
  here.takeBack("undo");
  expect(partsOf(here)).toEqual([[0, 2, 5, 4], [2, 8, 4, 1]]); // biome-ignore format: a row
});

// Where a trim cannot be kept beside the other edits, sound that was trimmed off is heard again.
// The device that trimmed it must be told once, with the id and name of the clip.
it.each<[string, readonly Step[], readonly Step[]]>([
  ["was turned around before, and others cut it", [turn, trimSlippedEnd], [cut]],
  ["others slip and cut", [trimEnd], [slip, cutAt(6)]],
])("says so when what was trimmed off a recording is back, which %s", (_, mine, theirs) => {
  const devices = connectTwo();
  const [there, here] = devices;
  for (const step of theirs) step(there);
  bringInStep([there]);
  for (const step of mine) step(here);
  bringInStep(devices);
  expect(here.news.flatMap(({ lostTrims = [] }) => lostTrims)).toEqual([{ id: clip.id, name: clip.name }]);
});

// The cut at beat 6 lies at second 4. Turned around, that second is heard at beat 2, exactly where
// the others trim the front off, so one side of the cut has no sound left. No empty part may
// remain, and the clip that begins at beat 8 must stay as it is.
it("leaves a cut behind which others have trimmed everything off, also where the next recording begins", () => {
  const next = { ...clip, id: testId(2), startBeat: 8, asset: testAsset(2, { durationSeconds: 6 }) };
  const devices = connectTwo([clip, next]);
  const [there, here] = devices;
  cutAt(6)(here);
  for (const step of [turn, trimSlippedFront]) {
    step(there);
    bringInStep([there]);
    here.catchUp();
  }
  bringInStep(devices);
  expect(partsOf(here)).toEqual([[2, 8, 4, 1], [8, 16, 1, 5]]); // biome-ignore format: a row
});

const move: Step = (device) => device.edit([{ type: "clip.move", clipId: clip.id, startBeat: 40 }], "latest");

// The cut and the levels come in one edit, so the levels have to reach the right parts while the
// cut itself is fitted to what the others did. The parts must also stay two beats apart, for
// instance at 40 and 42 after the move.
it.each([
  ["slip it and turn it around and back", [slip, turn, turn], [-6, 0]],
  ["move it", [move], [-6, -3]],
  ["slip it", [slip], [-6, -3]],
  ["turn it around", [turn], [-6, -3]],
])("keeps the levels that were set as a recording was cut, in the same edit, when others %s", (_, theirs, levels) => {
  const devices = connectTwo();
  const [there, here] = devices;
  // The windows are those the split leaves, since each level is written along with a whole audio
  // state: the seed's window would make both parts play from second 1.
  const parts = [
    { id: clip.id, sourceStartSeconds: 1, sourceDurationSeconds: 1 },
    { id: PIECE, sourceStartSeconds: 2, sourceDurationSeconds: 3 },
  ];
  const setLevels = parts.flatMap(({ id: clipId, ...window }, index) => {
    const audioState = { ...clip.audioState!, ...window, gainDb: levels[index]! };
    // A level of 0 is what the clip already has, so that part gets no update at all.
    return audioState.gainDb === 0 ? [] : [{ type: "clip.update", clipId, patch: { audioState } } as const];
  });
  here.edit([{ type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: PIECE }, ...setLevels], "latest");
  for (const step of theirs) {
    step(there);
    bringInStep([there]);
    here.catchUp();
  }
  bringInStep(devices);
  const [front, end] = parts.map(({ id }) => findClip(there.state.workingSnapshot, id)!);
  expect([front?.audioState?.gainDb, end?.audioState?.gainDb]).toEqual(levels);
  expect(end!.startBeat - front!.startBeat).toBe(2);
});
