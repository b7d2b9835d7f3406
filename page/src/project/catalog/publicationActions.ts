/*
 * Starts, cancels and recovers publications through the coordinator and carries what they report
 * into the project list. A result passes through applyResult, which updates the list row, and then
 * to followPublication; where no result tells how things stand, showStored rebuilds the row from
 * the catalog. The in-flight map and the list live in the shared project state, so the lifecycle
 * before the change has to be read before the row is replaced. The blocked-fix actions either
 * navigate at once or leave a pending target that is consumed once the project is ready.
 */
import type { CatalogEntry } from "@corvane/agent";
import { errorMessageOf } from "../../log/logText.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { initializationStore } from "../../session/initializationSlice.ts";
import { getCatalogProject } from "../core/catalog/catalogClient.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import {
  hasLocalProjectBridge,
  lacksLocalProjectBridge,
  requireLocalProjectBridge,
} from "../core/store/localProjectBridge.ts";
import { applyPublicationResultToProject } from "../sync/publication/appliedPublicationResult.ts";
import { isInterruption } from "../sync/publication/publicationCoordinator.ts";
import { navigateToPublicationFix, publicationFixLink } from "../sync/publication/publicationFix.ts";
import type { PublishableProject } from "../sync/publication/publicationGuidance.ts";
import type { PublicationResult } from "../sync/publication/publicationResult.ts";
import { followPublication } from "./followPublication.ts";
import { toProjectItem } from "./newProjects.ts";
import { findProject, isOpenProject, replaceProjectItem } from "./projectList.ts";
import type { ProjectAccess, ProjectState } from "./projectState.ts";
import { requirePublicationCoordinator, setPublicationInFlight } from "./publicationsInFlight.ts";
import { trackPublicationCancelled, trackPublicationOutcome, trackPublicationStarted } from "./publicationTelemetry.ts";

type PublicationActions = Pick<
  ProjectState,
  | "publishProject"
  | "cancelProjectPublication"
  | "applyPublicationRecoveryResult"
  | "applyBootPublicationRecoveryResults"
  | "requestPublicationBlockedFix"
  | "consumePendingPublicationBlockedFix"
>;

