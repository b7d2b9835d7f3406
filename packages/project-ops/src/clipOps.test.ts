/*
 * Checks what the engine does with operations that create, change, split, copy or delete clips.
 * The tests share one snapshot of two MIDI tracks and an audio track, and small builders make the
 * operations from defaults that are valid there. The first groups look at the clips that come out,
 * with their versions, names, and affected tracks and clips. The table at the end holds the
 * operations that must be refused, each with its message and error code.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { OperationOf, ProjectOperation } from "./operationForms.ts";
import type { ClipRecord } from "./records.ts";
import { crossfadeTo, testAsset, testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const [midi, otherMidi, audio] = [
  testTrack(1),
  testTrack(2, { trackKind: "midi" }),
  testTrack(3, { trackKind: "audio" }),
];
/**
 * The tests count on this clip lying at beats 0 to 4 and on the chorus ending at 8. The offset of
 * 1 shows whether a split adds to it or replaces it.
 */
const verse = testClip(1, { name: "Verse", ravoscript: "@1:1 C4 90 → 1", contentOffsetBeats: 1 });
const chorus = testClip(2, { name: "Chorus" });
/**
 * The same name but for its case, on another track. Names need to be free only within a track, so
 * both may stand until one is moved to the other's track.
 */
const elsewhere = testClip(3, { name: "verse", trackId: otherMidi.id });
/**
 * It ends at beat 4, just where the clip that it fades into begins.
 */
const sound = testAudioClip(4, crossfadeTo(5), { trackId: audio.id, startBeat: 0 });
const clips = [verse, chorus, elsewhere, sound, testAudioClip(5, {}, { trackId: audio.id, startBeat: 4 })];
const snapshot = testSnapshot({ tracks: [midi, otherMidi, audio], clips });
const newId = uuid("c", 9);

/**
 * Every call starts from the same snapshot, so no test builds on what another has done.
 */
const apply = (...operations: ProjectOperation[]) => applyProjectOperations(snapshot, operations);
const clipAfter = (id: string, ...operations: ProjectOperation[]) =>
  apply(...operations).snapshot.clips.find((clip) => clip.id === id);
/**
 * Beat 8 is the first free one on the MIDI track, and on the audio track too. Later fields win
 * over these defaults.
 */
const create = (fields: Partial<OperationOf<"clip.create">["clip"]>): ProjectOperation => ({
  type: "clip.create",
  clip: { id: newId, trackId: midi.id, startBeat: 8, ...fields },
});
const update = (clip: ClipRecord, patch: OperationOf<"clip.update">["patch"]): ProjectOperation => ({
  type: "clip.update",
  clipId: clip.id,
  patch,
});
/**
 * Beat 20 is clear of all the clips above, so a refusal can come only from the name or the kind of
 * track.
 */
const transfer = (clip: ClipRecord, trackId: string): ProjectOperation => ({
  type: "clip.transfer",
  clipId: clip.id,
  trackId,
  startBeat: 20,
});
const split = (clip: ClipRecord, splitBeat: number, fields = {}): ProjectOperation => ({
  type: "clip.split",
  clipId: clip.id,
  splitBeat,
  createdClipId: newId,
  ...fields,
});
const duplicate = (clip: ClipRecord, fields = {}): ProjectOperation => ({
  type: "clip.duplicate",
  sourceClipId: clip.id,
  newClipId: newId,
  ...fields,
});

