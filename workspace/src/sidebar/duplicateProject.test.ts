// Over the real store.
import type { ChatSessionRegistry } from "@corvane/chat/state";
import { countImport } from "@corvane/editors/media";
import { recordingCommands, recordingSlice, recordingStore } from "@corvane/editors/recording";
import { desktopBridge } from "@corvane/page/desktop";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { getWorkingAppView } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { writeClipScript } from "@corvane/page/project/edit";
import { sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { projectNavigation } from "../commands/projectNavigation.ts";
import { createSidebarActions } from "./sidebarActions.ts";

/**
 * The clip starts with C4, so that a D4 in the copy can only come from the take.
 */
const [projectId, clip] = [testId(770_001), testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" })];

beforeEach(async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice, recordingSlice, projectSlice).bind());
  await openProject(testProject(projectId, [testTrack(1)], [clip]));
  // Only a project with this id counts as open when it is copied; only then are its edits settled
  // first and its missing files noted.
  sessionStore.setState({ projectId });
  projectStore.setState({ projects: [{ id: projectId, name: "Song" }] as never });
});

/**
 * Runs the sidebar's action against a stubbed store method. The copy callback is called at the
 * moment of copying, so a test can look at the state just then, or change it.
 */
function duplicateSong(copy: () => void, notify = vi.fn()) {
  const duplicateProject = async () => {
    copy();
    return { id: "copy", name: "Song Copy" } as never;
  };
  projectStore.setState({ duplicateProject });
  return createSidebarActions({ registry: {} as ChatSessionRegistry, notify }).duplicateProject(projectId);
}

test("a copy of the open project has the take that was still running, which replaces nothing: the copy is opened", async () => {
  onTestFinished(projectNavigation.bind(async () => "completed"));
  const { setRecordingStatus } = recordingStore.getState();
  // Turns idle only after the clip is written. A copy that didn't wait for the take would still
  // find C4.
  const stopRecording = vi.fn(() => {
    void writeClipScript(clip.id, "N: D4 @1:1 → 1").then(() => setRecordingStatus("idle"));
  });
  onTestFinished(recordingCommands.bind({ stopRecording, startRecording() {}, toggleRecording() {} }));
  setRecordingStatus("recording");

  const tellFilesInWork = vi.fn();
  Object.assign(desktopBridge()!, { tellFilesInWork });
  // Gathers the script and the window's flag at the time of copying, and after them the text of
  // any message. Exactly two entries therefore mean that no message came in place of opening the
  // copy.
  const copied: (string | boolean | undefined)[] = [];
  await duplicateSong(
    // Whoever quits before the copy is there is asked.
    () => copied.push(getWorkingAppView().entities.clips.get(clip.id)?.ravoscript, tellFilesInWork.mock.lastCall?.[0]),
    vi.fn((_, text) => copied.push(text)),
  );
  expect(copied).toEqual(["N: D4 @1:1 → 1", true]);
  expect(stopRecording).toHaveBeenCalledWith(expect.objectContaining({ isLeftBehind: true }));
});

// Goes through three cases in turn: the open project during an import, another project during that
// same import, and the open project when the import ends while the copy is made.
test("a copy doesn't wait for files that are still imported, and isn't opened while they are", async () => {
  const imported = Promise.withResolvers<void>();
  const importing = countImport(imported.promise);
  const notify = vi.fn();
  const duplicating = duplicateSong(() => {}, notify);
  // The import is still pending here, so a duplication that waited for it would never notify and
  // this would time out.
  await vi.waitFor(() => expect(notify).toHaveBeenCalled());
  await duplicating;
  // Into another project nothing is imported.
  sessionStore.setState({ projectId: testId(770_002) });
  // This project isn't the open one now, so its copy lacks nothing, yet the running import still
  // keeps it from being opened.
  await duplicateSong(() => {}, notify);
  sessionStore.setState({ projectId });
  // Whether files are missing is noted before the copy, and whether an import still runs is asked
  // after it. Resolving in between gives true and then false, hence the third text with its "Open"
  // action.
  await duplicateSong(imported.resolve, notify);
  await importing;
  expect(notify.mock.calls.map(([, text, action]) => [text, action?.label])).toEqual([
    [expect.stringContaining("doesn’t have the files that are still being imported. Open it when"), undefined],
    ["“Song Copy” is ready. Open it when the files are there that are still being imported.", undefined],
    [expect.stringContaining("doesn’t have the files that were still being imported."), "Open"],
  ]);
});
