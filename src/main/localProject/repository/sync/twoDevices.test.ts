/*
 * Plays random stories on two devices that share one hosted service, and checks that both end with
 * the same project and that no edit vanishes unnoticed. A step works on one device and builds its
 * operations from what that device shows at that moment, so the same story can take a different
 * course after every exchange. Steps that write leave marks, namely pitches, beats or asset ids of
 * their own, which can be counted later. The test keeps track of the marks that come and go
 * through each user's doing, then lets the devices catch up and compares these records with the
 * service's project.
 */
import { normalizeHistoryMeter, notesWrittenBy, reencodeNotes, withNotes } from "@corvane/agent";
import {
  buildClearSpanOps,
  discoverTrackInstrumentAssets,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  operationRefusal,
  type ProjectOperation,
  targetsOf,
} from "@corvane/project-ops";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { AGENT_BATCHES } from "../../testing/agentBatches.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { type EditWish, editWishes, makeEdit } from "../../testing/generatedEdits.ts";
import type { HostedService } from "../../testing/hostedService.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { playingSample, testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, keepLocal, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { effectiveSynthPatchForAssignment } from "../assets/generatedAssignmentOps.ts";
import { hasConflictedOperations } from "../operationLog.ts";
import { getProjectState } from "../projectState.ts";
import { pinSnapshotRevision } from "../replay.ts";

/**
 * The return value is ignored except for DISCARDED, by which asUser recognises that local work was
 * thrown away.
 */
type Step = (device: SyncedDevice, service: HostedService) => unknown;

/**
 * asUser compares a step with these two constants by identity to learn the direction, so a story
 * has to hold these very functions and not wrappers around them.
 */
const undo: Step = (device) => device.takeBack("undo");
const redo: Step = (device) => device.takeBack("redo");

/**
 * The number from 0 to 5 goes to the maker as it is, and most makers take it modulo the length of
 * a list. With two clips, 3 means the second one.
 */
const works = (...makes: readonly Work[]) =>
  fc.tuple(fc.constantFrom(...makes), fc.nat(5)).map(([make, which]) => working(make, which));
/** As the editors do it: what is written in one clip after the other becomes one entry. */
const goesOn = (...makes: readonly Work[]) =>
  fc.tuple(fc.constantFrom(...makes), fc.nat(5)).map(
    ([make, which]): Step =>
      (device) => {
        // The operations are made when the step runs and not when the story is drawn, since clips
        // and tracks may have changed or disappeared by then.
        const operations = make(device.state.workingSnapshot, which);
        // The first target decides which entry the writing may continue. A maker that found
        // nothing to do gives no operations, hence no target, and the step does nothing.
        const [target] = operations.flatMap(targetsOf);
        if (target) unlessRefused(() => device.goOnWith(operations, target.id));
      },
  );
/** Versions have to match. */
const insists = (...makes: readonly Work[]) =>
  fc.tuple(fc.constantFrom(...makes), fc.nat(5)).map(([make, which]) => working(make, which, true));

/**
 * The weights add up to 32, so sending and receiving come up 3 times in 32 each, and the devices
 * drift apart in between. A name listed twice is drawn twice as often within its group: undo takes
 * two thirds of the 3 that it shares with redo. playSample is only drawn where versions have to
 * match.
 */
