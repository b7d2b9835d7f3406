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
    apply: (snapshot, { ops }, policy) =>
      applyProjectOperations(snapshot, ops, policy === "latest" ? { guardPolicy: policy } : {}),
    canDrop: () => true,
    ...options,
  });
}

const clipAt = (version: number, fields = {}) => testClip(1, { version: entityVersion(version), ...fields });
const before = testSnapshot({ clips: [clipAt(1)] });

describe("an entry that takes the latest versions", () => {
  it("is rewritten only where they have moved", () => {
    const entry = rename("latest");
    expect(rebase(before, [entry])).toEqual({ rewritten: [], dropped: [] });
    const moved = rebase(testSnapshot({ clips: [clipAt(7)] }), [entry, rename("latest", 1, 2)]);
    expect(moved.rewritten.map(({ ops }) => ops)).toMatchObject([
      [{ patch: { expectedVersion: 7 } }],
      [{ patch: { expectedVersion: 8 } }],
    ]);
  });

  it("is dropped with what another device has deleted, and only then", () => {
    const deleted = testSnapshot({ clips: [testClip(2)] });
    const entry: Entry = {
      policy: "latest",
      ops: [...rename("latest").ops, { type: "track.delete", trackId: uuid("a", 2) }],
    };
    const dropped = { entry, entityKinds: ["track", "clip"] };
    expect(rebase(deleted, [entry, rename("latest", 2)])).toEqual({ rewritten: [], dropped: [dropped] });

    const halt = { entry, reason: "Clip not found" };
    const creation: ProjectOperation = { type: "clip.create", clip: { id: uuid("c", 1), trackId: uuid("a", 1) } };
    for (const options of [{ canDrop: () => false }, { conflictedOps: [creation] }, { storedWorking: before }]) {
      expect(rebase(deleted, [entry], options)).toEqual({ rewritten: [], dropped: [], halt });
    }
    expect(rebase(deleted, [entry, { policy: "latest", ops: [creation] }]).halt).toEqual(halt);
  });

  it("keeps the notes of a new track that can't be made for now", () => {
    const track = { id: uuid("a", 9), name: "Track 1", initialClipId: uuid("c", 9) };
    const creation: Entry = { policy: "latest", ops: [{ type: "track.create", track }] };
    const conflicted = rebase(before, [creation]);
    expect(conflicted.halt?.reason).toMatch("Display name already exists");
    expect(rebase(before, [rename("latest", 9)], { conflictedOps: creation.ops }).dropped).toEqual([]);
  });
});

describe("an entry that insists on its versions", () => {
  it("stops where others were first", () => {
    const strict = rename("strict");
    const version = { entry: strict, reason: "clip version conflict: expected 1, found 7." };
    expect(rebase(testSnapshot({ clips: [clipAt(7)] }), [strict]).halt).toEqual(version);
    expect(rebase(testSnapshot(), [strict]).halt).toEqual({ entry: strict, reason: "Clip not found" });
  });

  it("goes on when a new copy only has other versions", () => {
    const strict = rename("strict");
    const renumbered = testSnapshot({ clips: [clipAt(7)] });
    expect(rebase(renumbered, [strict], { previousConfirmed: before }).rewritten).toHaveLength(1);

    const changed = testSnapshot({ clips: [clipAt(7, { startBeat: 8 })] });
    const earlier = rename("latest");
    const outcome = rebase(changed, [earlier, strict], { previousConfirmed: before });
    expect(outcome.rewritten).toHaveLength(1);
    expect(outcome.conflict).toEqual({ entry: strict, reason: RENUMBERED_ENTITY_CHANGED });
  });

  it("is never dropped, even when its versions don't count", () => {
    const entry: Entry = {
      policy: "strict",
      ops: [...rename("strict").ops, { type: "effect.remove", trackId: uuid("a", 1), effectInstanceId: "delay" }],
    };
    const effects = { insertOrder: ["delay" as const] };
    const previousConfirmed = testSnapshot({ tracks: [testTrack(1, { effects })], clips: [clipAt(1)] });
    const outcome = rebase(testSnapshot({ clips: [clipAt(7)] }), [entry], { previousConfirmed });
    expect(outcome).toMatchObject({ dropped: [], halt: { entry } });
  });
});
