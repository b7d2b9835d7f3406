import { ZERO_CONFIRMED_REVISION } from "@corvane/project-ops";
import { createStore } from "zustand/vanilla";
import type { ProjectReplicaState } from "./projectView.ts";

const replica = createStore<ProjectReplicaState>(() => ({
  session: null,
  entities: { tracks: new Map(), clips: new Map(), automationLanes: new Map() },
  lists: {
    tracksByProject: new Map(),
    clipsByTrack: new Map(),
    automationLanesByTrack: new Map(),
    masterAutomationLaneIds: [],
  },
  confirmedRevision: ZERO_CONFIRMED_REVISION,
  workingGenerationByProject: new Map(),
}));

/** The page's copy of the open project. Views read it through the app view. */
export const getProjectReplica = replica.getState;

/** For the project client alone. Merges what is given into the copy. */
export const setProjectReplica = (change: Partial<ProjectReplicaState>): void => replica.setState(change);

export const subscribeProjectReplica = (listener: () => void): (() => void) => replica.subscribe(() => listener());
