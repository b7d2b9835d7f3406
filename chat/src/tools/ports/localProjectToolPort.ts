import type { ExportReadiness } from "@corvane/agent";
import {
  adoptCommittedMutation,
  commitProjectMutation,
  getWorkingAppView,
  replayProjectMutation,
} from "@corvane/page/project/core";
import {
  buildAgentProjectSnapshot,
  getWorkingGeneration,
  listProjectAssetReferences,
  listProjectClips,
  listTrackSources,
  type ProjectAssetReferences,
  type TrackSource,
} from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { createCurrentValue } from "@corvane/page/store";
import { type TransportFields, transportStore } from "@corvane/playback/host";
import type { ClipRecord, WorkingGeneration } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { currentTransportResult, runAgentTransportCommand, toAgentTransportSnapshot } from "./agentTransport.ts";
import type { ExportReadinessQuery, ProjectToolPort } from "./projectToolPort.ts";

export interface ExportReadinessInput {
  readonly projectId: string;
  readonly workingGeneration: WorkingGeneration;
  readonly query: ExportReadinessQuery;
  readonly engineReady: boolean;
  readonly engineDetail?: string;
  readonly clips: readonly ClipRecord[];
  readonly tracks: readonly TrackSource[];
  readonly catalogById: Readonly<Record<string, ProjectAssetReferences>>;
}

/** The rules by which a project can be exported. */
export const exportReadinessRules = createCurrentValue<(input: ExportReadinessInput) => ExportReadiness>();

/** The open project itself, as the store has it. */
export const defaultProjectToolPort: ProjectToolPort = {
  getSnapshot: () => buildAgentProjectSnapshot(getWorkingAppView(), transportStore.getState()),
  getWorkingGeneration: () => getWorkingGeneration(getWorkingAppView()),
  adoptCommittedMutation,

  async applyProjectOperations({ operations, expectedWorkingGeneration, clientOpId, ...rest }) {
    const { projectId } = sessionStore.getState();
    if (!projectId) throw new Error("No project selected");
    const { coalesceKey, originatingTool, originatingAction } = rest;
    return commitProjectMutation({
      projectId,
      ops: operations,
      expectedWorkingGeneration,
      ...pickDefined({ requestKey: clientOpId, coalesceKey, originatingTool, originatingAction }),
    });
  },

  async replayProjectMutation(clientOpId) {
    const { projectId } = sessionStore.getState();
    return projectId ? replayProjectMutation(projectId, clientOpId) : null;
  },

  listRegisteredAssets: listProjectAssetReferences,

  async getExportReadiness(query = {}) {
    const evaluate = exportReadinessRules.current();
    if (!evaluate) throw new Error("Export readiness is not available yet.");
    const assets = await listProjectAssetReferences();
    const view = getWorkingAppView();
    return evaluate({
      projectId: view.projectId,
      workingGeneration: getWorkingGeneration(view),
      query,
      ...engineStateOf(transportStore.getState()),
      clips: listProjectClips(view),
      tracks: listTrackSources(view),
      catalogById: Object.fromEntries(assets.map((asset) => [asset.assetId, asset])),
    });
  },

  getTransportSnapshot: async () => toAgentTransportSnapshot(currentTransportResult()),
  executeTransportCommand: async (command) => toAgentTransportSnapshot(await runAgentTransportCommand(command)),
};

function engineStateOf({
  playbackReadiness,
  audioEngineHealth: health,
}: Partial<Pick<TransportFields, "playbackReadiness" | "audioEngineHealth">>): Pick<
  ExportReadinessInput,
  "engineReady" | "engineDetail"
> {
  const isHealthy = !health || health.tone === "ok" || health.tone === "idle";
  const detail = playbackReadiness && `playbackReadiness=${playbackReadiness}`;
  return {
    engineReady: playbackReadiness === "ready" && isHealthy,
    ...pickDefined({ engineDetail: health ? `${health.title}: ${health.detail}` : detail }),
  };
}
