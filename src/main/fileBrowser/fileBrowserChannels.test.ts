/*
 * Runs the file browser's requests from the page's client through to their handlers, with real
 * files in temporary folders. `connect` gathers the registered handlers in a map and builds a
 * client that calls them directly, so no desktop window is needed. Two parts are tested without
 * it: the import's way of telling why saving failed, and the driver's drops, which come over an
 * event emitter in place of the bus.
 */
import { EventEmitter, once } from "node:events";
import { existsSync, mkdirSync, readdirSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  AudioSidecarError,
  createEdgeClient,
  type DriverDrop,
  type FileImportSource,
  fileBrowserEdge,
} from "@corvane/agent";
import type { DesktopWindow, PageRequest } from "@corvane/desktop";
import { expect, it, vi } from "vitest";
import { openStudio } from "../audioFiles/testing/openStudio.ts";
import { openPage } from "../audioSidecar/testing/openPage.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { registerDriverDropFiles } from "./driverDrop.ts";
import { fileBrowserFailureOf } from "./fileBrowserError.ts";
import { FileBrowserService } from "./fileBrowserService.ts";
import { createFileBrowserImports } from "./imports.ts";
import { registerFileBrowserIpc } from "./registerFileBrowserIpc.ts";
import { createDefaultFileBrowserRootsStore } from "./rootsStore.ts";

/** The page's side of the channels, with a folder that the user has added. */
async function connect() {
  const studio = await openStudio();
  const { page, userData } = studio;
  const staging = join(userData, "file-browser-import");
  mkdirSync(staging);
  // A leftover that no test removes itself: the import test expects this folder to be empty in the
  // end, so the code under test has to clear it.
  writeFileSync(join(staging, "left.wav"), "by an earlier run");
  const folder = temporaryDirectory();
  const handlers = new Map<string, (request: PageRequest, ...args: unknown[]) => unknown>();
  const window = { page } as unknown as DesktopWindow;
  // Answers at once with the folder, as if the user had picked it.
  const openFiles = vi.fn(async () => [folder]);
  registerFileBrowserIpc({
    desktop: {
      app: { path: () => userData } as never,
      dialogs: { openFiles } as never,
      requests: { handle: (name: string, handler: never) => void handlers.set(name, handler) } as never,
      windows: () => [window],
    },
    assertTrustedSender: assertTrustedRendererSender,
    browser: new FileBrowserService({ store: createDefaultFileBrowserRootsStore() }),
  });
  // The sender is chosen for each client, so that a test can also call as some other page.
  const clientOf = (sender: typeof page) =>
    createEdgeClient(fileBrowserEdge, () => async (name, ...args) => {
      // Copied both ways, as between processes: neither side can change the other's objects, and a
      // value that can't be cloned fails here too.
      return structuredClone(await handlers.get(name)!({ sender }, ...structuredClone(args)));
    });
  const client = clientOf(page);
  const added = await client.addRoot();
  expect(openFiles).toHaveBeenCalledWith({ title: "Add folder", button: "Add Folder", kind: "folder" }, window);
  const rootId = added.cancelled ? "" : added.root.id;
  const browsed = (relPath: string): FileImportSource => ({ kind: "browser", rootId, relPath });
  return { ...studio, client, clientOf, folder, rootId, browsed, staging };
}

/**
 * Code and message have to match exactly, while the error may have other properties besides
 * `failure`.
 */
const failsWith = (code: string, message: string) => expect.objectContaining({ failure: { code, message } });

