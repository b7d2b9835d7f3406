/*
 * Checks that two devices which change the same eight-beat clip without having seen each other's
 * edits end with the same parts. Each test seeds both devices with one project, lets them edit
 * apart, then has them exchange in a chosen order and compares where the parts lie. The order of
 * exchange matters, since it decides whose edit goes out first and who must carry theirs over.
 * Besides positions, the tests read a device's news, which tells the user when a trim, an end or a
 * cut was lost.
 */
import { buildClearSpanOps, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

// One device moves an end of a clip of eight beats while another one cuts, trims or moves it.

const take = testAudioClip(1, { name: "Take", startBeat: 0, asset: testAsset(1, { durationSeconds: 6 }) });
const verse = testClip({ name: "Verse", lengthBeats: 8 });
/**
 * Names the part from beat 4 on once the clip has been cut there, so operations on it need that
 * cut first. Several helpers and tests create 301 as a further part; a new case should not combine
 * two of those.
 */
const pieceId = testId(300);

/** Writes only what an end changes, as the page does. */
const trim =
  (from: number, to: number) =>
  ({ id: clipId, audioState }: typeof verse): ProjectOperation => {
    // At the seed's tempo of 120 a beat lasts half a second. Trimming to beats 1 to 8 thus plays
    // from 0.5 seconds for 3.5 seconds.
    const sound = { sourceStartSeconds: from / 2, sourceDurationSeconds: (to - from) / 2 };
    // With the front left at 0, neither start nor offset is written, so such a patch can't
    // overwrite a front that someone else has moved. A recording has no offset written, because
    // its source start already says where it begins.
    const patch = {
      lengthBeats: to - from,
      ...(from > 0 && { startBeat: from }),
      ...(from > 0 && !audioState && { contentOffsetBeats: from }),
      ...(audioState && { audioState: { ...audioState, ...sound } }),
    };
    return { type: "clip.update", clipId, patch };
  };
const split = ({ id: clipId }: typeof verse): ProjectOperation => {
  return { type: "clip.split", clipId, splitBeat: 4, createdClipId: pieceId };
};
const splitEnd = (): ProjectOperation => {
  return { type: "clip.split", clipId: pieceId, splitBeat: 6, createdClipId: testId(301) };
};
const move = ({ id: clipId }: typeof verse): ProjectOperation => ({ type: "clip.move", clipId, startBeat: 20 });
const moveEnd = (): ProjectOperation => ({ type: "clip.move", clipId: pieceId, startBeat: 20 });
/**
 * The tempo must stay at 120, or the halving and doubling between beats and seconds in the other
 * helpers no longer fits.
 */
function openDevices(clip: typeof verse) {
  const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
  const seed = testSnapshot({ tracks, clips: [clip] }, { tempo: 120 });
  return connectDevices([openTestStore(), openTestStore()], seed).devices as [SyncedDevice, SyncedDevice];
}
/**
 * Runs one round for each device named, in that order. A device is named several times when it has
 * several edits to send or must take in what the others sent since.
 */
const exchange = (...devices: readonly SyncedDevice[]) => {
  for (const device of devices) {
    device.catchUp();
    device.send();
    device.receive();
    expect(device.isInConflict).toBe(false);
  }
};
/** Something comes onto its middle, from beat 2 to 6. */
function putOver({ id: clipId, trackId, ravoscript, asset, audioState }: typeof verse): ProjectOperation[] {
  const sound = (sourceStartSeconds: number, sourceDurationSeconds: number) =>
    audioState && { audioState: { ...audioState, sourceStartSeconds, sourceDurationSeconds } };
  const front = { startBeat: 0, lengthBeats: 2, ...(!asset && { contentOffsetBeats: 0 }), ...sound(0, 1) };
  // The end is a newly created clip and not the product of a split, so it has to bring its own
  // place in the content: beat 6, which is 3 seconds into a recording.
  const end = { startBeat: 6, lengthBeats: 2, ...(asset ? { asset } : { contentOffsetBeats: 6 }), ...sound(3, 1) };
  const over = { id: testId(302), trackId, name: "Over", ravoscript: "", startBeat: 2, lengthBeats: 4 };
  // What is put over a recording must come from another asset, so that tests can tell it from the
  // recording's own parts.
  const heard = asset && { asset: testAudioClip(2).asset!, ...sound(0, 2) };
  return [
    { type: "clip.update", clipId, patch: front },
    { type: "clip.create", clip: { id: testId(301), trackId, name: "End", ravoscript, ...end } },
    { type: "clip.create", clip: { ...over, ...heard } },
  ];
}
const deleteEnd = (): ProjectOperation => ({ type: "clip.delete", clipId: pieceId });
const deleteFront = ({ id: clipId }: typeof verse): ProjectOperation => ({ type: "clip.delete", clipId });
/** From and to which beat of the song each part lies, and at which of the clip's beats it begins. */
const partsOf = ({ state }: SyncedDevice) =>
  state.workingSnapshot.clips.map(({ startBeat, lengthBeats, contentOffsetBeats, audioState }) => {
    // Seconds are turned back into beats, so a recording that starts at 0.5 seconds shows 1, and
    // the same expected rows serve notes and recordings.
    const shown = audioState ? audioState.sourceStartSeconds * 2 : contentOffsetBeats;
    return [startBeat, startBeat + lengthBeats, shown];
  });

// Both kinds of clip run through the same rows, as one keeps its place in an offset and the other
// in a source window, and each must be carried over correctly.
describe.each([verse, take])("an end that is moved while others change the clip: $name", (clip) => {
  // Each row holds the trim made here, the edits made there and the parts expected. The two ends
  // merge separately: trimming to 0–7 against 1–5 gives 1–7, with their front and the end that was
  // sent later.
  it.each<[string, ReturnType<typeof trim>, ((whole: typeof verse) => ProjectOperation)[], number[][]]>([
    ["the front, and they cut it", trim(1, 8), [split], [[1, 4, 1], [4, 8, 4]]], // biome-ignore format: a row
    ["the end, and they cut it", trim(0, 6), [split], [[0, 4, 0], [4, 6, 4]]], // biome-ignore format: a row
    ["the end outwards, and they cut it", trim(0, 10), [split], [[0, 4, 0], [4, 10, 4]]], // biome-ignore format: a row
    ["the end, and they move that away", trim(0, 6), [split, moveEnd], [[0, 4, 0], [20, 22, 4]]], // biome-ignore format: a row
    ["the end, and they delete that", trim(0, 6), [split, deleteEnd], [[0, 4, 0]]],
    ["the front, and they delete the end", trim(1, 8), [split, deleteEnd], [[1, 4, 1]]],
    ["the front, and they move the end", trim(1, 8), [trim(0, 6)], [[1, 6, 1]]],
    ["the end, and they trim the front, cut it and delete the end", trim(0, 6), [trim(1, 8), split, deleteEnd], [[1, 4, 1]]], // biome-ignore format: a row
    ["the end, and they move both", trim(0, 7), [trim(1, 5)], [[1, 7, 1]]],
    ["the front, and they move the clip", trim(1, 8), [move], [[21, 28, 1]]],
  ])("%s", (_, mine, theirs, expected) => {
    const [here, there] = openDevices(clip);
    here.edit([mine(clip)], "latest");
    for (const make of theirs) there.edit([make(clip)], "latest");
    // All their edits go out first, one round for each, so the trim made here has to find the part
    // that now holds the moved end.
    exchange(...theirs.map(() => there), here, there);
    expect(here.news.flatMap(({ lostTrims = [] }) => lostTrims)).toEqual([]);
    for (const device of [here, there]) expect(partsOf(device)).toEqual(expected);
  });

  // Cuts the front once more, so that two parts lie before beat 4 and both have to go when others
  // have trimmed that stretch off.
  const splitFront: ProjectOperation = {
    type: "clip.split",
    clipId: clip.id,
    splitBeat: 2,
    createdClipId: testId(301),
  };
  // The second column is done here after the cut at beat 4. An untouched front goes, since the
  // others trimmed it off, but one that was moved stays at its new place: 20 to 24, still showing
  // the clip from beat 0.
  it.each<[string, ProjectOperation[], number[][]]>([
    ["", [{ type: "clip.update", clipId: pieceId, patch: { name: "Chorus" } }], [[4, 8, 4]]],
    [", and the end trimmed", [trim(4, 6)({ ...clip, id: pieceId })], [[4, 6, 4]]],
    [", the end trimmed and the front deleted", [trim(4, 6)({ ...clip, id: pieceId }), deleteFront(clip)], [[4, 6, 4]]],
    [", the end trimmed and the front cut again", [splitFront, trim(4, 6)({ ...clip, id: pieceId })], [[4, 6, 4]]],
    [", the front moved", [move(clip)], [[4, 8, 4], [20, 24, 0]]], // biome-ignore format: a row
    [", both parts moved", [move(clip), { ...moveEnd(), startBeat: 30 } as ProjectOperation], [[20, 24, 0], [30, 34, 4]]], // biome-ignore format: a row
    [", the front moved and deleted", [move(clip), deleteFront(clip)], [[4, 8, 4]]],
    [", the front moved and the end deleted", [move(clip), deleteEnd()], [[20, 24, 0]]],
    [", both parts deleted", [deleteFront(clip), deleteEnd()], []],
  ])(
    "goes on in the end when it was cut here%s, and they have trimmed off all before the cut",
    (_, after, expected) => {
      const [here, there] = openDevices(clip);
      there.edit([trim(4, 8)(clip)], "latest");
      // Separate edits make separate steps for undo, which the loop further down counts on.
      for (const op of [split(clip), ...after]) here.edit([op], "latest");
      exchange(there, here, here, here, here, there);
      // Sorted by start, because the order of the clips is not what is tested here.
      for (const device of [here, there]) expect(partsOf(device).sort(([a], [b]) => a! - b!)).toEqual(expected);
      // One undo for each edit made here, the cut included, which leaves the others' trim to beats
      // 4 to 8.
      for (const _ of [split, ...after]) here.takeBack("undo");
      exchange(here, here, here, here, here, there);
      for (const device of [here, there]) expect(partsOf(device)).toContainEqual([4, 8, 4]);
    },
  );

  const { audioState } = clip;
  // The part behind the cut starts at beat 4, hence 2 seconds, and one second of sound makes it
  // end at beat 6.
  const shorter = audioState && { audioState: { ...audioState, sourceStartSeconds: 2, sourceDurationSeconds: 1 } };
  const trimEnd: ProjectOperation = { type: "clip.update", clipId: pieceId, patch: { lengthBeats: 2, ...shorter } };
  // Undoing the cut joins the parts again. Shortening the front to 2 beats moved an edge that
  // existed through the cut alone, so the clip reaches to 8 again, whereas shortening the end
  // moved the clip's real end, which stays at 6.
  it.each<[string, ProjectOperation[], number[][]]>([
    ["its front was trimmed", [trim(0, 3)(clip), trim(0, 2)(clip)], [[0, 8, 0]]],
    ["its front was deleted", [deleteFront(clip)], [[4, 8, 4]]],
    ["its front was deleted and its end trimmed", [deleteFront(clip), trimEnd], [[4, 6, 4]]],
    ["its end was trimmed", [trimEnd], [[0, 6, 0]]],
    ["its end was cut again", [splitEnd()], [[0, 6, 0], [6, 8, 6]]], // biome-ignore format: a row
  ])("keeps all else of a clip when %s here after a cut that others undo", (_, mine, expected) => {
    const [here, there] = openDevices(clip);
    there.edit([split(clip)], "latest");
    exchange(there, here);
    for (const op of mine) here.edit([op], "latest");
    there.takeBack("undo");
    exchange(there, here, here, there);
    for (const device of [here, there]) expect(partsOf(device)).toEqual(expected);
  });

  it("stays where it was put when others cut its piece again, one cut after the other", () => {
    const [here, there] = openDevices(clip);
    here.edit([trim(0, 7)(clip)], "latest");
    there.edit([split(clip)], "latest");
    exchange(there);
    // Takes in the first cut while its own trim is still unsent, so the trim has to be carried
    // over twice: first to the part from 4 to 8, then to the one from 6 to 8, which ends up as 20
    // to 21.
    here.catchUp();
    for (const op of [splitEnd(), { type: "clip.move", clipId: testId(301), startBeat: 20 } as const]) {
      there.edit([op], "latest");
    }
    exchange(there, there, here, there);
    for (const device of [here, there]) {
      expect(partsOf(device)).toEqual([[0, 4, 0], [4, 6, 4], [20, 21, 6]]); // biome-ignore format: a row
    }
  });

  it("has the end once when its front is cut here and moved, and others have cut the end off and trimmed the front", () => {
    const [here, there] = openDevices(clip);
    there.edit([split(clip)], "latest");
    exchange(there);
    there.edit([trim(0, 2)(clip)], "latest");
    here.edit([{ type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: testId(301) }], "latest");
    here.catchUp();
    // Moving the part from 2 to 4 keeps it although the others trimmed that stretch off. The part
    // from 4 to 8 must not come along as a second copy.
    here.edit([{ type: "clip.move", clipId: testId(301), startBeat: 20 }], "latest");
    exchange(there, here, here, there);
    for (const device of [here, there]) {
      expect(partsOf(device)).toEqual([[0, 2, 0], [4, 8, 4], [20, 22, 2]]); // biome-ignore format: a row
    }
  });

  it("tells a trim of its own that was undone from that of others", () => {
    const [here, there] = openDevices(clip);
    here.edit([trim(4, 8)(clip)], "latest");
    // The trim to 4–8 is gone before the cut is made. Were it mistaken for a trim by others, the
    // front from 0 to 4 would count as trimmed off and nothing would be left.
    here.takeBack("undo");
    for (const op of [split(clip), deleteEnd()]) here.edit([op], "latest");
    here.send();
    there.edit([{ type: "track.update", trackId: clip.trackId, updates: { name: "Voice" } }], "latest");
    exchange(there);
    here.receive();
    exchange(here, here, here, here, there);
    for (const device of [here, there]) expect(partsOf(device)).toEqual([[0, 4, 0]]);
  });

  it("has each part once when a cut is undone, and others have cut before it and moved the end", () => {
    const [here, there] = openDevices(clip);
    for (const op of [split(clip), moveEnd()]) there.edit([op], "latest");
    here.edit([{ type: "clip.split", clipId: clip.id, splitBeat: 6, createdClipId: testId(301) }], "latest");
    exchange(here);
    // The cut at 6 has already been sent when it is undone, while the others' end was moved
    // without knowledge of it. That end must come out as one part of four beats at 20, with no
    // second copy of beats 6 to 8.
    here.takeBack("undo");
    exchange(there, there, here, there);
    for (const device of [here, there]) {
      expect(partsOf(device)).toEqual([[0, 4, 0], [20, 24, 4]]); // biome-ignore format: a row
    }
  });

  // The cut is at beat 4. A front moved to 5 or an end moved to 3 lies beyond the part it belongs
  // to, so the trim can't be kept as meant and the news must name the clip exactly once.
  it.each<[string, ReturnType<typeof trim>, isWhole?: boolean, trimmed?: ReturnType<typeof trim>]>([
    ["its front", trim(5, 8)],
    ["its end", trim(0, 3)],
    ["its end, and the service sends the whole project", trim(0, 3), true],
    ["its end, and they have trimmed the front", trim(0, 3), false, trim(2, 8)],
  ])(
    "says so when others have cut it before the place to which an end was moved: %s",
    (_, mine, isWhole, trimmed = trim(0, 8)) => {
      const [here, there] = openDevices(clip);
      here.edit([mine(clip)], "latest");
      // The default trim from 0 to 8 changes no end, so those rows test the cut alone.
      for (const make of [trimmed, split]) there.edit([make(clip)], "latest");
      exchange(there, there);
      if (isWhole) here.reseed(false);
      exchange(here, there, here);
      const { id, name } = clip;
      expect(here.news.flatMap(({ lostTrims = [] }) => lostTrims)).toEqual([{ id, name }]);
    },
  );

  it.each([
    ["says so to whoever trimmed an end that another one trims later without having seen it", false],
    ["says nothing to whoever trimmed an end that another one trims further", true],
  ])("%s", (_, isSeen) => {
    const [here, there] = openDevices(clip);
    here.edit([trim(0, 6)(clip)], "latest");
    // This exchange is the whole difference between the cases: with it, the other device knows of
    // the end at 6 when it chooses 4, so nobody's wish was overridden unknowingly.
    if (isSeen) exchange(here, there);
    there.edit([trim(0, 4)(clip)], "latest");
    exchange(here, there, there, here);
    const { id, name } = clip;
    expect(partsOf(here)).toEqual([[0, 4, 0]]);
    expect(here.news.flatMap(({ lostEnds = [] }) => lostEnds)).toEqual(isSeen ? [] : [{ id, name }]);
    expect(there.news.flatMap(({ lostEnds = [] }) => lostEnds)).toEqual([]);
  });

  // The others' trim goes out first and the cut here is at beat 4. Cutting again or deleting a
  // neighbour does not save a part that was trimmed off, but moving it does: the end then stays at
  // 20 to 24 and no lost cut is reported.
  it.each<
    [string, ReturnType<typeof trim>, ((whole: typeof verse) => ProjectOperation)[], number[][], isLost?: boolean]
  >([
    ["the end", trim(0, 3), [split], [[0, 3, 0]]],
    ["the end, which was cut again here", trim(0, 3), [split, splitEnd], [[0, 3, 0]]],
    ["the front", trim(5, 8), [split], [[5, 8, 5]]],
    ["the front, and the end was cut again here", trim(5, 8), [split, splitEnd], [[5, 8, 5]]],
    ["the front, which was deleted here", trim(5, 8), [split, deleteFront], [[5, 8, 5]]],
    ["the front, and only what lay after another cut was kept here", trim(5, 8), [split, splitEnd, deleteFront, deleteEnd], [[5, 8, 5]]], // biome-ignore format: a row
    ["the front, which alone was kept here", trim(5, 8), [split, deleteEnd], [[5, 8, 5]]],
    ["the end, which was moved here", trim(0, 3), [split, moveEnd], [[0, 3, 0], [20, 24, 4]], false], // biome-ignore format: a row
  ])(
    "brings a part back that others have trimmed off only when more was done with it than cutting it off, and says so: %s",
    (_, theirs, mine, expected, isLost = true) => {
      const [here, there] = openDevices(clip);
      there.edit([theirs(clip)], "latest");
      for (const make of mine) here.edit([make(clip)], "latest");
      exchange(there, here, here, there);
      expect(partsOf(there)).toEqual(expected);
      const { id, name } = clip;
      expect(here.news.flatMap(({ lostCuts = [] }) => lostCuts)).toEqual(isLost ? [{ id, name }] : []);
      // A part that goes this way is told as a lost cut and must not be reported a second time as
      // a dropped operation.
      expect(here.news.flatMap(({ droppedOperations = [] }) => droppedOperations)).toEqual([]);
    },
  );

  // The same cuts made with "latest" lose the end in the table above. Here the second one insists
  // on what was seen, so both its parts stay.
  it("brings a part back that others have trimmed off when the agent has cut it again", () => {
    const [here, there] = openDevices(clip);
    there.edit([trim(0, 3)(clip)], "latest");
    here.edit([split(clip)], "latest");
    // The agent insists on the project that it has seen.
    here.edit([splitEnd()]);
    exchange(there, here, here, there);
    expect(partsOf(there)).toEqual([
      [0, 3, 0],
      [4, 6, 4],
      [6, 8, 6],
    ]);
  });

  /** Makes a part shorter at its end. */
  const shorten = (clipId: string, from: number, to: number): ProjectOperation => {
    // The beats are counted within the uncut clip, so the source start is repeated unchanged and
    // only the duration gets shorter.
    const sound = { sourceStartSeconds: from / 2, sourceDurationSeconds: (to - from) / 2 };
    const audioState = clip.audioState && { ...clip.audioState, ...sound };
    return { type: "clip.update", clipId, patch: { lengthBeats: to - from, ...(audioState && { audioState }) } };
  };

  it("stays as short as one device has made it while the other undid a cut", () => {
    const [here, there] = openDevices(clip);
    here.edit([split(clip)], "latest");
    exchange(here, there);
    here.takeBack("undo");
    there.edit([shorten(pieceId, 4, 7)], "latest");
    exchange(there, here, there);
    for (const device of [here, there]) expect(partsOf(device)).toEqual([[0, 7, 0]]);
  });

  it("leaves what lies behind a part that is made shorter when others undo one cut after the other", () => {
    const [here, there] = openDevices(clip);
    there.edit([{ type: "clip.split", clipId: clip.id, splitBeat: 6, createdClipId: testId(301) }], "latest");
    there.edit([split(clip)], "latest");
    exchange(there, there, here);
    // The part from 4 to 5 has another one behind it, from 6 to 8. Its shorter end is therefore an
    // inner edge, which goes with the cuts, and the clip must come back with all eight beats.
    here.edit([shorten(pieceId, 4, 5)], "latest");
    for (const _ of ["the later one", "the first one"]) {
      there.takeBack("undo");
      exchange(there);
      here.catchUp();
    }
    exchange(here, there);
    for (const device of [here, there]) expect(partsOf(device)).toEqual([[0, 8, 0]]);
  });

  it("is as short as it was made when others trim the front and undo that", () => {
    const [here, there] = openDevices(clip);
    there.edit([trim(1, 8)(clip)], "latest");
    // Sent but not yet received back when it is undone, so the front trim and its undo reach the
    // other device as separate changes.
    there.send();
    there.takeBack("undo");
    there.receive();
    here.edit([trim(0, 7)(clip)], "latest");
    here.catchUp();
    exchange(there, here, there);
    for (const device of [here, there]) expect(partsOf(device)).toEqual([[0, 7, 0]]);
  });

  it("leaves what lies behind it when a part that was cut here is made shorter, and others undo their cut there", () => {
    const [here, there] = openDevices(clip);
    there.edit([split(clip)], "latest");
    here.edit([{ type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: testId(301) }], "latest");
    there.send();
    there.receive();
    here.catchUp();
    // After taking in the cut at 4, this part ends there. Once that cut is undone it reaches to 8
    // again, and the shortening to 3 goes with the edge it was made at.
    here.edit([shorten(testId(301), 2, 3)], "latest");
    there.takeBack("undo");
    exchange(there, here, here, there);
    for (const device of [here, there])
      expect(partsOf(device)).toEqual([
        [0, 2, 0],
        [2, 8, 2],
      ]);
  });
});

it("plays a recording at its beats when the agent trims its end and names the track at once, and others trim the front", () => {
  const [here, there] = openDevices(take);
  const name: ProjectOperation = { type: "track.update", trackId: take.trackId, updates: { name: "Voice" } };
  // The trim writes the whole source window, with a start of 0 seconds. The others' front at beat
  // 1 must still hold, so the start has to come out as 0.5 seconds.
  here.edit([trim(0, 6)(take), name], "latest");
  there.edit([trim(1, 8)(take)], "latest");
  exchange(there, here, there);
  for (const device of [here, there]) expect(partsOf(device)).toEqual([[1, 6, 1]]);
});

it("sets a recording's level also in the part that another device has cut off it meanwhile, until that is undone", () => {
  const [here, there] = openDevices(take);
  const levels = () =>
    [here, there].map(({ state }) => state.workingSnapshot.clips.map(({ audioState }) => audioState?.gainDb));
  const audioState = { ...take.audioState!, gainDb: -6 };
  here.edit([{ type: "clip.update", clipId: take.id, patch: { audioState } }], "latest");
  there.edit([split(take)], "latest");
  exchange(there, here, there);
  expect(levels()).toEqual([
    [-6, -6],
    [-6, -6],
  ]);
  here.takeBack("undo");
  exchange(here, there);
  expect(levels()).toEqual([
    [0, 0],
    [0, 0],
  ]);
});

it.each([
  ["before", { gainDb: -6 }],
  ["after", { gainDb: -6 }],
  ["before", { fadeOutSeconds: 0.5 }],
  ["after", { fadeOutSeconds: 0.5 }],
] as const)(
  "sets a recording also behind what another device has put over its middle, which is sent %s that: %o",
  (when, set) => {
    const [here, there] = openDevices(take);
    const audioState = take.audioState!;
    here.edit([{ type: "clip.update", clipId: take.id, patch: { audioState: { ...audioState, ...set } } }], "latest");
    there.edit(putOver(take), "latest");
    const expectBoth = (expected: object) => {
      for (const { state } of [here, there]) {
        const parts = state.workingSnapshot.clips.filter((clip) => clip.asset?.assetId === take.asset!.assetId);
        // The order of the spreads matters. The front's fade-out is set to 0 last, as it no longer
        // holds the recording's end, while the end's 0 comes first and gives way to a fade-out
        // that was set.
        expect(parts.map((clip) => [clip.startBeat, clip.audioState])).toEqual([
          [0, expect.objectContaining({ ...expected, sourceStartSeconds: 0, fadeOutSeconds: 0 })],
          [6, expect.objectContaining({ fadeOutSeconds: 0, ...expected, sourceStartSeconds: 3 })],
        ]);
      }
    };
    exchange(...(when === "before" ? [there, here, there] : [here, there, here]));
    expectBoth(set);
    here.takeBack("undo");
    exchange(here, there);
    expectBoth({ gainDb: 0 });
  },
);

it.each<[string, ProjectOperation[], object, object]>([
  [
    "cut off the front and set only that",
    [{ type: "clip.split", clipId: take.id, splitBeat: 1, createdClipId: pieceId }],
    {},
    { sourceDurationSeconds: 0.5, fadeOutSeconds: 0, gainDb: -6 },
  ],
  ["trimmed the front off", [], { startBeat: 4, lengthBeats: 4 }, { sourceStartSeconds: 2, sourceDurationSeconds: 2 }],
])("leaves a recording's end its level and fade-out when another device has %s", (_, cuts, place, set) => {
  const audioState = { ...take.audioState!, fadeOutSeconds: 0.5 };
  const faded = { ...take, audioState };
  const [here, there] = openDevices(faded);
  // Either way the end behind beat 6 is not meant: the first case sets the level of the first beat
  // alone, the second moves just the front.
  const patch = { ...place, audioState: { ...audioState, ...set } };
  here.edit([...cuts, { type: "clip.update", clipId: take.id, patch }], "latest");
  const span = { trackId: take.trackId, startBeat: 2, lengthBeats: 4 };
  const options = { tempo: 120, normalize: String, createClipId: () => testId(301) };
  there.edit([...buildClearSpanOps([faded], span, options), putOver(faded).at(-1)!], "latest");
  exchange(here, there, here);
  for (const { state } of [here, there]) {
    const end = state.workingSnapshot.clips.find(({ startBeat }) => startBeat === 6);
    expect(end?.audioState).toMatchObject({ gainDb: 0, fadeOutSeconds: 0.5 });
  }
});

it.each([verse, take])(
  "moves a clip's end along that another device has cut off by putting something on the middle, undone and redone: $name",
  (clip) => {
    const [here, there] = openDevices(clip);
    there.edit(putOver(clip), "latest");
    // Undone and redone, the edit must still be recognised as having cut the clip, so that the
    // created end follows the move by 20 beats, from 6 to 26.
    there.takeBack("undo");
    there.takeBack("redo");
    here.edit([move(clip)], "latest");
    exchange(there, there, there, here, there);
    for (const device of [here, there])
      expect(partsOf(device).sort(([one], [other]) => one! - other!)).toEqual([
        [2, 6, 0],
        [20, 22, 0],
        [26, 28, 6],
      ]);
  },
);

it.each([2, 4, 6])(
  "leaves the level of an end that was cut off here before, when another device cuts at %i",
  (splitBeat) => {
    const [here, there] = openDevices(take);
    here.edit([split(take)], "latest");
    // Read after the cut, since the patch writes the whole sound state and would otherwise bring
    // back the source window of the uncut recording.
    const { audioState } = here.state.workingSnapshot.clips[0]!;
    here.edit(
      [{ type: "clip.update", clipId: take.id, patch: { audioState: { ...audioState!, gainDb: -6 } } }],
      "latest",
    );
    there.edit([{ type: "clip.split", clipId: take.id, splitBeat, createdClipId: testId(301) }], "latest");
    exchange(there, here, here, there);
    const levels = there.state.workingSnapshot.clips.map((clip) => [clip.startBeat, clip.audioState?.gainDb]);
    // The set drops the doubled start when both cut at 4. Sorting as text works because the starts
    // are single digits. Parts that begin before 4 have the new level, those from 4 on keep 0.
    expect(levels.sort()).toEqual([...new Set([0, splitBeat, 4])].sort().map((beat) => [beat, beat < 4 ? -6 : 0]));
  },
);

it("plays no part of a recording twice when a cut is undone with what else was done, and others have moved that part", () => {
  const [here, there] = openDevices(take);
  here.edit([split(take), { type: "track.update", trackId: take.trackId, updates: { name: "Voice" } }], "latest");
  exchange(here, there);
  // This takes back the cut together with the track's name. Beats 4 to 6 return to the clip, while
  // 6 to 8 were moved to 20 and must not sound at their old place too.
  here.takeBack("undo");
  there.edit([splitEnd()], "latest");
  there.edit([{ type: "clip.move", clipId: testId(301), startBeat: 20 }], "latest");
  exchange(there, there, here, there);
  for (const device of [here, there])
    expect(partsOf(device)).toEqual([
      [0, 6, 0],
      [20, 22, 6],
    ]);
});
