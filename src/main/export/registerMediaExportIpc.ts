/*
 * Connects the page's export channels to a single coordinator. The two channels that run and
 * cancel exports check the sender themselves and turn a refusal into an ordinary answer, so the
 * page gets a result and not a thrown error. Opening a folder has no such check of its own and
 * relies on the one handed to the edge.
 */
import { mediaExportEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop, DesktopWindow, PageRequest } from "@corvane/desktop";
import { getAudioSidecarService } from "../audioSidecar/index.ts";
import { getLocalProjectRepository, getUserDataDirectory } from "../localProject/index.ts";
import { behindLinks, createDialogDestinationChooser } from "./destinationChooser.ts";
import { openExportFolder } from "./exportedFolders.ts";
import { exportFailed, MediaExportCoordinator } from "./mediaExportCoordinator.ts";
import { resolveRavoEncodePathForApp } from "./ravoEncodePath.ts";
import type { ExportProjectBundleWithChooser } from "./runExport.ts";

interface MediaExportChannelsOptions {
  desktop: Pick<Desktop, "requests" | "dialogs" | "app" | "system">;
  getMainWindow: () => DesktopWindow | null;
  assertTrustedSender: (request: PageRequest) => void;
  /**
   * When this is left out, runExport throws for a bundle request.
   */
  exportProjectBundleWithChooser?: ExportProjectBundleWithChooser;
}

export function registerMediaExportIpc({
  desktop: { requests, dialogs, app, system },
  getMainWindow,
  assertTrustedSender,
  exportProjectBundleWithChooser,
}: MediaExportChannelsOptions): void {
  const coordinator = new MediaExportCoordinator({
    getMainWindow,
    chooser: createDialogDestinationChooser(behindLinks(dialogs), app.path("documents")),
    // A function, so that the repository, the audio host and the paths are looked up when the
    // coordinator asks for them and not already at registration.
    getSurroundings: () => ({
      repo: getLocalProjectRepository(),
      audioHost: getAudioSidecarService(),
      userDataPath: getUserDataDirectory(),
      encoderPath: resolveRavoEncodePathForApp(app),
      exportProjectBundleWithChooser,
    }),
  });
  // Hands the error back and doesn't throw it, because each channel has its own form of failure to
  // put it in.
  const refused = (request: PageRequest) => {
    try {
      assertTrustedSender(request);
      return undefined;
    } catch (error) {
      return error as Error;
    }
  };
  registerPlainEdge(
    requests,
    mediaExportEdge,
    {
      runWithChooser(request, input) {
        const refusal = refused(request);
        return refusal ? exportFailed(input, refusal) : coordinator.runWithChooser(request.sender, input);
      },
      cancel(request, input) {
        const refusal = refused(request);
        return refusal ? { ok: false, error: refusal.message } : coordinator.cancel(input);
      },
      // The page names an export by its id and never sends a path to open.
      openFolder: (_, exportId) => openExportFolder(exportId, system),
    },
    // A stranger is answered too, with a failure of the export that it asked for.
    { assertTrustedSender, openToAll: ["runWithChooser", "cancel"] },
  );
}
