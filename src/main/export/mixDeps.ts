import { isDeepStrictEqual } from "node:util";
import type { ExportEncoding, ExportRenderPlan, MediaExportRequest, ProjectState } from "@corvane/agent";
import type { WorkingGeneration } from "@corvane/project-ops";
import { type AssetCatalog, type AudioSidecarService, allocateOfflineRenderOutputPath } from "../audioSidecar/index.ts";
import type { BoundExport } from "./boundExport.ts";
import { createEncodedExportRenderer, renderPlanToPcmFile } from "./encodedMixRender.ts";
import { assertRavoEncodeBinaryUsable } from "./ravoEncodePath.ts";
import { runRavoEncode } from "./ravoEncodeRunner.ts";
import type { MixExportDeps } from "./renderedPlan.ts";
import { registerMixSample } from "./sampleRegistration.ts";

export interface ProjectStates {
  getProjectState(projectId: string): Promise<ProjectState | null>;
}

export interface MixSurroundings {
  repo: AssetCatalog & ProjectStates;
  audioHost: AudioSidecarService;
  userDataPath: string;
  encoderPath: string;
}

/**
 * The real store, audio host and encoder for one export, with the plans that came in its request. "exported" is the project as
 * they show it.
 */
export function createMixDeps(
  { projectId, mixPlan, stemPlans = [] }: MediaExportRequest,
  encoding: ExportEncoding,
  { repo, audioHost, userDataPath, encoderPath }: MixSurroundings,
  exported: ProjectState,
): MixExportDeps {
  const stemPlanById = new Map(stemPlans.map(({ trackId, plan }) => [trackId, plan]));
  return {
    isEngineReady: () => isEngineReady(audioHost),
    async getAuthoritativeWorkingGeneration(id) {
      const state = await readProjectState(repo, id);
      const { workingGeneration } = exported;
      // Somebody listens to a part of the song again and again meanwhile. No file sounds different for that.
      const hasSameSound =
        state.workingGeneration !== workingGeneration && isDeepStrictEqual(soundOf(state), soundOf(exported));
      return hasSameSound ? workingGeneration : state.workingGeneration;
    },
    buildMixPlan(bound) {
      if (!mixPlan) throw new Error("Mix export plan was not provided by the trusted renderer");
      return boundPlan(mixPlan, bound, "Mix");
    },
    buildStemPlan({ trackId }, bound) {
      const plan = stemPlanById.get(trackId);
      if (!plan) throw new Error(`Stem export plan missing for track ${trackId}`);
      return boundPlan(plan, bound, "Stem");
    },
    registerSampleAsset: (registration) =>
      registerMixSample(registration, { repo, userDataPath, projectId }, audioHost),
    unregisterSampleAsset: (assetId) => audioHost.releaseSampleAsset(assetId),
    renderer: createEncodedExportRenderer(encoding, {
      assertEncoderReady: () => assertRavoEncodeBinaryUsable(encoderPath),
      renderToPcmFile: (plan, signal) => renderPlanToPcmFile(audioHost, plan, signal),
      encode: (request, signal) => runRavoEncode({ ...request, binaryPath: encoderPath }, signal),
      allocateEncodedPath: (extension) =>
        allocateOfflineRenderOutputPath(userDataPath, { prefix: "export", extension }),
    }),
  };
}

/** Any answer will do. The question starts the host when it isn't running. */
export async function isEngineReady(
  audioHost: Pick<AudioSidecarService, "getVersion">,
): Promise<{ ready: boolean; detail?: string }> {
  try {
    await audioHost.getVersion();
    return { ready: true };
  } catch (error) {
    return { ready: false, detail: (error instanceof Error && error.message) || "Audio engine unavailable" };
  }
}

export async function getAuthoritativeWorkingGeneration(
  repo: ProjectStates,
  projectId: string,
): Promise<WorkingGeneration> {
  return (await readProjectState(repo, projectId)).workingGeneration;
}

async function readProjectState(repo: ProjectStates, projectId: string): Promise<ProjectState> {
  const state = await repo.getProjectState(projectId);
  if (!state) throw new Error("Project not found");
  return state;
}

/** All of the project but its loop and its editing grid. */
function soundOf({ workingSnapshot }: ProjectState) {
  const { revision: _, project, ...content } = workingSnapshot;
  const { revision, updatedAt, loopStart, loopEnd, loopEnabled, quantization, ...settings } = project;
  return [content, settings];
}

/** Only the page can make plans, and it may have made this one of another state of the project. */
function boundPlan(plan: ExportRenderPlan, bound: BoundExport, label: "Mix" | "Stem"): ExportRenderPlan {
  if (plan.projectId === bound.expectedProjectId && plan.workingGeneration === bound.expectedWorkingGeneration) {
    return plan;
  }
  throw new Error(`${label} export plan binding mismatch`);
}
