/*
 * Plays edits on connected devices and checks the sound left at the end. Steps run in order, each
 * acting on its device's project at that moment, so what was sent and received before matters.
 * tell notes which seconds of the recordings a device silenced by its own edits, brings the
 * devices in step, and compares the service's project with the one it began with; cases about
 * messages or single clips drive the devices themselves. Fixed and random stories share the step
 * builders, and sound is counted in whole seconds of a recording, so moving a clip changes nothing
 * in the count.
 */
import {
  type AudioClipStateV1,
  type ClipRecord,
  type ClipWindow,
  type EngineProjectSnapshot,
  findClip,
  operationRefusal,
  type ProjectOperation,
  trimClipEndToBeat,
  trimClipStartToBeat,
} from "@corvane/project-ops";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID, testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, keepLocal, type SyncedDevice } from "../../testing/syncedDevice.ts";

// Two devices cut, trim, move and delete the same recordings, and undo it: what nobody has taken away sounds once.

const SECONDS = [0, 1, 2, 3, 4, 5, 6, 7];

/**
 * Two beats go to each second here: the 8 seconds take 16 beats, so beat 4 of a recording that
 * starts at 0 lies 2 seconds in. The beats in the stories rest on this until one sets another
 * tempo.
 */
const recording = (number: number, startBeat: number): ClipRecord => {
  const asset = testAsset(100 + number, { durationSeconds: SECONDS.length });
  const place = { startBeat, lengthBeats: 2 * SECONDS.length };
  const clip = testAudioClip(number, { id: testId(number), name: `Take ${number}`, ...place, asset });
  return { ...clip, audioState: { ...clip.audioState!, sourceDurationSeconds: SECONDS.length } };
};
/**
 * The first two are the recordings that a story starts with; the others go to the parts that its
 * cuts make, so later steps can name these before they exist.
 */
const [VERSE, CHORUS, END, OTHER_END, LAST_END] = [testId(11), testId(12), testId(20), testId(21), testId(22)];

type Step = (device: SyncedDevice) => unknown;
/** What each device does, in turn. */
type Story = readonly (readonly [device: number, ...steps: Step[]])[];

const tempoOf = ({ state }: SyncedDevice) => state.workingSnapshot.project.tempo;
/**
 * The clip has to be there for the device at that moment: the assertion only quiets the type
 * check, and a step that reads a clip deleted before gets undefined.
 */
const clipOf = ({ state }: SyncedDevice, clipId: string) => findClip(state.workingSnapshot, clipId)!;
const edit = (device: SyncedDevice, ...ops: ProjectOperation[]) => device.edit(ops, "latest");

/**
 * The splitBeat is a beat of the project, not of the clip. What lies behind it gets createdClipId:
 * cut(CHORUS, 18, END) leaves CHORUS from 16 to 18.
 */
const cut =
  (clipId: string, splitBeat: number, createdClipId: string): Step =>
  (device) =>
    edit(device, { type: "clip.split", clipId, splitBeat, createdClipId });
/**
 * Here beats counts from the start of each recording, which holds while VERSE lies at 0 and CHORUS
 * at 16: 4 cuts at beats 4 and 20. Both cuts are one edit, so a single undo in a story is about
 * both.
 */
const cutBoth =
  (beats: number, verseEnd: string, chorusEnd: string): Step =>
  (device) =>
    edit(
      device,
      { type: "clip.split", clipId: VERSE, splitBeat: beats, createdClipId: verseEnd },
      { type: "clip.split", clipId: CHORUS, splitBeat: 16 + beats, createdClipId: chorusEnd },
    );
const move =
  (clipId: string, startBeat: number): Step =>
  (device) =>
    edit(device, { type: "clip.move", clipId, startBeat });
const remove =
  (clipId: string): Step =>
  (device) =>
    edit(device, { type: "clip.delete", clipId });
const removeTrack: Step = (device) => edit(device, { type: "track.delete", trackId: TRACK_ID });
/** In one edit. */
const cutFrontOff =
  (clipId: string, splitBeat: number, createdClipId: string): Step =>
  (device) =>
    edit(device, { type: "clip.split", clipId, splitBeat, createdClipId }, { type: "clip.delete", clipId });
const setTempo =
  (tempo: number): Step =>
  (device) =>
    edit(device, { type: "project.update", updates: { tempo } });
const trimFront =
  (clipId: string, beat: number): Step =>
  (device) => {
    const clip = clipOf(device, clipId);
    edit(device, ...showing(clip, trimClipStartToBeat(clip, beat, tempoOf(device), { minimumLengthBeats: 1 })));
  };
const trimEnd =
  (clipId: string, beat: number): Step =>
  (device) => {
    const clip = clipOf(device, clipId);
    edit(device, ...showing(clip, trimClipEndToBeat(clip, beat, tempoOf(device), { minimumLengthBeats: 1 })));
  };
