import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  AudioSidecarError,
  audioRecordingEdge,
  type CommittedTake,
  type MediaFailure,
  type RecoveredTake,
} from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import { expect, it, onTestFinished, vi } from "vitest";
import { endAudioSidecarService, shutdownAudioSidecarService } from "../audioSidecar/index.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { readFileContent } from "../localProject/assetFiles/assetFileStore.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { cleanupIncompleteAudioRecordingCaptures } from "./recording/capturePaths.ts";
import { type TakeRecord, writeTakeRecord } from "./recording/takeRecord.ts";
import { registerAudioRecordingIpc } from "./registerAudioRecordingIpc.ts";
import { openStudio } from "./testing/openStudio.ts";
import { capture, standInCapture } from "./testing/standInCapture.ts";

type Committed = { ok: true } & CommittedTake;
type Recovered = { ok: true; takes: RecoveredTake[] };

const failed = { ok: false, code: "capture_failed", error: "Audio capture failed." };

async function openRecording() {
  const studio = await openStudio();
  const { userData, projectId, ask, requests } = studio;
  // The sender check does nothing here, so these tests don't depend on the page's address.
  registerAudioRecordingIpc({ desktop: { requests }, assertTrustedSender: () => {} });
  const host = standInCapture(userData);
  const folder = join(userData, "audio-recording-captures");
  // Beat 4 is 2 seconds into the song at 120 beats a minute, which is the transportStartSeconds
  // that the tests expect.
  const destination = { projectId, trackId: "track", startBeat: 4 };
  return {
    ...studio,
    host,
    folder,
    destination,
    // Sorted, because the order of a directory listing isn't guaranteed. It throws while the
    // folder doesn't exist yet.
    files: () => readdirSync(folder).sort(),
    start: () => ask<{ ok: boolean }>(audioRecordingEdge.startCapture, destination),
    // The type promises success to keep most tests short. Those that expect a failure compare the
    // whole answer or cast it back.
    commit: (more = {}) =>
      ask<Committed | MediaFailure>(audioRecordingEdge.commitClip, { ...destination, ...more }) as Promise<Committed>,
    recover: async () => (await ask<Recovered>(audioRecordingEdge.recoverTakes, { projectId })).takes,
    forget: (requestKey: string) => ask(audioRecordingEdge.forgetTake, { requestKey }),
  };
}

it("keeps a take until its clip is there, and throws away what isn't wanted", async () => {
  const { ask, start, commit, forget, files, repo, projectId, destination } = await openRecording();
  expect(await start()).toEqual({ ok: true, transportStartSeconds: 2 });
  // The refused second start must leave the first take running, since the commit below still has
  // to find it.
  expect(await start()).toEqual({ ...failed, error: expect.stringContaining("busy with another recording") });
  const { requestKey, importResult, capture } = await commit({ clipName: "Take 1" });
  expect(importResult).toMatchObject({ clipName: "Take 1", durationSeconds: 1, mediaType: "audio/wav" });
  expect(capture).toMatchObject({ frameCount: 48_000, timingAvailable: true });
  expect(await repo.getProjectAsset(projectId, importResult.assetId)).toMatchObject({ localState: "present" });
  // Committing imports the sound but removes nothing: the take's sound and record stay until the
  // page says that it no longer needs them.
  expect(files()).toHaveLength(2);
  await forget(requestKey);
  expect(files()).toEqual([]);

  await start();
  const unnamed = await commit();
  // Without a clip name the request key serves as the name.
  expect(unnamed.importResult.clipName).toBe(unnamed.requestKey);
  await forget(unnamed.requestKey);
  await start();
  // Stopping discards the take, while committing keeps it. A second stop then finds nothing to
  // end.
  expect(await ask(audioRecordingEdge.stopCapture)).toEqual({ ok: true });
  expect(files()).toEqual([]);
  expect(await ask(audioRecordingEdge.stopCapture)).toMatchObject({ error: "No active audio capture." });

  // The beat is a string here, so it must be refused by its type although it looks like a number.
  const wrong = { ...destination, startBeat: "4" };
  const error = "projectId, trackId, and startBeat are required";
  expect(await ask(audioRecordingEdge.commitClip, wrong)).toEqual({ ok: false, error });
});

