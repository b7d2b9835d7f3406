/*
 * Takes one small bundle through both ways into the studio, the file dialog and the launch
 * arguments. The handlers are caught in a map and called directly, with a real repository in a
 * temporary folder behind them. The steps build on each other: mocked answers are used up one by
 * one, and the launch file is gone once it was taken.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { expect, it, onTestFinished, vi } from "vitest";
import { noteLaunchArguments } from "../launch/launchIntent.ts";
import { registerLaunchIpc } from "../launch/registerLaunchIpc.ts";
import { closeLocalProjectRepository, getLocalProjectRepository, setUserDataDirectory } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import {
  buildProjectBundleBytes,
  importProjectBundleFile,
  projectBundleImportFailure,
  registerProjectBundleImportIpc,
} from "./index.ts";
import { songOf } from "./testing/bundles.ts";

it("imports the file that the user picks, and the one that the studio was opened with", async () => {
  const folder = temporaryDirectory();
  setUserDataDirectory(folder);
  onTestFinished(closeLocalProjectRepository);
  vi.spyOn(console, "error").mockReturnValue();
  const filePath = join(folder, "song.corbundle");
  writeFileSync(filePath, await buildProjectBundleBytes(songOf([]), []));

  const handlers = new Map<string, (request: PageRequest, input?: unknown) => unknown>();
  const requests = { handle: (name: string, handler: never) => void handlers.set(name, handler) };
  const openFiles = vi.fn(async (): Promise<string[]> => [filePath]);
  // Stands in for the real check and refuses a request whose sender is null.
  const assertTrustedSender = ({ sender }: PageRequest) => {
    if (!sender) throw new Error("not the studio");
  };
  const desktop = { requests, dialogs: { openFiles } } as unknown as Desktop;
  registerProjectBundleImportIpc({ desktop, assertTrustedSender });
  registerLaunchIpc({
    requests: desktop.requests,
    assertTrustedSender,
    getUserDataPath: () => folder,
    importProjectFile: (file) => importProjectBundleFile({ ...file, repo: getLocalProjectRepository() }),
    importFailureOf: projectBundleImportFailure,
  });
  // Null has to be passed to ask without a sender; leaving it out gives an accepted one.
  const ask = async (name: string, input?: unknown, sender: unknown = {}) =>
    handlers.get(name)!({ sender } as PageRequest, input);

  const pick = "project-bundle/import-with-chooser";
  expect(await ask(pick, {}, null)).toMatchObject({ status: "failure", code: "import_failed" });
  // The sender has to be refused before any dialog opens.
  expect(openFiles).not.toHaveBeenCalled();
  const mine = { status: "success", catalog: { ownerUserId: "me", name: "Song" } };
  expect(await ask(pick, { ownerUserId: "me" })).toMatchObject(mine);
  // An owner id of 129 letters isn't kept, but the song is still imported, without an owner.
  expect(await ask(pick, { ownerUserId: "x".repeat(129) })).toMatchObject({ catalog: { ownerUserId: null } });
  openFiles.mockResolvedValueOnce([]);
  expect(await ask(pick)).toEqual({ status: "cancelled" });
  // A folder can't be read as a bundle, which shows how an unreadable choice is reported.
  openFiles.mockResolvedValueOnce([folder]);
  expect(await ask(pick)).toEqual({
    status: "failure",
    code: "invalid_bundle",
    message: "This file is not a valid Corvane project bundle.",
  });
  // EACCES stands here twice because the error's path decides the sentence: without one the
  // studio's own folder is to blame, with /media/stick/song.corbundle the file that was picked.
  for (const [code, reason, path] of [
    ["ENOSPC", "your disk is full"],
    ["EACCES", "the studio’s folder can’t be written to"],
    ["EACCES", "you may not open this file", filePath.replace(folder, "/media/stick")],
  ]) {
    const refused = Object.assign(new Error("refused"), { code, path });
    vi.spyOn(getLocalProjectRepository(), "importLocalProject").mockRejectedValueOnce(refused);
    expect(await ask(pick)).toMatchObject({ status: "failure", message: expect.stringContaining(reason!) });
  }

  noteLaunchArguments(["--flag", filePath]);
  const take = "launch/take-project-file";
  expect(await ask(take, { ownerUserId: "me" })).toMatchObject({ status: "success", catalog: { ownerUserId: "me" } });
  // The file was handed out by the call before, so a second one finds none.
  expect(await ask(take)).toEqual({ status: "none" });
  noteLaunchArguments([join(folder, "gone.corbundle")]);
  expect(await ask(take)).toMatchObject({ status: "failure", code: "import_failed" });
});