const setSound =
  (clipId: string, settings: Partial<AudioClipStateV1>): Step =>
  (device) => {
    // The patch carries the whole sound state that the device sees now, source window included,
    // with the settings laid over it.
    const audioState = { ...clipOf(device, clipId).audioState!, ...settings };
    edit(device, { type: "clip.update", clipId, patch: { audioState } });
  };
const fadeIn = (clipId: string, fadeInSeconds: number) => setSound(clipId, { fadeInSeconds });
const turn =
  (clipId: string): Step =>
  (device) =>
    setSound(clipId, { reversed: !clipOf(device, clipId).audioState!.reversed })(device);
const undo: Step = (device) => device.takeBack("undo");
const redo: Step = (device) => device.takeBack("redo");
const send: Step = (device) => device.send();
const receive: Step = (device) => device.receive();
const catchUp: Step = (device) => device.catchUp();

function showing({ id, startBeat }: ClipRecord, window: ClipWindow | null): ProjectOperation[] {
  if (!window) return [];
  // A start that stays is left out of the patch, so that trimming an end says nothing about the
  // clip's place, which the other device may have changed. From the seed, trimFront(VERSE, 2)
  // sends startBeat 2, trimEnd(VERSE, 4) sends none.
  const place = window.startBeat === startBeat ? {} : { startBeat: window.startBeat };
  const { lengthBeats, audioState } = window;
  return [{ type: "clip.update", clipId: id, patch: { ...place, lengthBeats, audioState: audioState! } }];
}

/** The seconds of the recordings that sound, each as often as it does. */
function heard({ clips }: EngineProjectSnapshot): string[] {
  return clips.flatMap(({ asset, audioState }) => {
    // Counted in the source, so neither the place nor the tempo matters. A window from 1 that is 2
    // seconds long holds 1.45 and 2.45 and gives seconds 1 and 2; one from 0.5 misses second 0.
    const { sourceStartSeconds: start, sourceDurationSeconds: length } = audioState!;
    // At a place where nobody cuts.
    const sounds = SECONDS.filter((second) => start < second + 0.45 && second + 0.45 < start + length);
    // The end of the asset's id tells the recordings apart. A second that two clips play is listed
    // twice, which the check for doubled sound needs.
    return sounds.map((second) => `${asset!.assetId.slice(-2)}: ${second}`);
  });
}

function openStores() {
  const stores = [openTestStore(), openTestStore()];
  for (const { db } of stores) db.pragma("synchronous = OFF");
  return stores;
}

/**
 * Counted up for each story, so that stories told in the same two stores have projects of their
 * own and don't find each other's log entries.
 */
let projects = 1000;

function tell(stores: ReturnType<typeof openStores>, story: Story, decide = keepLocal): void {
  const seed = testSnapshot({
    projectId: testId(++projects),
    tracks: [testTrack({ trackKind: "audio" })],
    clips: [recording(11, 0), recording(12, 16)],
  });
  const { service, devices } = connectDevices(stores, seed);
  /** Somebody who has heard it has cut it off, deleted it or taken it back. */
  const gone = new Set<string>();
  // Turns are laid out as single steps with their device: [0, a, b], [1, c] becomes a and b on
  // device 0, then c on device 1. Nothing is exchanged between turns unless a step does it.
  const steps = story.flatMap(([index, ...own]) => own.map((step) => [devices[index]!, step] as const));
  for (const [device, step] of steps) {
    const [count, before] = [device.edits.length, heard(device.state.workingSnapshot)];
    step(device);
    // A step that adds no edit excuses nothing: a second that goes silent when changes of the
    // other device arrive has to be accounted for by whoever silenced it.
    if (device.edits.length === count) continue;
    const after = heard(device.state.workingSnapshot);
    // A cut by itself leaves both parts and adds nothing here. After trimFront(VERSE, 4), seconds
    // 0 and 1 are heard before and not after, so both are added; they stay in the set even if an
    // undo brings them back.
    for (const second of before) if (!after.includes(second)) gone.add(second);
  }
  bringInStep(devices, { decide });
  const present = heard(service.snapshot);
  // Seconds in gone may be missing but don't have to be, as the other device may have kept them. A
  // missing second that isn't in gone is named in the failure.
  expect(heard(seed).filter((second) => !present.includes(second) && !gone.has(second))).toEqual([]);
  // Picks each repeat of a second, so a doubled one is named, whichever clips play it. This goes
  // for the seconds in gone as well.
  expect(present.filter((second, index) => present.indexOf(second) !== index)).toEqual([]);
}

