// What the application state needs of rooms that stand above it. The root store's composition fills these.

import type { LoopRange } from "@corvane/project-ops";
import type { CatalogState } from "../session/catalogSlice.ts";
import type { InitializationState } from "../session/initializationSlice.ts";
import type { SessionState } from "../session/sessionSlice.ts";
import type { RootStore } from "../store/sliceStore.ts";
import { defineStorePort } from "../store/storePort.ts";
import type { CompositionState } from "./compositionSlice.ts";
import type { ProjectListState } from "./projectList.ts";
import type { SelectionState } from "./selectionSlice.ts";

/** The slices of the root store that are read here, and in every app view. */
export type AppState = SessionState &
  InitializationState &
  CatalogState &
  SelectionState &
  CompositionState &
  ProjectListState;

export const appStorePort = defineStorePort<RootStore<AppState>>("appStore", "page/agentStore");

/** What a project settles of the transport. */
export interface ProjectTransport extends LoopRange {
  readonly tempo: number;
  readonly isLooping: boolean;
  readonly masterVolumeDb: number;
}

/** What the user's settings settle of it. */
export interface TransportSettings {
  readonly monitorEnabled: boolean;
  readonly countInEnabled: boolean;
  readonly metronomeEnabled: boolean;
  readonly returnPlayheadOnStop: boolean;
}

interface TransportPort {
  read(): ProjectTransport;
  apply(change: Partial<ProjectTransport & TransportSettings>): void;
}

export const transportPort = defineStorePort<TransportPort>("transport", "page/agentStore");

/** What people call a preset, by its id. */
export const soundNamePort = defineStorePort<(presetId: string) => string>("soundName", "page/agentStore");

interface ArrangementLayoutPort {
  rememberSelectedTrack(projectId: string, trackId: string | null): void;
  /** Forgets the layout of all tracks but these. */
  pruneTracks(projectId: string, trackIds: readonly string[]): void;
}

export const arrangementLayoutPort = defineStorePort<ArrangementLayoutPort>("arrangementLayout", "page/agentStore");
