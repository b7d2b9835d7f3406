/*
 * Plays the page's part in importing sounds: openImports registers the real request handlers with
 * a mocked file dialog, and the tests compare the answers with the project's assets and the cached
 * outlines. Some tests call importAudioFileForProject directly, so that they can step in when the
 * file is probed. Others hand made-up errors to mapMediaIpcError and check what the user would be
 * told.
 */
import { createHash } from "node:crypto";
import {
  appendFileSync,
  copyFileSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import {
  type AudioImportResult,
  AudioSidecarError,
  audioImportEdge,
  type MediaFailure,
  type PeakCacheEntry,
} from "@corvane/agent";
import type { DesktopDialogs } from "@corvane/desktop";
import { expect, it, vi } from "vitest";
import { getAudioSidecarService } from "../audioSidecar/index.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { importAudioFileForProject } from "./importAudioFile.ts";
import { AudioImportError, mapMediaIpcError } from "./mediaErrors.ts";
import { resolvePeakCachePath } from "./peakCache.ts";
import { registerAudioImportIpc } from "./registerAudioImportIpc.ts";
import { openStudio } from "./testing/openStudio.ts";

type Picked = { ok: true; cancelled: boolean; importResult: AudioImportResult };
type Peaks = { ok: true; entry: PeakCacheEntry | null };

/**
 * Only openFiles of the dialogs is given, hence the cast. The tone is written at once, because
 * nearly all tests import it or a copy of it.
 */
async function openImports() {
  const studio = await openStudio();
  const openFiles = vi.fn<DesktopDialogs["openFiles"]>();
  registerAudioImportIpc({
    desktop: { dialogs: { openFiles } as never, requests: studio.requests },
    assertTrustedSender: assertTrustedRendererSender,
  });
  const file = (name: string) => join(studio.userData, name);
  writeTone(file("tone.wav"));
  const pick = (name?: string) => {
    // Each pick queues one answer for the dialog, so picks have to be awaited one after the other.
    // An empty list means that the user chose nothing.
    openFiles.mockResolvedValueOnce(name === undefined ? [] : [file(name)]);
    return studio.ask<Picked | MediaFailure>(audioImportEdge.pickAndImport, { projectId: studio.projectId });
  };
  return { ...studio, openFiles, file, pick };
}

it("brings the file that the user picks into the project, with the outline of its sound", async () => {
  const { ask, pick, file, repo, projectId, openFiles } = await openImports();
  expect(await pick()).toEqual({ ok: true, cancelled: true });
  // The question mark and the capitals are there on purpose: the clip must be called "My Take" and
  // the extension must come out as "wav".
  copyFileSync(file("tone.wav"), file("My Take?.WAV"));
  const picked = (await pick("My Take?.WAV")) as Picked;
  expect(openFiles).toHaveBeenLastCalledWith({
    title: "Import audio",
    button: "Import",
    kind: "file",
    filters: [{ name: "Audio", extensions: ["wav", "aiff", "aif", "flac", "mp3", "ogg"] }],
  });
  const contentHash = createHash("sha256")
    .update(readFileSync(file("tone.wav")))
    .digest("hex");
  // The length follows from the tone: 48,000 frames of 2 bytes and a header of 44 bytes make
  // 96,044.
  const facts = { contentHash, byteLength: 96_044, mediaType: "audio/wav", durationSeconds: 1, channels: 1 };
  expect(picked.importResult).toEqual({
    ...facts,
    assetId: expect.any(String),
    sampleRate: 48_000,
    extension: "wav",
    clipName: "My Take",
  });
  expect(await repo.listProjectAssets(projectId)).toMatchObject([{ ...facts, localState: "present" }]);

  const { entry } = await ask<Peaks>(audioImportEdge.readPeakCache, { contentHash });
  expect(entry).toMatchObject({ contentHash, channels: 1, frameCount: 48_000 });
  // The tone peaks at 16,000 of 32,768, about 0.488, and the outline has to agree to within 0.005.
  expect(Math.max(...entry!.max)).toBeCloseTo(16_000 / 32_768, 2);
  const ids = { projectId, assetId: picked.importResult.assetId };
  expect(await ask(audioImportEdge.scheduleUnreferencedAssetGc, ids)).toEqual({ ok: true, scheduled: true });
  // A full disk can't wait for a day.
  expect(repo.claimNextLocalAssetGcCandidate()).toMatchObject(ids);
});

it("says of each file that it can't take why not, and leaves nothing of it", async () => {
  const { ask, page, pick, file, repo, projectId } = await openImports();
  const damaged = ["empty.wav", "cut.wav", "text.mp3"];
  for (const name of damaged) copyFileSync(file("tone.wav"), file(name));
  // Without a length the file is cut to zero bytes.
  truncateSync(file("empty.wav"));
  // The header stays whole and still promises 96,000 bytes of sound, of which only 4,956 are left.
  truncateSync(file("cut.wav"), 5000);
  writeFileSync(file("text.mp3"), "No sound at all, only a few words.");
  copyFileSync(file("tone.wav"), file("tone"));
  writeFileSync(file("large.wav"), "");
  // One byte more than 256 × 1024 × 1024. The file is lengthened without writing any sound, so the
  // size alone has to be the reason for refusing it.
  truncateSync(file("large.wav"), 268_435_457);
  symlinkSync(file("tone.wav"), file("link.wav"));
  const answers: Record<string, unknown> = {};
  // The picks run in turn, since they share the one mocked dialog. The last name leads to a file
  // that was never made.
  for (const name of [...damaged, "tone", "large.wav", "link.wav", "../gone.wav"]) answers[name] = await pick(name);
  const unreadable = { ok: false, code: "decode_failed", error: "Audio file couldn't be read." };
  const incomplete = { ...unreadable, error: expect.stringContaining("Audio file is incomplete") };
  expect(answers).toEqual({
    "empty.wav": incomplete,
    "cut.wav": incomplete,
    "text.mp3": unreadable,
    tone: { ok: false, code: "unsupported_format", error: "Unsupported audio format." },
    "large.wav": {
      ok: false,
      code: "too_large",
      error: "Audio file exceeds the import size limit of 256 MB or about 90 minutes.",
    },
    "link.wav": { ok: false, code: "unknown", error: expect.stringContaining("only a link") },
    "../gone.wav": { ok: false, code: "import_failed", error: expect.stringContaining("no longer there") },
  });
  // None of the refused files may have left an asset in the project.
  expect(await repo.listProjectAssets(projectId)).toEqual([]);

  expect(await ask(audioImportEdge.pickAndImport)).toEqual({ ok: false, error: "projectId is required" });
  // From here on the page has a foreign address, so the sender check given to
  // registerAudioImportIpc has to turn its request away.
  vi.spyOn(page, "address").mockReturnValue("https://example.com/");
  expect(await ask(audioImportEdge.readPeakCache, { contentHash: "a" })).toMatchObject({ code: "unknown" });
});

it.each(["ENOSPC", "SQLITE_FULL", "disk_full"])("says that the disk is full, whoever finds it so (%s)", (code) => {
  // The code sits on the cause and not on the AudioImportError around it, so the mapping has to
  // look beneath the outer error to find it.
  const cause = Object.assign(new Error("no room"), { code });
  const failure = mapMediaIpcError(new AudioImportError("Not stored", "import_failed", { cause }));
  expect(failure).toEqual({ code: "import_failed", message: expect.stringContaining("your disk is full") });
});

it("says what is missing for an import or a recording", async () => {
  const { userData } = await openImports();
  // Builds a bare error from a code and a path, the two things that the wording is chosen by here.
  const said = (code: string, path?: string) => mapMediaIpcError(Object.assign(new Error("refused"), { code, path }));
  expect(said("input_unavailable")).toEqual({
    code: "capture_failed",
    message: expect.stringContaining("needs a sound card with an input"),
  });
  // The same EACCES reads differently by its path: below the user data folder it concerns the
  // studio's own folder, elsewhere the file that the user picked.
  expect(said("EACCES", join(userData, "peak-cache")).message).toContain("the studio’s folder can’t be written to");
  expect(said("output_unavailable").message).toContain("the studio’s folder can’t be written to");
  expect(said("EACCES", "/media/stick/tone.wav").message).toContain("you may not open this file");
  expect(said("ENOENT", "/media/stick/tone.wav").message).toContain("this file is no longer there");
  // U+FFFD is the replacement character for bytes that couldn't be decoded. With it in the path,
  // the missing file is put down to its name, and the advice is to rename it.
  expect(said("ENOENT", "/media/stick/K\uFFFDln.wav").message).toContain("Rename the file");
  expect(mapMediaIpcError(new AudioSidecarError("spawn_failed", "No host")).message).toContain("need the audio engine");
});

// The bytes are added after the real probe has finished and before the import goes on, so what was
// measured no longer fits the file.
it("refuses a file that is still being written", async () => {
  const { userData, repo, projectId, file } = await openImports();
  const growing = importAudioFileForProject({
    repo,
    userDataPath: userData,
    projectId,
    absolutePath: file("tone.wav"),
    async probeSampleFile(options) {
      const probe = await getAudioSidecarService().probeSampleFile(options);
      appendFileSync(file("tone.wav"), "more");
      return probe;
    },
  });
  await expect(growing).rejects.toMatchObject({ code: "import_failed" });
});

// The tone itself is whole, so the real probe's answer is changed to say that it is cut off. Such
// a file is still imported; the result only carries a warning.
it("says of a file that was copied only in part that there should be more", async () => {
  const { userData, repo, projectId, file } = await openImports();
  const { durationWarning } = await importAudioFileForProject({
    repo,
    userDataPath: userData,
    projectId,
    absolutePath: file("tone.wav"),
    probeSampleFile: async (options) => ({
      ...(await getAudioSidecarService().probeSampleFile(options)),
      isCutOff: true,
    }),
  });
  expect(durationWarning).toContain("“tone” seems incomplete: it ends after 1 s");
});

it("looks only once at a sound that several bring at the same time", async () => {
  const { userData, repo, projectId, file } = await openImports();
  const probeSampleFile = vi.spyOn(getAudioSidecarService(), "probeSampleFile");
  const target = { repo, userDataPath: userData, projectId, absolutePath: file("tone.wav") };
  const imports = await Promise.all([importAudioFileForProject(target), importAudioFileForProject(target)]);
  // Each import gets an asset of its own, although the content is the same and was probed only
  // once.
  expect(new Set(imports.map(({ assetId }) => assetId)).size).toBe(2);
  expect(probeSampleFile).toHaveBeenCalledTimes(1);

  // This import runs alone and so probes again. The answer reports no peaks, which must fail the
  // import instead of being stored.
  probeSampleFile.mockResolvedValueOnce({ ...imports[0], frameCount: 1, peakCount: 0 });
  await expect(importAudioFileForProject(target)).rejects.toMatchObject({ code: "probe_failed" });
  const [{ contentHash }] = imports;
  // The outline from the first two imports must be the only file, with nothing left by the failed
  // one.
  const cached = readdirSync(dirname(resolvePeakCachePath(userData, contentHash)));
  expect(cached).toEqual([`${contentHash}.json`]);
});

it("draws a downloaded sound too, whose file name doesn't say what it is", async () => {
  const { userData, repo, projectId, file, ask } = await openImports();
  const target = { repo, userDataPath: userData, projectId, absolutePath: file("tone.wav") };
  const { assetId, contentHash } = await importAudioFileForProject(target);
  const asset = (await repo.getProjectAsset(projectId, assetId))!;
  const path = join(userData, "projects", projectId, asset.localRelativePath!);
  // The file and its row have to change together, because the outline is drawn from the file at
  // the stored path.
  renameSync(path, path.replace(/wav$/, "bin"));
  // The update has no WHERE and touches every row, so it would need one if this test got a second
  // asset.
  repo.store.db
    .prepare("UPDATE project_assets SET local_relative_path = ?, media_type = 'audio/x-wav'")
    .run(asset.localRelativePath!.replace(/wav$/, "bin"));
  // With the cached outline unreadable, the answer can only come from the sound itself.
  writeFileSync(resolvePeakCachePath(userData, contentHash), "damaged");

  const { entry } = await ask<Peaks>(audioImportEdge.readPeakCache, { contentHash });
  expect(entry?.frameCount).toBe(48_000);
  // For content that no asset holds the answer is an empty success, not a failure.
  const unknown = { contentHash: "b".repeat(64) };
  expect(await ask(audioImportEdge.readPeakCache, unknown)).toEqual({ ok: true, entry: null });
});