it("imports browsed and dropped files by way of a private copy", async () => {
  const { client, folder, browsed, staging, repo, projectId } = await connect();
  // The star and the capital extension are there on purpose: the clip has to come out as "Kick"
  // with "wav".
  writeTone(join(folder, "Kick*.WAV"));
  const browsedImport = await client.importAudio(browsed("Kick*.WAV"), projectId);
  expect(browsedImport).toMatchObject({ clipName: "Kick", extension: "wav", durationSeconds: 1 });
  symlinkSync(join(folder, "Kick*.WAV"), join(folder, "link.wav"));
  const dropped = (droppedPath: string): FileImportSource => ({ kind: "dropped", droppedPath });
  // The clip is named after the file that the link leads to, or it would be "link".
  expect(await client.importAudio(dropped(join(folder, "link.wav")), projectId)).toMatchObject({ clipName: "Kick" });

  writeFileSync(join(folder, "words.wav"), "These are words, and no sound.");
  writeFileSync(join(folder, "large.flac"), "");
  // One byte more than 256 MiB (268,435,456). Truncating makes the empty file longer, so no such
  // amount has to be written.
  truncateSync(join(folder, "large.flac"), 268_435_457);
  const importing = (source: FileImportSource) => expect(client.importAudio(source, projectId)).rejects;
  await importing(browsed("words.wav")).toEqual(failsWith("undecodable", "The audio in this file could not be read"));
  writeTone(join(folder, "cut.wav"));
  // The beginning still tells of a sound, but its end is missing, which has to be told apart from
  // words that were never one.
  truncateSync(join(folder, "cut.wav"), 5000);
  await importing(browsed("cut.wav")).toEqual(failsWith("incomplete", "The file is incomplete"));
  await importing(browsed("large.flac")).toEqual(failsWith("too_large", "File is too large to import"));
  await importing(browsed("gone.wav")).toEqual(failsWith("not_found", "Path does not exist"));
  // A file of this name lies in the browsed folder, but a dropped path isn't looked up there.
  await importing(dropped("words.wav")).toEqual(failsWith("not_found", "File could not be found"));
  await importing(dropped(folder)).toEqual(failsWith("unsupported_type", "This kind of file cannot be imported here"));
  await expect(client.importAudio(browsed("Kick*.WAV"), "../up")).rejects.toThrow("File browser request failed");
  // Holds only if each import above has removed its copy, whether it succeeded or failed.
  expect(readdirSync(staging)).toEqual([]);
  // The browsed file and the dropped link make two assets, though their content is the same. The
  // failed imports have added none.
  expect(await repo.listProjectAssets(projectId)).toHaveLength(2);
});

const refusal = (code: string) => Object.assign(new Error("not written"), { code });
// The code may lie in the error itself or in its cause. The last row has EACCES as its cause too,
// but must be told as an engine that didn't start, not as "read_only".
it.each([
  ["disk_full", new Error("Not stored", { cause: refusal("ENOSPC") })],
  ["read_only", refusal("EACCES")],
  ["engine_down", new AudioSidecarError("spawn_failed", "No engine", { cause: refusal("EACCES") })],
])("says why a file can't be saved, whoever finds it so (%s)", async (code, error) => {
  const folder = temporaryDirectory();
  const droppedPath = join(folder, "tone.wav");
  writeTone(droppedPath);
  const { importAudio } = createFileBrowserImports({
    // A dropped file must never come this way. If it did, this error would take the place of the
    // expected one.
    resolveBrowserFile: () => Promise.reject(new Error("It was dropped.")),
    // Not made beforehand: the import has to make it, or listing it below would throw.
    stagingDir: () => join(folder, "staging"),
    importAudio: () => Promise.reject(error),
  });
  const importing = importAudio({ kind: "dropped", droppedPath }, "project");
  // Had the import succeeded, its result would be compared instead and lack the code.
  expect(await importing.catch(fileBrowserFailureOf)).toMatchObject({ code });
  expect(readdirSync(join(folder, "staging"))).toEqual([]);
});

it("says why the list of folders can't be saved", async () => {
  const { client, rootId } = await connect();
  // Set on the prototype, since `connect` keeps its service to itself, and only after `connect`,
  // whose own `addRoot` has to succeed.
  vi.spyOn(FileBrowserService.prototype, "addRoot").mockRejectedValueOnce(refusal("EACCES"));
  await expect(client.addRoot()).rejects.toMatchObject({ failure: { code: "read_only" } });
  vi.spyOn(FileBrowserService.prototype, "removeRoot").mockRejectedValueOnce(refusal("ENOSPC"));
  await expect(client.removeRoot(rootId)).rejects.toMatchObject({ failure: { code: "disk_full" } });
});