// The number at the front of a turn is the device. Without send, receive or catchUp in between,
// neither device knows of the other's edits until the end, so where these steps stand is part of
// the case. In the first story, VERSE is left with 4 beats, or 2 seconds, and the other device's
// fade of 7 seconds is longer than that.
it.each<[string, Story]>([
  [
    "one fades it in over more than the other leaves of it",
    [
      [0, fadeIn(VERSE, 7)],
      [1, trimEnd(VERSE, 4)],
    ],
  ],
  [
    "one draws it out, the other fades it in over all of that, the first undoes",
    [
      [0, trimEnd(VERSE, 4), trimEnd(VERSE, 16), send, receive, send, receive],
      [1, catchUp, fadeIn(VERSE, 7), send, receive],
      [0, catchUp, undo],
    ],
  ],
  [
    "one trims it, cuts it and moves its end, the other cuts it before that and trims the front of their end",
    [
      [0, trimEnd(CHORUS, 30), trimFront(CHORUS, 18)],
      [1, cut(CHORUS, 18, END)],
      [0, cut(CHORUS, 20, OTHER_END)],
      [1, trimFront(END, 20)],
      [0, move(OTHER_END, 52)],
    ],
  ],
  [
    "both cut it and undo that, one of them between the other's two",
    [
      [1, cut(CHORUS, 18, END)],
      [0, cut(CHORUS, 20, OTHER_END), send],
      [1, catchUp, undo],
      [0, undo],
    ],
  ],
  [
    "one trims its front, the other cuts that off, and deletes the rest and brings it back",
    [
      [0, trimFront(VERSE, 2)],
      [1, cut(VERSE, 2, END), remove(END), undo],
    ],
  ],
  [
    "one deletes an end that the other has cut again, and brings it back",
    [
      [1, cut(VERSE, 4, END)],
      [0, trimEnd(VERSE, 14), cut(VERSE, 2, OTHER_END), remove(OTHER_END)],
      [1, send],
      [0, catchUp, undo],
    ],
  ],
  [
    "one cuts it and moves the end, the other trims it, cuts it before that and trims it again",
    [
      [0, cut(VERSE, 6, END)],
      [1, trimEnd(VERSE, 14)],
      [0, move(END, 52)],
      [1, cut(VERSE, 2, OTHER_END), trimEnd(OTHER_END, 12)],
    ],
  ],
  [
    "one trims both ends of a part while the other undoes the cut",
    [
      [1, cut(CHORUS, 18, END), send, undo],
      [0, catchUp, trimFront(VERSE, 2), trimFront(END, 20), trimEnd(END, 30)],
    ],
  ],
  [
    "one cuts it again after an undo, and the other has cut it elsewhere",
    [
      [0, cut(VERSE, 2, END)],
      [1, cut(VERSE, 6, OTHER_END), send],
      [0, undo, catchUp, redo],
    ],
  ],
  [
    "one cuts it, deletes the track and brings that back, and the other has trimmed the front up to the cut",
    [
      [1, cut(VERSE, 2, END)],
      [0, trimFront(VERSE, 2), send],
      [1, removeTrack, catchUp, undo],
    ],
  ],
  [
    "one keeps only an end of it, the other deletes it and brings it back",
    [
      [1, cut(VERSE, 2, END), remove(VERSE)],
      [0, remove(VERSE), send, undo],
      [1, catchUp, send],
    ],
  ],
  [
    "one cuts it, deletes the beginning and brings that back, while the other cuts that",
    [
      [0, cut(VERSE, 4, END), send, receive, remove(VERSE), send, undo],
      [1, cut(VERSE, 2, OTHER_END), catchUp, send],
    ],
  ],
  [
    "one deletes its beginning and brings that back, and the other has cut that and moved its end",
    [
      [0, cut(VERSE, 4, END), send, receive, remove(VERSE), send, receive],
      [1, cut(VERSE, 2, OTHER_END), catchUp, move(OTHER_END, 52)],
      [0, undo, send],
    ],
  ],
  [
    "one takes back that its front was cut off, while the other works elsewhere",
    [
      [0, cutFrontOff(VERSE, 2, END), send, receive, undo],
      [1, move(CHORUS, 52), catchUp, send],
    ],
  ],
  [
    "one takes that back, and the other has cut the front",
    [
      [0, cutFrontOff(VERSE, 4, END)],
      [1, cut(VERSE, 2, OTHER_END)],
      [0, undo],
    ],
  ],
  [
    "one undoes a cut and cuts the front off behind it, and the other has cut the front off in that place",
    [
      [0, cut(VERSE, 4, END), undo, cutFrontOff(VERSE, 6, OTHER_END)],
      [1, cutFrontOff(VERSE, 4, LAST_END)],
    ],
  ],
  [
    "one trims its front, deletes it and brings it back, and the other has cut that front off",
    [
      [1, trimFront(VERSE, 2), remove(VERSE), undo],
      [0, cut(VERSE, 2, END), send, remove(VERSE)],
    ],
  ],
  [
    "one cuts its front off, and the other has cut it before that and trims the end up to there",
    [
      [0, cut(VERSE, 4, END), send, receive],
      [1, cutFrontOff(VERSE, 6, OTHER_END), catchUp],
      [0, trimFront(END, 6)],
    ],
  ],
  [
    "one undoes a cut of it and another one, and the other has trimmed that",
    [
      [1, cutBoth(4, END, OTHER_END), send],
      [0, trimEnd(VERSE, 14)],
      [1, undo],
    ],
  ],
  [
    "one cuts it, and the other cuts its front off behind that, undoes it and does it again",
    [
      [0, cut(VERSE, 4, END)],
      [1, cutFrontOff(VERSE, 6, OTHER_END), undo, redo],
    ],
  ],
  [
    "one undoes a cut, and the other has changed the tempo, made the same cut and trimmed the beginning",
    [
      [1, cut(VERSE, 4, END), send, undo],
      [0, setTempo(60), cut(VERSE, 2, OTHER_END), trimEnd(VERSE, 1)],
    ],
  ],
  [
    "one undoes a cut, and the other has changed the tempo and trimmed the end",
    [
      [0, cut(VERSE, 8, END), send],
      [1, catchUp],
      [0, undo],
      [1, setTempo(60), trimEnd(END, 11)],
    ],
  ],
  [
    "one undoes a cut, and the other has changed the tempo and trimmed the beginning",
    [
      [1, setTempo(60)],
      [0, cut(VERSE, 8, END), undo, send],
      [1, catchUp, trimEnd(VERSE, 2)],
    ],
  ],
  [
    "one trims its front, and the other has cut it, moved the end and changed the tempo",
    [
      [1, remove(VERSE)],
      [0, cut(CHORUS, 24, END), send],
      [1, trimFront(CHORUS, 18)],
      [0, move(END, 108), setTempo(80)],
    ],
  ],
  [
    "both cut its front off, and one of them has changed the tempo before",
    [
      [1, cut(VERSE, 6, OTHER_END)],
      [0, setTempo(60)],
      [1, cutFrontOff(CHORUS, 22, END)],
      [0, cutFrontOff(CHORUS, 20, LAST_END)],
      [1, trimFront(END, 24)],
    ],
  ],
  [
    "one undoes a cut after the other has moved the end",
    [
      [0, cut(VERSE, 8, END), send, receive],
      [1, catchUp, move(END, 60), send],
      [0, catchUp, undo],
    ],
  ],
  [
    "one takes back that its front was cut off, and the other has cut that front and moved the rest",
    [
      [0, cutFrontOff(VERSE, 8, END), send, receive],
      [1, cut(VERSE, 4, OTHER_END), move(OTHER_END, 60), catchUp, send, receive, send],
      [0, undo],
    ],
  ],
  [
    "one deletes it and brings it back, while the other moves it and keeps only an end",
    [
      [1, remove(VERSE), send, undo],
      [0, move(VERSE, 60), cut(VERSE, 68, END), remove(VERSE)],
    ],
  ],
  [
    "one undoes a cut, and the other has cut it before that and deleted what lay between",
    [
      [0, cut(VERSE, 8, END)],
      [1, cut(VERSE, 4, OTHER_END)],
      [0, send],
      [1, cutFrontOff(OTHER_END, 8, LAST_END), catchUp],
      [0, undo],
    ],
  ],
  [
    "one takes back that its front was cut off, and the other has cut the front off behind that",
    [
      [0, cutFrontOff(VERSE, 2, END), send],
      [1, catchUp, cutFrontOff(END, 6, OTHER_END)],
      [0, undo],
    ],
  ],
  [
    "one deletes it, brings it back and cuts it, and the other has cut its front off in that place",
    [
      [1, remove(VERSE)],
      [0, cutFrontOff(VERSE, 2, END)],
      [1, send, undo, cut(VERSE, 2, OTHER_END), trimFront(OTHER_END, 4)],
    ],
  ],
  [
    "one takes back that its front was cut off, and the other has moved it and cut that front",
    [
      [0, move(VERSE, 60)],
      [1, cutFrontOff(VERSE, 6, END), send],
      [0, cut(VERSE, 64, OTHER_END)],
      [1, undo],
    ],
  ],
  [
    "one takes back that its front was cut off, and cuts it off later, and the other has cut it before both",
    [
      [1, cutFrontOff(VERSE, 4, END)],
      [0, cut(VERSE, 2, OTHER_END)],
      [1, send, undo, cutFrontOff(VERSE, 6, LAST_END)],
    ],
  ],
  [
    "one undoes a cut and cuts the front off there, and the other has cut it off before that",
    [
      [1, cut(VERSE, 4, END), undo],
      [0, cutFrontOff(VERSE, 2, OTHER_END)],
      [1, cutFrontOff(VERSE, 4, LAST_END), send],
    ],
  ],
  [
    "one deletes the end and brings it back, and the other has trimmed off all but that",
    [
      [1, trimFront(VERSE, 2)],
      [0, cut(VERSE, 2, END)],
      [1, send],
      [0, remove(END), catchUp, undo],
    ],
  ],
  [
    "one cuts its front off again after an undo, and the other has trimmed it",
    [
      [1, cutFrontOff(VERSE, 8, END), undo],
      [0, trimFront(VERSE, 2), send],
      [1, catchUp, redo],
    ],
  ],
  [
    "both cut its front off, and one of them takes that back",
    [
      [1, cutFrontOff(VERSE, 6, END)],
      [0, cutFrontOff(VERSE, 8, OTHER_END)],
      [1, send],
      [0, catchUp, undo],
    ],
  ],
  [
    "one undoes a trim and deletes the front, while the other undoes the cut behind that",
    [
      [0, cut(VERSE, 4, END), send, receive],
      [1, catchUp, trimFront(VERSE, 2), send, receive],
      [0, catchUp],
      [1, undo],
      [0, undo],
      [1, remove(VERSE)],
    ],
  ],
  [
    "one undoes a cut and moves it, and the other has deleted its front",
    [
      [0, cut(VERSE, 8, END), send, receive],
      [1, catchUp],
      [0, undo, move(VERSE, 68), send],
      [1, remove(VERSE)],
    ],
  ],
  [
    "one undoes a cut and moves it, and the other has made that cut, too, and deleted the front",
    [
      [1, cut(VERSE, 2, END)],
      [0, cut(VERSE, 2, OTHER_END)],
      [1, undo],
      [0, move(VERSE, 100)],
      [1, send, move(VERSE, 48)],
      [0, remove(VERSE)],
    ],
  ],
  [
    "one takes back that its front was trimmed off, and the other has moved that",
    [
      [1, trimFront(VERSE, 2), send],
      [0, cut(VERSE, 2, END), move(VERSE, 40)],
      [1, undo],
    ],
  ],
  [
    "one deletes it, brings it back and trims it, and the other has moved it and kept only an end",
    [
      [1, remove(VERSE)],
      [0, move(VERSE, 72)],
      [1, send],
      [0, cut(VERSE, 74, END)],
      [1, undo],
      [0, remove(VERSE)],
      [1, trimEnd(VERSE, 14)],
    ],
  ],
  [
    "one undoes a cut, cuts it later and trims the end, and the other has made that cut as well",
    [
      [1, cut(VERSE, 6, END), send],
      [0, cut(VERSE, 8, OTHER_END)],
      [1, undo, cut(VERSE, 8, LAST_END), trimEnd(LAST_END, 14)],
    ],
  ],
  [
    "one trims it, and deletes what the other's cut has left of its front, while the other undoes the cut",
    [
      [1, cut(VERSE, 4, END)],
      [0, trimFront(VERSE, 2), trimEnd(VERSE, 14), trimFront(VERSE, 4)],
      [1, send, undo],
      [0, catchUp, remove(VERSE)],
    ],
  ],
  [
    "one cuts it, moves the end and trims it, and the other undoes a cut of theirs that lies in that",
    [
      [1, cut(VERSE, 8, END)],
      [0, cut(CHORUS, 24, LAST_END), cut(VERSE, 4, OTHER_END), move(OTHER_END, 43)],
      [1, send, undo],
      [0, catchUp, trimEnd(END, 53)],
    ],
  ],
  [
    "one sets another tempo, cuts it and sets the front's level, and the other trims that front off",
    [
      [1, setTempo(60), cut(VERSE, 2, END), setSound(VERSE, { gainDb: 3 })],
      [0, trimFront(VERSE, 4)],
    ],
  ],
  [
    "one undoes a cut, trims its front up to there and cuts it behind that, and the other has moved it",
    [
      [1, cut(CHORUS, 18, END)],
      [0, move(CHORUS, 43)],
      [1, undo, send, trimFront(CHORUS, 18), cut(CHORUS, 24, OTHER_END)],
    ],
  ],
  [
    "one cuts it, sees that the other has cut it behind that, and deletes only what lies between",
    [
      [0, trimEnd(VERSE, 12), trimFront(VERSE, 2), cut(CHORUS, 18, END)],
      [1, cut(CHORUS, 24, OTHER_END), send],
      [0, catchUp, remove(END)],
      [1, cut(CHORUS, 18, LAST_END)],
    ],
  ],
  [
    "one does a cut again, and the other has changed the tempo and cut it behind that",
    [
      [0, setTempo(150)],
      [1, cut(VERSE, 4, END)],
      [0, cut(VERSE, 6, OTHER_END)],
      [1, undo],
      [0, send],
      [1, catchUp, redo],
    ],
  ],
  [
    "one undoes a cut and trims the end twice, and the other has cut that end",
    [
      [1, cut(CHORUS, 20, END), undo],
      [0, cut(CHORUS, 22, OTHER_END)],
      [1, trimEnd(CHORUS, 30), setTempo(60), send, trimEnd(CHORUS, 21)],
    ],
  ],
  [
    "one cuts its front off and moves that, while the other trims it off and undoes that",
    [
      [0, remove(CHORUS)],
      [1, trimFront(VERSE, 2), send, undo],
      [0, cut(VERSE, 2, END), move(VERSE, 30)],
    ],
  ],
  [
    "one trims the front of a part, and the other has made the same cut and trims that part's end",
    [
      [0, cut(CHORUS, 24, END)],
      [1, cut(CHORUS, 24, OTHER_END)],
      [0, trimFront(END, 26)],
      [1, setTempo(60)],
      [0, send],
      [1, trimEnd(OTHER_END, 26)],
    ],
  ],
  [
    "one cuts it, turns the front around and deletes that, and the other undoes the same cut",
    [
      [0, cut(CHORUS, 24, END), turn(CHORUS)],
      [1, cut(CHORUS, 24, OTHER_END), undo],
      [0, remove(CHORUS)],
      [1, send],
    ],
  ],
  [
    "one turns it around, cuts the front off and deletes that, and the other deletes the track and brings it back",
    [
      [0, remove(CHORUS)],
      [1, removeTrack],
      [0, turn(VERSE), cut(VERSE, 8, END), remove(VERSE)],
      [1, undo],
    ],
  ],
  [
    "one turns it around, cuts the front off and deletes that, and the other has deleted it and brings it back afterwards",
    [
      [1, remove(VERSE), send],
      [0, turn(VERSE), cut(VERSE, 8, END), remove(VERSE), catchUp, send],
      [1, catchUp, undo],
    ],
  ],
  [
    "one sets another tempo, cuts it and trims the end, and the other has cut it at the same beat of the former tempo",
    [
      [0, setTempo(150)],
      [1, cut(VERSE, 8, END)],
      [0, cut(VERSE, 8, OTHER_END)],
      [1, send],
      [0, trimEnd(VERSE, 6)],
    ],
  ],
  [
    "one turns it around, cuts it twice and turns the end back, and the other has made the first cut as well",
    [
      [0, turn(CHORUS)],
      [1, cut(CHORUS, 20, END)],
      [0, cut(CHORUS, 20, OTHER_END), cut(OTHER_END, 28, LAST_END), turn(LAST_END)],
    ],
  ],
  [
    "one undoes a cut and that its end was turned around, and the other has cut that end",
    [
      [0, cut(VERSE, 8, END), turn(END), send, receive, send, receive],
      [1, catchUp],
      [0, undo, undo],
      [1, cut(END, 12, OTHER_END)],
    ],
  ],
  [
    "one undoes its cut, and the other has turned the end back and deleted the front",
    [
      [0, turn(VERSE), cut(VERSE, 8, END), send, receive, send, receive],
      [1, catchUp],
      [0, undo],
      [1, turn(END), remove(VERSE), send],
    ],
  ],
  [
    "one deletes its front, and the other has undone the cut and turned it around",
    [
      [0, cut(VERSE, 8, END), send, receive],
      [1, catchUp, remove(VERSE)],
      [0, undo, turn(VERSE), send, receive, send],
    ],
  ],
  [
    "one deletes its front, and the other has undone the cut and made another one",
    [
      [0, cut(VERSE, 8, END), send, receive],
      [1, catchUp, remove(VERSE)],
      [0, undo, cut(VERSE, 12, OTHER_END), send, receive, send],
    ],
  ],
  [
    "one turns it around, cuts it and deletes the end, and the other has made the same cut and undone it",
    [
      [0, turn(VERSE), cut(VERSE, 8, END), remove(END)],
      [1, cut(VERSE, 8, OTHER_END), undo, send],
    ],
  ],
])("lets a recording sound once, and asks nobody, when %s", (_, story) => {
  // An expectation takes the place of an answer: a story fails as soon as a device is asked about
  // a conflict, even if the sound would come out right.
  tell(openStores(), story, ({ isInConflict }) => expect(isInConflict).toBe(false));
});

