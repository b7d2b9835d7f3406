/*
 * Checks that the notice about ended crossfades depends on their number falling between two views
 * of one project, whichever way the tempo went.
 */
import { applyProjectOperations } from "@corvane/project-ops";
import { crossfadeTo, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testSnapshot, testTrack } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { getAppView } from "../../appState/appView.ts";
import { showProject, startStudioState } from "../../appState/testing/studioState.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { endedCrossfadesNotice } from "./recordingsNotice.ts";

let stop: () => void;
beforeEach(() => {
  stop = startStudioState().stop;
  sessionStore.setState({ projectId: "song" });
});
// Wrapped in a function because stop has no value until beforeEach has run.
afterEach(() => stop());

it("tells of crossfades that another tempo has ended, and that the former tempo doesn't bring back", () => {
  const tracks = [testTrack(1, { trackKind: "audio" })];
  const joined = testSnapshot({ tracks, clips: [testAudioClip(1, crossfadeTo(2)), testAudioClip(2)] });
  const setTempo = (snapshot: typeof joined, tempo: number) =>
    applyProjectOperations(snapshot, [{ type: "project.update", updates: { tempo } }]).snapshot;
  // A recording keeps its length in seconds, so at 60 BPM it covers half the beats it did at 120
  // and no longer reaches the next clip.
  const slower = setTempo(joined, 60);
  const [before, after, back] = [joined, slower, setTempo(slower, 120)].map(({ clips }) => {
    // The view has to be read before the next snapshot is shown in its place.
    showProject("song", tracks, clips);
    return getAppView();
  });
  expect(endedCrossfadesNotice(before, after)).toHaveLength(1);
  expect(endedCrossfadesNotice(before, back)).toHaveLength(1);
  expect(endedCrossfadesNotice(after, back)).toEqual([]);
});