/** Publishing a project, as the project list and the open project follow it. */
export function publicationActions(access: ProjectAccess): PublicationActions {
  const { get, set } = access;
  // Reads the list at the moment of the call, so a value taken after applyResult or showStored
  // would already be the new lifecycle. A project missing from the list gives null.
  const lifecycleOf = (projectId: string) => findProject(get(), projectId)?.lifecycle ?? null;

  /** Shows where a publication has come to. */
  async function applyResult(result: PublicationResult): Promise<CatalogEntry | null> {
    const { projectId } = result;
    // A result that carries a cutover brings its own catalog entry, which spares the read;
    // otherwise the catalog is asked, and the entry can be null.
    const entry = cutoverOf(result)?.catalog ?? (await getCatalogProject(projectId));
    const item = findProject(get(), projectId);
    // What is being published has a line of the catalog.
    if (item) replaceProjectItem(access, applyPublicationResultToProject(item as PublishableProject, result, entry));
    if ("localCopy" in result && result.localCopy) {
      // The copy is adopted as a project of its own, next to the row replaced above, so both
      // versions stay reachable and the notice can name the one this device had.
      const copy = get().adoptImportedProject(result.localCopy);
      const message = `Another device has published another version of "${entry?.name}", which is shown from now on. What this device had is in "${copy.name}".`;
      postHistoryNotice({ type: "warn", message });
    }
    return entry;
  }

  /** Shows the project as it is in the catalog, where no answer says how its publication stands. */
  function showStored(projectId: string, entry: CatalogEntry | null): void {
    const item = findProject(get(), projectId);
    if (!item) return;
    // Takes the old error and asset issues out of the row, since the spread below would otherwise
    // carry them into a state they no longer describe.
    const { publicationError: _, publicationAssetIssues: __, ...rest } = item;
    // Catalog values win over those of the row, while fields that only the row has are kept.
    // Without an entry the rest of the row stays and its lifecycle becomes "local_only".
    const listed = entry ? { ...rest, ...toProjectItem(entry) } : rest;
    replaceProjectItem(access, { ...listed, lifecycle: entry?.lifecycle ?? "local_only" });
  }

  // Does for a publication that ended without a call from here what publishProject does after its
  // own: telemetry, list row, in-flight flag, follow-up. The earlier lifecycle is taken first
  // because applyResult overwrites it.
  async function applyRecovery(result: PublicationResult): Promise<void> {
    if (lacksLocalProjectBridge()) return;
    const { projectId } = result;
    const previousLifecycle = lifecycleOf(projectId);
    trackPublicationOutcome(result);
    const entry = await applyResult(result);
    // The flag goes down before the follow-up is awaited, so the project doesn't count as being
    // published while that runs.
    setPublicationInFlight(access, projectId, false);
    await followPublication(result, previousLifecycle, entry);
  }

  return {
    async publishProject(projectId) {
      if (lacksLocalProjectBridge()) return null;
      const coordinator = requirePublicationCoordinator();
      // Set before the first await, so the project counts as in flight while the catalog is still
      // being read.
      setPublicationInFlight(access, projectId, true);
      const previousLifecycle = lifecycleOf(projectId);
      try {
        // With no catalog entry the request goes out with an undefined name and a null
        // description.
        const { name, description = null } = (await getCatalogProject(projectId)) ?? {};
        const request = { projectId, name, description, finalizeWhenReady: true };
        const result = await coordinator.startOrResumePublication(request);
        trackPublicationStarted(result, previousLifecycle);
        trackPublicationOutcome(result);
        // The argument is awaited first, so the list already shows the result when
        // followPublication starts.
        await followPublication(result, previousLifecycle, await applyResult(result));
        return result;
      } catch (error) {
        pageLogger.error("[ProjectSlice] publishProject failed:", error);
        // It goes on by itself. Until then, the user can see and cancel it.
        if (isInterruption(error)) showStored(projectId, await getCatalogProject(projectId));
        // Thrown on after logging, so the caller learns of the failure; the finally block still
        // takes the in-flight flag down.
        throw error;
      } finally {
        setPublicationInFlight(access, projectId, false);
      }
    },

    async cancelProjectPublication(projectId) {
      if (lacksLocalProjectBridge()) return null;
      const coordinator = requirePublicationCoordinator();
      const previousLifecycle = lifecycleOf(projectId);
      try {
        const result = await coordinator.cancelActivePublication({ projectId });
        const entry = await getCatalogProject(projectId);
        trackPublicationCancelled(result, previousLifecycle);
        // A cancel result isn't a publication result and can't go through applyResult, so the row
        // is rebuilt from the catalog entry read after the cancellation.
        showStored(projectId, entry);
        setPublicationInFlight(access, projectId, false);
        return result;
      } catch (error) {
        pageLogger.error("[ProjectSlice] cancelProjectPublication failed:", error);
        throw error;
      }
    },

    applyPublicationRecoveryResult: applyRecovery,

    async applyBootPublicationRecoveryResults(entries) {
      for (const { resume } of entries) {
        // Entries without a resume result have nothing to apply. The others are applied one after
        // another, and a failure is only logged, so it doesn't keep the later ones from being
        // applied.
        if (!resume) continue;
        try {
          await applyRecovery(resume);
        } catch (error) {
          const reason = errorMessageOf(error, "unknown error");
          pageLogger.warn("[ProjectSlice] Failed to apply boot publication recovery result", reason);
        }
      }
    },

    async requestPublicationBlockedFix(projectId) {
      const item = findProject(get(), projectId);
      // Goes on only for the open project, while its row says "publish_blocked" and a local bridge
      // can be asked for its state.
      if (item?.lifecycle !== "publish_blocked" || !isOpenProject(projectId) || !hasLocalProjectBridge()) return;
      // A failed read counts as no state: the link is then worked out without a snapshot instead
      // of the request failing.
      const state = await requireLocalProjectBridge()
        .getProjectState(projectId)
        .catch(() => null);
      const { publicationError, publicationAssetIssues: assetIssues } = item;
      const link = publicationFixLink({ publicationError, assetIssues, snapshot: state?.workingSnapshot });
      // Checked again because the user may have opened another project while the state was being
      // read.
      if (!link || !isOpenProject(projectId)) return;
      const { target } = link;
      if (initializationStore.getState().bootstrapStatus === "ready") navigateToPublicationFix(target);
      else set({ pendingPublicationBlockedFix: { projectId, target } });
    },

    consumePendingPublicationBlockedFix(projectId) {
      const { pendingPublicationBlockedFix: pending } = get();
      // A target kept for another project stays where it is; with nothing pending there is nothing
      // to do.
      if (pending?.projectId !== projectId) return;
      navigateToPublicationFix(pending.target);
      // Cleared after use, so a later call for the same project doesn't navigate again.
      set({ pendingPublicationBlockedFix: null });
    },
  };
}

const cutoverOf = (result: PublicationResult) => ("localCutover" in result ? result.localCutover : undefined);
