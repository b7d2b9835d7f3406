/*
 * Tests attachments from end to end, mostly through the same channels that the page uses, with
 * real files in a temporary studio. openChat sets up that studio and gives helpers that unwrap an
 * answer or a failure. The cases follow an attachment's life: attaching, binding to a message,
 * reading, listening and discarding. The last one leaves the channels out and runs two
 * repositories against a hosted test service, to show a file travelling from one device to the
 * other.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import {
  type ChatAttachmentListeningCopy,
  type ChatAttachmentTarget,
  chatAttachmentsEdge,
  type EdgeFailure,
  type EdgeResult,
} from "@corvane/agent";
import { type ChatAttachmentData, chatAttachmentPart, chatAttachmentPartAgentText } from "@corvane/agent-contracts";
import { expect, it, onTestFinished, vi } from "vitest";
import { AssetApiClient } from "../assets/index.ts";
import { AssetTransferWorker } from "../assetTransfers/index.ts";
import { startHostedService } from "../assetTransfers/testing/hostedService.ts";
import { openStudio } from "../audioFiles/testing/openStudio.ts";
import { getAudioSidecarService } from "../audioSidecar/index.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { sanitizeAttachmentFileName } from "./chatAttachmentIntake.ts";
import { createChatAttachmentReader } from "./chatAttachmentReader.ts";
import { mp3FrameAt } from "./mp3Frames.ts";
import { registerChatAttachmentIpc } from "./registerChatAttachmentIpc.ts";
import { midiFile } from "./testing/midiFile.ts";

/**
 * Opens a studio with the attachment channels registered and one chat id. Every call starts
 * afresh, so the tests share no project or files.
 */
async function openChat() {
  const studio = await openStudio();
  const { requests, userData, projectId } = studio;
  registerChatAttachmentIpc({
    desktop: { app: { isPackaged: false, path: () => process.cwd() } as never, requests },
    assertTrustedSender: assertTrustedRendererSender,
    // No transfers run in this studio; the test with two devices uses a real worker instead.
    getTransferWorker: () => null,
  });
  const chatId = randomUUID();
  // A new attachment id on each call, in the same project and chat.
  const newTarget = (): ChatAttachmentTarget => ({ projectId, chatId, attachmentId: randomUUID() });
  // Writes a file into the user data directory and answers its path. Without content the file is
  // empty, which suits the cases that fail by name alone.
  const file = (name: string, content: Uint8Array | string = "") => {
    writeFileSync(join(userData, name), content);
    return join(userData, name);
  };
  // Throws the code and message of a failure, so that a test that expected an answer shows why it
  // got none.
  const answerOf = async <Answer>(channel: { name: string }, ...args: unknown[]): Promise<Answer> => {
    const result = await studio.ask<EdgeResult<Answer>>(channel, ...args);
    if (!result.ok) throw new Error(`${result.error.code}: ${result.error.message}`);
    return result.data as Answer;
  };
  // Answers null on success, which matches none of the expected failures, so a call that wrongly
  // succeeds fails its test.
  const failureOf = async (channel: { name: string }, ...args: unknown[]): Promise<EdgeFailure | null> => {
    const result = await studio.ask<EdgeResult>(channel, ...args);
    return result.ok ? null : result.error;
  };
  // Throws if the directory doesn't exist, so it can be asked only after some file has been
  // staged.
  const stagedFiles = () => readdirSync(join(userData, "chat-attachment-intake"));
  return { ...studio, newTarget, file, answerOf, failureOf, stagedFiles };
}