it.each<[string, (studio: Awaited<ReturnType<typeof openRecording>>) => unknown]>([
  ["page", ({ page }) => page.close()],
  ["studio", () => shutdownAudioSidecarService()],
])("brings back the take that the %s left behind when it ended", async (_, end) => {
  const studio = await openRecording();
  const { start, recover, files, host, folder, repo, projectId, userData } = studio;
  await start();
  await end(studio);
  // The recording may end only after the page or the service has closed, so the test waits for it
  // before it goes on.
  await vi.waitFor(() => expect(host.isRecording()).toBe(false));
  // The clean-up of incomplete captures must pass over a take that can still be brought back.
  await cleanupIncompleteAudioRecordingCaptures(userData);
  const [take] = (await recover()) as [RecoveredTake & { ok: true }];
  expect(take).toMatchObject({ ok: true, trackId: "track", startBeat: 4, capture: { timingAvailable: true } });
  const { contentHash } = await readFileContent(join(folder, `recovered-${take.requestKey}.wav`));
  expect(contentHash).toBe(take.importResult.contentHash);

  // The clip may never have been made: the same sound is offered again, under the same key.
  expect(await recover()).toEqual([take]);
  const tempo = { type: "project.update", updates: { tempo: 90 } } as const;
  // The take's key goes along as the operation's id, and that tells recovery that the clip was
  // made. What the operation changes doesn't matter, so a change of tempo will do.
  await repo.applyLocalMutation({ projectId, clientOpId: take.requestKey, ops: [tempo] });
  expect(await recover()).toEqual([]);
  expect(files()).toEqual([]);
});

it("ends with the studio while a take still waits for the song", async () => {
  // Only intervals are faked. Other timers keep running, so the awaited steps can still finish.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { start, host } = await openRecording();
  await start();
  await endAudioSidecarService();
  expect(host.isRecording()).toBe(false);
  // An interval that had outlived the service would fire now, and an error it threw would fail the
  // test.
  vi.advanceTimersByTime(1000);
});

it("keeps a take's sound in its project until the clip is there, and the take for as long as the sound isn't", async () => {
  const { start, commit, recover, forget, files, repo, projectId, userData } = await openRecording();
  await start();
  const { requestKey, importResult } = await commit();
  const { assetId } = importResult;
  const days = (count: number) => Date.now() + count * 24 * 60 * 60 * 1000;
  repo.syncLocalAssetGcSchedules(days(0));
  // Even two days ahead the asset can't be claimed, because the kept take still needs it although
  // no clip refers to it.
  expect(repo.claimNextLocalAssetGcCandidate(days(2))).toBeNull();
  expect(await recover()).toMatchObject([{ ok: true, requestKey, importResult: { assetId } }]);

  const asset = (await repo.getProjectAsset(projectId, assetId))!;
  const path = join(userData, "projects", projectId, asset.localRelativePath!);
  // With the project's copy gone, the take holds the only sound that is left, so forgetting it
  // must not delete anything. Once the copy is back, the same request clears both files.
  renameSync(path, `${path}.away`);
  vi.spyOn(console, "warn").mockReturnValue();
  await forget(requestKey);
  expect(files()).toHaveLength(2);
  renameSync(`${path}.away`, path);
  await forget(requestKey);
  expect(files()).toEqual([]);
  // The schedules are made anew now that the take no longer holds the asset. Two days later it is
  // due.
  repo.syncLocalAssetGcSchedules(days(0));
  expect(repo.claimNextLocalAssetGcCandidate(days(2))).toMatchObject({ assetId });
});

it("offers a take that is still being imported to the page that comes next", async () => {
  const { start, commit, recover, repo, projectId } = await openRecording();
  await start();
  // Not awaited on purpose: recovery has to arrive while the import is under way. Both must answer
  // with the same asset, and the project must end up with just one.
  const committed = commit();
  const [take] = await recover();
  const { requestKey, importResult } = await committed;
  expect(take).toMatchObject({ ok: true, requestKey, importResult });
  expect(await repo.listProjectAssets(projectId)).toHaveLength(1);
});

it("ends a take that begins only when its start has been given up", async () => {
  const { start, files, host } = await openRecording();
  // The usual behaviour is fetched first, so that the replacement below can call it at the time it
  // chooses.
  const begin = host.startInputCapture.getMockImplementation()!;
  const opened = Promise.withResolvers<void>();
  const stop = host.stopInputCapture.getMockImplementation()!;
  host.startInputCapture.mockRejectedValueOnce(new AudioSidecarError("timeout", "timed out"));
  // The host does one thing after the other.
  host.stopInputCapture.mockImplementationOnce(async (path) => {
    await opened.promise;
    await begin({});
    return stop(path);
  });
  expect(await start()).toMatchObject({ ok: false });
  opened.resolve();
  await vi.waitFor(() => expect(host.stopInputCapture).toHaveResolved());
  await vi.waitFor(() => expect(files()).toEqual([]));
  expect(host.isRecording()).toBe(false);
});

