/*
 * Exercises the assignment of generated sounds against a real seeded store and real files in
 * temporary folders. Nearly all cases start from openSong, which gives a project with two tracks,
 * a small sound file and the functions assign and rollBack bound to the same request. A case then
 * changes single fields of that request and looks at the three places an assignment writes to: the
 * working snapshot, the database rows and the project's folders. Repeated, competing and failing
 * requests matter as much as successful ones, since they must leave exactly one result or none.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CatalogLifecycle } from "@corvane/agent";
import type { GeneratedAudioTarget } from "@corvane/agent-contracts";
import {
  copySynthFactoryPresetPatch,
  type GeneratedAssetProvenance,
  mergeSynthPatch,
  SYNTH_FACTORY_PRESET_CATALOG,
} from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import { assetRow } from "../../testing/assets.ts";
import { temporaryDirectory } from "../../testing/openTestStore.ts";
import { PROJECT_ID, TRACK_ID, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { requireProjectState } from "../projectStateRows.ts";
import {
  assignCollectedAssetMutation,
  type GeneratedAssignment,
  rollbackUncommittedCollectedAssetAssignment,
} from "./generatedAssignment.ts";
import { effectiveSynthPatchForAssignment } from "./generatedAssignmentOps.ts";

const ASSET_ID = testId(9);
const VOICE_ID = testId(4);
const BYTES = "boom";
/**
 * This has to be the real hash of BYTES, because the file is read and compared with it before
 * anything is copied.
 */
const HASH = createHash("sha256").update(BYTES).digest("hex");
const PRESET_ID = SYNTH_FACTORY_PRESET_CATALOG[0]!.id;

/**
 * There is no generationTempoBpm in here, so a clip's length is worked out with the project's own
 * tempo unless a case adds one. The prompt matters too: the display name "Dusty kick" is made from
 * it.
 */
const provenance: GeneratedAssetProvenance = {
  version: 1,
  origin: "generated",
  generatedAt: "2026-01-01T00:00:00Z",
  prompt: "Please make me a dusty kick!",
  provider: "provider",
  model: "model",
  normalization: {
    profileId: "kick",
    profileVersion: "1",
    sourceMediaType: "audio/wav",
    sourceChannels: 1,
    sourceSampleRate: 48_000,
    sourceDurationSeconds: 3,
    outputChannels: 1,
    outputSampleRate: 48_000,
    outputDurationSeconds: 3,
    trimStartFrames: 0,
    trimEndFrames: 0,
    gainDb: 0,
    peakDbfs: -1,
  },
};

const oscillator: GeneratedAudioTarget = { kind: "synthOscillator", trackId: TRACK_ID, oscillator: "oscB" };
const clip = { kind: "audioClip", trackId: VOICE_ID, clipId: testId(20), clipName: "Boom", startBeat: 4 } as const;

/** A project with a synth and an audio track, and a sound that was generated for it. */
function openSong(lifecycle?: CatalogLifecycle) {
  // The stored patch is partial and has no version, so the sound in use is the preset's patch with
  // this cutoff merged over it.
  const synth = testTrack({
    presetId: PRESET_ID,
    instrumentSource: { synthPatch: { filter: { cutoffHz: 500 } } },
  });
  const tracks = [synth, testTrack({ id: VOICE_ID, name: "Voice", trackKind: "audio", orderIndex: 1 })];
  const store = openSeededStore(lifecycle, testSnapshot({ tracks }));
  const sourcePath = join(temporaryDirectory(), "normalized.wav");
  writeFileSync(sourcePath, BYTES);
  // The length in characters equals the length in bytes, 4, only as long as BYTES stays plain
  // ASCII.
  const asset = { assetId: ASSET_ID, contentHash: HASH, byteLength: BYTES.length, durationSeconds: 3 };
  const assignment = { projectId: PROJECT_ID, clientOpId: "job", sourcePath, asset, provenance, metadata: {} };
  return {
    store,
    synth,
    asset,
    path: join(store.projectsBaseDir, PROJECT_ID, "assets", ASSET_ID, `${HASH}.wav`),
    filesIn: (folder: string) => readdirSync(join(store.projectsBaseDir, PROJECT_ID, folder)),
    // The changes are spread last, so they replace whole fields: a changed asset or target has to
    // be given complete. Without changes the sound goes to oscB of the synth.
    assign: (changes: Partial<GeneratedAssignment> = {}) =>
      assignCollectedAssetMutation(store, { ...assignment, target: oscillator, ...changes }),
    // Uses the same clientOpId and asset as assign does by default, so it speaks of that very
    // request.
    rollBack: () =>
      rollbackUncommittedCollectedAssetAssignment(store, {
        projectId: PROJECT_ID,
        clientOpId: "job",
        assetId: ASSET_ID,
        contentHash: HASH,
      }),
  };
}