it("keeps a dropped MIDI file for its message, and reads and imports it once the message is sent", async () => {
  const { newTarget, file, answerOf, failureOf, stagedFiles, projectId } = await openChat();
  const { attach, bind, readMidi, parseMidi, ensureLocal, availability } = chatAttachmentsEdge;
  const target = newTarget();
  // The extension is in upper case on purpose: the kind must still be found, and the shown name
  // must keep its case.
  const data = await answerOf<ChatAttachmentData>(attach, file("Song.MID", midiFile("Lead", "Bass")), target);
  expect(data).toMatchObject({
    kind: "midi",
    fileName: "Song.MID",
    mediaType: "audio/midi",
    summary: { noteCount: 2 },
  });
  // The staged copy has to go after a success as well, not only after a failure.
  expect(stagedFiles()).toEqual([]);
  // Until it is bound, the attachment is a draft, and the reader answers as if it didn't exist.
  expect(await failureOf(readMidi, target, {})).toMatchObject({ code: "not_found" });

  // Stands in for sending the message, which ties the draft to the chat for good.
  await answerOf(bind, projectId, target.chatId, [target.attachmentId]);
  // Parts are counted from 1, so part 2 is "Bass", as the message below lists them.
  expect(await answerOf(readMidi, target, { part: 2 })).toMatchObject({ ravoscript: expect.stringContaining("C#4") });
  expect(await answerOf(parseMidi, target, { merge: true })).toMatchObject({ layout: "merge", partCount: 2 });
  expect(await failureOf(readMidi, target, { part: 5 })).toMatchObject({
    code: "invalid_selection",
    message: 'Part 5 does not exist. This file has 2 parts: 1 "Lead", 2 "Bass".',
  });
  const { assetId, byteLength } = data;
  const expected = { assetId, byteLength, kind: "midi" };
  // The hold already has a local path and hash, so no download is tried.
  expect(await answerOf(ensureLocal, target, expected)).toMatchObject({ state: "present" });
  // The attachment is the right one but the asset isn't, which must not be answered as present.
  const other = { ...expected, assetId: randomUUID() };
  expect(await failureOf(ensureLocal, target, other)).toMatchObject({ code: "not_found" });
  // A new attachment id has no hold, so the call goes on towards a download and stops at its first
  // check: this project isn't in the cloud.
  expect(await failureOf(ensureLocal, newTarget(), expected)).toMatchObject({ reason: "local_only_project" });
  expect(await answerOf(availability, projectId, [assetId, other.assetId])).toEqual({
    [assetId]: "present",
    [other.assetId]: "missing",
  });
});

it("says why a file can't be attached, and leaves nothing of it", async () => {
  // Failed parsing is logged, and the log would clutter the output of a test that provokes it.
  vi.spyOn(console, "error").mockReturnValue();
  const { newTarget, file, failureOf, stagedFiles, userData, repo, projectId } = await openChat();
  // The link is named .wav but leads to a .bin file, and the file it leads to decides.
  symlinkSync(file("take.bin", "la"), join(userData, "take.wav"));
  // The cases stop at different steps: the kind, the copying with its size limit, and the reading
  // of the staged copy. The big file has 10,485,761 bytes, one more than 10 MiB.
  const cases: [path: string, code: string, message: string][] = [
    [file("song.mid.txt"), "unsupported_type", "This kind of file cannot be attached"],
    [join(userData, "take.wav"), "unsupported_type", "This kind of file cannot be attached"],
    [file("empty.mid"), "failed_to_parse", "This file is empty"],
    [file("bad.mid", "la"), "failed_to_parse", "This MIDI file could not be parsed"],
    [file("bad.wav", "la"), "failed_to_parse", "The audio in this file could not be decoded"],
    [file("big.mid", new Uint8Array(10 * 1024 * 1024 + 1)), "too_large", "File is too large to attach"],
    [join(userData, "gone.mid"), "unreadable", "This file could not be read"],
  ];
  for (const [path, code, message] of cases) {
    // toEqual also makes sure that no further detail, such as the cause or a path, reaches the
    // page.
    expect(await failureOf(chatAttachmentsEdge.attach, path, newTarget())).toEqual({ code, message });
  }
  // The file itself is a good one, so only the unknown project can be the reason.
  const elsewhere = { ...newTarget(), projectId: randomUUID() };
  const failure = await failureOf(chatAttachmentsEdge.attach, file("a.mid", midiFile("A")), elsewhere);
  expect(failure).toMatchObject({ code: "project_not_found" });
  expect(stagedFiles()).toEqual([]);
  // No case may leave an asset in the project, even if its file got as far as the parser.
  expect(await repo.listProjectAssets(projectId)).toEqual([]);
  vi.restoreAllMocks();
});