it("hands MIDI files over as they are, up to 10 MiB", async () => {
  const { client, folder, browsed } = await connect();
  writeFileSync(join(folder, "song.mid"), "MThd");
  // Four bytes are no whole song, but they come back unchanged: the content isn't judged here.
  expect(await client.readMidi(browsed("song.mid"))).toEqual({ bytes: new Uint8Array(Buffer.from("MThd")) });
  // Exactly 10 × 1024 × 1024 bytes, the largest size that is let through. One byte more, below, is
  // refused.
  truncateSync(join(folder, "song.mid"), 10_485_760);
  expect((await client.readMidi(browsed("song.mid"))).bytes).toHaveLength(10_485_760);
  truncateSync(join(folder, "song.mid"), 10_485_761);
  await expect(client.readMidi(browsed("song.mid"))).rejects.toThrow("File is too large to import");
  // Empty, so it can only be its kind that is refused, not its size.
  writeFileSync(join(folder, "tone.wav"), "");
  await expect(client.readMidi(browsed("tone.wav"))).rejects.toThrow("This kind of file cannot be imported here");
});

it("gets files ready to be listened to", async () => {
  const { client, clientOf, folder, rootId } = await connect();
  writeTone(join(folder, "tone.wav"));
  writeFileSync(join(folder, "words.mp3"), "These are words, and no sound.");
  const loaded = { previewId: "fb-1", durationSeconds: 1, channels: 1, sampleRate: 48_000 };
  expect(await client.previewLoad(rootId, "tone.wav", "fb-1")).toEqual({ ...loaded, cached: false });
  // The same request again: only `cached` may differ.
  expect(await client.previewLoad(rootId, "tone.wav", "fb-1")).toEqual({ ...loaded, cached: true });
  await expect(client.previewLoad(rootId, "words.mp3", "fb-2")).rejects.toEqual(
    failsWith("undecodable", "The audio in this file could not be read"),
  );
  // The file loaded well above, so it is the dot in the id that makes the request invalid.
  await expect(client.previewLoad(rootId, "tone.wav", "fb.1")).rejects.toMatchObject({
    failure: { code: "INVALID_REQUEST" },
  });
  await expect(client.search("k".repeat(257), "1")).rejects.toMatchObject({ failure: { code: "INVALID_REQUEST" } });
  // This request takes no arguments, which leaves the sender as the only ground for refusal.
  await expect(clientOf(openPage("https://example.com/")).listRoots()).rejects.toThrow("Untrusted IPC sender");
});

it("lets an automation driver drop files, and nobody else", async () => {
  const page = openPage();
  const bus = new EventEmitter();
  // Read anew through the getter at each drop, so setting it to null later acts on the listener
  // registered below.
  let window: DesktopWindow | null = { page, isDestroyed: () => false } as unknown as DesktopWindow;
  expect(registerDriverDropFiles(bus, { enabled: false }, () => window)).toBe(false);
  // `emit` answers false when nobody listens: switched off, the channel has no listener at all.
  expect(bus.emit("driver/drop-files")).toBe(false);
  expect(registerDriverDropFiles(bus, { enabled: true }, () => window)).toBe(true);

  const file = join(temporaryDirectory(), "tone.wav");
  writeTone(file);
  const drop: DriverDrop = { paths: [file], target: { kind: "testid", testid: "arrangement" }, mod: false };
  const send = async (request: unknown, event = {}) => {
    const replies = new EventEmitter();
    bus.emit("driver/drop-files", { ...event, respond: (reply: unknown) => replies.emit("reply", reply) }, request);
    // Waiting begins after the message was sent, yet misses nothing: the listener awaits before it
    // replies, so the reply can't come before this line has run.
    return (await once(replies, "reply"))[0];
  };
  expect(await send(drop)).toEqual({ ok: true, drop });
  expect(page.heard).toEqual([drop]);
  expect(await send(drop, { sender: page })).toEqual({ ok: false, reason: "renderer_sender" });
  // The same good file 65 times, so it is the number of paths that is refused.
  expect(await send({ ...drop, paths: Array(65).fill(file) })).toEqual({ ok: false, reason: "invalid_request" });
  // The second path is the folder around the file. It exists, but isn't a regular file, and the
  // good path beside it doesn't save the drop.
  expect(await send({ ...drop, paths: [file, join(file, "..")] })).toEqual({ ok: false, reason: "file_not_found" });
  window = null;
  expect(await send(drop)).toEqual({ ok: false, reason: "no_window" });
  // Still the first drop alone: none of the refused ones has reached the page.
  expect(page.heard).toHaveLength(1);
  expect(existsSync(file)).toBe(true);
});