const steps: fc.Arbitrary<Step> = fc.oneof(
  {
    weight: 4,
    arbitrary: works(
      drawPoint,
      writeNote,
      writeNote,
      writeInPiece,
      moveNote,
      recordTake,
      joinClips,
      passNoteOn,
      placeOver,
    ),
  },
  {
    weight: 3,
    arbitrary: works(
      ...AGENT_BATCHES.map(
        (batch): Work =>
          (snapshot, which) =>
            batch(snapshot, which, newId),
      ),
    ),
  },
  { weight: 3, arbitrary: goesOn(drawPoint, writeNote, writeNote, moveNote, turnKnob) },
  { weight: 2, arbitrary: works(chooseSynth, turnKnob, turnKnob) },
  { weight: 1, arbitrary: insists(chooseSynth, turnKnob, playSample, playSample) },
  { weight: 1, arbitrary: insists(writeNote, writeNote, moveNote, writeInPiece) },
  { weight: 5, arbitrary: fc.tuple(editWishes, fc.boolean()).map(([wish, strict]) => editing(wish, strict)) },
  { weight: 3, arbitrary: fc.constantFrom(undo, undo, redo) },
  {
    weight: 1,
    arbitrary: fc.nat(5).map(
      (which): Step =>
        (device) =>
          device.revert(which, "guarded"),
    ),
  },
  { weight: 3, arbitrary: fc.constant<Step>((device) => device.send()) },
  { weight: 3, arbitrary: fc.constant<Step>((device) => device.receive()) },
  {
    weight: 3,
    arbitrary: fc.constantFrom<Step[]>(
      (device) => unlessRefused(() => device.changeMeter("3/4")),
      (device) => unlessRefused(() => device.changeMeter("4/4")),
      (device) => device.loseAnswer(),
      (device) => device.restart(),
      (device) => device.catchUp(),
      (device) => device.catchUp(1),
      keepLocal,
      (device) => device.isInConflict && discard(device),
      (device, service) => reseed(device, service, false),
      (device, service) => reseed(device, service, true),
      (_, service) => service.renumber(),
      (device) => device.takeOver(),
    ),
  },
);

/**
 * A discard removes work without adding an edit, so the count of edits can't reveal it. The symbol
 * passes through the step that calls discard only during a conflict, which otherwise returns
 * false.
 */
const DISCARDED = Symbol();
function discard(device: SyncedDevice): typeof DISCARDED {
  device.restoreCloud();
  return DISCARDED;
}

/** What the service lacks is made again, also where others have taken it back. */
function reseed(device: SyncedDevice, { snapshot }: HostedService, force: boolean): void {
  // This has to be read before the reseed, while the device's confirmed project and the service's
  // still differ. Copies count, too: a mark that is here twice and there once is noted.
  for (const each of without(marksOf(device.state.confirmedSnapshot), marksOf(snapshot))) mayStay.add(each);
  device.reseed(force);
}

/**
 * Goes on counting across stories, unlike marks: the stores are shared by all runs, and each story
 * needs a project id that they don't hold yet. The first id given out is testId(101), above the
 * fixed ones of the seed.
 */
let ids = 100;
const newId = () => testId(++ids);

// Notes that only one step of a story writes, at a place of their own, and likewise points and sounds: they can be looked for
// later.
let marks = 0;
/** Those of which others may have made something: it stays when whoever made them takes them back. */
const mayStay = new Set<string>();
/**
 * Every note name but C counts as marked, which fits PITCHES, where C and C# are left out. The
 * global flag is fine with match and replace, which start at the beginning each time; test or exec
 * would carry lastIndex from one text to the next.
 */
const MARKED_NOTES = /^N: [ABD-G].*$/gm;
/**
 * Ten names in nine octaves give 90 pitches. A story has at most 60 steps, and a step raises marks
 * by one at most, so the index stays in range as long as marks starts at 0 in each story.
 */
const PITCHES = ["D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"].flatMap((name) =>
  [0, 1, 2, 3, 4, 5, 6, 7, 8].map((octave) => name + octave),
);
const pitchOf = (line: string) => line.split(" ")[1]!;

/** As they were written, in 4/4. */
const written = new Set<string>();

function noteAt(pitch: string, beat: number, { project }: EngineProjectSnapshot): string {
  const note = `N: ${pitch} @${1 + Math.floor(beat / 4)}:${1 + (beat % 4)} → 1`;
  written.add(note);
  return reencodeNotes(note, "4/4", normalizeHistoryMeter(project.timeSignature));
}

/**
 * Brings the notes back to 4/4 before they are matched, because written holds them in that meter.
 * Without this, a change to 3/4 would make correct notes look misplaced.
 */
function notesIn({ clips, project }: EngineProjectSnapshot): ReadonlySet<string> {
  const meter = normalizeHistoryMeter(project.timeSignature);
  return new Set(clips.flatMap(({ ravoscript }) => reencodeNotes(ravoscript, meter, "4/4").match(MARKED_NOTES) ?? []));
}