describe("a generated sound", () => {
  it("plays on an oscillator of the sound that the track has", async () => {
    const { store, synth, asset, path, filesIn, assign, rollBack } = openSong();
    // The run and its step have to exist before a request can be bound to them; without them it
    // fails with "Agent run not found".
    store.agentRuns.createRun({ runId: "run", projectId: PROJECT_ID, chatId: "chat", userMessageId: "question" });
    store.agentRuns.createStep({ stepId: "step", runId: "run", ordinal: 0, attempt: 1, toolName: "edit_device" });
    const result = await assign({ runBinding: { runId: "run", stepId: "step" } });

    // Builds the expected patch separately, from the preset and the stored part. The comparison
    // below is exact, so a setting lost on the way would show.
    const patch = mergeSynthPatch(copySynthFactoryPresetPatch(PRESET_ID), synth.instrumentSource?.synthPatch);
    const { lastSampleSource, ...oscB } = patch.oscB;
    const source = {
      mode: "sample",
      sampleRef: { kind: "projectAsset", asset, displayName: "Dusty kick" },
      rootMidiNote: 60,
      pitchTracking: true,
      playbackMode: "oneShot",
    };
    const [track] = requireProjectState(store, PROJECT_ID).workingSnapshot.tracks;
    // An oscillator that was off can be heard now.
    expect(oscB).toMatchObject({ enabled: false, level: 0 });
    // The level was 0, which counts as unset, so the default of 0.5 takes its place. A level above
    // 0 would have been kept.
    const heard = { ...oscB, enabled: true, level: 0.5, source };
    expect(track?.instrumentSource?.synthPatch).toEqual({ ...patch, oscB: heard });
    expect([readFileSync(path, "utf8"), filesIn("temp")]).toEqual([BYTES, []]);
    expect(assetRow(store, ASSET_ID)).toMatchObject({
      local_relative_path: `assets/${ASSET_ID}/${HASH}.wav`,
      generated_provenance_json: JSON.stringify(provenance),
      remote_state: "upload_pending",
    });
    expect(store.db.prepare("SELECT asset_id, direction, state FROM asset_transfers").all()).toEqual([
      { asset_id: ASSET_ID, direction: "upload", state: "pending" },
    ]);
    expect(store.agentRuns.getOperation("generated-audio-run:run:step")).toMatchObject({
      lifecycle: "committed",
      receiptReference: "job",
      operations: result.operation.ops,
    });
    expect(store.agentRuns.getStep("step")).toMatchObject({
      outputWorkingGeneration: 2,
      affectedEntityReferences: [`track:${TRACK_ID}`],
    });

    // The repeated request names a file that doesn't exist and still succeeds, because the
    // operation log is asked before the file is read. Rolling back is refused for the same reason:
    // the mutation is there, so file and rows stay as they are.
    const rows = storedRows(store);
    expect(await assign({ sourcePath: "gone" })).toMatchObject({ idempotent: true });
    expect([rollBack(), existsSync(path), storedRows(store)]).toEqual([false, true, rows]);
  });

  it("becomes a clip no longer than itself, and stays on the device of a local project", async () => {
    const { store, assign } = openSong("local_only");
    // Asks for 8 beats, but the sound lasts 3 seconds, which are 6 beats at the project's tempo of
    // 120. The clip is cut to those 6.
    await assign({ target: clip, lengthBeats: 8 });
    const [placed] = requireProjectState(store, PROJECT_ID).workingSnapshot.clips;
    expect(placed).toMatchObject({ id: clip.clipId, name: "Boom", startBeat: 4, lengthBeats: 6 });
    expect(placed?.audioState).toMatchObject({ sourceStartSeconds: 0, sourceDurationSeconds: 3 });
    expect(assetRow(store, ASSET_ID).remote_state).toBe("local_only");
    expect(store.db.prepare("SELECT * FROM asset_transfers").all()).toEqual([]);
  });

  it("is heard to its end when the song was made faster meanwhile, as far as there is room", async () => {
    // At 60 BPM the 3 beats asked for below are 3 seconds, the whole sound. At the project's 120
    // BPM the same 3 seconds take 6 beats, while 3 beats would play just half of it.
    const context = { generationTempoBpm: 60, generationMeter: { numerator: 4, denominator: 4 } } as const;
    const profile = { profileId: "ravo.generated-sample.v1", outputFrameCount: 144_000 };
    const normalization = { ...provenance.normalization, ...profile };
    const sample = { version: 2, generationKind: "sample", requestedDurationSeconds: 3, ...context } as const;
    const generated = { ...provenance, ...sample, normalization } as GeneratedAssetProvenance;
    const lengthWithNextAt = async (startBeat: number) => {
      const { store, asset, assign } = openSong();
      const next = { ...clip, clipId: testId(21), clipName: "Next", startBeat };
      await assign({ clientOpId: "next", asset: { ...asset, assetId: testId(10) }, target: next, lengthBeats: 6 });
      await assign({ provenance: generated, target: clip, lengthBeats: 3 });
      const { clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
      return clips.find(({ id }) => id === clip.clipId)?.lengthBeats;
    };
    // The clip starts at beat 4 and would end at 10 when played whole. With the next clip at 10
    // that fits, so it gets 6 beats. With the next at 9 it would overlap, so it falls back to the
    // 3 beats asked for and ends at 7.
    expect([await lengthWithNextAt(10), await lengthWithNextAt(9)]).toEqual([6, 3]);
  });

  it("goes to the next free place, under a free name, when its own were taken while it was made", async () => {
    const { store, asset, assign } = openSong();
    // The two clips take beats 4 to 10 and 11 to 17. The new one needs 6 beats, so it is pushed
    // from 4 to 10, finds the gap of one beat too short, and lands at 17.
    for (const [number, startBeat] of [4, 11].entries()) {
      const other = { ...clip, clipId: testId(21 + number), clipName: number === 0 ? "Boom" : "Other", startBeat };
      const made = { ...asset, assetId: testId(30 + number) };
      await assign({ clientOpId: `other ${number}`, asset: made, target: other, lengthBeats: 6 });
    }
    await assign({ target: clip, lengthBeats: 6 });
    const { clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
    expect(clips.find(({ id }) => id === clip.clipId)).toMatchObject({ name: "Boom 2", startBeat: 17, lengthBeats: 6 });
  });

  it.each([
    [oscillator, "Dusty kick"],
    [clip, "Boom"],
  ] as const)("gets a track of its own when that of its $kind was deleted while it was made", async (target, name) => {
    const { store, assign } = openSong();
    const tracksNow = () => requireProjectState(store, PROJECT_ID).workingSnapshot.tracks;
    // The version is left out because the track that comes back is compared by its content, not by
    // its count of changes.
    const { version, ...deleted } = tracksNow().find(({ id }) => id === target.trackId)!;
    const gone = { type: "track.delete", trackId: target.trackId } as const;
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "gone", ops: [gone] });
    await assign({ target, lengthBeats: 6 });
    const { tracks, clips } = requireProjectState(store, PROJECT_ID).workingSnapshot;
    const own = tracks.find((track) => track.name === name)!;
    // The sound sits in the track's patch in one case and in a clip in the other. Searching the
    // text of both for the asset id covers the two with one check.
    expect(JSON.stringify([own, clips.filter(({ trackId }) => trackId === own.id)])).toContain(ASSET_ID);

    // Undoing the deletion must bring the old track back whole. That works because the sound's new
    // track has an id of its own and doesn't stand in the way.
    const bases = [store.historySteps.recall(PROJECT_ID, "gone")!];
    const command = { kind: "history.restore", direction: "undo", bases } as const;
    applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: "undo", command });
    expect(tracksNow().find(({ id }) => id === target.trackId)).toMatchObject(deleted);
    expect(tracksNow()).toContainEqual(expect.objectContaining({ id: own.id, name }));
  });

  it("leaves nothing behind when it can't be used", async () => {
    const { store, asset, filesIn, assign, rollBack } = openSong();
    const rows = storedRows(store);
    const changed = "Candidate asset metadata changed before assignment";
    // The first two requests fail before a file is copied, the others inside the transaction, when
    // the copy and the asset row are already there. The last gets furthest: its operations are
    // built and checked before the run is looked for.
    for (const [changes, message] of [
      [{ asset: { ...asset, byteLength: 5 } }, changed],
      [{ asset: { ...asset, contentHash: "0".repeat(64) } }, changed],
      [{ target: { ...oscillator, trackId: VOICE_ID } }, "Generated one-shot target is no longer a Synth track"],
      [{ target: { ...clip, trackId: TRACK_ID } }, "Audio candidate acceptance requires an audio track"],
      [{ target: clip }, "Audio candidate assignment requires lengthBeats"],
      [{ target: { ...clip, startBeat: -1 }, lengthBeats: 4 }, "Invalid project operations"],
      [{ runBinding: { runId: "run", stepId: "step" } }, "Agent run not found: run"],
    ] as const) {
      // All requests use one store, one after the other, so whatever a failed one left would show
      // in the checks after the loop.
      await expect(assign(changes), message).rejects.toThrow(message);
    }
    expect(storedRows(store)).toEqual(rows);
    expect(filesIn("assets")).toEqual([]);
    // With no mutation and no asset row there is nothing against rolling back, and a file that is
    // already gone counts as removed.
    expect(rollBack()).toBe(true);
  });

  it("never takes the file of an asset that the project has", async () => {
    const { store, path, assign, rollBack } = openSong();
    await assign();
    // Another clientOpId makes this a new request for an asset that is already recorded. The
    // clean-up after the failure must see that row and spare the file, which both requests share.
    await expect(assign({ clientOpId: "other" })).rejects.toThrow("UNIQUE constraint failed");
    expect(readFileSync(path, "utf8")).toBe(BYTES);
    // Without its key the mutation can't be found any more, so rollBack gets past its first check
    // and has to stop at the asset row.
    store.db.exec("DELETE FROM client_operation_keys");
    expect(rollBack).toThrow("Cannot roll back a cataloged generated-audio asset");
    expect(existsSync(path)).toBe(true);
  });

  it("is taken once, however often it is asked for at the same time", async () => {
    const { store, asset, filesIn, assign } = openSong();
    // All three carry the same clientOpId, and the third has another asset id, so its copy goes to
    // another folder. None is awaited before the next starts, so each finds no earlier result and
    // begins to copy.
    const requests = [asset, asset, { ...asset, assetId: testId(10) }].map((one) => assign({ asset: one }));
    const results = await Promise.all(requests);
    expect(results.filter(({ idempotent }) => !idempotent)).toHaveLength(1);
    // Compares the folders with the recorded ids: whichever request wins, the folder of the other
    // asset must be gone.
    const recorded = store.db.prepare("SELECT asset_id FROM project_assets").pluck().all();
    expect([recorded.length, filesIn("assets")]).toEqual([1, recorded]);
  });

  it("is answered as taken when another request has seen to it while this one failed", async () => {
    const { store, assign } = openSong();
    // Must not be awaited here. The request has found no earlier mutation and is waiting for its
    // file when the lines below store one under the same clientOpId. Its failure then finds that
    // one and returns it.
    const late = assign({ sourcePath: "gone" });
    const ops = [{ type: "project.update", updates: { tempo: 90 } }] as const;
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "job", ops });
    expect(await late).toMatchObject({ idempotent: true, operation: { clientOpId: "job" } });
  });
});

it("finds the sound of a track from before there were patches", () => {
  const voice = { gain: 0.1, filterCutoffHz: 700 };
  const track = testTrack({
    instrumentId: "Saw",
    instrumentSource: { synthVoice: voice, synthPatch: { filter: { q: 3 } } },
  });
  // The gain and cutoff come from the old voice settings, and the stored partial patch adds q on
  // top of them.
  expect(effectiveSynthPatchForAssignment(track)).toMatchObject({
    masterLevel: 0.1,
    filter: { cutoffHz: 700, q: 3, enabled: true },
  });
});
