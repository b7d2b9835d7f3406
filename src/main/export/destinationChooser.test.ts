/*
 * Checks how a user's pick in a dialog becomes an export destination, with mocked dialogs but real
 * temporary folders and links. The first case follows names and answers through the chooser,
 * including cancelling and a failing dialog. The other two belong together: links are refused on
 * adoption, and get through when the dialogs are wrapped to answer where a link leads.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import type { DesktopDialogs } from "@corvane/desktop";
import { beforeEach, expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { behindLinks, createDialogDestinationChooser } from "./destinationChooser.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";

const openFiles = vi.fn<DesktopDialogs["openFiles"]>();
const saveFile = vi.fn<DesktopDialogs["saveFile"]>();
const chooser = createDialogDestinationChooser({ openFiles, saveFile }, "/documents");

// Answers queued with the "Once" calls would otherwise carry over into the next test if one was
// left unused.
beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(console, "error").mockReturnValue();
});

it("asks for a folder or a file, and trusts only what was picked", async () => {
  const folder = temporaryDirectory();
  // The second answer is empty, as when the user cancels; the last call for a folder in this test
  // uses it up.
  openFiles.mockResolvedValueOnce([join(folder, "New: Stems")]).mockResolvedValueOnce([]);
  const picked = await chooser.chooseDirectory({ defaultFolderName: "My/Song" });
  expect(openFiles).toHaveBeenCalledWith(
    expect.objectContaining({ title: "Choose export folder", button: "Export Here", startPath: "/documents/MySong" }),
  );
  expect(picked!.toSummary()).toEqual({ kind: "directory", displayName: "New Stems" });
  // The copy has the same fields and still isn't trusted: trust belongs to the very object that
  // adoption returned, not to its contents.
  expect([picked, { ...picked }, null].map(TrustedExportDestination.isTrusted)).toEqual([true, false, false]);
  // The summary and the serialized form may carry a display name, but not where the folder is.
  expect(JSON.stringify(picked)).not.toContain(folder);
  expect(await chooser.chooseDirectory({})).toBeNull();

  saveFile.mockResolvedValueOnce(join(folder, "Song.wav")).mockRejectedValueOnce(new Error("no display"));
  const filters = [{ name: "WAV", extensions: ["wav"] }];
  // Nothing of "???" survives the cleaning, so the dialog starts with the fallback name.
  const file = await chooser.chooseFile({ defaultFileName: "???", filters });
  expect(saveFile).toHaveBeenCalledWith(expect.objectContaining({ startPath: "/documents/export.bin", filters }));
  expect(() => file!.resolveConfinedPath("a")).toThrow("Child export paths require a directory destination.");
  await expect(chooser.chooseFile({ defaultFileName: "a" })).rejects.toThrow("could not be selected");
  // This name is refused before the dialog opens, so it needs no queued answer.
  await expect(chooser.chooseFile({ defaultFileName: "a..b" })).rejects.toThrow("default export file name is invalid");
});

it("exports into a folder that the user reaches by a link", async () => {
  const folder = temporaryDirectory();
  mkdirSync(join(folder, "disk"));
  symlinkSync(join(folder, "disk"), join(folder, "Music"));
  openFiles.mockResolvedValueOnce([join(folder, "Music")]);
  // There is no Song.wav yet. Its folder alone is followed, which is enough to write there.
  saveFile.mockResolvedValueOnce(join(folder, "Music", "Song.wav"));
  const following = createDialogDestinationChooser(behindLinks({ openFiles, saveFile }));
  await (await following.chooseDirectory({}))!.assertWritable();
  await (await following.chooseFile({ defaultFileName: "a" }))!.assertWritable();
});

it("refuses links, and folders where a file was asked for", () => {
  const folder = temporaryDirectory();
  mkdirSync(join(folder, "a"));
  symlinkSync(join(folder, "a"), join(folder, "link"));
  // Taken off the class and called without it, so the method can't rely on "this".
  const adopt = TrustedExportDestination.adoptUserSelectedPath;
  expect(() => adopt(join(folder, "link"), "directory")).toThrow("The selected export directory is unsafe.");
  expect(() => adopt(join(folder, "a"), "file")).toThrow("The selected export target is unsafe.");
  expect(() => adopt("a", "file")).toThrow("The export destination must be an absolute user-selected path.");
  // The root has no last name to show, hence the general one.
  expect(adopt("/", "directory").displayName).toBe("Export");
});