/** The marked notes, points and sounds of a project, each as often as it is there. */
function marksOf({ tracks, clips, automationLanes = [] }: EngineProjectSnapshot): string[] {
  // Pitches, beats and asset ids share one list. They can be told apart by their form: a point is
  // a bare number such as "105", a pitch starts with a letter.
  const notes = clips.flatMap(({ ravoscript }) => ravoscript.match(MARKED_NOTES)?.map(pitchOf) ?? []);
  // Other automation goes with the track or the effect that it moves.
  const lanes = automationLanes.filter(({ trackId }) => trackId === null);
  const points = lanes.flatMap((lane) => lane.points.map(({ timeBeats }) => `${timeBeats}`));
  const samples = tracks.flatMap((track) => discoverTrackInstrumentAssets(track.id, track.instrumentSource));
  return [
    ...notes,
    ...points,
    ...clips.flatMap(({ asset }) => asset?.assetId ?? []),
    ...samples.map(({ asset }) => asset.assetId),
  ];
}

/**
 * What is left after one of each is taken out are the surplus copies: D5, D5, E1 leaves D5. An
 * undo may remove one copy while another stays, so such marks are exempt from the last check on
 * what was taken back.
 */
function noteCopies(marked: readonly string[]): void {
  for (const each of without(marked, [...new Set(marked)])) mayStay.add(each);
}

/**
 * Only proposes operations and leaves the device alone. An empty list means that the snapshot has
 * nothing suitable, which is common in a random story.
 */
type Work = (snapshot: EngineProjectSnapshot, which: number) => readonly ProjectOperation[];

/**
 * Strict edits pass no policy, the others pass "latest".
 */
function working(make: Work, which: number, strict = false): Step {
  return (device) => {
    const { workingSnapshot } = device.state;
    const operations = make(workingSnapshot, which);
    // A copy is its maker's own, also when its original is deleted at once and others take back what was in that.
    const copied = operations.map((op) => op.type === "clip.duplicate" && op.sourceClipId);
    // Operations other than a duplicate put false into copied, which matches no clip id.
    const clips = workingSnapshot.clips.filter(({ id }) => copied.includes(id));
    // Tracks and lanes are emptied so that just the notes and sounds of the copied clips are
    // noted, not every mark in the project.
    for (const each of marksOf({ ...workingSnapshot, tracks: [], automationLanes: [], clips })) mayStay.add(each);
    if (operations.length > 0) unlessRefused(() => device.edit(operations, strict ? undefined : "latest"));
  };
}

function drawPoint({ automationLanes = [] }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  // Without lanes the index is NaN and the lane undefined, which the next line catches. The other
  // makers rely on the same for empty lists.
  const lane = automationLanes[which % automationLanes.length];
  if (!lane) return [];
  // The points start at beat 101, and each has a beat that no other drawPoint of the story uses,
  // so the beat alone identifies it.
  const points = [...lane.points, { timeBeats: 100 + ++marks, value: 0 }];
  return [{ type: "automation.points.replace", laneId: lane.id, points }];
}

function writeNote(snapshot: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const clip = snapshot.clips[which % snapshot.clips.length];
  if (!clip) return [];
  // Arguments are evaluated from left to right, so marks is raised first and then serves as the
  // beat as well: the fifth mark is D5 at beat 5.
  const note = noteAt(PITCHES[++marks]!, marks, snapshot);
  return [{ type: "clip.content.replace", clipId: clip.id, ravoscript: `${clip.ravoscript}\n${note}`.trim() }];
}

