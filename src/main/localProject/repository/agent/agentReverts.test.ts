/*
 * Plays edits into a seeded project, takes some of them back through revertAgentMutations and
 * compares what is left with a picture of the project taken earlier. The edits are told apart only
 * by their client operation ids: names such as "agent" or "user" mark no author, and what counts
 * is which ids the revert lists, newest first. A guarded revert either commits or answers with a
 * conflict that writes nothing, and a forced one may then overwrite later work. Since a committed
 * revert is stored under its own id, the same call again is answered from the log, so a test that
 * reverts several times in one mode has to pass fresh ids.
 */
import { type AgentRevertConflict, type AgentRevertMode, planMeterChangeOps } from "@corvane/agent";
import type { OperationOf, ProjectOperation } from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { applyCoalescedLocalMutation } from "../edits/coalescedMutation.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { claimNextOutboxEntry } from "../sync/outboxClaim.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { revertAgentMutations } from "./agentReverts.ts";
import { listAgentMutationTurns } from "./agentRuns.ts";
import { listRevertedReceiptReferences } from "./committedAgentChanges.ts";

const CLIP_ID = testId(3);
const LEAD_ID = testId(4);
const NEW_TRACK_ID = testId(50);

/**
 * Renames the bass unless another track is given. The tests mostly use it as a small edit with a
 * visible result that can collide with another rename of the same track but leaves clips alone.
 */
const rename = (name: string, trackId = TRACK_ID): ProjectOperation => ({
  type: "track.update",
  trackId,
  updates: { name },
});
const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
const updateClip = (patch: OperationOf<"clip.update">["patch"], clipId = CLIP_ID): ProjectOperation => {
  return { type: "clip.update", clipId, patch };
};
/**
 * Replaces the whole text of the clip, so a note that is missing from the new text counts as
 * deleted. An edit that only adds a note must therefore repeat the notes that are already there.
 */
const write = (ravoscript: string) => updateClip({ ravoscript });
const moveTo = (trackId: string) => updateClip({ trackId });
/**
 * Edits that fall back on CLIP_ID are run on this clip as well as on testClip(), so the same
 * helpers serve notes and sound. Its window of the source is four seconds long, which at 120 beats
 * per minute fills eight beats; the seconds expected below follow from that.
 */
const recording = testAudioClip(9);
/**
 * The fields for creating the recording again after its deletion, placed at beat 0. The version is
 * left out, as this goes into a create operation, while the asset is taken along so that the new
 * clip refers to the same sound.
 */
const { version: _, ...newRecording } = { ...recording, startBeat: 0, asset: recording.asset! };
/** Of the recording that plays backwards. Each part that is cut off it is named after its beat. */
const cutAt = (splitBeat: number): ProjectOperation => {
  // The id follows from the beat, so a test can name a part without a variable: cutting at beat 2
  // creates testId(62), and cutting at beat 6 creates testId(66). Two cuts at the same beat in one
  // test would clash.
  return { type: "clip.split", clipId: CLIP_ID, splitBeat, createdClipId: testId(60 + splitBeat) };
};
/**
 * Sets place, length and source window at once, and keeps the clip reversed. The three have to
 * agree: at 120 beats per minute a beat lasts half a second, so four beats need a window of two
 * seconds. With another tempo the division by two would no longer hold.
 */
const trim = (clipId: string, startBeat: number, lengthBeats: number, sourceStartSeconds: number): ProjectOperation => {
  const window = { sourceStartSeconds, sourceDurationSeconds: lengthBeats / 2 };
  return updateClip(
    { startBeat, lengthBeats, audioState: { ...recording.audioState!, ...window, reversed: true } },
    clipId,
  );
};
const createTrack: ProjectOperation = {
  type: "track.create",
  track: {
    id: NEW_TRACK_ID,
    name: "Pad",
    trackKind: "midi",
    deviceKind: "synth",
    instrumentId: "Saw Wave",
    instrumentSource: normalizeTrackInstrumentSource({ synthPatch: DEFAULT_SYNTH_PATCH }),
  },
};

/** A project with a bass that has a clip, and a lead. */
function openSong(bass: Parameters<typeof testTrack>[0] = {}, clip = testClip()) {
  // The lead gets order index 1, so it stands below the bass. Tests that compare the list of
  // tracks rely on that order, and the lead is the track for edits that should have nothing to do
  // with the clip.
  const tracks = [testTrack({ name: "Bass", ...bass }), testTrack({ id: LEAD_ID, name: "Lead", orderIndex: 1 })];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [clip] }));
  return {
    store,
    // Commits all given operations as one mutation, so they share one receipt and can only be
    // taken back together. Calling it several times gives receipts that can be reverted one by
    // one.
    apply: (clientOpId: string, ...ops: readonly ProjectOperation[]) =>
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops }),
    // The id depends on the mode by default. A guarded revert that ends in a conflict can
    // therefore be followed by a forced one without passing an id, while a second call with the
    // same mode counts as a repetition of the first if that was committed.
    revert: (references: readonly string[], mode: AgentRevertMode = "guarded", clientOpId = `revert-${mode}`) =>
      revertAgentMutations(store, { projectId: PROJECT_ID, clientOpId, canonicalReceiptReferences: references, mode }),
    // Undoes or redoes an earlier edit from the step that the store remembers for it. The
    // direction serves as the client operation id, so one store can take one undo and one redo
    // this way; a second undo would use an id that is already taken.
    restore(edited: string, direction: "undo" | "redo") {
      const bases = [store.historySteps.recall(PROJECT_ID, edited)!];
      const command = { kind: "history.restore", bases, direction } as const;
      applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: direction, command });
    },
    /** All that a person sees of the project. */
    look() {
      // Only these fields are compared by look(). Lengths, sound, volume, pan, meter and key are
      // left out, so tests that depend on them read the working snapshot themselves, and a user's
      // change of key doesn't disturb a comparison.
      const { project, tracks, clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
      return {
        tempo: project.tempo,
        tracks: tracks.map(({ id, name }) => [id, name]),
        clips: clips.map(({ trackId, ravoscript, startBeat }) => ({ trackId, ravoscript, startBeat })),
      };
    },
  };
}