// Told with the default answer, so a conflict may come up here. The cut leaves VERSE beats 0 to 2,
// and trimming it to 1 leaves one beat, the least that trimFront allows. Its window then starts at
// 0.5 seconds, behind 0.45, so second 0 counts as taken away.
it("goes on when one cuts a recording and trims its front, while the other trims that off and undoes it", () => {
  tell(openStores(), [
    [1, trimFront(VERSE, 2), send, undo],
    [0, cut(VERSE, 2, END), trimFront(VERSE, 1)],
  ]);
});

// The text in each entry completes the title. In the second, the first undo takes back the turn of
// CHORUS and the next one the deletion of VERSE.
it.each<[string, readonly Step[]]>([
  ["", [remove(VERSE), undo]],
  [", with another one turned around in between", [remove(VERSE), turn(CHORUS), undo, undo]],
])(
  "keeps what was done to a recording without a connection when it was deleted and brought back meanwhile%s",
  (_, steps) => {
    const clips = [recording(11, 0), recording(12, 16)];
    const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips });
    const { devices } = connectDevices(openStores(), seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    move(VERSE, 40)(here);
    fadeIn(CHORUS, 1)(here);
    for (const step of steps) {
      step(there);
      // Leaves the first device out, so the deletion and its undo are exchanged one at a time,
      // while that device's move and fade still wait.
      bringInStep([there]);
    }
    bringInStep(devices);
    // Equal projects alone would also pass if both had lost the move, so the beat is looked at as
    // well.
    expect(here.state.workingSnapshot).toEqual(there.state.workingSnapshot);
    expect(findClip(there.state.workingSnapshot, VERSE)).toMatchObject({ startBeat: 40 });
  },
);

