import { getAppView, subscribeAppViewChanges } from "@corvane/page/appState";
import type { PlatformAdapter } from "@corvane/page/session";
import { onExportCommitting } from "./mediaExportClient.ts";

/** A long song takes minutes, and only then would the user hear that an edit has kept its file from being written. */
export async function tellOfChanges<Outcome>(
  notify: PlatformAdapter["notify"],
  running: Promise<Outcome>,
): Promise<Outcome> {
  let stopWatching = () => {};
  const stopListening = onExportCommitting(({ projectId }) => {
    // Another export may follow, as of a single track.
    stopListening();
    const { projectName } = getAppView();
    const readGeneration = () => getAppView().workingGenerationByProject.get(projectId);
    const exported = readGeneration();
    stopWatching = subscribeAppViewChanges(() => {
      const current = readGeneration();
      // Of a project that has been left, the page knows none. Its export goes on.
      if (exported === undefined || current === undefined || current === exported) return;
      stopWatching();
      notify("warn", `“${projectName}” was changed during its export, so no file will be written.`);
    });
  });
  try {
    return await running;
  } finally {
    stopListening();
    stopWatching();
  }
}
