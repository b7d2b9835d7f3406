/*
 * Replays pending entries on a newer confirmed snapshot and checks what becomes of each: kept as
 * it is, rewritten, dropped, or the point where the rebase stops. The helper below connects
 * rebasePendingEntries to the real engine, so versions, missing targets and names come from
 * applied operations. Entries with the "latest" policy may take new versions and lose targets,
 * while "strict" ones stop at such differences. In both, a name that is already taken is changed.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { RENUMBERED_ENTITY_CHANGED, type RebaseOptions, rebasePendingEntries } from "./rebase.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

interface Entry {
  readonly policy: "strict" | "latest";
  readonly ops: readonly ProjectOperation[];
}

/**
 * An entry that renames one clip and expects it at a given version. Number picks the clip.
 */
const rename = (policy: Entry["policy"], number = 1, version = 1): Entry => ({
  policy,
  ops: [
    { type: "clip.update", clipId: uuid("c", number), patch: { name: "New", expectedVersion: entityVersion(version) } },
  ],
});

function rebase(
  confirmed: EngineProjectSnapshot,
  entries: readonly Entry[],
  options: Partial<RebaseOptions<Entry>> = {},
) {
  return rebasePendingEntries(confirmed, entries, {
    policyOf: ({ policy }) => policy,
    // The engine checks expected versions unless the policy is "latest", so a strict entry fails
    // here on its own.
    apply: (snapshot, { ops }, policy) =>
      applyProjectOperations(snapshot, ops, policy === "latest" ? { guardPolicy: policy } : {}),
    // Dropping is allowed by default; single cases override this to see the rebase stop instead.
    canDrop: () => true,
    ...options,
  });
}

/**
 * The same clip at a chosen version, as if others had changed it in the meantime.
 */
const clipAt = (version: number, fields = {}) => testClip(1, { version: entityVersion(version), ...fields });
const before = testSnapshot({ clips: [clipAt(1)] });