it.each([0, 1])(
  "plays only the front backwards when one turns that around and the other undoes its cut (%i)",
  (earlier) => {
    const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [recording(11, 0)] });
    const { devices } = connectDevices(openStores(), seed);
    const [first, second] = devices as [SyncedDevice, SyncedDevice];
    cut(VERSE, 8, END)(first);
    bringInStep(devices);
    // Neither has heard of the other's step: the first device sees one whole recording again,
    // while the second turns a front of 8 beats. Which of them sends first is the number in the
    // title.
    undo(first);
    turn(VERSE)(second);
    devices[earlier]!.send();
    bringInStep(devices);
    const { clips } = first.state.workingSnapshot;
    const backwards = clips.filter(({ audioState }) => audioState!.reversed);
    // The 8 seconds sound once in total, and 4 of them backwards: beats 0 to 8 are seconds 0 to 3.
    // Had the turn gone for the joined recording, the second number would be 8.
    expect([clips, backwards].map((each) => heard({ ...seed, clips: each }).length)).toEqual([8, 4]);
  },
);

it.each<[string, Step, Step, number]>([
  ["nothing when others have deleted what an undo was to delete", remove(END), undo, 0],
  ["that a deletion wasn't made when others have undone the cut of that end", undo, remove(END), 1],
])("says %s", (_, theirs, mine, count) => {
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [recording(11, 0)] });
  const { devices } = connectDevices(openStores(), seed);
  const [first, second] = devices as [SyncedDevice, SyncedDevice];
  cut(VERSE, 8, END)(first);
  bringInStep(devices);
  // Undo takes back a device's own edit, so it has to be done by the one that made the cut. The
  // comparison works because undo is a single function, while remove builds a new one at each
  // call.
  const [here, there] = mine === undo ? [first, second] : [second, first];
  theirs(there);
  // Theirs is sent before mine is done, but not received, so mine is made without knowing of it
  // and arrives second.
  there.send();
  mine(here);
  bringInStep(devices);
  // In both orders the undone cut prevails: the recording sounds with its 8 seconds, and the
  // deletion of END takes none away.
  expect(heard(there.state.workingSnapshot)).toHaveLength(SECONDS.length);
  expect(here.news.flatMap(({ droppedOperations = [] }) => droppedOperations)).toHaveLength(count);
});

