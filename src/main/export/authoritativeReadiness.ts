import { join } from "node:path";
import {
  type ExportKind,
  type ExportReadiness,
  evaluateExportReadiness,
  listExportableStemTrackIds,
  type MediaExportFailureCode,
  type MediaExportRequest,
  type ProjectState,
} from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { type ListedAssets, listReviewedAssets } from "../audioSidecar/index.ts";
import { PROJECTS_DIR_NAME } from "../localProject/assetFiles/assetPaths.ts";
import type { ExportFailure } from "./exportResults.ts";
import { kindForAction } from "./mediaExportInput.ts";
import type { ProjectStates } from "./mixDeps.ts";

/** "wav" stands for all sound, whatever its encoding. */
const FORMAT_HINTS: Readonly<Record<ExportKind, string>> = {
  midi: "midi",
  mix: "wav",
  stems: "wav",
  project_bundle: "project_bundle",
};

interface ReadinessSource {
  repo: ProjectStates & ListedAssets;
  userDataPath: string;
  /** Asked for sound only. */
  isEngineReady(): Promise<{ ready: boolean; detail?: string }>;
}

/** Whether the stored project can be exported. What the page found counts for nothing here. */
export async function assessAuthoritativeReadiness(
  request: MediaExportRequest,
  { repo, userDataPath, isEngineReady }: ReadinessSource,
): Promise<{ state: ProjectState; readiness: ExportReadiness } | ExportFailure> {
  const { projectId, workingGeneration, action } = request;
  const kind = kindForAction(action);
  const fail = (message: string, code: MediaExportFailureCode = "readiness_blocked", missingAssetIds?: string[]) =>
    ({ status: "failure", kind, code, message, ...(missingAssetIds && { missingAssetIds }) }) as const;

  const state = await repo.getProjectState(projectId);
  if (!state) return fail("Project snapshot is unavailable");
  if (state.workingGeneration !== workingGeneration) return fail("The project revision changed before export");

  const engine = kind === "mix" || kind === "stems" ? await isEngineReady() : { ready: true };
  const readiness = evaluateExportReadiness({
    projectId,
    workingGeneration,
    query: { kind, formatHint: FORMAT_HINTS[kind] },
    engineReady: engine.ready,
    engineDetail: engine.detail,
    ...exportedContent(request, state.workingSnapshot),
    assets: await listReviewedAssets(repo, join(userDataPath, PROJECTS_DIR_NAME), projectId),
  });
  if (readiness.ready) return { state, readiness };

  const { blockers, missingAssetIds } = readiness;
  const message = blockers[0]?.message ?? "Export is not ready";
  if (missingAssetIds.length === 0) return fail(message);
  return fail(message, kind === "midi" ? "readiness_blocked" : "asset_failed", missingAssetIds);
}

/** A track that isn't exported blocks nothing. Of a clip's sound only the presence counts. */
function exportedContent({ action, bounce }: MediaExportRequest, { tracks, clips }: EngineProjectSnapshot) {
  const reduced = clips.map(({ id, trackId, ravoscript, asset }) => ({
    id,
    trackId,
    ravoscript,
    assetId: asset?.assetId,
  }));
  let trackIds = tracks.map(({ id }) => id);
  if (action === "export_stems") trackIds = listExportableStemTrackIds({ tracks, clips: reduced });
  else if (bounce) trackIds = [bounce.trackId.trim()];
  else return { tracks, clips: reduced };
  const exported = new Set(trackIds);
  return {
    // Who bounces a muted track asks for its sound.
    tracks: tracks.filter(({ id }) => exported.has(id)).map((track) => ({ ...track, muted: false })),
    clips: reduced.filter(({ trackId }) => exported.has(trackId)),
  };
}
