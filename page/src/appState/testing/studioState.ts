/*
 * Builds a store for tests out of the real slices, apart from a project list that stays a stub,
 * and connects it to the ports that the application state reads through. A test calls
 * startStudioState first, fills the project with showProject, and calls stop at the end so that no
 * binding is left for the next test.
 */
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { vi } from "vitest";
import { catalogSlice } from "../../session/catalogSlice.ts";
import { initializationSlice } from "../../session/initializationSlice.ts";
import { sessionSlice } from "../../session/sessionSlice.ts";
import { composeStoreSlices } from "../../store/composeStoreSlices.ts";
import { defineStoreSlice } from "../../store/storeSlice.ts";
import { compositionSlice } from "../compositionSlice.ts";
import { appStorePort, arrangementLayoutPort, type ProjectTransport, transportPort } from "../ports.ts";
import type { ProjectListState } from "../projectList.ts";
import { setProjectReplica } from "../projectReplica.ts";
import { selectionSlice } from "../selectionSlice.ts";
import { shellSlice } from "../shellSlice.ts";

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("project", () => ({ projects: [] }));

/** The application state's own slices in one store, with its ports filled. */
export function startStudioState() {
  const root = composeStoreSlices(
    sessionSlice,
    projectListSlice,
    initializationSlice,
    catalogSlice,
    selectionSlice,
    shellSlice,
    compositionSlice,
  );
  // Replaced on each change and not mutated, so a transport read earlier keeps its old values.
  let transport: ProjectTransport = { tempo: 0, loopStart: 0, loopEnd: 0, isLooping: false, masterVolumeDb: -1 };
  // Spies, so a test can check which track was remembered for a project.
  const layout = { rememberSelectedTrack: vi.fn(), pruneTracks: vi.fn() };
  const removers = [
    root.bind(),
    appStorePort.bind(root.api),
    transportPort.bind({
      read: () => transport,
      apply(change) {
        transport = { ...transport, ...change };
      },
    }),
    arrangementLayoutPort.bind(layout),
  ];
  return {
    store: root.api,
    readTransport: () => transport,
    layout,
    stop() {
      // Undoes the bindings last to first, so the store itself is released after the ports that
      // were bound on top of it.
      for (const remove of removers.reverse()) remove();
    },
  };
}

/** Puts tracks and clips into the page's copy of the project. */
export function showProject(projectId: string, tracks: readonly TrackRecord[], clips: readonly ClipRecord[] = []) {
  // Keeps the order of the given clips. A track without clips gets an empty list, and a clip whose
  // track isn't given is stored but appears in no list.
  const clipIdsOf = (trackId: string) => clips.filter((clip) => clip.trackId === trackId).map(({ id }) => id);
  setProjectReplica({
    entities: {
      tracks: new Map(tracks.map((track) => [track.id, { ...track, projectId }])),
      clips: new Map(clips.map((clip) => [clip.id, clip])),
      automationLanes: new Map(),
    },
    lists: {
      tracksByProject: new Map([[projectId, tracks.map(({ id }) => id)]]),
      clipsByTrack: new Map(tracks.map(({ id }) => [id, clipIdsOf(id)])),
      automationLanesByTrack: new Map(),
      masterAutomationLaneIds: [],
    },
  });
}