describe("a new clip", () => {
  it("may begin where another ends, and gets a name, four beats and no notes when it brings none", () => {
    const result = apply(create({}));
    expect(result.snapshot.clips.at(-1)).toStrictEqual(testClip(9, { name: "Clip", startBeat: 8 }));
    expect(result).toMatchObject({ affectedTrackIds: [midi.id], affectedClipIds: [newId] });
    // A length that is too short is raised to the least one, not refused.
    expect(clipAfter(newId, create({ lengthBeats: 0.1 }))?.lengthBeats).toBe(0.25);
    // The operations run in order: the rename has taken "clip" by the time the new clip looks for
    // a name, and case makes no difference.
    expect(clipAfter(newId, update(verse, { name: "clip" }), create({}))?.name).toBe("Clip 2");
  });

  it("is as long as its sound, whatever else is said", () => {
    // The length and offset contradict the sound on purpose. They must not reach the new clip as
    // they stand.
    const said = { trackId: audio.id, startBeat: 8, lengthBeats: 1, contentOffsetBeats: 2, asset: testAsset };
    const expected = { trackId: audio.id, startBeat: 8, name: "Clip" };
    const given = clipAfter(newId, create({ ...said, audioState: testAudioState({ sourceDurationSeconds: 3 }) }));
    expect(given).toStrictEqual(testAudioClip(9, { sourceDurationSeconds: 3 }, expected));
    // When no state is given, the beats choose the part of the sound: at two beats a second, the
    // offset of 2 becomes a start at 1 second and the length of 1 becomes 0.5 seconds.
    const fromBeats = { sourceStartSeconds: 1, sourceDurationSeconds: 0.5 };
    expect(clipAfter(newId, create(said))).toStrictEqual(testAudioClip(9, fromBeats, expected));
  });
});

describe("a change of a clip", () => {
  it("keeps all that it doesn't name, and a preview", () => {
    const preview = { provisionalRavoscript: "@1:1 D4 90 → 1", provisionalBaseVersion: 1 };
    const withPreview = testSnapshot({ clips: [{ ...verse, ...preview }] });
    const replace: ProjectOperation = { type: "clip.content.replace", clipId: verse.id, ravoscript: "" };
    const result = applyProjectOperations(withPreview, [replace]);
    const silent = { ravoscript: "", version: entityVersion(2), asset: null, audioState: null };
    // The version goes up to 2 while the preview still names version 1 as its base: replacing the
    // text neither drops nor renews it.
    expect(result.snapshot.clips).toStrictEqual([{ ...verse, ...preview, ...silent }]);
    expect(result).toMatchObject({ affectedTrackIds: [midi.id], affectedClipIds: [verse.id] });
  });

  it("takes it to another track", () => {
    const result = apply(transfer(chorus, otherMidi.id));
    // The track that the clip has left counts as affected too, and comes first.
    expect(result.affectedTrackIds).toEqual([midi.id, otherMidi.id]);
    expect(result.snapshot.clips[1]).toMatchObject({ trackId: otherMidi.id, startBeat: 20, version: 2 });
    // The new name is the only one that has to be free there.
    const renamed = update(verse, { trackId: otherMidi.id, startBeat: 20, name: "Bridge" });
    expect(clipAfter(verse.id, renamed)?.name).toBe("Bridge");
  });

  it("resizes an audio clip by its state only", () => {
    const resize: ProjectOperation = { type: "clip.resize", clipId: sound.id, lengthBeats: 1 };
    // The length in beats follows from the sound, so only the version changes here.
    expect(clipAfter(sound.id, resize)).toEqual({ ...sound, version: 2 });
    // One second of sound makes 2 beats, and the 9 in the same patch are ignored.
    const shorter = update(sound, { lengthBeats: 9, audioState: testAudioState({ sourceDurationSeconds: 1 }) });
    expect(clipAfter(sound.id, shorter)?.lengthBeats).toBe(2);
  });

  it("leaves alone an overlap that is there already, until the clip moves", () => {
    const overlapping = { ...snapshot, clips: [verse, { ...chorus, startBeat: 2 }] };
    // A shift of 1e-7 beats counts as standing still, so a rename that sends the start along with
    // a rounding isn't refused for the old overlap.
    const rename = update(verse, { name: "Intro", startBeat: 1e-7 });
    expect(applyProjectOperations(overlapping, [rename]).snapshot.clips[0]?.name).toBe("Intro");
    const move = update(verse, { startBeat: 0.5 });
    expect(() => applyProjectOperations(overlapping, [move])).toThrow("Clip overlaps an existing clip on this track.");
  });
});