/** As the agent does it: a piece is moved away and gets a note, and another clip a name. */
function writeInPiece(snapshot: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const { clips, tracks } = snapshot;
  const [clip, other] = [clips[which % clips.length], clips[(which + 1) % clips.length]];
  const track = tracks[which % tracks.length];
  // With a single clip, both picks are the same one. The piece gets notes, so clips with a sound
  // are out.
  if (!clip || !other || !track || clip === other || clip.asset || clip.lengthBeats < 1) return [];
  const piece = newId();
  const note = noteAt(PITCHES[++marks]!, marks, snapshot);
  // The order matters: the piece must exist before it is moved and written in. It gets the text of
  // the whole clip plus the new note, not just its half, so a note can be in both pieces
  // afterwards. Without another track that takes notes, it goes to a beat between 40 and 90.
  return [
    { type: "clip.split", clipId: clip.id, splitBeat: clip.startBeat + clip.lengthBeats / 2, createdClipId: piece },
    track.id === clip.trackId || track.trackKind === "audio"
      ? { type: "clip.move", clipId: piece, startBeat: 40 + which * 10 }
      : { type: "clip.transfer", clipId: piece, trackId: track.id },
    { type: "clip.content.replace", clipId: piece, ravoscript: `${clip.ravoscript}\n${note}`.trim() },
    { type: "clip.update", clipId: other.id, patch: { name: `Verse ${which}` } },
  ];
}

function moveNote(snapshot: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const clip = snapshot.clips.find(({ ravoscript }) => ravoscript.match(MARKED_NOTES));
  const notes = clip?.ravoscript.match(MARKED_NOTES) ?? [];
  const note = notes[which % notes.length];
  if (!clip || !note) return [];
  mayStay.add(pitchOf(note));
  const ravoscript = clip.ravoscript.replace(note, noteAt(pitchOf(note), 100 + ++marks, snapshot));
  return [{ type: "clip.content.replace", clipId: clip.id, ravoscript }];
}

/** What lies where it is recorded is cut first. */
function recordTake(snapshot: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const { tracks, clips, project } = snapshot;
  const track = tracks[which % tracks.length];
  if (!track) return [];
  const tempo = project.tempo!;
  // Four seconds are tempo / 60 * 4 beats, or tempo / 15: at 120 that is 8 beats, which matches
  // the 4 seconds of the asset below.
  const span = { trackId: track.id, startBeat: which * 2, lengthBeats: track.trackKind === "audio" ? tempo / 15 : 3 };
  const onTrack = clips.filter(({ trackId }) => trackId === track.id);
  const room = buildClearSpanOps(onTrack, span, { tempo, normalize: String, createClipId: newId });
  marks += 1;
  mayStay.add(PITCHES[marks]!);
  const content =
    track.trackKind === "audio"
      ? { asset: testAsset(marks, { durationSeconds: 4 }), audioState: testAudioClip(marks).audioState! }
      : { ravoscript: noteAt(PITCHES[marks]!, marks, snapshot) };
  // The room is made in the same edit and before the new clip, so the cuts and the take are undone
  // together.
  return [...room, { type: "clip.create", clip: { ...span, id: newId(), name: `Take ${marks}`, ...content } }];
}

/**
 * The position in this list is part of the values that turnKnob writes and mixedSynths reads.
 */
const SYNTHS = ["Sine Wave", "Square Wave", "Triangle Wave"];

/** As the studio does it: what was turned goes with the former one. */
function chooseSynth({ tracks }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const track = tracks.find(({ trackKind }) => trackKind !== "audio");
  const name = SYNTHS[which % SYNTHS.length]!;
  if (!track || track.instrumentId === name) return [];
  const device = { presetId: name, instrumentId: name, deviceKind: "synth" } as const;
  // Both go into one edit, so that nobody sees the new synthesizer with the knobs of the former
  // one.
  return [
    { type: "device.assign", trackId: track.id, ...device },
    { type: "device.clearPatch", trackId: track.id },
  ];
}

/** To a value that tells at which synthesizer that was. */
function turnKnob({ tracks }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const track = tracks.find(({ instrumentId }) => SYNTHS.includes(instrumentId ?? ""));
  if (!track) return [];
  // The hundreds name the synthesizer: with "Square Wave", second in the list, and 3 for which,
  // the value is 5103. There is room for which as long as it stays below 100.
  const value = 5000 + 100 * SYNTHS.indexOf(track.instrumentId!) + which;
  return [{ type: "device.setParam", trackId: track.id, path: "instrument.synth.filter.cutoffHz", value }];
}

