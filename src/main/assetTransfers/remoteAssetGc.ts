/*
 * Runs one pass of remote collection over the projects that the repository lists, one after
 * another. For each project it asks the service to schedule, writes the answered deadlines into
 * the local store, and only then asks it to collect and notes that result too. The skip state
 * belongs to the caller and has to be handed in again on the next pass, since it remembers which
 * projects were answered with 404 under the present token. A failure in one project leaves the
 * others to go on, except that a refused sign-in ends the pass.
 */
import { errorMessage } from "@corvane/sound-catalog";
import {
  type AssetApiClient,
  AssetApiError,
  type RemoteAssetGcCollection,
  type RemoteAssetGcSchedule,
} from "../assets/index.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";

type RemoteGcRepository = Pick<
  SqliteLocalProjectRepository,
  | "listProjectAssets"
  | "listProjectIdsForRemoteAssetGc"
  | "updateProjectAssetRemoteGcAfter"
  | "updateProjectAssetRemoteState"
>;

/** What the present sign-in needn't be asked again. */
interface RemoteAssetGcSkipState {
  authToken: string | null;
  readonly projectIdsNotInCloud: Set<string>;
}

export const createRemoteAssetGcSkipState = (): RemoteAssetGcSkipState => ({
  authToken: null,
  projectIdsNotInCloud: new Set(),
});

/** Has the hosted service collect what it doesn't need any more, and notes what it says. */
export async function syncRemoteAssetGc(
  repo: RemoteGcRepository,
  apiClient: AssetApiClient,
  skipState: RemoteAssetGcSkipState,
): Promise<void> {
  const authToken = apiClient.getAuthToken();
  if (!authToken) return;
  // A project that one account can't find may exist for another, so a changed token empties the
  // set. The same token keeps it, and those projects cost no request.
  if (authToken !== skipState.authToken) {
    skipState.authToken = authToken;
    skipState.projectIdsNotInCloud.clear();
  }
  for (const projectId of repo.listProjectIdsForRemoteAssetGc()) {
    if (skipState.projectIdsNotInCloud.has(projectId)) continue;
    try {
      // Another device may have put a sound in and taken it out again before this one saw it.
      const knownIds = new Set((await repo.listProjectAssets(projectId)).map(({ assetId }) => assetId));
      const isKnown = ({ assetId }: { readonly assetId: string }) => knownIds.has(assetId);
      // The known ids were read before this request, so a sound that is added while it runs is
      // left out of this pass.
      const { scheduled, unscheduled } = await apiClient.scheduleProjectAssetGc(projectId);
      applyRemoteAssetGcScheduleResult(repo, projectId, {
        scheduled: scheduled.filter(isKnown),
        unscheduled: unscheduled.filter(isKnown),
      });
      const { collected, skippedReferenced } = await apiClient.collectProjectAssetGc(projectId);
      applyRemoteAssetGcCollectResult(repo, projectId, {
        collected: collected.filter(isKnown),
        skippedReferenced: skippedReferenced.filter(isKnown),
      });
    } catch (error) {
      const status = error instanceof AssetApiError ? error.status : 0;
      const message = errorMessage(error);
      // This leaves the whole pass, as the next project would be asked for with the same token.
      // The message counts too: a client without a token throws a plain error, whose status is 0
      // here.
      if (status === 401 || status === 403 || message.includes("auth_required")) return;
      if (status === 404) {
        skipState.projectIdsNotInCloud.add(projectId);
        console.info(`[asset-gc] Project ${projectId} not found in cloud; skipping remote GC until auth changes`);
      } else {
        console.error(`[asset-gc] Remote GC sync failed for project ${projectId}:`, message);
      }
    }
  }
}

function applyRemoteAssetGcScheduleResult(
  repo: RemoteGcRepository,
  projectId: string,
  { scheduled, unscheduled }: RemoteAssetGcSchedule,
): void {
  for (const { assetId, gcAfter } of scheduled) {
    repo.updateProjectAssetRemoteGcAfter(projectId, assetId, Date.parse(gcAfter));
  }
  for (const { assetId } of unscheduled) repo.updateProjectAssetRemoteGcAfter(projectId, assetId, null);
}

function applyRemoteAssetGcCollectResult(
  repo: RemoteGcRepository,
  projectId: string,
  { collected, skippedReferenced }: RemoteAssetGcCollection,
): void {
  for (const { assetId } of collected) {
    repo.updateProjectAssetRemoteState(projectId, assetId, "deleted");
    repo.updateProjectAssetRemoteGcAfter(projectId, assetId, null);
  }
  // Something still refers to these, so only the deadline goes and the noted remote state stays.
  for (const { assetId } of skippedReferenced) repo.updateProjectAssetRemoteGcAfter(projectId, assetId, null);
}
