/*
 * Makes an empty project: settles its id, creates its folders on disk, then has the project stored
 * under a name that fits. The snapshot is built in a callback because its name is known only once
 * storing has settled it. A new project starts at revision 0 with no tracks or clips.
 */
import type { CreatedLocalProject } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { ensureProjectSubdirectories, resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import type { LocalProjectStore } from "../store.ts";
import { generateLocalProjectId, storeNewLocalProject } from "./newLocalProject.ts";

interface CreateLocalProjectInput {
  readonly name?: string;
  readonly description?: string | null;
  readonly projectId?: string;
  readonly ownerUserId?: string;
}

export function createLocalProject(store: LocalProjectStore, input: CreateLocalProjectInput = {}): CreatedLocalProject {
  // One reading of the clock serves both the stored record and the snapshot's `updatedAt`, so the
  // two agree.
  const now = Date.now();
  const projectId = generateLocalProjectId(input.projectId);
  const description = input.description ?? null;
  // Done before anything is stored: if the folders can't be made, this throws and no project is
  // recorded.
  ensureProjectSubdirectories(resolveProjectRoot(store.projectsBaseDir, projectId));
  return storeNewLocalProject(store, {
    projectId,
    requestedName: input.name,
    buildSnapshot: (name) => buildInitialLocalProjectSnapshot({ projectId, name, description, now }),
    description,
    ownerUserId: input.ownerUserId ?? null,
    assets: [],
    now,
  });
}

interface InitialProject {
  readonly projectId: string;
  readonly name: string;
  readonly description: string | null;
  readonly now: number;
}

/**
 * A null description is left out of the result altogether, while an empty string is kept.
 */
export function buildInitialLocalProjectSnapshot(project: InitialProject): EngineProjectSnapshot {
  const { projectId, name, description, now } = project;
  return {
    projectId,
    revision: 0,
    project: {
      id: projectId,
      name,
      revision: 0,
      ...(description !== null && { description }),
      tempo: 120,
      key: "Any",
      scale: "Any",
      timeSignature: "4/4",
      loopStart: 0,
      loopEnd: 16,
      loopEnabled: false,
      masterVolumeDb: 0,
      quantization: 1,
      updatedAt: new Date(now).toISOString(),
    },
    tracks: [],
    clips: [],
  };
}