it.each<[string, number, readonly Step[]]>([
  ["copied and trimmed", 3, [trimFront(OTHER_END, 82)]],
  ["cut and pasted", 3, [remove(END)]],
  ["cut and pasted, up to its end,", 6, [remove(END)]],
])("brings all of a recording back when another device has %s a clip that plays some of it", (_, seconds, theirs) => {
  // The version is set apart because the clip that is created later goes without one, while the
  // part in the seed gets it back.
  const { version, ...whole } = recording(11, 0);
  const audioState = { ...whole.audioState!, sourceStartSeconds: 2, sourceDurationSeconds: seconds };
  const part = { ...whole, asset: whole.asset!, lengthBeats: 2 * seconds, audioState };
  const clips = [recording(11, 0), { ...part, version, id: END, name: "Part", startBeat: 40 }];
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips });
  const { devices } = connectDevices(openStores(), seed);
  const [first, second] = devices as [SyncedDevice, SyncedDevice];
  remove(VERSE)(first);
  bringInStep(devices);
  edit(second, { type: "clip.create", clip: { ...part, id: OTHER_END, name: "Copy", startBeat: 80 } });
  for (const step of theirs) step(second);
  // The first device has to know of the copy before it undoes. Trimmed to beat 82, the copy plays
  // seconds 3 and 4; in the other entries it stays whole and the part is gone.
  bringInStep(devices);
  undo(first);
  // All 16 beats have to return, not just what no other clip plays: the copy is no part that was
  // cut off this recording.
  expect(clipOf(first, VERSE).lengthBeats).toBe(2 * SECONDS.length);
});