/** As a generated sound comes: with all that the synthesizer plays. */
function playSample({ tracks }: EngineProjectSnapshot): ProjectOperation[] {
  const track = tracks.find(({ instrumentId }) => SYNTHS.includes(instrumentId ?? ""));
  if (!track) return [];
  const patch = effectiveSynthPatchForAssignment(track);
  const { synthPatch } = playingSample(testAsset(++marks));
  // The whole instrument source is replaced, so the patch has to bring along the knobs as they are
  // in this snapshot; just the second oscillator is new.
  const updates = {
    instrumentSource: { ...track.instrumentSource, synthPatch: { ...patch, oscB: synthPatch!.oscB! } },
  };
  return [{ type: "track.update", trackId: track.id, updates }];
}

/** The synthesizers with a knob where it was turned at another one. */
function mixedSynths({ tracks }: EngineProjectSnapshot): unknown[] {
  return tracks.flatMap(({ instrumentId, instrumentSource }) => {
    // Reverses turnKnob: 5103 gives index 1. A missing value counts as 0 and gives a negative
    // index, so a knob that was never turned has no owner and isn't reported.
    const value = instrumentSource?.synthPatch?.filter?.cutoffHz ?? 0;
    const owner = SYNTHS[Math.floor((value - 5000) / 100)];
    return SYNTHS.includes(instrumentId ?? "") && owner && owner !== instrumentId ? [[instrumentId, value]] : [];
  });
}

function joinClips({ clips }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const clip = clips[which % clips.length];
  const next = clips.find(({ id, trackId }) => trackId === clip?.trackId && id !== clip.id);
  if (!clip || !next || clip.asset) return [];
  // Pieces of one clip may hold the same notes, so equal lines are kept once.
  const ravoscript = [...new Set(`${clip.ravoscript}\n${next.ravoscript}`.trim().split("\n"))].join("\n");
  for (const note of ravoscript.match(MARKED_NOTES) ?? []) mayStay.add(pitchOf(note));
  return [
    { type: "clip.content.replace", clipId: clip.id, ravoscript },
    { type: "clip.delete", clipId: next.id },
  ];
}

/** From one clip to another, in one edit. */
function passNoteOn({ clips }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const clip = clips.find(({ ravoscript }) => ravoscript.match(MARKED_NOTES));
  const others = clips.filter(({ id, asset }) => id !== clip?.id && !asset);
  const other = others[which % others.length];
  const [note] = clip?.ravoscript.match(MARKED_NOTES) ?? [];
  if (!clip || !other || !note) return [];
  mayStay.add(pitchOf(note));
  // Drops every line equal to the note, so that no second copy stays behind in this clip.
  const rest = clip.ravoscript.split("\n").filter((line) => line !== note);
  return [
    { type: "clip.content.replace", clipId: clip.id, ravoscript: rest.join("\n") },
    { type: "clip.content.replace", clipId: other.id, ravoscript: `${other.ravoscript}\n${note}`.trim() },
  ];
}

/** What lies where a clip is moved to is cut first. */
function placeOver({ clips, project }: EngineProjectSnapshot, which: number): ProjectOperation[] {
  const [clip, next] = [clips[which % clips.length], clips[(which + 1) % clips.length]];
  const tempo = project.tempo!;
  // A clip with a sound only goes where another one with a sound lies, and a clip with notes where
  // notes are.
  if (!clip || !next || clip.id === next.id || !clip.asset !== !next.asset) return [];
  const place = { trackId: next.trackId, startBeat: next.startBeat, lengthBeats: clip.lengthBeats };
  // The span has the length of the moved clip, not of the one that lies there. The moved clip
  // itself is excluded, or it would be cut where it overlaps its new place.
  const room = buildClearSpanOps(clips, place, {
    tempo,
    normalize: String,
    createClipId: newId,
    excludeClipId: clip.id,
  });
  const { trackId, startBeat } = place;
  return [...room, { type: "clip.update", clipId: clip.id, patch: { trackId, startBeat } }];
}