it("leaves no half of a record that can't be written", async () => {
  const { folder, files, destination } = await openRecording();
  const id = randomUUID();
  // Where a folder stands, the record can't go.
  mkdirSync(join(folder, `${id}.json`), { recursive: true });
  const record: TakeRecord = { version: 1, id, ...destination, startedAt: 1, transportStartSeconds: 2 };
  await expect(writeTakeRecord(folder, record)).rejects.toThrow();
  expect(files()).toEqual([`${id}.json`]);
});

it("commits what an audio host had recorded before it broke down", async () => {
  const { start, commit, host, folder, files } = await openRecording();
  await start();
  // The host can no longer answer a stop, so the commit has to work from what is already in the
  // file.
  host.killHost();
  const { importResult, capture } = await commit();
  expect(importResult.durationSeconds).toBe(1);
  // The end is reckoned from the start at 2 seconds and the one second of sound. Without the
  // host's report the exact timing counts as unavailable.
  expect(capture).toMatchObject({ frameCount: 48_000, transportEndSeconds: 3, timingAvailable: false });
  const growing = files().find((name) => name.startsWith("take-"))!;
  // Byte 40 of a plain 44-byte WAV header holds the length of the sound: 48,000 frames of 2 bytes
  // are 96,000. The header in the file must have been brought up to date as well.
  expect(readFileSync(join(folder, growing)).readUInt32LE(40)).toBe(96_000);
});

it("knows where a take began whose audio host broke down after the count-in", async () => {
  const { start, commit, host, folder, files } = await openRecording();
  await start();
  // At 120 beats a minute, beat −4 lies 2 seconds before the song's start. Those 2 seconds come
  // back as leadingTrimSeconds.
  host.reportTakeStart({ seconds: -2, beat: -4, tempoBpm: 120 });
  const record = files().find((name) => name.endsWith(".json"))!;
  // The reported start reaches the record a little later. If the host were killed sooner, the test
  // couldn't count on the start being saved.
  await vi.waitFor(() => expect(readFileSync(join(folder, record), "utf8")).toContain("takeStart"));
  host.killHost();
  const { capture } = await commit();
  const place = { placementBeat: -4, placementTempoBpm: 120, leadingTrimSeconds: 2 };
  expect(capture).toMatchObject({ timingAvailable: true, ...place });
});

it("finds a take whose program was killed while it was recorded", async () => {
  const { folder, files, recover, destination } = await openRecording();
  const [id, growingFile] = [randomUUID(), `take-${randomUUID()}.wav`];
  mkdirSync(folder);
  writeTone(join(folder, growingFile));
  // After the header there are 48,001 bytes: 24,000 whole frames, or half a second, and one byte
  // of an unfinished frame that must not count.
  truncateSync(join(folder, growingFile), 44 + 48_001);
  const record = { version: 1, id, ...destination, startedAt: 1, transportStartSeconds: 2, growingFile };
  writeFileSync(join(folder, `${id}.json`), JSON.stringify(record));
  // A record that breaks off in the middle must not keep the other takes from being found.
  writeFileSync(join(folder, `${randomUUID()}.json`), '{"version":1');
  // This take has a complete record but not a byte of sound, so it isn't offered and its file is
  // cleared away.
  const empty = { ...record, id: randomUUID(), growingFile: `take-${randomUUID()}.wav` };
  writeFileSync(join(folder, empty.growingFile), "");
  writeFileSync(join(folder, `${empty.id}.json`), JSON.stringify(empty));
  expect(await recover()).toMatchObject([{ ok: true, requestKey: id, importResult: { durationSeconds: 0.5 } }]);
  expect(files()).toContain(growingFile);
  expect(files()).not.toContain(empty.growingFile);
});

it("brings a take into the project that is larger than any file that may be imported", async () => {
  const { start, commit, host, repo } = await openRecording();
  // Refusing here spares the test a copy of more than the largest import. It matters only that the
  // take gets as far as the store.
  const importAsset = vi.spyOn(repo, "importCollectedAsset").mockRejectedValue(new Error("Copying it takes long"));
  await start();
  const stop = host.stopInputCapture.getMockImplementation()!;
  host.stopInputCapture.mockImplementationOnce(async (path) => {
    const answer = await stop(path);
    // The file is lengthened after the host has finished with it, so the host's answer remains an
    // ordinary one.
    truncateSync(path, AUDIO_FILE_MAX_BYTES + 1);
    return answer;
  });
  await commit();
  expect(importAsset).toHaveBeenCalledOnce();
});

