/*
 * Connects the page's wish to import a project bundle with the file dialog and the importer. A
 * request's input is reduced to an owner id, the user picks a file, and the outcome goes back with
 * a status: cancelled, success with the catalog, or what projectBundleImportFailure makes of an
 * error. Registering also starts the removal of what earlier imports left in the user data folder.
 */
import { type ProjectFileImportOutcome, projectBundleEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop, DesktopDialogs, PageRequest } from "@corvane/desktop";
import { PROJECT_BUNDLE_FILTER_NAME } from "../export/index.ts";
import { getLocalProjectRepository, getUserDataDirectory } from "../localProject/index.ts";
import { projectBundleImportFailure } from "./importError.ts";
import { importProjectBundleFile, removeLeftImports } from "./importProjectBundleFile.ts";
import { parseOwnerUserId } from "./ownerUserId.ts";

const PROJECT_BUNDLE_OPEN_EXTENSIONS = ["corbundle", "ravobundle", "zip"];

interface ProjectBundleImportChannelsOptions {
  desktop: Pick<Desktop, "dialogs" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
}

export function registerProjectBundleImportIpc({
  desktop: { dialogs, requests },
  assertTrustedSender,
}: ProjectBundleImportChannelsOptions): void {
  // Not awaited, so the channel is registered without waiting for the removal to end.
  void removeLeftImports(getUserDataDirectory());
  registerPlainEdge(
    requests,
    projectBundleEdge,
    { importWithChooser: (_, input) => importProjectBundleWithChooser(dialogs, parseOwnerUserId(input)) },
    { assertTrustedSender, refusals: { importWithChooser: projectBundleImportFailure(undefined) } },
  );
}

async function importProjectBundleWithChooser(
  dialogs: Pick<DesktopDialogs, "openFiles">,
  ownerUserId: string | null,
): Promise<{ status: "cancelled" } | ProjectFileImportOutcome> {
  try {
    // Inside the try, so that a dialog that fails also ends as an outcome and not as a rejection.
    const filePath = await chooseProjectBundleFile(dialogs);
    if (filePath === undefined) return { status: "cancelled" };
    // Asked for only after a file is chosen; a cancelled dialog doesn't touch the repository.
    const [userDataPath, repo] = [getUserDataDirectory(), getLocalProjectRepository()];
    const catalog = await importProjectBundleFile({ filePath, userDataPath, repo, ownerUserId });
    return { status: "success", catalog };
  } catch (error) {
    console.error("[project-bundle-import]", error);
    return projectBundleImportFailure(error);
  }
}

async function chooseProjectBundleFile(dialogs: Pick<DesktopDialogs, "openFiles">): Promise<string | undefined> {
  const [filePath] = await dialogs.openFiles({
    title: "Import project bundle",
    button: "Import",
    filters: [{ name: PROJECT_BUNDLE_FILTER_NAME, extensions: PROJECT_BUNDLE_OPEN_EXTENSIONS }],
    kind: "file",
  });
  // Undefined when the dialog gives an empty list, which the caller takes as cancelled.
  return filePath;
}