function editing(wish: EditWish, strict: boolean): Step {
  return (device) => {
    const { workingSnapshot } = device.state;
    const operation = makeEdit(workingSnapshot, wish, newId);
    if (!operation) return;
    const notes = operation.type === "clip.content.replace" && notesWrittenBy(operation);
    // A generated text replaces all that the clip holds. The marked notes are put back behind it,
    // so that they don't disappear through an edit that wasn't meant to delete them.
    const marked = notes ? (findClip(workingSnapshot, notes.clipId!)?.ravoscript.match(MARKED_NOTES) ?? []) : [];
    const ops = [notes ? withNotes(operation, [notes.text, ...marked].join("\n")) : operation];
    unlessRefused(() => device.edit(ops, strict ? undefined : "latest"));
  };
}

/**
 * A random edit may well be refused, and the story goes on. Any other error is thrown on and fails
 * the story.
 */
function unlessRefused(act: () => void): void {
  try {
    act();
  } catch (error) {
    if (!operationRefusal(error)) throw error;
  }
}

/** What the first has more of. */
function without(marked: readonly string[], others: readonly string[]): string[] {
  // Works on a copy, since each match is used up: A1, A1, B2 without A1 leaves A1, B2. A plain set
  // difference would miss lost or additional copies.
  const rest = [...others];
  return marked.filter((each) => {
    const index = rest.indexOf(each);
    if (index >= 0) rest.splice(index, 1);
    return index < 0;
  });
}