it("loses no take that can't be imported or stopped", async () => {
  const { start, commit, recover, host, repo } = await openRecording();
  const full = Object.assign(new Error("no room"), { code: "ENOSPC" });
  const importAsset = vi.spyOn(repo, "importCollectedAsset").mockRejectedValue(full);
  await start();
  const answer = (await commit()) as unknown as MediaFailure;
  const error = expect.stringMatching(/^The take couldn't be saved, since your disk is full. It is kept/);
  expect(answer).toEqual({ ok: false, code: "unknown", error });
  // The failed take is offered again with its track and the reason, so the page can say which one
  // is waiting.
  expect(await recover()).toMatchObject([{ ok: false, trackId: "track", error }]);
  // The advice has to follow the newest cause, not the one from the commit.
  importAsset.mockRejectedValue(Object.assign(new Error("mkdir"), { code: "EACCES" }));
  const refused = expect.stringMatching(/folder can't be written to. It is kept: check that the folder's disk/);
  expect(await recover()).toMatchObject([{ ok: false, error: refused }]);
  // With the store working again, the same take comes through from the files that were kept.
  importAsset.mockRestore();
  expect(await recover()).toMatchObject([{ ok: true, importResult: { durationSeconds: 1 } }]);

  await start();
  host.stopInputCapture.mockClear();
  // Only the first stop fails. The second one, awaited below, frees the host so that another take
  // can start.
  host.stopInputCapture.mockRejectedValueOnce(new Error("timeout"));
  const kept = { ok: false, code: "capture_failed", error: expect.stringMatching(/saved. It is kept: open another/) };
  expect(await commit()).toEqual(kept);
  // It doesn't record for nobody.
  await vi.waitFor(() => expect(host.stopInputCapture).toHaveBeenCalledTimes(2));
  expect(await start()).toMatchObject({ ok: true });
  // The earlier take was never forgotten, so it is offered along with this one.
  expect(await recover()).toHaveLength(2);
  // The host does what it was asked, but only when nobody waits any more.
  const stop = host.stopInputCapture.getMockImplementation()!;
  host.stopInputCapture.mockImplementationOnce((path) => stop(path).then(() => Promise.reject(new Error("timeout"))));
  expect(await commit()).toEqual(kept);
  expect(await recover()).toHaveLength(3);

  await start();
  // The answer has the wrong shape, a string where a boolean belongs, and must be treated like a
  // failed stop.
  host.stopInputCapture.mockResolvedValueOnce({ ...capture, timingAvailable: "true" } as never);
  expect(await commit()).toEqual(kept);

  await start();
  // The stop succeeds but reports no frames, so the user is told that no sound came, not that
  // saving failed.
  host.stopInputCapture.mockImplementationOnce(async (path) => ({ ...(await stop(path)), frameCount: 0 }));
  expect(await commit()).toMatchObject({ ok: false, error: expect.stringContaining("no sound has come") });
});

it("clears away only what is its own", async () => {
  const { userData, folder, files, start } = await openRecording();
  // Of these files only the one named by a bare UUID may be deleted. The link has such a name too,
  // but it is counted as an error and stays.
  const [left, link] = [`${randomUUID()}.wav`, `${randomUUID()}.wav`];
  mkdirSync(folder);
  for (const name of [left, "take.wav", `recovered-${left}`]) writeFileSync(join(folder, name), "");
  symlinkSync(join(folder, "take.wav"), join(folder, link));
  expect(await cleanupIncompleteAudioRecordingCaptures(userData)).toEqual({ deleted: 1, errors: 1 });
  expect(files()).toEqual([link, `recovered-${left}`, "take.wav"].sort());

  // Somebody has put a link in the folder's place.
  const elsewhere = temporaryDirectory();
  renameSync(folder, join(elsewhere, "captures"));
  // Behind the link lies a file that the clean-up would normally delete, so a count of zero shows
  // that the link wasn't followed. A new recording must refuse the folder as well.
  writeFileSync(join(elsewhere, "captures", left), "");
  symlinkSync(join(elsewhere, "captures"), folder);
  expect(await cleanupIncompleteAudioRecordingCaptures(userData)).toEqual({ deleted: 0, errors: 0 });
  expect(await start()).toEqual({ ok: false, code: "unknown", error: "Media operation failed." });
});