// The same content "la" is answered as failed_to_parse when the disk works, so a storage_failed
// here shows that the refused write is what gets reported.
it.each(["ENOSPC", "EACCES"])("says that the file can't be stored, not that it is bad: %s", async (code) => {
  const { newTarget, file, failureOf } = await openChat();
  const sound = file("take.wav", "la");
  const refused = Object.assign(new Error("write"), { code });
  const handle = await open(sound);
  // The class of file handles isn't exported by node:fs/promises, so its prototype is taken from
  // an open handle. The spy then acts on the handles that the staging opens as well.
  const writing = vi.spyOn(Object.getPrototypeOf(handle), "writeFile").mockRejectedValue(refused);
  await handle.close();
  const failure = await failureOf(chatAttachmentsEdge.attach, sound, newTarget());
  // Put back before the expectation, so that a failing one doesn't leave later tests unable to
  // write.
  writing.mockRestore();
  expect(failure).toEqual({ code: "storage_failed", message: "This file could not be stored" });
});

it("lets the agent know of a sound that was copied only in part", async () => {
  const { newTarget, answerOf, userData } = await openChat();
  writeTone(join(userData, "tone.wav"));
  const service = getAudioSidecarService();
  // Kept before the spy replaces it, or the mock would call itself. It is called with the service
  // as its this, as a method expects.
  const { probeSampleFile } = service;
  // Only the next probe is changed: it gives the real result with the flag set, so no truncated
  // file is needed.
  vi.spyOn(service, "probeSampleFile").mockImplementationOnce(async (options) => ({
    ...(await probeSampleFile.call(service, options)),
    isCutOff: true,
  }));
  const path = join(userData, "tone.wav");
  const attached = await answerOf<ChatAttachmentData>(chatAttachmentsEdge.attach, path, newTarget());
  // Follows the flag through the summary and the message part to the text that the agent reads.
  expect(chatAttachmentPartAgentText(chatAttachmentPart(attached))).toContain("incomplete");
});

it("shows a name that can be read", () => {
  expect(sanitizeAttachmentFileName("\u0001\u0002", "midi")).toBe("attachment.mid");
  // A zero-width space isn't a control character, but a name of it alone would look empty all the
  // same.
  expect(sanitizeAttachmentFileName("\u200b", "audio")).toBe("attachment.wav");
  // The emoji takes two UTF-16 units, the 255th and 256th. A cut between them would leave a broken
  // half, so the name has to end after the 254 letters.
  expect(sanitizeAttachmentFileName(`${"a".repeat(254)}🎵.wav`, "audio")).toBe("a".repeat(254));
});

it("makes a small MP3 of a sound for the agent, once, and cuts it to the length that is left", async () => {
  const { newTarget, answerOf, failureOf, userData, repo } = await openChat();
  const { attach, prepareListening, discard } = chatAttachmentsEdge;
  const target = newTarget();
  writeTone(join(userData, "tone.wav"));
  const { assetId } = await answerOf<ChatAttachmentData>(attach, join(userData, "tone.wav"), target);
  const listen = (options = {}) => answerOf<ChatAttachmentListeningCopy>(prepareListening, target, options);
  // Both calls start together, so they meet while the copy is being made. One only warms the cache
  // and gets no bytes, the other gets the whole sound.
  const [warmed, whole] = await Promise.all([listen({ warmOnly: true }), listen()]);
  expect(warmed).toEqual({ bytes: new Uint8Array(), sentSeconds: 1, totalSeconds: 1 });
  expect(whole.sentSeconds).toBe(1);
  // One second at 48,000 Hz is about 41.7 frames of 1152 samples; at 192 bytes a frame that makes
  // about 8000 bytes.
  expect(whole.bytes.length).toBeGreaterThan(8000);
  const cacheDir = join(userData, "chat-listening");
  // Just the copy and its record are left, and the render directory below is empty, so the
  // temporary files have been cleared away.
  expect(readdirSync(cacheDir).sort()).toEqual([`${assetId}.v1.json`, `${assetId}.v1.mp3`]);
  expect(readdirSync(join(userData, "audio-offline-renders"))).toEqual([]);

  const cut = await listen({ maxSeconds: 0.5 });
  // Half a second is 24,000 samples, or 20.8 frames. Only the 20 whole ones are kept, which makes
  // 0.48 seconds, while the total still tells the full length.
  expect(cut).toMatchObject({ sentSeconds: (20 * 1152) / 48_000, totalSeconds: 1 });
  // The cut bytes have to begin with a whole frame, or a decoder would have to search for the
  // start.
  expect(mp3FrameAt(cut.bytes, 0)).toEqual({ offset: 0, length: 192, samples: 1152, sampleRate: 48_000 });

  // As a download leaves it.
  const asset = (await repo.getProjectAsset(target.projectId, assetId))!;
  const path = join(repo.getProjectsBaseDir(), target.projectId, asset.localRelativePath!);
  const binPath = asset.localRelativePath!.replace(".wav", ".bin");
  symlinkSync(path, join(repo.getProjectsBaseDir(), target.projectId, binPath));
  // Changes every row, which is fine only because the attachment is the one asset here.
  repo.store.db.prepare("UPDATE project_assets SET local_relative_path = ?").run(binPath);
  // Without this the next call would answer from the cache and wouldn't touch the .bin file. Its
  // name gives no format, so the recorded media type has to.
  rmSync(cacheDir, { recursive: true });
  expect((await listen()).sentSeconds).toBe(1);

  rmSync(cacheDir, { recursive: true });
  // Not awaited, so that the discard comes while the copy is still being prepared.
  const late = failureOf(prepareListening, target, {});
  await answerOf(discard, target.projectId, target.attachmentId);
  expect(await late).toMatchObject({ code: "not_found" });
  // The directory was removed above and hasn't come back, so no copy of the discarded sound was
  // committed.
  expect(existsSync(cacheDir)).toBe(false);
});

