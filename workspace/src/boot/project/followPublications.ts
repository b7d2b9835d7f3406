/*
 * Hands the result of each resumed publication to the project store. It isn't bound to an open
 * project: the component that calls it does so in an effect without dependencies, and uses the
 * returned function as its cleanup.
 */
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { projectStore, resumePublicationOnUploads } from "@corvane/page/project/catalog";
import { getPublicationCoordinator } from "@corvane/page/project/sync";

/** Shows how publications end that have waited for their sounds. */
export function followPublications(): () => void {
  const publicationCoordinator = getPublicationCoordinator();
  // Without a coordinator there is nothing to follow, but the effect still gets a function to
  // call.
  if (!publicationCoordinator) return () => {};
  return resumePublicationOnUploads({
    publicationCoordinator,
    async onResult(result) {
      // A failure is logged here and doesn't reach the caller of onResult.
      try {
        await projectStore.getState().applyPublicationRecoveryResult(result);
      } catch (error) {
        const reason = errorMessageOf(error, "unknown error");
        pageLogger.warn("[ProjectResourceManager] Failed to apply publication recovery result", reason);
      }
    },
  });
}