describe("a split", () => {
  it("leaves pieces that a move changes in nothing but their place", () => {
    // In thirds of a beat, the last piece would end just behind its source.
    const end = { sourceStartSeconds: 2, sourceDurationSeconds: 2 };
    const asset = { ...testAsset, durationSeconds: 4 };
    // At tempo 100 a beat lasts 0.6 seconds, so 10/3 beats are 2 seconds. They end exactly with
    // the asset at second 4, where the smallest rounding would reach past it.
    const hits = testAudioClip(1, end, { trackId: audio.id, startBeat: 10 / 3, lengthBeats: 10 / 3, asset });
    const song = testSnapshot({ tracks: [audio], clips: [hits] });
    // The order matters: each split cuts the piece that the one before it has made. All four come
    // out 5/6 of a beat long, which is half a second.
    const after = applyProjectOperations({ ...song, project: { ...song.project, tempo: 100 } }, [
      split(hits, 25 / 6, { createdClipId: uuid("c", 2) }),
      split(hits, 5, { clipId: uuid("c", 2), createdClipId: uuid("c", 3) }),
      split(hits, 35 / 6, { clipId: uuid("c", 3), createdClipId: uuid("c", 4) }),
    ]).snapshot;
    const last = after.clips.find(({ id }) => id === uuid("c", 4))!;
    const moved = applyProjectOperations(after, [{ type: "clip.move", clipId: last.id, startBeat: 20 }]).snapshot;
    // A move may change only these two, so all the other fields are compared.
    const { startBeat, version, ...kept } = last;
    expect(moved.clips.find(({ id }) => id === last.id)).toMatchObject(kept);
  });

  it("leaves the whole text with both pieces", () => {
    const result = apply(split(verse, 3));
    // The left piece keeps its id, name and offset. The right one begins 3 beats later in the same
    // text, so its offset is 1 + 3 = 4.
    expect(result.snapshot.clips[0]).toEqual({ ...verse, lengthBeats: 3, version: 2 });
    expect(result.snapshot.clips.at(-1)).toStrictEqual(
      testClip(9, {
        name: "Verse 2",
        ravoscript: verse.ravoscript,
        startBeat: 3,
        lengthBeats: 1,
        contentOffsetBeats: 4,
      }),
    );
    expect(result).toMatchObject({ affectedTrackIds: [midi.id], affectedClipIds: [verse.id, newId] });
  });

  it("may cut sound anywhere", () => {
    // A tenth of a beat would be too close to the edge for a MIDI clip. It is 0.05 seconds of
    // sound, so the right piece starts at 4.05 in the source. The crossfade goes with that piece,
    // because it now meets the next clip.
    const { clips: after } = apply(split(sound, 0.1, { rightClipName: "Tail" })).snapshot;
    expect([after[3], after.at(-1)]).toMatchObject([
      { lengthBeats: 0.1, audioState: { sourceStartSeconds: 4 } },
      { name: "Tail", startBeat: 0.1, asset: testAsset, audioState: { sourceStartSeconds: 4.05, ...crossfadeTo(5) } },
    ]);
  });
});

describe("a copy", () => {
  it("gets the next free name and leaves the source as it is", () => {
    const result = apply(duplicate(verse, { startBeat: 8 }));
    // The copy comes last in the list and begins at version 1, while the source keeps its version.
    expect(result.snapshot.clips).toStrictEqual([
      ...clips,
      { ...verse, id: newId, name: "Verse 2", startBeat: 8, version: 1 },
    ]);
    const onOther = apply(duplicate(chorus, { trackId: otherMidi.id, startBeat: 20 }));
    // For a copy the target track is named first and the source's second, the other way round than
    // for a transfer. The name stays, since no other chorus is there.
    expect(onOther).toMatchObject({ affectedTrackIds: [otherMidi.id, midi.id], affectedClipIds: [newId] });
    expect(onOther.snapshot.clips.at(-1)?.name).toBe("Chorus");
  });

  it("of a sound has no crossfade", () => {
    const result = apply(duplicate(sound, { startBeat: 8 }));
    expect(result.snapshot.clips.at(-1)?.audioState).toStrictEqual(testAudioState());
    // The very same object has to come out, so copying may not even rebuild the source.
    expect(result.snapshot.clips[3]).toBe(sound);
  });
});