it("gives two devices the same project, and loses no edit without a word", async () => {
  // Opened once for all stories, which keep apart by their project ids.
  const stores = [openTestStore(), openTestStore()];
  // SQLite then doesn't wait for the disk at each commit, which matters with this many small
  // writes.
  for (const { db } of stores) db.pragma("synchronous = OFF");
  const stories = fc.array(fc.tuple(fc.nat(1), steps), { minLength: 10, maxLength: 60, size: "max" });
  const decisions = fc.constantFrom("keepLocal", "restoreCloud");
  const property = fc.property(stories, decisions, (story, decision) => {
    // Module state outlives a story, and fast-check also runs the story again while it shrinks a
    // failure, so each run has to start afresh.
    marks = 0;
    mayStay.clear();
    written.clear();
    const clips = [testClip(), testClip({ id: testId(4), name: "Other", startBeat: 8 })];
    const tracks = [testTrack(), testTrack({ id: testId(6), name: "Voice", orderIndex: 1, trackKind: "audio" })];
    const seed = testSnapshot({ projectId: newId(), tracks, clips });
    const { service, devices } = connectDevices(stores, seed);
    const added = new Set<string>();
    const takenAway = new Set<string>();
    const takenBack = new Set<string>();
    // Keyed by the step object itself. If nextStep later gives an object that isn't in here, the
    // checks on what the step took back are skipped.
    const changes = new WeakMap<HistoryStepBasis, { readonly come: string[]; readonly gone: string[] }>();
    /** What the user of a device does themselves, with what they see there. */
    const asUser = (device: SyncedDevice, act: Step) => {
      const [count, before] = [device.edits.length, marksOf(device.state.workingSnapshot)];
      const direction = act === undo ? "undo" : act === redo ? "redo" : undefined;
      // Has to be asked before the step runs, as taking it changes which one is next.
      const taken = direction && device.nextStep(direction);
      const discards = act(device, service) === DISCARDED;
      const after = marksOf(device.state.workingSnapshot);
      // Without a new edit the user changed nothing themselves, so marks that arrived from the
      // other device aren't put down to them. A discard counts all the same.
      if (!discards && device.edits.length === count) return;
      const change = { come: without(after, before), gone: without(before, after) };
      for (const each of change.come) takenBack.delete(each);
      noteCopies(after);
      for (const each of change.come) added.add(each);
      for (const each of change.gone) takenAway.add(each);
      const own = taken && changes.get(taken);
      if (own) {
        // An undo takes away what the step brought, a redo takes away again what the step had
        // removed.
        const takes = direction === "undo" ? own.come : own.gone;
        // What others have made since stays, and what was made here goes.
        // A note can have been in several pieces of a clip that others have cut.
        const vanished = [...new Set(change.gone)].filter((each) => !after.includes(each));
        // A note that was only moved here goes back to where others have taken it away.
        expect(without(vanished, [...takes, ...takenBack])).toEqual([]);
        if (direction === "undo") for (const each of vanished) takenBack.add(each);
        // With several copies before, one may rightly remain, so this looks at marks that were
        // there at most once.
        const isOne = (each: string) => before.indexOf(each) === before.lastIndexOf(each);
        expect(takes.filter((each) => isOne(each) && after.includes(each))).toEqual([]);
      } else if (!discards && !direction) {
        // Right after an ordinary edit, the next undo is that edit, so its change is kept under
        // this step.
        const step = device.nextStep("undo");
        if (step) changes.set(step, change);
      }
    };
    // Revision and time of change are levelled out, so that two readings differ only if the
    // content does.
    const standing = (index: number) => ({
      isUndecided: hasConflictedOperations(stores[index]!, seed.projectId),
      editCount: devices[index]!.edits.length,
      seen: contentOf(pinSnapshotRevision(devices[index]!.state.workingSnapshot, 0)),
    });
    for (const [index, step] of story) {
      const before = standing(index);
      asUser(devices[index]!, step);
      const after = standing(index);
      // As long as the user has to decide, only they change what they see.
      if (before.isUndecided && after.isUndecided && after.editCount === before.editCount) {
        expect(after.seen).toEqual(before.seen);
      }
      // What is stored needs no repair: it is what a replay of the waiting edits gives.
      const { workingGeneration } = devices[index]!.state;
      expect(getProjectState(stores[index]!, seed.projectId)).toMatchObject({ workingGeneration });
    }

    bringInStep(devices, {
      decide(device) {
        // Goes through asUser so that marks lost with the discarded work are recorded as taken
        // away; otherwise they would later look like lost edits. keepLocal follows whatever the
        // decision was.
        if (device.isInConflict && decision === "restoreCloud") asUser(device, discard);
        keepLocal(device);
      },
      // A copy may exist only for a while during the exchange, so looking at the end alone could
      // miss it.
      onTurn: () => noteCopies(marksOf(service.snapshot)),
    });
    const present = new Set(marksOf(service.snapshot));
    // A mark that somebody added may be missing only if a user's own step took it away at some
    // point.
    expect([...added.difference(takenAway).difference(present)]).toEqual([]);
    // The opposite case: what was undone must not come back, except for marks that others may have
    // built upon.
    expect([...takenBack.difference(mayStay).intersection(present)]).toEqual([]);
    // Each at the beat at which it was written, in whichever meter.
    expect([...notesIn(service.snapshot).difference(written)]).toEqual([]);
    // Edits of a knob and of the choice of synthesizer can cross; neither may leave a value at the
    // wrong one.
    expect(mixedSynths(service.snapshot)).toEqual([]);
    const accepted = service.events.map(({ clientOpId }) => clientOpId);
    for (const { state, edits, givenUp } of devices) {
      expect(contentOf(state.workingSnapshot)).toEqual(contentOf(service.snapshot));
      expect(contentOf(state.confirmedSnapshot)).toEqual(contentOf(service.snapshot));
      // Each edit has to end in one of two ways: the service has accepted it, or the device has
      // listed it as given up.
      expect(edits.filter((id) => !accepted.includes(id) && !givenUp.includes(id))).toEqual([]);
    }
  });
  // The same ones each time, so that a rare fault doesn't end somebody else's tests; STORIES=2000 looks for new ones.
  const { STORIES } = process.env;
  // With STORIES set, no seed is passed, so fast-check picks a new one for each run.
  await fc.assert(property, STORIES ? { numRuns: Number(STORIES) } : { numRuns: 150, seed: 1 });
}, 1_200_000);

/** Each device has its own time of the last change. */
function contentOf({ project, ...rest }: EngineProjectSnapshot) {
  // Replaces the time by null instead of dropping it, on both sides of a comparison, so everything
  // else in the project still has to match.
  return { ...rest, project: { ...project, updatedAt: null } };
}