it.each<[string, readonly Step[]]>([
  ["moved it", []],
  ["moved it and cut that", [cut(VERSE, 42, OTHER_END)]],
])("says that a front that was trimmed off doesn't come back where the other device has %s", (_, theirs) => {
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [recording(11, 0)] });
  const { devices } = connectDevices(openStores(), seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  // Trimmed to beat 4, VERSE keeps seconds 2 to 7 here. The other device, not knowing that, makes
  // seconds 0 and 1 a clip of their own under the same id and takes it to beat 40.
  trimFront(VERSE, 4)(here);
  here.send();
  cut(VERSE, 4, END)(there);
  move(VERSE, 40)(there);
  for (const step of theirs) step(there);
  bringInStep(devices);
  expect(here.takeBack("undo")).toBe(1);
  // The end plays 6 seconds and the moved front 2, also when that is cut in two. If the undo drew
  // the end out over the front again, 10 would be heard.
  expect(heard(here.state.workingSnapshot)).toHaveLength(SECONDS.length);
});

/**
 * Repeated names are drawn more often: of the 14 that constantFrom gets below, 3 are cuts.
 */
const SHAPING = ["cut", "cut", "cut", "move", "remove", "front", "front", "end", "end"] as const;
/**
 * Which clip and which place come as numbers from 0 to 3 and are resolved on the device's clips
 * when the step runs, since what will be there isn't known when the story is drawn.
 */