const overlap = "Clip overlaps an existing clip on this track.";
const noText = "Audio track clips must have empty ravoscript";
const noSound = "Audio track clips require an asset and audioState";
const otherKind = "Cannot transfer clips across track kinds";
/**
 * This clip isn't part of the snapshot, so an operation on it finds nothing.
 */
const missing = testClip(8);
// A row holds the case, the operation, a part of the message and, for taken names, a code of its
// own. Most cases break one rule only: a split at 0.2 lies within the clip but leaves less than
// 0.25 beats on its left, and " VERSE" collides only once it is trimmed and compared without case.
it.each<[string, ProjectOperation, string, string?]>([
  ["create: taken id", create({ id: verse.id }), `Clip already exists: ${verse.id}`],
  ["create: no track", create({ trackId: uuid("a", 9) }), "Track not found for clip.create"],
  ["create: a hair too early", create({ startBeat: 8 - 1e-6 }), overlap],
  ["create: no sound", create({ trackId: audio.id }), noSound],
  ["create: sound among notes", create({ asset: testAsset }), "MIDI track clips cannot have an asset or audioState"],
  ["create: taken name", create({ name: " VERSE" }), "Display name already exists: VERSE.", "NAME_COLLISION"],
  ["update: no clip", update(missing, {}), "Clip not found"],
  ["update: other version", update(verse, { expectedVersion: entityVersion(2) }), "expected 2, found 1."],
  ["update: no track", update(verse, { trackId: uuid("a", 9) }), "Target track not found"],
  ["update: notes for a sound", update(sound, { ravoscript: "@1:1 C4 90 → 1" }), noText],
  ["update: sound taken away", update(sound, { asset: null, audioState: null }), noSound],
  ["update: state without a sound", update(sound, { asset: null }), "audioState requires an audio asset"],
  ["transfer: taken name", transfer(verse, otherMidi.id), "suggestion: Verse 2.", "NAME_COLLISION"],
  ["transfer: other kind", transfer(verse, audio.id), otherKind],
  ["split: at the end", split(verse, 4), "Split point must fall within clip bounds."],
  ["split: too close", split(verse, 0.2), "Split point must leave at least 0.25 beats on both sides of the clip."],
  ["split: taken id", split(verse, 2, { createdClipId: chorus.id }), `Clip already exists: ${chorus.id}`],
  ["split: taken name", split(verse, 2, { rightClipName: "verse" }), "suggestion: verse 2.", "NAME_COLLISION"],
  ["duplicate: taken id", duplicate(verse, { newClipId: chorus.id }), `Clip already exists: ${chorus.id}`],
  ["duplicate: in its own place", duplicate(verse), overlap],
  ["duplicate: no track", duplicate(verse, { trackId: uuid("a", 9) }), "Target track not found"],
  ["duplicate: other kind", duplicate(sound, { trackId: midi.id }), otherKind],
  ["delete: other version", { type: "clip.delete", clipId: verse.id, expectedVersion: entityVersion(2) }, "expected 2"],
])("refuses to %s", (_case, operation, message, code = "P0001") => {
  // The error is matched by its fields, and the message only in part, so a row can give just the
  // piece that matters, such as the suggested name.
  expect(() => apply(operation)).toThrow(
    expect.objectContaining({ name: "ProjectOpError", code, message: expect.stringContaining(message) }),
  );
});