describe("an entry that takes the latest versions", () => {
  it("is rewritten only where they have moved", () => {
    const entry = rename("latest");
    // The expected version 1 still fits, so the entry counts as unchanged and isn't listed.
    expect(rebase(before, [entry])).toEqual({ rewritten: [], dropped: [] });
    // The clip is at 7 now. The first rename raises it to 8, so the second entry has to expect 8,
    // not 7.
    const moved = rebase(testSnapshot({ clips: [clipAt(7)] }), [entry, rename("latest", 1, 2)]);
    expect(moved.rewritten.map(({ ops }) => ops)).toMatchObject([
      [{ patch: { expectedVersion: 7 } }],
      [{ patch: { expectedVersion: 8 } }],
    ]);
  });

  it("is dropped with what another device has deleted, and only then", () => {
    // Clip 1 is missing here while clip 2 remains, so only entries that touch clip 1 can lose
    // their target.
    const deleted = testSnapshot({ clips: [testClip(2)] });
    const entry: Entry = {
      policy: "latest",
      ops: [...rename("latest").ops, { type: "track.delete", trackId: uuid("a", 2) }],
    };
    const dropped = { entry, entityKinds: ["track", "clip"] };
    // The second entry renames clip 2, which still exists at the expected version. It is neither
    // dropped nor rewritten.
    expect(rebase(deleted, [entry, rename("latest", 2)])).toEqual({ rewritten: [], dropped: [dropped] });

    const halt = { entry, reason: "Clip not found" };
    const creation: ProjectOperation = { type: "clip.create", clip: { id: uuid("c", 1), trackId: uuid("a", 1) } };
    // Three reasons to stop instead of dropping: the caller forbids it, a conflicted operation
    // would create the clip, or the stored working snapshot still has it.
    for (const options of [{ canDrop: () => false }, { conflictedOps: [creation] }, { storedWorking: before }]) {
      expect(rebase(deleted, [entry], options)).toEqual({ rewritten: [], dropped: [], halt });
    }
    // It was deleted here as well, and that was undone.
    expect(rebase(deleted, [entry, { policy: "latest", ops: [creation] }])).toEqual({
      rewritten: [],
      dropped: [dropped],
    });
  });

  it("goes on with what is left of its targets", () => {
    const creation: ProjectOperation = { type: "clip.create", clip: { id: uuid("c", 9), trackId: uuid("a", 1) } };
    const copying: ProjectOperation = { type: "clip.duplicate", sourceClipId: uuid("c", 1), newClipId: uuid("c", 8) };
    // Moves the copy, not the source. Without the source there is no copy, so this operation loses
    // its target too.
    const onCopy: ProjectOperation = { type: "clip.move", clipId: uuid("c", 8), startBeat: 4 };
    const entry: Entry = { policy: "latest", ops: [copying, onCopy, creation] };
    const later: Entry = { policy: "latest", ops: [onCopy] };
    // The first entry is listed twice: rewritten with the creation that still works, and dropped
    // for the clip operations that don't. The later entry has nothing left and is only dropped.
    expect(rebase(testSnapshot(), [entry, later])).toEqual({
      rewritten: [{ entry, ops: [creation] }],
      dropped: [entry, later].map((each) => ({ entry: each, entityKinds: ["clip"] })),
    });
  });

  it("keeps the sound and the automation of instruments that it has brought itself", () => {
    // One track is created by the entry itself, the other is in the snapshot already.
    const [added, present] = [uuid("a", 8), uuid("a", 1)];
    const turn = (trackId: string): ProjectOperation[] => [
      { type: "device.assign", trackId, presetId: "Saw Wave", deviceKind: "synth" },
      { type: "device.setParam", trackId, path: "instrument.synth.filter.q", value: 2 },
    ];
    // The present track starts with drums, so the synth parameter set on it makes sense only after
    // the entry's own device.assign.
    const kit: ProjectOperation = { type: "device.assign", trackId: present, presetId: "Tr808", deviceKind: "drums" };
    const { snapshot } = applyProjectOperations(testSnapshot(), [kit]);
    const target = { kind: "instrument", trackId: added, param: "filter.cutoffHz" } as const;
    const ops: ProjectOperation[] = [
      { type: "track.create", track: { id: added, name: "New" } },
      ...turn(added),
      { type: "automation.lane.create", lane: { id: uuid("e", 1), trackId: added, target, points: [] } },
      ...turn(present),
    ];
    // The rename at the end aims at a clip that doesn't exist. It alone may fall away.
    const entry: Entry = { policy: "latest", ops: [...ops, ...rename("latest", 7).ops] };
    // The remaining operations are expected in full and in order, including the lane whose target
    // is the new instrument.
    expect(rebase(snapshot, [entry])).toEqual({
      rewritten: [{ entry, ops }],
      dropped: [{ entry, entityKinds: ["clip"] }],
    });
    // While the choice of the instrument waits for a decision, so does what was turned at it.
    const [choice, turned] = turn(present);
    // Only the parameter is left in this entry. The instrument that it needs is chosen by the
    // conflicted operation, and the snapshot still has drums.
    const later: Entry = { policy: "latest", ops: [turned!] };
    expect(rebase(snapshot, [later], { conflictedOps: [choice!] })).toMatchObject({ dropped: [], halt: {} });
  });

  it("keeps the notes of a new track that can't be made for now", () => {
    // The clip comes into being as the track's initialClipId, not through a clip.create, and the
    // rebase has to find it there as well.
    const track = { id: uuid("a", 9), name: "Track 9", initialClipId: uuid("c", 9) };
    const conflictedOps: ProjectOperation[] = [{ type: "track.create", track }];
    expect(rebase(before, [rename("latest", 9)], { conflictedOps })).toMatchObject({ dropped: [], halt: {} });
  });

  // Ids shared by the table of operations below.
  const [trackId, clipId, newId] = [uuid("a", 1), uuid("c", 1), uuid("c", 9)];
  // Each row pairs an operation that leads to a taken name with the name expected afterwards. The
  // lower-case "track 2" collides with "Track 2" too, so case doesn't count, but the spelling
  // given is kept.
  it.each<[ProjectOperation, name: string]>([
    [{ type: "track.create", track: { id: newId, name: "Track 2" } }, "Track 2 2"],
    [{ type: "track.update", trackId, updates: { name: "Track 2" } }, "Track 2 2"],
    [
      {
        type: "track.duplicate",
        sourceTrackId: trackId,
        newTrackId: newId,
        name: "track 2",
        clipIds: { [clipId]: newId },
      },
      "track 2 2",
    ],
    [{ type: "clip.create", clip: { id: newId, trackId, name: "Clip 1", startBeat: 8 } }, "Clip 1 2"],
    [{ type: "clip.update", clipId: uuid("c", 2), patch: { trackId } }, "Clip 1 2"],
    [{ type: "clip.move", clipId: uuid("c", 2), trackId, startBeat: 8 }, "Clip 1 2"],
    [{ type: "clip.duplicate", sourceClipId: clipId, newClipId: newId, startBeat: 8, name: "Clip 1" }, "Clip 1 2"],
    [{ type: "clip.split", clipId, splitBeat: 2, createdClipId: newId, rightClipName: "Clip 1" }, "Clip 1 2"],
  ])("puts a number after a name that others have given away: $type", (operation, name) => {
    // Both clips have the same name on different tracks. Moving clip 2 to the first track, by
    // update or by move, makes the names collide although the operation names none.
    const clips = [testClip(1), testClip(2, { trackId: uuid("a", 2), name: "Clip 1" })];
    const confirmed = testSnapshot({ tracks: [testTrack(1), testTrack(2)], clips });
    // With this in front, the operation that needs another name isn't the first of its entry.
    const tempo: ProjectOperation = { type: "project.update", updates: { tempo: 90 } };
    const { rewritten } = rebase(confirmed, [{ policy: "latest", ops: [tempo, operation] }]);
    // Applying the rewritten operations to the confirmed snapshot shows the names that really
    // result, also where the name was only implied.
    const { tracks, clips: after } = applyProjectOperations(confirmed, rewritten[0]!.ops).snapshot;
    expect([...tracks, ...after].map((each) => each.name)).toContain(name);
  });
});

