// Over the real store.
import type { ChatSessionRegistry } from "@corvane/chat/state";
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
import { expect, onTestFinished, test, vi } from "vitest";
import { projectNavigation } from "../commands/projectNavigation.ts";
import { createSidebarActions } from "./sidebarActions.ts";

test("a copy of the open project has the take that was still running", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice, recordingSlice, projectSlice).bind());
  onTestFinished(projectNavigation.bind(async () => "completed"));
  const [projectId, clip] = [testId(770_001), testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" })];
  await openProject(testProject(projectId, [testTrack(1)], [clip]));
  sessionStore.setState({ projectId });
  const { setRecordingStatus } = recordingStore.getState();
  const stopRecording = () => {
    void writeClipScript(clip.id, "N: D4 @1:1 → 1").then(() => setRecordingStatus("idle"));
  };
  onTestFinished(recordingCommands.bind({ stopRecording, startRecording() {}, toggleRecording() {} }));
  setRecordingStatus("recording");

  const tellFilesInWork = vi.fn();
  Object.assign(desktopBridge()!, { tellFilesInWork });
  const copied: (string | boolean | undefined)[] = [];
  projectStore.setState({
    projects: [{ id: projectId, name: "Song" }] as never,
    duplicateProject: async () => {
      // Whoever quits before the copy is there is asked.
      copied.push(getWorkingAppView().entities.clips.get(clip.id)?.ravoscript, tellFilesInWork.mock.lastCall?.[0]);
      return { id: "copy", name: "Song Copy" } as never;
    },
  });
  await createSidebarActions({
    registry: {} as ChatSessionRegistry,
    notify: (_, text) => copied.push(text),
  }).duplicateProject(projectId);
  expect(copied).toEqual(["N: D4 @1:1 → 1", true]);
});