describe("taking the agent's changes back", () => {
  it("leaves what the user has done since", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("notes", write("N: C4 @1:1 → 1"));
    apply("track", createTrack);
    // The clip moves to the track that the turn itself has created. On the way back it has to
    // return to the bass before that track is deleted, or it would go with it.
    apply("move", moveTo(NEW_TRACK_ID), rename("Low", TRACK_ID));
    apply("user", tempo(90), rename("Solo", LEAD_ID));

    // Newest first is required: each receipt must have a higher place in the log than the one
    // after it. The user's tempo and the lead's name aren't listed, so they have to survive. The
    // four edits lead to generation 5, and the revert adds a single one on top, although it takes
    // three changes back.
    const reverted = revert(["move", "track", "notes"]);
    expect(look()).toEqual({
      ...before,
      tempo: 90,
      tracks: [
        [TRACK_ID, "Bass"],
        [LEAD_ID, "Solo"],
      ],
    });
    expect(reverted).toMatchObject({
      status: "reverted",
      revertedReceiptReferences: ["move", "track", "notes"],
      affectedEntities: expect.arrayContaining([{ entityType: "clip", entityId: CLIP_ID }]),
      resultingWorkingGeneration: 6,
      forced: false,
      idempotent: false,
      transition: { baseWorkingGeneration: 5, resultingWorkingGeneration: 6 },
      patch: { deletedTrackIds: [NEW_TRACK_ID] },
    });

    // A repeated call is answered from the stored receipt, which has no transition or patch to
    // hand out. Apart from these two and the idempotent flag, the answer must be equal to the
    // first one.
    const { transition, patch, ...answer } = reverted as Record<string, unknown>;
    expect(revert(["move", "track", "notes"])).toEqual({ ...answer, idempotent: true });
    // The id is bound to its mode and to the exact list of references. With another list it is
    // refused instead of being answered with the result of a different revert.
    expect(() => revert(["move"])).toThrow("Client operation ID already belongs to another mutation: revert-guarded");
  });

  it("brings back the tempo that a turn had found, also when that had passed the slowest one", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    // This tempo is only passed through: the turn goes from 120 to 20 and then to 90. Taking all
    // of it back has to end at the 120 from before the first change, whatever the steps between
    // would allow on their own.
    apply("slow", tempo(20));
    apply("name", rename("Low"));
    apply("fast", tempo(90));
    expect(revert(["fast", "name", "slow"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("stops at what the user has changed since, unless it is forced", () => {
    const { store, apply, revert, look } = openSong();
    const before = look();
    apply("names", rename("Solo", LEAD_ID));
    apply("notes", write("N: C4 @1:1 → 1"));
    apply("user", rename("Mine", LEAD_ID));
    const rows = storedRows(store);
    const lead = { entityType: "track", entityId: LEAD_ID };
    // The newer receipt could go without trouble, but the older one collides with the user's name
    // for the lead. The revert is all or nothing, so the notes stay as well, and the answer names
    // the receipt that is in the way.
    expect(revert(["notes", "names"])).toEqual({
      status: "conflict",
      receiptReference: "names",
      conflicts: [lead],
      affectedEntities: [lead],
    });
    // Asking leaves no trace in the stored rows. That is also why an id which only got a conflict
    // as its answer stays free.
    expect(storedRows(store)).toEqual(rows);
    expect(revert(["notes", "names"], "force")).toMatchObject({ status: "reverted", forced: true });
    expect(look()).toEqual(before);
  });

  it("says when notes stay away, since what stood in their place was changed again", () => {
    const { apply, revert, look } = openSong();
    apply("notes", write("N: G4 @1:3.5 → 0.5\nN: B4 @2:2 → 0.5"));
    const before = look();
    apply("minor", write("N: G4 @1:3.5 → 0.5\nN: Bb4 @2:2 → 0.5"));
    // Both notes are written at other places, so the B4 that the earlier change had replaced has
    // no place left to return to. The revert goes through and reports that with leavesNotes,
    // instead of putting the note somewhere else.
    apply("other meter", write("N: G4 @1:1 → 0.5\nN: Bb4 @1:3 → 0.5"));
    expect(revert(["minor"])).toMatchObject({ status: "reverted", leavesNotes: true });
    // The first answer may have been lost.
    expect(revert(["minor"])).toMatchObject({ idempotent: true, leavesNotes: true });
    // With the later change gone, its old text returns, but without the change that was taken back
    // under it: B4 stands there and not Bb4. Nothing stays away this time, so the flag is absent.
    expect(revert(["other meter"], "guarded", "rest")).not.toHaveProperty("leavesNotes");
    expect(look()).toEqual(before);
  });

  it("says which deleted clips come back shorter, since others lie there by now", () => {
    const { apply, revert } = openSong({}, testClip({ name: "Verse", startBeat: 0, lengthBeats: 16 }));
    apply("agent", { type: "clip.delete", clipId: CLIP_ID });
    // The deleted clip covered beats 0 to 16, and the new one starts at beat 8. The old clip can't
    // have its full length again without covering the new one, so it returns shorter and is named.
    // The names are kept with the revert, which lets the repeated call tell them, too.
    apply("user", { type: "clip.create", clip: { id: testId(60), trackId: TRACK_ID, name: "New", startBeat: 8 } });
    expect(revert(["agent"])).toMatchObject({ status: "reverted", cutClips: ["Verse"] });
    expect(revert(["agent"])).toMatchObject({ idempotent: true, cutClips: ["Verse"] });
  });

  it("doesn't say so of a clip that the agent itself had made longer before", () => {
    const { apply, revert } = openSong();
    apply("longer", { type: "clip.resize", clipId: CLIP_ID, lengthBeats: 32 });
    apply("deleted", { type: "clip.delete", clipId: CLIP_ID });
    // The clip was 32 beats long when it was deleted and comes back shorter, but only because the
    // turn's own resize is taken back with it. Nothing of anyone else is in its way, so there is
    // nothing to report.
    expect(revert(["deleted", "longer"])).not.toHaveProperty("cutClips");
  });

  it("says so of one that the user had made longer between the agent's changes", () => {
    const { apply, revert } = openSong({}, testClip({ name: "Verse", startBeat: 0, lengthBeats: 16 }));
    apply("written", write("N: C4 @1:1 → 1"));
    // Here the greater length is the user's and isn't among the references, so the clip should
    // return with 32 beats. The new clip at beat 20 lies beyond the old 16 beats but within the
    // 32, so the returning clip is cut and named.
    apply("user", { type: "clip.resize", clipId: CLIP_ID, lengthBeats: 32 });
    apply("deleted", { type: "clip.delete", clipId: CLIP_ID });
    apply("new", { type: "clip.create", clip: { id: testId(60), trackId: TRACK_ID, name: "New", startBeat: 20 } });
    expect(revert(["deleted", "written"])).toMatchObject({ status: "reverted", cutClips: ["Verse"] });
  });

  it("says where copies lie that still have what was taken back", () => {
    const { apply, revert } = openSong();
    const copyTo = (startBeat: number, newClipId: string, name: string, sourceClipId = CLIP_ID): ProjectOperation => {
      return { type: "clip.duplicate", sourceClipId, newClipId, startBeat, name };
    };
    // Copied before the agent's change, so it has C4 and not the D4 that is taken back. The copy
    // made of it later must not be named either: what counts is what a copy contains, not only
    // when it was made.
    apply("before", write("N: C4 @1:1 → 1"), copyTo(16, testId(60), "Own"));
    // The copy comes before the write within the same mutation, so it still has C4. It also
    // belongs to the change that is taken back, and so it isn't a later copy.
    apply("agent", copyTo(24, testId(63), "Own again"), write("N: D4 @1:1 → 1"));
    apply("user", copyTo(32, testId(61), "Verse 2"), copyTo(48, testId(62), "Verse 3"));
    apply("own copy", copyTo(64, testId(64), "Own once more", testId(60)));
    // Verse 3 was copied with the agent's D4 but has its own notes by now, so it drops out. Of the
    // user's two copies only Verse 2 remains to be named.
    apply("own notes", updateClip({ ravoscript: "N: E4 @1:1 → 1" }, testId(62)));
    // Cuts Verse 2 two beats after its start, which makes two clips that both still have D4. With
    // four beats to a bar, beats 32 and 34 both lie in bar 9, hence two entries with the same bar.
    apply("cut", { type: "clip.split", clipId: testId(61), splitBeat: 34, createdClipId: testId(65) });
    const laterCopies = ['"Verse 2" in bar 9 of "Bass"', expect.stringContaining("in bar 9")];
    expect(revert(["agent"])).toMatchObject({ status: "reverted", laterCopies });
    expect(revert(["agent"])).toMatchObject({ idempotent: true, laterCopies });

    const recorded = openSong({ trackKind: "audio" }, recording);
    recorded.apply("agent", updateClip({ audioState: { ...recording.audioState!, reversed: true } }));
    recorded.apply("user", copyTo(32, testId(61), "Verse 2"));
    expect(recorded.revert(["agent"])).toMatchObject({ status: "reverted", laterCopies: laterCopies.slice(0, 1) });

    // The agent's gain is on the clip before it is cut, and only the shortened first part is
    // copied. The copy must still be recognised by its sound, although its window no longer equals
    // the one that the agent had changed.
    const sung = openSong({ trackKind: "audio" }, recording);
    sung.apply("agent", updateClip({ audioState: { ...recording.audioState!, gainDb: 12 } }));
    const splitBeat = recording.startBeat + 2;
    sung.apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat, createdClipId: testId(60) });
    sung.apply("user", copyTo(32, testId(61), "Verse 2"));
    expect(sung.revert(["agent"])).toMatchObject({ status: "reverted", laterCopies: laterCopies.slice(0, 1) });
  });

  it("names no clip as a later copy that an undo has only brought back", () => {
    const { apply, revert, restore } = openSong();
    const copyTo = (startBeat: number, newClipId: string, name: string): ProjectOperation => {
      return { type: "clip.duplicate", sourceClipId: CLIP_ID, newClipId, startBeat, name };
    };
    apply("notes", write("N: C4 @1:1 → 1"));
    apply("agent", copyTo(16, testId(60), "Verse 2"));
    apply("delete", { type: "clip.delete", clipId: CLIP_ID });
    // The undo creates the clip again, and that happens after the agent's change. Going by the
    // time of creation alone, it would look like a later copy, but the clip had been there before.
    restore("delete", "undo");
    expect(revert(["agent"])).not.toHaveProperty("laterCopies");

    const song = openSong();
    song.apply("agent", write("N: D4 @1:1 → 1"));
    song.apply("user", copyTo(32, testId(61), "Verse 3"));
    // Undone and done again, the copy now owes its existence to the redo. It had not been there
    // before the agent's change, so unlike a clip that is merely restored it has to be named.
    song.restore("user", "undo");
    song.restore("user", "redo");
    expect(song.revert(["agent"])).toHaveProperty("laterCopies", ['"Verse 3" in bar 9 of "Bass"']);
  });

  it("names of what another person's undo or redo has created only what is new here", () => {
    const store = openTestStore();
    const seed = testSnapshot({ clips: [testClip({ name: "Verse" })] });
    const { devices } = connectDevices([store, openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const copyTo = (startBeat: number, newClipId: string, name: string): ProjectOperation => {
      return { type: "clip.duplicate", sourceClipId: CLIP_ID, newClipId, startBeat, name };
    };
    here.edit([write("N: C4 @1:1 → 1")], "latest");
    here.edit([copyTo(16, testId(60), "Verse 2")], "latest", "copied");
    here.edit([write("N: D4 @1:1 → 1")], "latest", "written");
    bringInStep(devices);
    // The other device deletes the clip and brings it back, and each step arrives here separately.
    // Seen from here a clip is created late, yet it is an old one and must not be reported.
    there.edit([{ type: "clip.delete", clipId: CLIP_ID }], "latest");
    bringInStep(devices);
    there.takeBack("undo");
    bringInStep(devices);
    // This copy is new here, whichever of the copy, undo and redo steps brings it in. It was made
    // after the agent's D4 had arrived on the other device, so it contains what is taken back.
    there.edit([copyTo(32, testId(61), "Verse 3")], "latest");
    there.takeBack("undo");
    there.takeBack("redo");
    bringInStep(devices);
    const request = { projectId: seed.projectId, clientOpId: "revert", mode: "guarded" } as const;
    const reverted = revertAgentMutations(store, { ...request, canonicalReceiptReferences: ["written"] });
    expect(reverted).toMatchObject({ status: "reverted", laterCopies: [expect.stringContaining("Verse 3")] });
    const next = { ...request, clientOpId: "next", canonicalReceiptReferences: ["copied"] };
    // Taking back the agent's own copy must not name the first clip, which the other person's undo
    // has brought back, nor Verse 3.
    expect(revertAgentMutations(store, next)).not.toHaveProperty("laterCopies");
  });

  it("takes notes back in all pieces that their clip was cut into since, and leaves what was written there", () => {
    const { apply, revert, look } = openSong();
    apply("notes", write("N: C4 @1:1 → 1\nN: E4 @1:3 → 1\nN: G4 @1:4 → 1"));
    apply("agent", write("N: D4 @1:1 → 1\nN: F#4 @1:3 → 1\nN: A4 @1:4 → 1"));
    const [pieceId, endId] = [testId(60), testId(61)];
    // A cut leaves the full text in both pieces and only divides what is heard of it. The agent's
    // notes are therefore written in three clips after two cuts, also where a piece doesn't sound
    // them, and the revert has to change all three.
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: testClip().startBeat + 2, createdClipId: pieceId });
    apply("again", { type: "clip.split", clipId: pieceId, splitBeat: testClip().startBeat + 3, createdClipId: endId });
    // The user has halved the last note in this piece and put A5 behind it. The pitch goes back
    // from A4 to G4 there, but the new length of 0.5 and the added A5 stay, so each property is
    // taken back separately.
    const own = "N: D4 @1:1 → 1\nN: F#4 @1:3 → 1\nN: A4 @1:4 → 0.5\nN: A5 @1:4.5 → 0.5";
    apply("user", { type: "clip.content.replace", clipId: endId, ravoscript: own });
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    const whole = "N: C4 @1:1 → 1\nN: E4 @1:3 → 1\nN: G4 @1:4 → 1";
    const end = "N: C4 @1:1 → 1\nN: E4 @1:3 → 1\nN: G4 @1:4 → 0.5\nN: A5 @1:4.5 → 0.5";
    expect(look().clips.map(({ ravoscript }) => ravoscript)).toEqual([whole, whole, end]);
  });

  it.each<[string, number, Parameters<typeof updateClip>[0]]>([
    ["turned around", 0, { audioState: { ...recording.audioState!, reversed: true } }],
    ["made quieter", 0, { audioState: { ...recording.audioState!, gainDb: -6 } }],
    ["moved by two beats", 2, { startBeat: recording.startBeat + 2 }],
  ])("takes a recording back that was %s, in all parts that it was cut into since", (_, beats, patch) => {
    const { store, apply, revert } = openSong({ trackKind: "audio" }, recording);
    // The cut lies two beats into the recording. Where the agent had moved the clip by two beats,
    // the cut moves along, so it goes through the same spot of the sound in all three cases and
    // the same two parts are expected.
    const cutAt = recording.startBeat + 2;
    apply("agent", updateClip(patch));
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: cutAt + beats, createdClipId: testId(60) });
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    const { audioState } = recording;
    // The first part gets the first second and the other one the remaining three. For the reversed
    // recording that means an exchange: backwards, the first part had played the last second of
    // the source, and only playing forwards does it own the first.
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips).toMatchObject([
      { startBeat: recording.startBeat, audioState: { ...audioState, sourceDurationSeconds: 1 } },
      { startBeat: cutAt, audioState: { ...audioState, sourceStartSeconds: 1, sourceDurationSeconds: 3 } },
    ]);
  });

  it.each([0, 1])(
    "takes a fade-out back in the part that has the end by now, where it had been %i s long",
    (before) => {
      const fading = (fadeOutSeconds: number) => ({ ...recording.audioState!, fadeOutSeconds });
      const { store, apply, revert } = openSong({ trackKind: "audio" }, { ...recording, audioState: fading(before) });
      const endId = testId(61);
      const cut = (clipId: string, beats: number, createdClipId: string) =>
        apply(createdClipId, { type: "clip.split", clipId, splitBeat: recording.startBeat + beats, createdClipId });
      apply("agent", updateClip({ audioState: fading(2) }));
      // Each cut hands the fade-out on to the part behind it. After the cuts at beats 2 and 5 the
      // agent's two seconds are on the last part, although the change was made to the first clip.
      cut(CLIP_ID, 2, testId(60));
      cut(testId(60), 5, endId);
      // Moves the end away from the other parts, so it has to be found by its origin and not by
      // lying behind them. The old value of 0 or 1 second returns there, while the parts before it
      // keep a fade-out of 0.
      apply("move", { type: "clip.move", clipId: endId, startBeat: recording.startBeat + 16 });
      expect(revert(["agent"])).toMatchObject({ status: "reverted" });
      const { clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
      expect(clips.map(({ audioState }) => audioState?.fadeOutSeconds)).toEqual([0, 0, before]);
    },
  );

  it("takes a crossfade back in the part that has the end by now", () => {
    const { store, apply, revert } = openSong({ trackKind: "audio" }, recording);
    const [nextClipId, endId] = [testId(60), testId(61)];
    const cut = (beats: number, createdClipId: string) =>
      apply(createdClipId, {
        type: "clip.split",
        clipId: CLIP_ID,
        splitBeat: recording.startBeat + beats,
        createdClipId,
      });
    const crossfades = () =>
      requireProjectState(store, PROJECT_ID).workingSnapshot.clips.flatMap(({ id, audioState }) =>
        audioState?.crossfadeToNext ? [id] : [],
      );
    cut(4, nextClipId);
    // The crossfade needs a clip to lead into, which the cut at beat 4 has just made. The window
    // is given as two seconds to match the four beats that the first clip has left.
    const crossfadeToNext = { nextClipId, durationSeconds: 1 };
    apply("agent", updateClip({ audioState: { ...recording.audioState!, sourceDurationSeconds: 2, crossfadeToNext } }));
    cut(2, endId);
    // After the cut at beat 2 the crossfade is on the new end, as that is the part which touches
    // the next clip. The revert must remove it there; looking only at the clip that the agent had
    // changed would find nothing.
    expect(crossfades()).toEqual([endId]);
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    expect(crossfades()).toEqual([]);
  });

  it("lets a part of a recording play its own sound forwards again that was trimmed and moved by as much since", () => {
    const { store, apply, revert } = openSong({ trackKind: "audio" }, recording);
    const [clipId, cutBeat] = [testId(60), recording.startBeat + 4];
    const reversed = { ...recording.audioState!, reversed: true };
    // The part behind the cut plays seconds 2 to 0 backwards. This keeps the window from 1 to 2,
    // so it was trimmed at its end, and moving it by two beats then makes its place look as if it
    // had been trimmed at the start. Only the window tells the two apart.
    const trimmed = { ...reversed, sourceStartSeconds: 1, sourceDurationSeconds: 1 };
    apply("agent", updateClip({ audioState: reversed }));
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: cutBeat, createdClipId: clipId });
    apply("trim", { type: "clip.update", clipId, patch: { lengthBeats: 2, audioState: trimmed } });
    apply("move", { type: "clip.move", clipId, startBeat: cutBeat + 2 });
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    // Place and length are the user's and stay. The window is mirrored within the four seconds: it
    // began at 1 and lasts 1, so playing forwards it begins at 4 - 1 - 1 = 2.
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips[1]).toMatchObject({
      startBeat: cutBeat + 2,
      lengthBeats: 2,
      audioState: { ...trimmed, sourceStartSeconds: 2, reversed: false },
    });
  });

  // Each row has the edits made after the recording was turned around, and the place and source
  // start expected for each part. Mostly the window is mirrored within the four seconds. In the
  // first row the trimmed part has the window from 2 to 3 and gets 4 - 2 - 1 = 1, and the other
  // part has 0 to 2 and gets 4 - 0 - 2 = 2. The user's places stay as they are.
  it.each<[string, readonly ProjectOperation[], readonly (readonly [startBeat: number, sourceStartSeconds: number])[]]>(
    [
      [
        "moved as a whole, then cut, and a part was trimmed by as much",
        [updateClip({ startBeat: 2 }), cutAt(6), trim(CLIP_ID, 4, 2, 2)],
        [
          [4, 1],
          [6, 2],
        ],
      ],
      ["trimmed at both ends and dragged back", [trim(CLIP_ID, 2, 4, 1), updateClip({ startBeat: 0 })], [[0, 1]]],
      [
        "deleted and brought back, then trimmed at both ends and dragged back",
        [
          { type: "clip.delete", clipId: CLIP_ID },
          { type: "clip.create", clip: { ...newRecording, audioState: { ...recording.audioState!, reversed: true } } },
          trim(CLIP_ID, 2, 4, 1),
          updateClip({ startBeat: 0 }),
        ],
        [[0, 1]],
      ],
      [
        "cut in three, and the middle part was slipped",
        [cutAt(6), cutAt(2), trim(testId(62), 2, 4, 0.5)],
        [
          [0, 0],
          [2, 0.5],
          [6, 3],
        ],
      ],
      [
        "cut, and the first part was made as long as it had been once the other was out of its way",
        [cutAt(4), updateClip({ startBeat: 16 }, testId(64)), trim(CLIP_ID, 0, 8, 0)],
        [
          [0, 0],
          [16, 2],
        ],
      ],
    ],
  )("lets a recording play its own sound forwards again that was %s", (_, edits, parts) => {
    // The slipped middle part isn't simply mirrored. Backwards it had the window from 1 to 3, and
    // the slip put its start at 0.5, which is half a second earlier. Forwards the part would also
    // start at 1, so the slip is kept as half a second earlier there, giving 0.5; plain mirroring
    // would give 1.5.
    const { store, apply, revert } = openSong({ trackKind: "audio" }, { ...recording, startBeat: 0 });
    apply("agent", updateClip({ audioState: { ...recording.audioState!, reversed: true } }));
    // The edits are separate mutations, so the revert has to follow the recording through several
    // receipts, including a deletion and a new clip with the same id. Merged into one mutation
    // they would show only their joint result.
    for (const [index, edit] of edits.entries()) apply(`edit ${index}`, edit);
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    const { clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
    // Clips are sorted by their start, since parts that were cut off need not be stored in that
    // order. The false added to each expected part makes sure that none still plays backwards.
    expect(
      clips
        .map(({ startBeat, audioState }) => [startBeat, audioState?.sourceStartSeconds, audioState?.reversed])
        .sort(([one], [other]) => Number(one) - Number(other)),
    ).toEqual(parts.map((part) => [...part, false]));
  });

  it("brings a recording back as it was that one turn has turned around, trimmed and slipped", () => {
    const { store, apply, revert } = openSong({ trackKind: "audio" }, { ...recording, startBeat: 0 });
    const soundOf = () => requireProjectState(store, PROJECT_ID).workingSnapshot.clips[0]!.audioState;
    const before = soundOf();
    apply("turn", updateClip({ audioState: { ...recording.audioState!, reversed: true } }));
    apply("trim", trim(CLIP_ID, 4, 4, 0));
    // The slip only moves the window, from 0 to 1, after the trim has already left four beats. All
    // three edits belong to the turn, so nothing of them may remain, and the comparison asks for
    // exactly the sound from the start.
    apply("slip", trim(CLIP_ID, 4, 4, 1));
    expect(revert(["slip", "trim", "turn"])).toMatchObject({ status: "reverted" });
    expect(soundOf()).toEqual(before);
  });

  it("lets a recording play its own sound forwards again that was moved and turned around at once, and trimmed and moved since", () => {
    const { store, apply, revert } = openSong({ trackKind: "audio" }, recording);
    const { startBeat } = recording;
    const reversed = { ...recording.audioState!, reversed: true };
    // Six beats from the window 1 to 4 are what remains after two beats are trimmed off the end of
    // the reversed clip. Forwards the window starts at 4 - 1 - 3 = 0.
    const trimmed = { ...reversed, sourceStartSeconds: 1, sourceDurationSeconds: 3 };
    apply("agent", updateClip({ startBeat: startBeat + 4, audioState: reversed }));
    apply("trim", updateClip({ lengthBeats: 6, audioState: trimmed }));
    apply("move", updateClip({ startBeat: startBeat + 16 }));
    // The agent's change had set the place, too, and the user has moved the clip since, so this
    // goes straight to force. The clip returns to its first place but keeps the user's length of
    // six beats.
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips[0]).toMatchObject({
      startBeat,
      lengthBeats: 6,
      audioState: { ...trimmed, sourceStartSeconds: 0, reversed: false },
    });
  });

  it("takes added notes back also in a piece that was transposed since", () => {
    const { apply, revert, look } = openSong();
    const pieceId = testId(60);
    apply("notes", write("N: C4 @1:1 → 1\nN: E4 @1:4 → 1"));
    apply("agent", write("N: C4 @1:1 → 1\nN: A3 @1:1 → 1\nN: E4 @1:4 → 1\nN: C4 @1:4 → 1"));
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: testClip().startBeat + 2, createdClipId: pieceId });
    // The user has put all notes of the piece an octave higher, the agent's two among them. They
    // have to be recognised at their new pitch, A4 and the C5 on beat 4, while the C5 on beat 1
    // stays, since it comes from a note that was there before.
    const higher = "N: C5 @1:1 → 1\nN: A4 @1:1 → 1\nN: E5 @1:4 → 1\nN: C5 @1:4 → 1";
    apply("user", { type: "clip.content.replace", clipId: pieceId, ravoscript: higher });
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    const texts = look().clips.map(({ ravoscript }) => ravoscript);
    expect(texts).toEqual(["N: C4 @1:1 → 1\nN: E4 @1:4 → 1", "N: C5 @1:1 → 1\nN: E5 @1:4 → 1"]);
  });

  it("asks before added notes go that were changed in a piece of their clip since", () => {
    const { apply, revert, look } = openSong();
    const pieceId = testId(60);
    apply("notes", write("N: C4 @1:1 → 1"));
    apply("agent", write("N: C4 @1:1 → 1\nN: E4 @1:3 → 1\nN: G4 @1:4 → 1"));
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: testClip().startBeat + 2, createdClipId: pieceId });
    const own = "N: C4 @1:1 → 1\nN: F4 @1:3 → 1\nN: G4 @1:4 → 1";
    apply("user", { type: "clip.content.replace", clipId: pieceId, ravoscript: own });
    // In the piece the agent's E4 has become F4, which is the user's work by now. The conflict
    // names the piece and not the clip that the agent had written in. By force F4 goes as well,
    // and only C4 is left in both.
    expect(revert(["agent"])).toMatchObject({ status: "conflict", conflicts: [{ entityId: pieceId }] });
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(look().clips.map(({ ravoscript }) => ravoscript)).toEqual(Array(2).fill("N: C4 @1:1 → 1"));
  });

  it.each([
    ["edit by edit", applyLocalMutation],
    ["in a burst of edits", applyCoalescedLocalMutation],
  ])("brings deleted notes back as loud as all were made since, and some of them again, %s", (_, applyEdit) => {
    const { store, apply, revert, look } = openSong();
    const edit = (clientOpId: string, text: string) =>
      applyEdit(store, { projectId: PROJECT_ID, clientOpId, ops: [write(text)], coalesceKey: "notes" });
    // Writes one bar for each level, with two notes that both have that level. Leaving out the
    // last level is therefore the same as deleting the last bar.
    const bars = (...levels: readonly number[]) =>
      levels.map((level, bar) => `N: C4 @${bar + 1}:1 → 1 ~${level}\nN: E4 @${bar + 1}:3 → 1 ~${level}`).join("\n");
    apply("notes", write(bars(60, 60, 60, 60)));
    apply("agent", write(bars(60, 60, 60)));
    edit("louder", bars(75, 75, 75));
    // The first edit raises all remaining bars from 60 to 75, the second only bars two and three
    // to 90. The deleted bar follows what was done to all and returns at 75. Merged into one burst
    // the edits read 60 to 75, 90 and 90, of which 75 is still the part they share.
    edit("louder again", bars(75, 90, 90));
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(look().clips.map(({ ravoscript }) => ravoscript)).toEqual([bars(75, 90, 90, 75)]);
  });

  it.each<[string, readonly ("undo" | "redo")[]]>([
    ["changed the same notes twice", []],
    ["was undone in part, and done again", ["undo", "redo"]],
  ])("brings back what a turn had found that %s, and leaves a note that was added since", (_, restored) => {
    const { apply, restore, revert, look } = openSong();
    const notes = (...pitches: string[]) => pitches.map((pitch, index) => `N: ${pitch} @1:${index + 1} → 1`).join("\n");
    const own = "N: A2 @3:1 → 1";
    apply("notes", write(notes("C4", "E4", "G4", "C4")));
    apply("higher", write(notes("C5", "E5", "G5", "C5")));
    // The turn has moved the notes up an octave and then deleted two of them. The deleted ones
    // must come back at the old pitch, C4 and not C5 for the last, so the two changes have to be
    // taken back as a chain and not each against the live text.
    apply("fewer", write(notes("C5", "E5")));
    // An undo and a redo lead to the same text but put two more entries in the log behind the
    // turn's. They must not be mistaken for later work by the user on the same notes.
    for (const direction of restored) restore("fewer", direction);
    apply("user", write(`${notes("C5", "E5")}\n${own}`));
    expect(revert(["fewer", "higher"])).toMatchObject({ status: "reverted" });
    // The order of the lines is of no interest here, as notes that return may be written behind
    // those that stayed.
    const inOrder = (text: string) => text.split("\n").sort();
    expect(inOrder(look().clips[0]!.ravoscript)).toEqual(inOrder(`${notes("C4", "E4", "G4", "C4")}\n${own}`));
  });

  it("brings a bar back in the key of all others, also where the user has undone something since", () => {
    const { apply, restore, revert, look } = openSong();
    const bar = (number: number, ...pitches: string[]) =>
      pitches.map((pitch, index) => `N: ${pitch} @${number}:${index + 1} → 1`).join("\n");
    const song = (...bars: string[]) => write(bars.join("\n"));
    apply("notes", song(bar(1, "C4", "E4", "G4"), bar(2, "C4", "E4", "G4", "C5")));
    apply("agent", song(bar(1, "C4", "E4", "G4"), "N: F3 @2:1 → 4"));
    // All notes go up by two semitones, the agent's F3 included. The bar that the agent had
    // replaced wasn't there to be raised, so it has to catch up when it returns: C4, E4, G4, C5
    // become D4, F#4, A4, D5.
    apply("higher", song(bar(1, "D4", "F#4", "A4"), "N: G3 @2:1 → 4"));
    // Rewriting the first bar is no transposition and says nothing about the key of the second
    // one. It must neither hide the earlier step of two semitones nor be overwritten.
    apply("anew", song(bar(1, "A5", "G5", "E5", "D5"), "N: G3 @2:1 → 4"));
    apply("empty", write(""));
    // Deleting everything and undoing that leaves the text as it was. The notes seem to have been
    // deleted and created in between, but the way back to their earlier changes must not be lost.
    restore("empty", "undo");
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    const inOrder = (text: string) => text.split("\n").sort();
    const expected = [bar(1, "A5", "G5", "E5", "D5"), bar(2, "D4", "F#4", "A4", "D5")].join("\n");
    expect(inOrder(look().clips[0]!.ravoscript)).toEqual(inOrder(expected));
  });

  it("brings no note back in a piece that an earlier change had written, which was taken back first", () => {
    const { apply, revert, look } = openSong();
    const pieceId = testId(60);
    apply("notes", write("N: C4 @1:4 → 1"));
    apply("first", write("N: D4 @1:4 → 1"));
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: testClip().startBeat + 2, createdClipId: pieceId });
    apply("second", { type: "clip.content.replace", clipId: pieceId, ravoscript: "N: E4 @1:4 → 1" });
    // Taken back in the order in which they were made, which a single revert would not allow.
    // After the first one the piece still has its E4. The second had found D4 there, but that is
    // gone by now, so the piece must get C4.
    for (const reference of ["first", "second"]) {
      expect(revert([reference], "guarded", `${reference} back`)).toMatchObject({ status: "reverted" });
    }
    expect(look().clips.map(({ ravoscript }) => ravoscript)).toEqual(Array(2).fill("N: C4 @1:4 → 1"));
  });

  it("names the parts in the place of a clip that is to be whole again, and deletes them when it is forced", () => {
    const { store, apply, revert } = openSong();
    const windows = () =>
      requireProjectState(store, PROJECT_ID).workingSnapshot.clips.map(({ id, startBeat, lengthBeats }) => ({
        id,
        startBeat,
        lengthBeats,
      }));
    const before = windows();
    const [endId, partId] = [testId(60), testId(61)];
    const { startBeat } = testClip();
    apply("end", { type: "clip.split", clipId: CLIP_ID, splitBeat: startBeat + 3, createdClipId: endId });
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: startBeat + 1, createdClipId: partId });
    // The clip would reach over the part that the second cut has left between the two. That part
    // belongs to neither the listed receipt nor its operations, so it is named before it is
    // deleted; nobody could tell otherwise that it goes.
    expect(revert(["end"])).toMatchObject({
      status: "conflict",
      affectedEntities: expect.arrayContaining([{ entityType: "clip", entityId: partId }]),
    });
    expect(revert(["end"], "force")).toMatchObject({ status: "reverted" });
    expect(windows()).toEqual(before);
  });

  it.each([
    ["clip", testClip()],
    ["recording", testAudioClip(9)],
  ])("makes a moved %s whole again where a part cut off it since is in its old place, when it is forced", (_, clip) => {
    const { store, apply, revert, look } = openSong(clip.audioState ? { trackKind: "audio" } : {}, clip);
    const lengths = () =>
      requireProjectState(store, PROJECT_ID).workingSnapshot.clips.map(({ lengthBeats, audioState }) => [
        lengthBeats,
        audioState ?? null,
      ]);
    const before = [look(), lengths()];
    const partId = testId(60);
    apply("move", { type: "clip.move", clipId: CLIP_ID, startBeat: 16 });
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: 18, createdClipId: partId });
    // The user puts the cut-off part exactly where the clip had been before its move. The clip can
    // only return there, whole, once that part is gone, so a guarded revert names it, and a forced
    // one restores place, length and sound.
    apply("back", { type: "clip.move", clipId: partId, startBeat: clip.startBeat });
    const affectedEntities = [{ entityType: "clip", entityId: partId }];
    expect(revert(["move"])).toMatchObject({ status: "conflict", affectedEntities });
    expect(revert(["move"], "force")).toMatchObject({ status: "reverted" });
    expect([look(), lengths()]).toEqual(before);
  });

  it("names a part that was cut off and moved since also where what lies behind the gap was moved, too", () => {
    const { apply, revert, look } = openSong({}, testClip({ startBeat: 0, lengthBeats: 16 }));
    const before = look();
    const [goneId, restId, partId, endId] = [testId(60), testId(61), testId(62), testId(63)];
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: 5, createdClipId: goneId });
    apply("again", { type: "clip.split", clipId: goneId, splitBeat: 7, createdClipId: restId });
    // Closes the gap: beats 5 to 7 are deleted, and the rest moves from 7 to 5. What is taken back
    // later is this change with the two cuts before it, so all that follows is the user's work on
    // the result.
    apply("close", { type: "clip.delete", clipId: goneId }, { type: "clip.move", clipId: restId, startBeat: 5 });
    apply("end", { type: "clip.split", clipId: restId, splitBeat: 11, createdClipId: endId });
    apply("pause", { type: "clip.split", clipId: CLIP_ID, splitBeat: 2, createdClipId: partId });
    // The parts move from the back to the front, each by one beat. The end goes from 11 to 12
    // first, which frees the beat that the part before it needs, and so on; in the opposite order
    // a part would be put onto the next one.
    const moves = [endId, restId, partId].map((clipId, index): ProjectOperation => {
      return { type: "clip.move", clipId, startBeat: [12, 6, 3][index]! };
    });
    apply("open", ...moves);
    const turn = ["close", "again", "cut"];
    const affectedEntities = [restId, partId].map((entityId) => ({ entityType: "clip", entityId }));
    expect(revert(turn)).toMatchObject({
      status: "conflict",
      affectedEntities: expect.arrayContaining(affectedEntities),
    });
    expect(revert(turn, "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("isn't refused since a clip that the same changes have made was moved to the old place of another", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    const partId = testId(60);
    const { startBeat } = testClip();
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: startBeat + 2, createdClipId: partId });
    apply("move", { type: "clip.move", clipId: CLIP_ID, startBeat: 16 });
    // The part was made by the turn's own cut, so it would go in any case. That it now lies where
    // the first clip has to return must lead to a question about the user's move and not to a
    // refusal for lack of room.
    apply("user", { type: "clip.move", clipId: partId, startBeat });
    const affectedEntities = [{ entityType: "clip", entityId: partId }];
    expect(revert(["move", "cut"])).toMatchObject({ status: "conflict", affectedEntities });
    expect(revert(["move", "cut"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("names all pieces that a new clip was cut into since, and deletes them when it is forced", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    const [clipId, pieceId, endId] = [testId(60), testId(61), testId(62)];
    apply("agent", {
      type: "clip.create",
      clip: { id: clipId, trackId: TRACK_ID, name: "Verse", startBeat: 16, lengthBeats: 4 },
    });
    apply("cut", { type: "clip.split", clipId, splitBeat: 18, createdClipId: pieceId });
    apply("again", { type: "clip.split", clipId: pieceId, splitBeat: 19, createdClipId: endId });
    // The later cuts aren't taken back, but their pieces consist of what the agent had created.
    // All three have to be named, also the one that was cut from a piece and not from the clip
    // itself.
    const clips = [clipId, pieceId, endId].map((entityId) => ({ entityType: "clip", entityId }));
    expect(revert(["agent"])).toMatchObject({ status: "conflict", affectedEntities: expect.arrayContaining(clips) });
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it.each<[string, ...string[][]]>([
    ["at once", ["move", "longer"]],
    ["one after the other", ["move"], ["longer"]],
  ])("makes room for a clip where a cut has left the new end of one that was made longer, %s", (_, ...turn) => {
    const { apply, revert, look } = openSong();
    const [nextId, endId] = [testId(60), testId(61)];
    const next = { id: nextId, trackId: TRACK_ID, name: "Next", startBeat: 4, lengthBeats: 4 };
    apply("user", { type: "clip.create", clip: next });
    const before = look();
    const edits: Record<string, ProjectOperation> = {
      move: { type: "clip.move", clipId: nextId, startBeat: 8 },
      longer: { type: "clip.resize", clipId: CLIP_ID, lengthBeats: 8 },
    };
    // All edits of a group become one mutation under the name of the first. The clip that is next
    // must move out of the way before the other grows to eight beats, so the order within a group
    // matters, too.
    for (const names of turn) apply(names[0]!, ...names.map((name) => edits[name]!));
    // The cut at beat 4 separates exactly the length that the turn had added. The new part lies on
    // beats 4 to 8, where the next clip has to return, so it is named and goes when the revert is
    // forced.
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: 4, createdClipId: endId });
    // The groups were applied oldest first, while the revert expects the newest first. With both
    // edits in one group there is a single reference, and reversing changes nothing.
    const references = turn.map(([name]) => name!).reverse();
    const affectedEntities = [{ entityType: "clip", entityId: endId }];
    expect(revert(references)).toMatchObject({ status: "conflict", affectedEntities });
    expect(revert(references, "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("names the clip that is whole again, and not the part of it as deleted that the user has deleted since", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("cut", cutAt(1));
    apply("again", { type: "clip.split", clipId: testId(61), splitBeat: 2, createdClipId: testId(62) });
    apply("user", { type: "clip.delete", clipId: testId(62) });
    // The deleted part was only a piece of the clip that becomes whole again, so its sound or
    // notes come back within that clip. Naming it as deleted would suggest that something stays
    // lost.
    const affectedEntities = [{ entityType: "clip", entityId: CLIP_ID }];
    expect(revert(["again", "cut"])).toMatchObject({ status: "conflict", affectedEntities });
    expect(revert(["again", "cut"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it.each([[[CLIP_ID]], [[CLIP_ID, testId(62)]]])(
    "brings a clip back whole also when parts with its first one were deleted, %j",
    (parts) => {
      const { apply, revert, look } = openSong();
      const before = look();
      apply("cut", cutAt(1));
      apply("again", { type: "clip.split", clipId: testId(61), splitBeat: 2, createdClipId: testId(62) });
      apply("third", { type: "clip.split", clipId: testId(62), splitBeat: 3, createdClipId: testId(63) });
      apply("delete", { type: "clip.delete", clipId: testId(61) });
      // The user's deletions are one mutation, and they include the clip that carries the original
      // id. The revert has to create that clip again instead of making it longer.
      apply("user", ...parts.map((clipId) => ({ type: "clip.delete", clipId }) as const));
      const turn = ["delete", "third", "again", "cut"];
      const { affectedEntities } = revert(turn) as AgentRevertConflict;
      // The clip itself is announced as returning, with its name. No entry may say that a part
      // stays deleted, as all of them are contained in the whole clip.
      expect(affectedEntities).toContainEqual({ entityType: "clip", entityId: CLIP_ID, returningName: "Clip" });
      expect(affectedEntities.filter(({ deletedName }) => deletedName !== undefined)).toEqual([]);
      expect(revert(turn, "force")).toMatchObject({ status: "reverted" });
      expect(look()).toEqual(before);
    },
  );

  it.each<[string, boolean, ProjectOperation]>([
    ["moved", false, { type: "clip.move", clipId: CLIP_ID, startBeat: 40 }],
    ["moved by less than its length", true, { type: "clip.move", clipId: CLIP_ID, startBeat: recording.startBeat + 4 }],
    ["made quieter", true, updateClip({ audioState: { ...recording.audioState!, gainDb: -6 } })],
  ])(
    "brings a deleted part back to the others once an earlier change to all of the clip is taken back: %s",
    (_, isSound, change) => {
      const clip = isSound ? recording : testClip();
      const song = isSound ? openSong({ trackKind: "audio" }, recording) : openSong();
      const { store, apply, revert } = song;
      const parts = () =>
        requireProjectState(store, PROJECT_ID).workingSnapshot.clips.map(
          ({ id, startBeat, lengthBeats, audioState }) => {
            return [id, startBeat - clip.startBeat, lengthBeats, audioState?.gainDb];
          },
        );
      apply("change", change);
      // The cuts are placed from where the clip lies after the change, so the parts are one beat,
      // two beats and the rest in each case, whether it was moved or not.
      const { startBeat } = requireProjectState(store, PROJECT_ID).workingSnapshot.clips[0]!;
      const [partId, endId] = [testId(60), testId(61)];
      apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat: startBeat + 1, createdClipId: partId });
      apply("again", { type: "clip.split", clipId: partId, splitBeat: startBeat + 3, createdClipId: endId });
      apply("delete", { type: "clip.delete", clipId: partId });
      // The deleted part is not there when the earlier change is taken back, so that can't reach
      // it. Its stored state still has the old move or gain, and bringing it back later has to
      // apply what was taken back meanwhile; otherwise it would lie apart from the others or sound
      // quieter.
      expect(revert(["change"], "force", "first")).toMatchObject({ status: "reverted" });
      expect(revert(["delete"], "guarded", "second")).toMatchObject({ status: "reverted" });
      const gain = clip.audioState?.gainDb;
      expect(parts().sort(([, one], [, other]) => Number(one) - Number(other))).toEqual([
        [CLIP_ID, 0, 1, gain],
        [partId, 1, 2, gain],
        [endId, 3, clip.lengthBeats - 3, gain],
      ]);
    },
  );

  it("leaves a part that the user has kept of a clip that is whole again also when another change is forced", () => {
    const { apply, revert, look } = openSong();
    const [clipId, pieceId] = [testId(60), testId(61)];
    apply("name", rename("Solo", LEAD_ID));
    apply("agent", {
      type: "clip.create",
      clip: { id: clipId, trackId: TRACK_ID, name: "Verse", startBeat: 16, lengthBeats: 4 },
    });
    apply("cut", { type: "clip.split", clipId, splitBeat: 18, createdClipId: pieceId });
    apply("kept", { type: "clip.move", clipId: pieceId, startBeat: 40 });
    // Gives the agent's clip its full length again, so the moved piece no longer stands for a
    // missing part of it. It is a clip that the user has kept, unlike pieces that still make up
    // the clip between them.
    apply("whole", { type: "clip.update", clipId, patch: { lengthBeats: 4 } });
    apply("user", rename("Mine", LEAD_ID));
    // The conflict comes from the track's name alone. Forcing that must not extend to the kept
    // piece: the agent's clip at beat 16 goes, and the piece at beat 40 stays.
    expect(revert(["agent", "name"])).toMatchObject({ status: "conflict", receiptReference: "name" });
    expect(revert(["agent", "name"], "force")).toMatchObject({ status: "reverted" });
    expect(look().clips.map(({ startBeat }) => startBeat)).toEqual([testClip().startBeat, 40]);
  });

  it("says at once why a pause can't be closed in which a clip lies by now, and asks nothing", () => {
    const { apply, revert } = openSong();
    apply("cut", cutAt(2));
    apply("move", { type: "clip.move", clipId: testId(62), startBeat: 8 });
    apply("shorten", { type: "clip.resize", clipId: testId(62), lengthBeats: 1 });
    const clip = { id: testId(70), trackId: TRACK_ID, name: "Swell", ravoscript: "", startBeat: 2, lengthBeats: 4 };
    apply("user", { type: "clip.create", clip });
    // The part should return to beat 2, where the user's clip now covers beats 2 to 6. Force would
    // not help either, so even the guarded call throws instead of offering a choice that would
    // fail.
    expect(() => revert(["shorten", "move", "cut"])).toThrow("can't go back to where it was");
  });

  it("says what to do where an effect that would go is automated since", () => {
    const { apply, revert } = openSong();
    apply("agent", { type: "track.update", trackId: TRACK_ID, updates: { effects: { insertOrder: ["delay"] } } });
    const target = { kind: "effectInstance", trackId: TRACK_ID, effectInstanceId: "delay", param: "wet" } as const;
    const lane = { id: testId(70), trackId: TRACK_ID, target, enabled: true, points: [{ timeBeats: 0, value: 1 }] };
    // The lane refers to the effect that the revert would remove from the track. The call is
    // refused with advice in place of a conflict, so the lane doesn't end up pointing at an effect
    // that is gone.
    apply("user", { type: "automation.lane.create", lane } as unknown as ProjectOperation);
    expect(() => revert(["agent"])).toThrow("Delete that automation");
  });

  it("takes notes back in the pieces of a clip also when the meter is another by now", () => {
    const { store, apply, revert, look } = openSong();
    apply("notes", write("N: C4 @1:4 → 1"));
    apply("agent", write("N: D4 @1:4 → 1"));
    const splitBeat = testClip().startBeat + 2;
    apply("cut", { type: "clip.split", clipId: CLIP_ID, splitBeat, createdClipId: testId(60) });
    // The operations are planned from the snapshot after the cut, so they cover both pieces. The
    // fourth beat of a bar in 4/4 is the first beat of the second bar in 3/4, which is why the old
    // C4 at 1:4 has to return at 2:1.
    apply("meter", ...planMeterChangeOps(requireProjectState(store, PROJECT_ID).workingSnapshot, "3/4"));
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(look().clips.map(({ ravoscript }) => ravoscript)).toEqual(Array(2).fill("N: C4 @2:1 → 1"));
  });

  // Writes notes of half a beat each. The fixed length lets tests change lengths or add levels by
  // replacing the text 0.5, which doesn't occur in the positions used here.
  const part = (...notes: string[]) => notes.map((note) => `N: ${note} → 0.5`).join("\n");
  const first = part("A1 @1:1", "A1 @1:3", "G1 @2:1", "G1 @2:3");
  // The agent's part shares no note with the one before it, so the two are different parts and not
  // variations of each other. The same holds for the user's part below, which makes bringing the
  // first one back a choice between two pieces of music.
  const anew = part("E3 @1:1.5", "C4 @1:2.5", "A3 @1:4", "F3 @2:1.5", "D4 @2:4");
  const own = part("G4 @1:2", "A4 @1:2.5", "B4 @1:3.5", "D5 @2:2", "E5 @2:3.5");

  const join = (...parts: string[]) => parts.join("\n");
  const [firstOwn, behind] = [part("G4 @1:2", "A4 @1:2.5", "B4 @1:3.5"), part("C5 @3:1", "G4 @3:3")];
  const secondAnew = part("F3 @2:1.5", "D4 @2:4");
  // The notes start where the agent's do, but each is five semitones higher and twice as long.
  // Together with the two E3 notes that are added in the table, this has to count as a part of the
  // user's own and not as the agent's part transposed.
  const onItsBeats = part("A3 @1:1.5", "F4 @1:2.5", "D4 @1:4", "A#3 @2:1.5", "G4 @2:4").replaceAll("0.5", "1");
  // Each row has the texts that the user writes one after the other, and what is expected after
  // the force. The way there varies, but the last text decides: the user's notes in the place of
  // the old part go, also where they fill only one of its bars, while those behind it, in bar 3,
  // stay.
  it.each<[string, readonly string[], string]>([
    ["in one edit", [own], first],
    ["after deleting all", ["", part("G4 @1:2"), part("G4 @1:2", "A4 @2:2.5")], first],
    ["and one behind it", ["", own, join(own, behind)], join(first, behind)],
    ["in one bar", [secondAnew, join(firstOwn, secondAnew)], first],
    ["on the same beats", [join(onItsBeats, part("E3 @1:3.5", "E3 @2:3"))], first],
  ])(
    "asks before a part comes back where the user has written another one in the place of the agent's %s",
    (...args) => {
      const [, edits, expected] = args;
      const { apply, revert, look } = openSong();
      const text = () => look().clips[0]!.ravoscript;
      apply("notes", write(first));
      apply("agent", write(anew));
      for (const [index, edit] of edits.entries()) apply(`user ${index}`, write(edit));
      const conflicts = [{ entityType: "clip", entityId: CLIP_ID }];
      expect(revert(["agent"])).toMatchObject({ status: "conflict", conflicts, affectedEntities: conflicts });
      // The question must leave the user's last text untouched, to the letter. Only the forced
      // call after it may replace that part.
      expect(text()).toBe(edits.at(-1));
      expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
      expect(text().split("\n").sort()).toEqual(expected.split("\n").sort());
    },
  );

  it("brings the part from before back alone also where the changes had given the song another meter", () => {
    const { store, apply, revert, look } = openSong();
    const meter = () => planMeterChangeOps(requireProjectState(store, PROJECT_ID).workingSnapshot, "12/8");
    const texts = () => look().clips.map(({ ravoscript }) => ravoscript);
    apply("notes", write(first));
    apply("meter", ...meter());
    apply("agent", write(anew));
    apply("user", write(join(own, part("C5 @5:1"))));
    // The user's notes were written in 12/8 and have to be read in that meter. Four bars of 12/8
    // are 24 quarter notes, or six bars of 4/4, so the C5 at 5:1 goes to 7:1, while the part in
    // the place of the old one gives way to it.
    expect(revert(["agent", "meter"])).toMatchObject({ status: "conflict" });
    expect(revert(["agent", "meter"], "force")).toMatchObject({ status: "reverted" });
    expect(texts()).toEqual([join(part("C5 @7:1"), first)]);
    apply("meter again", ...meter());
    apply("user again", write(firstOwn));
    expect(revert(["meter again"], "force", "meter back")).toMatchObject({ status: "reverted" });
    // A beat in 12/8 is one and a half quarter notes long. The offsets from the start of the bar,
    // 1, 1.5 and 2.5, become 1.5, 2.25 and 3.75, which gives the positions 2.5, 3.25 and 4.75. The
    // written lengths stay 0.5.
    expect(texts()).toEqual([part("G4 @1:2.5", "A4 @1:3.25", "B4 @1:4.75")]);
  });

  it("leaves a note that the user has added to the agent's part and then changed with the others", () => {
    const { apply, revert, look } = openSong();
    apply("notes", write(part("F2 @1:1", "A2 @1:2", "C3 @1:3", "D3 @1:4")));
    const agents = "N: F2 @1:1 → 2 ~90\nN: F2 @1:3 → 2 ~90";
    apply("agent", write(agents));
    const added = join(agents, "N: C4 @1:4.5 → 0.5 ~90");
    apply("add", write(added));
    const louder = added.replaceAll("~90", "~120");
    apply("louder", write(louder));
    // The added note has been made louder and then raised together with the agent's notes, so it
    // looks like one of them by now. It has to be followed back through both edits to the one that
    // added it, and kept with its new pitch and level.
    apply("higher", write(louder.replaceAll("F2", "G2").replace("C4", "D4")));
    expect(revert(["agent"], "force")).toMatchObject({ status: "reverted" });
    expect(look().clips[0]!.ravoscript).toContain("N: D4 @1:4.5 → 0.5 ~120");
  });

  it("leaves the user's note in the place of the agent's, also where the agent has done something else after that", () => {
    const { apply, revert, look } = openSong();
    const [found, agents, users] = ["N: E2 @1:1 → 1", "N: C2 @1:2 → 1", "N: D2 @1:2 → 1"] as const;
    apply("notes", write(found));
    apply("agent", write(join(found, agents)));
    // An unrelated change by the agent after the notes. With it the revert covers two receipts,
    // and the one that wrote the notes isn't the newest.
    apply("name", rename("Low"));
    // The user replaces the agent's note in two steps: D2 is added on the same beat first, and C2
    // is deleted after that. D2 must not be taken for C2 with another pitch, which would make it
    // go with the agent's change.
    apply("add", write(join(found, agents, users)));
    apply("delete", write(join(found, users)));
    expect(revert(["name", "agent"])).toMatchObject({ status: "reverted" });
    expect(look()).toMatchObject({ tracks: [[TRACK_ID, "Bass"], {}], clips: [{ ravoscript: join(found, users) }] });
  });

  it("asks before a part comes back in the place of a later turn's, but not where that is taken back, too", () => {
    const play = () => {
      const song = openSong();
      song.apply("notes", write(first));
      song.apply("softer", write(first.replaceAll("0.5", "0.5 ~60")));
      song.apply("another", write(anew));
      return { ...song, text: () => song.look().clips[0]!.ravoscript };
    };
    // Three songs with the same history, so the orders of taking the turns back can be compared:
    // the older one first, both at once, and the newer one first.
    const [earlier, both, oneByOne] = [play(), play(), play()];
    expect(earlier.revert(["softer"])).toMatchObject({ status: "conflict" });
    // The older change had only made the notes softer, and the later turn has replaced them.
    // Forcing it brings the first part back in place of that turn's, so taking the later turn back
    // afterwards must not bring the softer notes again.
    expect(earlier.revert(["softer"], "force")).toMatchObject({ status: "reverted" });
    expect(earlier.text()).toBe(first);
    expect(earlier.revert(["another"], "guarded", "later")).toMatchObject({ status: "reverted" });
    expect(both.revert(["another", "softer"])).toMatchObject({ status: "reverted" });
    for (const turn of ["another", "softer"]) {
      expect(oneByOne.revert([turn], "guarded", `${turn} back`)).toMatchObject({ status: "reverted" });
    }
    expect([earlier, both, oneByOne].map(({ text }) => text())).toEqual([first, first, first]);
  });

  it("has nothing to ask where the user has put the notes back, or has replaced a part that the agent wrote from nothing", () => {
    const { apply, revert, look } = openSong();
    apply("new", write(part("C4 @1:1")));
    apply("refined", write(anew));
    apply("user", write(own));
    // The turn had found an empty clip, so there is no older part that would compete with the
    // user's, and the agent's own notes are already gone. Nothing has to be asked or changed.
    expect(revert(["refined", "new"])).toMatchObject({ status: "reverted" });
    expect(look().clips[0]!.ravoscript).toBe(own);
    apply("agent", write(anew));
    // The user's part is there again, only louder and with one more note. What the revert would
    // bring back already stands there, so it must add no second copy and must not reset the
    // levels.
    const louder = `${own.replaceAll("0.5", "0.5 ~110")}\n${part("C5 @1:1")}`;
    apply("back", write(louder));
    expect(revert(["agent"], "guarded", "again")).toMatchObject({ status: "reverted" });
    expect(look().clips[0]!.ravoscript).toBe(louder);
  });

  it("leaves the part that the user has written once the agent's was undone", () => {
    const { apply, restore, revert, look } = openSong();
    apply("notes", write(first));
    apply("agent", write(anew));
    // The agent's change is already undone when the user writes. The user has replaced the old
    // part and not the agent's, so the revert has nothing left to do in this clip and brings no
    // part back.
    restore("agent", "undo");
    expect(look().clips[0]!.ravoscript).toBe(first);
    apply("user", write(own));
    expect(revert(["agent"])).toMatchObject({ status: "reverted" });
    expect(look().clips[0]!.ravoscript).toBe(own);
  });

  it("isn't held up by a name that was given since, and leaves it", () => {
    const { store, apply, revert, look } = openSong();
    // A track without a pan counts as centred. The comparison thus doesn't care whether the revert
    // sets 0 or removes the value.
    const pan = () => requireProjectState(store, PROJECT_ID).workingSnapshot.tracks.map((track) => track.pan ?? 0);
    const before = pan();
    apply("pan", { type: "track.update", trackId: LEAD_ID, updates: { pan: 0.5 } });
    apply("notes", write("N: C4 @1:1 → 1"));
    // Changes the very track and clip that the turn had changed, but another field of each.
    // Conflicts go by field, so the pan and the notes can go back while both names stay.
    apply("names", rename("Solo", LEAD_ID), { type: "clip.update", clipId: CLIP_ID, patch: { name: "Verse" } });
    expect(pan()).not.toEqual(before);
    expect(revert(["notes", "pan"])).toMatchObject({ status: "reverted" });
    expect(pan()).toEqual(before);
    expect(look()).toMatchObject({ tracks: [{}, [LEAD_ID, "Solo"]], clips: [{ ravoscript: "" }] });
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips[0]?.name).toBe("Verse");
  });

  it("isn't held up by a new track above, and leaves it there", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("pan", { type: "track.update", trackId: LEAD_ID, updates: { pan: 0.5 } });
    apply("track", createTrack);
    // A new track at the top shifts the places of all others. The turn had changed the lead's pan
    // and not its place, so the shift must neither cause a conflict nor be undone.
    const track = { id: testId(51), name: "Mine", trackKind: "midi", orderIndex: 0 } as const;
    apply("user", { type: "track.create", track });
    expect(revert(["track", "pan"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual({ ...before, tracks: [[track.id, "Mine"], ...before.tracks] });
  });

  it("asks only about later edits that it would overwrite", () => {
    const { apply, revert, look } = openSong();
    const mix = (trackId: string, updates: object): ProjectOperation => ({ type: "track.update", trackId, updates });
    // The track is put at the top before the turn starts. When it returns after its deletion, it
    // has to return to that place and not to the end of the list.
    apply("empty", createTrack, { type: "track.reorder", trackId: NEW_TRACK_ID, toIndex: 0 });
    const before = look();
    apply("gone", { type: "track.delete", trackId: NEW_TRACK_ID });
    apply("pan", mix(TRACK_ID, { pan: 0.5 }));
    apply("notes", write("N: C4 @1:1 → 1"));
    // The user touches the same tracks and the same clip as the turn, but never the same value:
    // volume instead of pan, an added note beside the agent's, and the place of the clip. A
    // guarded revert may therefore go ahead.
    apply("user", mix(LEAD_ID, { volume: 0.2 }), mix(TRACK_ID, { volume: 0.3 }), {
      type: "clip.update",
      clipId: CLIP_ID,
      // A drawn note leaves an empty line behind it.
      patch: { ravoscript: "N: C4 @1:1 → 1\nN: G4 @1:2 → 1\n", startBeat: 8 },
    });
    expect(revert(["notes", "pan", "gone"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual({ ...before, clips: [{ trackId: TRACK_ID, ravoscript: "N: G4 @1:2 → 1", startBeat: 8 }] });
  });

  it("leads back before both changes where the later one is taken back last", () => {
    const { store, apply, revert, look } = openSong();
    const volumes = () => requireProjectState(store, PROJECT_ID).workingSnapshot.tracks.map((track) => track.volume);
    const level = (volume: number): ProjectOperation => ({
      type: "track.update",
      trackId: TRACK_ID,
      updates: { volume },
    });
    const melody = (...notes: string[]) => write(notes.map((note) => `N: ${note} → 1`).join("\n"));
    apply("start", melody("C4 @1:1", "E4 @1:2"), level(0.8));
    const before = [look(), volumes()];
    // Moves the notes slightly in time and lowers the volume. The next turn changes the pitch and
    // sets the volume again, so the two collide only at the volume: timing can go back under the
    // new pitch.
    apply("humanize", melody("C4 @1:1.05", "E4 @1:2.03"), level(0.5));
    apply("transpose", melody("D4 @1:1.05", "F#4 @1:2.03"), level(0.3));
    // The notes keep their new pitch.
    expect(revert(["humanize"])).toMatchObject({ status: "conflict", conflicts: [{ entityType: "track" }] });
    revert(["humanize"], "force");
    // This turn had found a volume of 0.5, which came from the change that is already taken back.
    // Restoring just what it had found would bring that level back, so the result has to be 0.8,
    // and the notes must be on their exact beats again.
    expect(revert(["transpose"])).toMatchObject({ status: "reverted" });
    expect([look(), volumes()]).toEqual(before);
  });

  it("leads back to the start where the oldest turn is taken back first, and each had changed what the earlier ones left", () => {
    const { store, apply, revert, look } = openSong();
    const run = (pitches: readonly string[], level = 100) =>
      write(pitches.map((pitch, index) => `N: ${pitch} @2:${index + 1} → 1 ~${level}`).join("\n"));
    const verse = "N: F3 @2:1 → 2\nN: F3 @2:3 → 2";
    apply("start", write(`N: G3 @1:1 → 2\nN: G3 @1:3 → 2\n${verse}`));
    const before = look();
    // The order of the entries matters: the turns are played in it, and the loop below takes them
    // back in the same order, oldest first. Each turn rests on the text that the one before it
    // left, down to the same notes at another level.
    const turns = {
      thinner: write(verse),
      anew: run(["F3", "A3", "C4"]),
      lower: run(["F2", "A2", "C3"]),
      softer: run(["F2", "A2", "C3"], 70),
    };
    for (const [name, op] of Object.entries(turns)) playAgentTurn(store, name, { changes: { [name]: [op] } });
    for (const name of Object.keys(turns)) {
      const changes = listAgentMutationTurns(store, PROJECT_ID).flatMap(({ mutations }) => mutations);
      // A turn that wasn't yet taken back must not be listed as such, even after the earlier turns
      // are gone and little of its own work may be left.
      expect(changes.find(({ receiptReference }) => receiptReference === name)?.revertStatus).not.toBe("reverted");
      revert([name], "force", `revert ${name}`);
    }
    expect(look()).toEqual(before);
  });

  it("leaves the notes where they are when the meter has changed again and again", () => {
    const { store, apply, revert, look } = openSong();
    const setMeter = (name: string, meter: string) =>
      apply(name, ...planMeterChangeOps(requireProjectState(store, PROJECT_ID).workingSnapshot, meter));
    // Both notes are in the first bar, where a change of meter rewrites their positions. Rounding
    // or applying a meter twice on the way back would show up here as a moved note.
    apply("start", write("N: C4 @1:1 → 1\nN: E4 @1:2 → 1"));
    const before = look();
    setMeter("felt in two", "6/8");
    setMeter("back", "4/4");
    setMeter("waltz", "3/4");
    // Takes back the first and the last change of the meter and leaves the one in between, which
    // had set 4/4. The notes must therefore be read in the meter that results, not in the one that
    // each change had found.
    revert(["felt in two"], "force", "first");
    revert(["waltz"], "force", "second");
    expect(look()).toEqual(before);
  });

  it("takes notes back also where their clip has returned to its first track, which was gone when they were written", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("move", moveTo(LEAD_ID), createTrack);
    apply("track", { type: "track.delete", trackId: TRACK_ID });
    apply("notes", write("N: C4 @1:1 → 1"));
    // When the clip's move is taken back, its first track doesn't exist yet, and it only returns
    // with the second revert. The notes were written while the clip was on another track, but they
    // still belong to this clip and have to go in the end.
    for (const reference of ["move", "track", "notes"]) revert([reference], "force", `revert ${reference}`);
    expect(look()).toEqual(before);
  });

  it("isn't held up by a damaged record of what was taken back before", () => {
    const { store, apply, revert, look } = openSong();
    apply("names", rename("Low"));
    apply("notes", write("N: C4 @1:1 → 1"));
    revert(["names"]);
    const before = look();
    apply("later", write("N: D4 @1:1 → 1"));
    // Cuts off the stored metadata of a change that was taken back earlier. The next revert looks
    // for such changes to see what lay under its own, and it has to pass over one that it can't
    // read instead of failing.
    store.db.exec("UPDATE project_operation_log SET metadata_json = '{' WHERE client_op_id = 'names'");
    expect(revert(["later"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("brings a deleted clip back with its track where that was gone when the clip's deletion was taken back", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("clip", { type: "clip.delete", clipId: CLIP_ID });
    apply("track", { type: "track.delete", trackId: TRACK_ID });
    // The clip has no track to return to, so this revert can't show it yet. The track's revert
    // must then bring it along, although the clip was already deleted when the track was.
    revert(["clip"], "force");
    expect(revert(["track"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("isn't held up by a change that changed nothing", () => {
    const { store, apply, revert, look } = openSong();
    const before = look();
    apply("notes", write("N: C4 @1:1 → 1"));
    // The tempo is 120 already, so this mutation has a receipt but no effect. The revert that
    // covers it only has the notes to take back.
    apply("same", tempo(120));
    apply("user", { type: "project.update", updates: { key: "D" } });
    expect(revert(["same", "notes"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);

    // A revert with no operations is still committed under its id, but doesn't raise the
    // generation. The stored entry is what lets the repeated call be answered with the same empty
    // result.
    const { workingGeneration } = requireProjectState(store, PROJECT_ID);
    const nothing = { status: "reverted", affectedEntities: [], resultingWorkingGeneration: workingGeneration };
    expect(revert(["same"], "force")).toMatchObject(nothing);
    expect(revert(["same"], "force")).toMatchObject({ ...nothing, idempotent: true });
    // The first change handed out for sending is still the one with the notes, so the empty ones
    // haven't pushed themselves before it.
    expect(claimNextOutboxEntry(store, PROJECT_ID)?.outbox.clientOpId).toBe("notes");
  });

  it("takes back what is left when the user has deleted some of it, and then the rest", () => {
    const { store, apply, revert, look } = openSong();
    const before = look();
    const clip = (number: number): ProjectOperation => ({
      type: "clip.create",
      clip: { id: testId(number), trackId: TRACK_ID, startBeat: number },
    });
    apply("clips", clip(60), clip(70));
    apply("track", createTrack);
    apply("user", { type: "clip.delete", clipId: testId(60) }, { type: "track.delete", trackId: NEW_TRACK_ID });
    expect(revert(["track", "clips"])).toMatchObject({ status: "conflict", receiptReference: "track" });
    expect(revert(["track", "clips"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
    // Everything that this change had made is gone already, so taking it back once more under a
    // new id is allowed and affects nothing. It stays in the set of reverted references without
    // appearing twice.
    expect(revert(["track"], "force", "again")).toMatchObject({ status: "reverted", affectedEntities: [] });
    expect(listRevertedReceiptReferences(store, PROJECT_ID)).toEqual(new Set(["track", "clips"]));
  });

  it("says what stays deleted, and what comes back", () => {
    const { store, apply, revert } = openSong();
    playAgentTurn(store, "run", {
      changes: {
        notes: [write("N: C4 @1:1 → 1")],
        pad: [createTrack],
        lead: [{ type: "track.delete", trackId: LEAD_ID }],
      },
    });
    // What a turn has lost to later deletions is read anew from the list each time, so the same
    // function shows it before the deletion, where nothing is reported, and after the revert.
    const deletedSince = () => listAgentMutationTurns(store, PROJECT_ID)[0]?.deletedSince;
    expect(deletedSince()).toBeUndefined();
    apply("user", { type: "track.delete", trackId: TRACK_ID }, { type: "track.delete", trackId: NEW_TRACK_ID });
    const turn = ["lead", "pad", "notes"];
    const bass = { entityType: "track", entityId: TRACK_ID, deletedName: "Bass" };
    const clip = { entityType: "clip", entityId: CLIP_ID, deletedName: "Clip" };
    const pad = { entityType: "track", entityId: NEW_TRACK_ID, deletedName: "Pad" };
    const { affectedEntities } = revert(turn) as AgentRevertConflict;
    // Three things stay deleted: the bass, its clip and the new track. One comes back: the lead,
    // which the turn itself had deleted. The clip is reported by itself although only its track
    // was deleted.
    expect(affectedEntities).toHaveLength(4);
    expect(affectedEntities).toEqual(
      expect.arrayContaining([bass, clip, pad, { entityType: "track", entityId: LEAD_ID, returningName: "Lead" }]),
    );
    expect(revert(turn, "force")).toMatchObject({ status: "reverted" });
    // The pad is no longer listed after the revert. It was made by the turn, so its absence is now
    // just what the revert wanted, while the bass and its clip are still missing because of the
    // user.
    expect(deletedSince()).toEqual([bass, clip]);
  });

  it("promises no clip back whose track was deleted since, unless that comes back as well", () => {
    const { apply, revert } = openSong();
    const clip = { entityType: "clip", entityId: CLIP_ID };
    apply("clip", { type: "clip.delete", clipId: CLIP_ID });
    apply("track", { type: "track.delete", trackId: TRACK_ID });
    // The turn had deleted the clip, but its track is gone since, so it can't return. It is told
    // as deleted and not as returning, since the answer must promise only what force would really
    // bring.
    expect(revert(["clip"])).toMatchObject({
      affectedEntities: expect.arrayContaining([{ ...clip, deletedName: "Clip" }]),
    });
    apply("lead", rename("Solo", LEAD_ID));
    // A second rename of the lead causes a conflict, so that there is an answer with affected
    // entities to look at. The track returns with this revert, and so the clip may be announced as
    // well.
    apply("user", rename("Mine", LEAD_ID));
    expect(revert(["lead", "track", "clip"])).toMatchObject({
      affectedEntities: expect.arrayContaining([{ ...clip, returningName: "Clip" }]),
    });
  });

  it("brings a deleted clip back where its name and part of its place are used again", () => {
    const { apply, revert, look } = openSong();
    apply("delete", { type: "clip.delete", clipId: CLIP_ID });
    apply("user", {
      type: "clip.create",
      clip: { id: testId(60), trackId: TRACK_ID, name: "Clip", startBeat: 2, lengthBeats: 4 },
    });
    // The same name and an overlap are no reason to ask. Both clips exist afterwards, the old one
    // at beat 0 and the user's, untouched, at beat 2.
    expect(revert(["delete"])).toMatchObject({ status: "reverted" });
    expect(
      look()
        .clips.map(({ startBeat }) => startBeat)
        .sort(),
    ).toEqual([0, 2]);
  });

  it("brings a deleted track back with all that it had", () => {
    const { apply, revert, look } = openSong();
    apply("notes", write("N: C4 @1:1 → 1"));
    const before = look();
    apply("delete", { type: "track.delete", trackId: TRACK_ID });
    expect(revert(["delete"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);

    apply("delete again", { type: "track.delete", trackId: TRACK_ID });
    apply("track", createTrack);
    const drums = { instrumentId: "Tr808", presetId: "Tr808:default", deviceKind: "drums" } as const;
    apply("drums", { type: "device.assign", trackId: NEW_TRACK_ID, ...drums });
    // Takes the name of the deleted track for the lead. The returning track then has to yield and
    // becomes "Bass 2", while the user's name and the order of the tracks stay.
    apply("user", rename("Bass", LEAD_ID));
    const turn = ["drums", "track", "delete again"];
    expect(revert(turn, "force")).toMatchObject({ status: "reverted" });
    expect(look()).toMatchObject({
      clips: before.clips,
      tracks: [
        [TRACK_ID, "Bass 2"],
        [LEAD_ID, "Bass"],
      ],
    });
  });

  it("says so when a recording that it would bring back is gone", () => {
    const tracks = [testTrack({ trackKind: "audio" })];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [testAudioClip(9)] }));
    const apply = (clientOpId: string, op: ProjectOperation) =>
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [op] });
    apply("name", rename("Voice"));
    apply("delete", { type: "clip.delete", clipId: CLIP_ID });
    apply("user", rename("Choir"));
    store.db.exec("UPDATE project_assets SET local_state = 'deleted', remote_state = 'deleted'");
    // Both modes use the same id here. That works only because a refusal and a conflict store
    // nothing under it, so the last call is still the first one to be committed.
    const request = { projectId: PROJECT_ID, clientOpId: "revert", canonicalReceiptReferences: ["delete", "name"] };
    const revert = (mode: AgentRevertMode) => revertAgentMutations(store, { ...request, mode });
    const error = new AgentRevertRejectedError("A recording that this would bring back has been deleted");
    // Nor does it ask before whether to overwrite the user's name.
    expect(() => revert("guarded")).toThrow(error);
    expect(() => revert("force")).toThrow(error);
    // With the remote copy available the clip can be played again, although the local file is
    // still marked as deleted. Now the question about the name makes sense and is asked.
    store.db.exec("UPDATE project_assets SET remote_state = 'available'");
    expect(revert("guarded")).toMatchObject({ status: "conflict" });
    expect(revert("force")).toMatchObject({ status: "reverted" });
  });

  it("deletes a new track with all that can't be taken back by itself", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("track", createTrack);
    apply("level", { type: "device.setParam", trackId: NEW_TRACK_ID, path: "instrument.synth.oscA.level", value: 0.3 });
    const drums = { instrumentId: "Tr808", presetId: "Tr808:default", deviceKind: "drums" } as const;
    apply("drums", { type: "device.assign", trackId: NEW_TRACK_ID, ...drums });
    apply("notes", write("N: C4 @1:1 → 1"));

    // Assigning a device has no inverse of its own, so it can't be taken back alone. Together with
    // the creation of the track it can, since deleting the track removes the device with it and no
    // inverse is needed.
    expect(() => revert(["drums"])).toThrow(
      /^This step cannot be undone automatically\. Cannot inverse device\.assign/,
    );
    expect(revert(["notes", "drums", "level", "track"])).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("takes the first turn of a knob back, and what was done before it", () => {
    const { store, apply, revert } = openSong();
    apply("level", { type: "track.update", trackId: TRACK_ID, updates: { volume: 0.5 } });
    apply("knob", { type: "device.setParam", trackId: TRACK_ID, path: "instrument.synth.filter.cutoffHz", value: 900 });
    expect(revert(["knob", "level"])).toMatchObject({ status: "reverted" });
    const [track] = requireProjectState(store, PROJECT_ID).workingSnapshot.tracks;
    // The first turn of a knob writes settings into a track that had none, so the source must be
    // empty again and not filled with defaults. The volume of 0.85 is the one that the track was
    // seeded with.
    expect([track?.volume, track?.instrumentSource]).toEqual([0.85, {}]);
  });

  it("deletes a new track that the user works on only when it is forced", () => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("track", createTrack);
    const clip = { id: testId(60), trackId: NEW_TRACK_ID };
    apply("drums", { type: "device.assign", trackId: NEW_TRACK_ID, instrumentId: "Tr808", presetId: "Tr808:default" });
    apply("user", { type: "clip.create", clip });
    expect(revert(["drums", "track"])).toMatchObject({
      status: "conflict",
      receiptReference: "track",
      conflicts: [{ entityType: "clip", entityId: clip.id }],
      affectedEntities: [
        { entityType: "track", entityId: NEW_TRACK_ID },
        { entityType: "clip", entityId: clip.id, goesWithTrack: true },
      ],
    });
    expect(revert(["drums", "track"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  const take = { id: testId(60), name: "Take", trackId: NEW_TRACK_ID, startBeat: 40, lengthBeats: 4 };
  const goes = { goesWithTrack: true };
  // In each row the turn has done something to the user's take before the revert. Moved or
  // transferred, the take first returns to the new track and then goes with it. Deleted, it would
  // have to return to a track that is going, so it is told as staying deleted.
  it.each<[string, ProjectOperation, object]>([
    ["moved it", { type: "clip.move", clipId: take.id, startBeat: 44 }, goes],
    ["put it elsewhere", { type: "clip.transfer", clipId: take.id, trackId: LEAD_ID }, goes],
    ["deleted it", { type: "clip.delete", clipId: take.id }, { deletedName: "Take" }],
  ])("says that a take on a new track goes with it, also when the changes have %s", (_, change, told) => {
    const { apply, revert, look } = openSong();
    const before = look();
    apply("track", createTrack);
    apply("user", { type: "clip.create", clip: take });
    apply("later", change);
    // The turn's own clip on that track goes, too, but it is no loss to the user. The exact
    // comparison below makes sure that only the take is named.
    apply("own", { type: "clip.create", clip: { ...take, id: testId(61), name: "Own", startBeat: 12 } });
    const result = revert(["own", "later", "track"]);
    const affected = "affectedEntities" in result ? result.affectedEntities : [];
    expect(affected.filter(({ entityType }) => entityType === "clip")).toEqual([
      { entityType: "clip", entityId: take.id, ...told },
    ]);
    // The take lay on the lead for a while, but that track itself is neither changed nor lost, so
    // it must not appear.
    expect(affected.filter(({ entityId }) => entityId === LEAD_ID)).toEqual([]);
    expect(revert(["own", "later", "track"], "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("says so of a clip that the user has put there after the changes had moved it", () => {
    const { apply, revert } = openSong();
    apply("track", createTrack);
    apply("moved", { type: "clip.move", clipId: CLIP_ID, startBeat: 8 });
    // The turn had moved the clip on its old track, and the user then put it on the turn's new
    // one. Taking the move back doesn't get it off that track, so it would be deleted with it and
    // has to be named.
    apply("user", { type: "clip.transfer", clipId: CLIP_ID, trackId: NEW_TRACK_ID });
    expect(revert(["moved", "track"])).toMatchObject({
      affectedEntities: expect.arrayContaining([{ entityType: "clip", entityId: CLIP_ID, goesWithTrack: true }]),
    });
  });

  it("deletes what the user has sung or played for the agent only when it is forced", () => {
    const { store, apply, revert, look } = openSong();
    const before = look();
    const record = (action: string, op: ProjectOperation) => {
      // These two entries mark a change as a performance that the agent had asked for. Such a
      // change is among the receipts, yet what was sung or played can't be made again by the
      // agent.
      const metadata = { __originatingTool: "request_media_action", __originatingAction: action };
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: action, ops: [op], metadata });
    };
    apply("track", createTrack);
    const clip = { id: testId(60), trackId: NEW_TRACK_ID, startBeat: 0, lengthBeats: 4 };
    record("record_audio", { type: "clip.create", clip });
    apply("notes", write("N: E4 @1:2 → 1"));
    record("record_midi", write("N: E4 @1:2 → 1\nN: C4 @1:1 → 1"));
    const references = ["record_midi", "notes", "record_audio", "track"];
    // Nobody has touched anything since, so without the marks this would go through at once. The
    // recorded clip and the one with the played notes are both named with isRecorded, and only
    // force deletes them.
    expect(revert(references)).toMatchObject({
      status: "conflict",
      affectedEntities: expect.arrayContaining(
        [clip.id, CLIP_ID].map((entityId) => ({ entityType: "clip", entityId, isRecorded: true })),
      ),
    });
    expect(revert(references, "force")).toMatchObject({ status: "reverted" });
    expect(look()).toEqual(before);
  });

  it("is over for good when the revert was discarded", () => {
    const { store, apply, revert, look } = openSong();
    apply("names", rename("Low"));
    revert(["names"]);
    // Marks the stored revert as discarded. Its id must not be used again to commit, so the same
    // call answers "retired" and changes nothing, and a lookup by key finds no revert that still
    // holds.
    store.db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE client_op_id = 'revert-guarded'");
    const present = look();
    expect(revert(["names"])).toEqual({ status: "retired", clientOpId: "revert-guarded" });
    expect(store.agentReverts.replayByKey(PROJECT_ID, "revert-guarded")).toBeNull();
    expect(look()).toEqual(present);
  });

  it("refuses what it can't make sense of", () => {
    const { store, apply, revert } = openSong();
    apply("names", rename("Low"));
    apply("notes", write("N: C4 @1:1 → 1"));
    for (const [clientOpId, bpm] of [
      ["drag", 90],
      ["drag-on", 95],
    ] as const) {
      // Both edits have the same coalesce key and are merged into one log entry, which keeps the
      // first id. "drag-on" leads to that entry but doesn't name it: taking it back would also
      // undo "drag", so the reference is refused.
      applyCoalescedLocalMutation(store, {
        projectId: PROJECT_ID,
        clientOpId,
        ops: [tempo(bpm)],
        coalesceKey: "tempo",
      });
    }
    apply("damaged", rename("Deep"));
    store.db.exec("UPDATE project_operation_log SET metadata_json = '{}' WHERE client_op_id = 'damaged'");
    const rows = storedRows(store);
    for (const [references, message] of [
      [[], "Agent revert requires at least one canonical receipt reference"],
      [["names", "names"], "Agent revert receipt references must be unique and non-empty"],
      [["names", ""], "Agent revert receipt references must be unique and non-empty"],
      [["names", "notes"], "Agent revert receipts must be ordered newest-first"],
      [["none"], "Mutation receipt not found: none"],
      [["drag-on"], "Mutation receipt reference is not canonical: drag-on"],
      [["damaged"], "Mutation receipt is unavailable: damaged"],
    ] as const) {
      expect(() => revert(references)).toThrow(new AgentRevertRejectedError(message));
    }
    // An id that belongs to an ordinary edit must not be answered as if it were an earlier revert.
    // The log entry exists but has no record of a revert, so the call is refused before anything
    // is planned.
    expect(() => revert(["names"], "guarded", "notes")).toThrow("already belongs to another mutation: notes");
    // None of the refusals may have written a row, neither those for the request itself nor those
    // that came after looking into the log.
    expect(storedRows(store)).toEqual(rows);
  });
});