// Guards the cost of renaming by counting applied operations instead of measuring time.
it("renames a hundred clips in little more than a hundred steps", () => {
  const clips = (letter: "c" | "d", firstBeat: number) =>
    Array.from({ length: 100 }, (_, number): ProjectOperation => {
      const clip = { id: uuid(letter, number), trackId: uuid("a", 1), name: `Take ${number}` };
      // Clips are placed 4 beats apart. The confirmed ones start at beats 0 to 396, so the second
      // set begins at 400 with other ids but the same names.
      return { type: "clip.create", clip: { ...clip, startBeat: firstBeat + number * 4 } };
    });
  const { snapshot: confirmed } = applyProjectOperations(testSnapshot(), clips("c", 0));
  let applied = 0;
  const { rewritten } = rebase(confirmed, [{ policy: "latest", ops: clips("d", 400) }], {
    apply: (snapshot, { ops }) => {
      // Counts operations and not calls, since one call may replay the whole entry.
      applied += ops.length;
      return applyProjectOperations(snapshot, ops);
    },
  });
  expect(rewritten[0]?.ops[99]).toMatchObject({ clip: { name: "Take 99 2" } });
  // That makes 400 operations for 100 renames. Replaying the whole entry once for each rename
  // would take 100 * 100 = 10000.
  expect(applied).toBe(100 + 200 + 100);
});

describe("an entry that insists on its versions", () => {
  it("stops where others were first", () => {
    const strict = rename("strict");
    const version = { entry: strict, reason: "clip version conflict: expected 1, found 7." };
    // With the "latest" policy this same difference only led to a rewrite.
    expect(rebase(testSnapshot({ clips: [clipAt(7)] }), [strict]).halt).toEqual(version);
    expect(rebase(testSnapshot(), [strict]).halt).toEqual({ entry: strict, reason: "Clip not found" });
  });

  it("doesn't insist on its names", () => {
    // The base snapshot already has a track of this name. The operation carries no expected
    // version, so the name is all that stands in its way.
    const naming: Entry = { policy: "strict", ops: [{ type: "track.create", track: { name: "Track 1" } }] };
    const named = { type: "track.create", track: { name: "Track 1 2" } };
    expect(rebase(before, [naming])).toEqual({ rewritten: [{ entry: naming, ops: [named] }], dropped: [] });
  });

  it("goes on when a new copy only has other versions", () => {
    const strict = rename("strict");
    const renumbered = testSnapshot({ clips: [clipAt(7)] });
    // The clip went from version 1 to 7 with the same content. Knowing the previous confirmed
    // snapshot lets the rebase tell this from a real change and rewrite the strict entry.
    expect(rebase(renumbered, [strict], { previousConfirmed: before }).rewritten).toHaveLength(1);

    // Besides the version, the start differs from the previous snapshot, so this is a real change.
    const changed = testSnapshot({ clips: [clipAt(7, { startBeat: 8 })] });
    const earlier = rename("latest");
    const outcome = rebase(changed, [earlier, strict], { previousConfirmed: before });
    // The earlier entry takes the latest version and stays rewritten, although the strict one
    // after it ends in a conflict.
    expect(outcome.rewritten).toHaveLength(1);
    expect(outcome.conflict).toEqual({ entry: strict, reason: RENUMBERED_ENTITY_CHANGED });
  });

  it("is never dropped, even when its versions don't count", () => {
    // The first operation could go on with a new version, but the second removes an effect that
    // the new snapshot's track no longer has.
    const entry: Entry = {
      policy: "strict",
      ops: [...rename("strict").ops, { type: "effect.remove", trackId: uuid("a", 1), effectInstanceId: "delay" }],
    };
    const effects = { insertOrder: ["delay" as const] };
    // Here the track still had the effect, and the clip was at the version that the entry expects.
    const previousConfirmed = testSnapshot({ tracks: [testTrack(1, { effects })], clips: [clipAt(1)] });
    const outcome = rebase(testSnapshot({ clips: [clipAt(7)] }), [entry], { previousConfirmed });
    // A missing target stops a strict entry even though canDrop would allow dropping it.
    expect(outcome).toMatchObject({ dropped: [], halt: { entry } });
  });
});
