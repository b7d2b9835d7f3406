// Over the real store.
import type { ChatSessionRegistry } from "@corvane/chat/state";
import { recordingCommands, recordingSlice, recordingStore } from "@corvane/editors/recording";
import { isWindowHeld } from "@corvane/page/desktop";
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
import { expect, onTestFinished, test } from "vitest";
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

  const copied: (string | boolean | undefined)[] = [];
  projectStore.setState({
    projects: [{ id: projectId, name: "Song" }] as never,
    duplicateProject: async () => {
      // Nobody may close the window before the copy is there.
      copied.push(getWorkingAppView().entities.clips.get(clip.id)?.ravoscript, isWindowHeld());
      return { id: "copy", name: "Song Copy" } as never;
    },
  });
  await createSidebarActions({
    registry: {} as ChatSessionRegistry,
    notify: (_, text) => copied.push(text),
  }).duplicateProject(projectId);
  expect(copied).toEqual(["N: D4 @1:1 → 1", true]);
});
