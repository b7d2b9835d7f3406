/*
 * Connects the tool port to the project open in the page: reads come from the working view and the
 * stores, changes go through the project's commit. State is looked up anew on each call, so the
 * port follows the user from one project to another. Transport answers all pass through the same
 * conversion to an agent snapshot.
 */
import { evaluateExportReadiness } from "@corvane/agent";
import {
  acceptedSessionState,
  adoptCommittedMutation,
  commitProjectMutation,
  currentProjectSession,
  getWorkingAppView,
  replayProjectMutation,
} from "@corvane/page/project/core";
import { noteAgentArms } from "@corvane/page/project/edit";
import {
  buildAgentProjectSnapshot,
  getWorkingGeneration,
  listProjectAssetReferences,
  listProjectClips,
  listTrackSources,
} from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { exportEngineState, transportStore } from "@corvane/playback/host";
import { pickDefined } from "@corvane/sound-catalog";
import { currentTransportResult, runAgentTransportCommand, toAgentTransportSnapshot } from "./agentTransport.ts";
import type { ProjectToolPort } from "./projectToolPort.ts";

/** The open project itself, as the store has it. */
export const defaultProjectToolPort: ProjectToolPort = {
  getSnapshot() {
    const snapshot = buildAgentProjectSnapshot(getWorkingAppView(), transportStore.getState());
    const session = currentProjectSession();
    // The session may belong to another project than the view. Description and tags are then left
    // undefined instead of being taken from the wrong one.
    const metadata = session?.projectId === snapshot.projectId ? acceptedSessionState(session)?.metadata : undefined;
    return { ...snapshot, description: metadata?.description, tags: metadata?.tags };
  },
  getWorkingGeneration: () => getWorkingGeneration(getWorkingAppView()),
  adoptCommittedMutation,

  async applyProjectOperations({ operations, expectedWorkingGeneration, clientOpId, ...rest }) {
    const { projectId } = sessionStore.getState();
    if (!projectId) throw new Error("No project selected");
    const { coalesceKey, originatingTool, originatingAction } = rest;
    // The caller's clientOpId becomes the request key, the same id by which replayProjectMutation
    // later looks for the receipt.
    const receipt = await commitProjectMutation({
      projectId,
      ops: operations,
      expectedWorkingGeneration,
      ...pickDefined({ requestKey: clientOpId, coalesceKey, originatingTool, originatingAction }),
    });
    // Runs after the commit has resolved, so a change that failed leaves no arms noted.
    noteAgentArms(projectId, operations);
    return receipt;
  },

  async replayProjectMutation(clientOpId) {
    const { projectId } = sessionStore.getState();
    // Without an open project the answer is null, which the agent run port takes to mean that the
    // change did not land.
    return projectId ? replayProjectMutation(projectId, clientOpId) : null;
  },

  listRegisteredAssets: listProjectAssetReferences,

  async getExportReadiness(query = {}) {
    // Awaited before the rest is read. The view and the engine state are then taken without a
    // pause between them, so they belong to the same moment.
    const assets = await listProjectAssetReferences();
    const view = getWorkingAppView();
    const { playbackReadiness, audioEngineHealth } = transportStore.getState();
    return evaluateExportReadiness({
      projectId: view.projectId,
      workingGeneration: getWorkingGeneration(view),
      query,
      ...exportEngineState(playbackReadiness, audioEngineHealth),
      clips: listProjectClips(view),
      tracks: listTrackSources(view),
      assets: assets.map(({ localState = "missing", ...asset }) => ({ ...asset, localState })),
    });
  },

  getTransportSnapshot: async () => toAgentTransportSnapshot(currentTransportResult()),
  executeTransportCommand: async (command) => toAgentTransportSnapshot(await runAgentTransportCommand(command)),
};