const edits: fc.Arbitrary<Step> = fc
  .tuple(fc.constantFrom(...SHAPING, "fade", "gain", "turn", "tempo", "track"), fc.nat(3), fc.nat(3))
  .map(([kind, which, where]) => (device) => {
    const { clips } = device.state.workingSnapshot;
    // The remainder keeps the index within the list. With no clips it is NaN, the clip is
    // undefined, and the step does nothing.
    const clip = clips[which % clips.length];
    if (!clip) return;
    const { id } = clip;
    const end = clip.startBeat + clip.lengthBeats;
    // In few places, so that both cut in the same ones.
    const splitBeat = clip.startBeat + 2 * (1 + where - clip.audioState!.sourceStartSeconds);
    // At two beats a second, splitBeat aims at second 1, 2, 3 or 4 of the recording, however much
    // of its front is gone: for a clip at beat 20 whose window starts at second 1, a where of 1
    // gives 20 + 2 * (1 + 1 - 1) = 22, which is second 2. In a part that starts at second 4, a
    // where of 0 lies 6 beats before it. Each entry is a function, so just the chosen one takes a
    // number from pieces.
    const step = {
      cut: () => cut(id, splitBeat, testId(++pieces)),
      move: () => move(id, 20 + 10 * where + which),
      remove: () => remove(id),
      front: () => trimFront(id, clip.startBeat + 2),
      end: () => trimEnd(id, end - 2),
      // The fade-in takes up to 1.5 seconds and the fade-out half of what plays, so in a short
      // part the two can overlap.
      fade: () =>
        setSound(id, { fadeInSeconds: where / 2, fadeOutSeconds: clip.audioState!.sourceDurationSeconds / 2 }),
      gain: () => setSound(id, { gainDb: where }),
      turn: () => turn(id),
      tempo: () => setTempo([60, 80, 120, 150][where]!),
      track: () => removeTrack,
    }[kind]!;
    try {
      // Random steps can ask for what isn't possible: an error that operationRefusal recognizes
      // makes the step do nothing, any other one is thrown on and fails the run.
      step()(device);
    } catch (error) {
      if (!operationRefusal(error)) throw error;
    }
  });
/**
 * Starts far above the ids of the recordings and goes on over all stories, so no two random cuts
 * are given the same id. It is read when a step runs, after the module has set it.
 */
let pieces = 100_000;

it("lets what nobody has taken away of a recording sound once, whatever two devices do with it", async () => {
  const stores = openStores();
  const steps = fc.oneof(
    { weight: 7, arbitrary: edits },
    { weight: 3, arbitrary: fc.constantFrom(undo, undo, redo) },
    { weight: 4, arbitrary: fc.constantFrom(send, receive, catchUp) },
  );
  // Each turn is one step on device 0 or 1. The size lets lengths go up to the full 30; by default
  // fast-check would lean to shorter stories.
  const stories = fc.array(fc.tuple(fc.nat(1), steps), { maxLength: 30, size: "max" });
  // The same ones each time; STORIES=2000 looks for new ones.
  const { STORIES } = process.env;
  // With a number given, the seed is left out and fast-check picks one, which it reports with a
  // failing story. The limit at the end leaves 20 minutes for long runs.
  const runs = STORIES ? { numRuns: Number(STORIES) } : { numRuns: 100, seed: 1 };
  // Told with keepLocal, so conflicts are settled here rather than forbidden. When the
  // expectations in tell fail, fast-check tries simpler stories to find a small one that still
  // fails.
  await fc.assert(
    fc.property(stories, (story) => tell(stores, story)),
    runs,
  );
}, 1_200_000);