it("brings an attachment of another device's chat, for that chat only", async () => {
  const service = await startHostedService();
  onTestFinished(() => service.stop());
  const api = new AssetApiClient({ apiBaseUrl: service.line.url, authToken: service.token });
  const { id: projectId } = await service.createProject();
  // Each device has its own database and worker, but both share one api client and so one sign-in.
  const openDevice = async () => {
    const repo = new SqliteLocalProjectRepository(join(temporaryDirectory(), "ravo-local.db"));
    onTestFinished(() => repo.close());
    await repo.mergeCloudBackedDiscovery({ projectId, name: "Song" });
    const worker = new AssetTransferWorker({ getRepository: () => repo, apiClient: api, tellPages: () => {} });
    const midi = { readMidi: vi.fn(), parseMidi: vi.fn() };
    const reader = createChatAttachmentReader({ repo: () => repo, api: () => api, downloader: () => worker, ...midi });
    return { repo, worker, reader };
  };
  const [desk, laptop] = [await openDevice(), await openDevice()];
  const sourcePath = join(temporaryDirectory(), "song.mid");
  writeFileSync(sourcePath, midiFile("Lead"));
  const assetId = randomUUID();
  // Imports the file on the first device only. Its size and hash are what the second one must end
  // up with.
  const { byteLength, contentHash } = await desk.repo.importCollectedAsset({ projectId, assetId, sourcePath });
  const target = { projectId, chatId: randomUUID(), attachmentId: randomUUID() };
  const expected = { assetId, kind: "midi", byteLength } as const;
  // Nothing has been uploaded yet, so the service knows no such asset.
  await expect(laptop.reader.ensureLocal(target, expected)).rejects.toMatchObject({ reason: "not_in_cloud" });

  // One round of the worker uploads the file; from here on the second device can get it.
  await desk.worker.tick();
  const wrong = { ...expected, byteLength: byteLength + 1 };
  // One byte too many is enough for a refusal, and it comes before the adoption, so the list below
  // is still empty.
  await expect(laptop.reader.ensureLocal(target, wrong)).rejects.toMatchObject({ reason: "download_failed" });
  expect(await laptop.repo.listProjectAssets(projectId)).toEqual([]);
  expect(await laptop.reader.ensureLocal(target, expected)).toEqual({ state: "downloaded", contentHash });
  // The same call again finds the file on the device and answers the same hash without a download.
  expect(await laptop.reader.ensureLocal(target, expected)).toEqual({ state: "present", contentHash });
  // The attachment id is known but the chat is another, so the file on the device isn't given out.
  const stranger = { ...target, chatId: randomUUID() };
  await expect(laptop.reader.ensureLocal(stranger, expected)).rejects.toMatchObject({ code: "not_found" });

  api.setAuthToken(null);
  // A new id is needed here: the known attachment is already on the device and would be answered
  // as present without asking for a token.
  const unknown = { ...target, attachmentId: randomUUID() };
  await expect(laptop.reader.ensureLocal(unknown, expected)).rejects.toMatchObject({ reason: "signed_out" });
});
