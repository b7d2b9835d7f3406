/*
 * Answers the page's questions about what the studio was opened with, and turns a waiting project
 * file into a new project. A file passes from the launch intent through the import to a catalogue
 * entry; failures come back as answers.
 */
import { type CatalogEntry, launchEdge, type ProjectFileImportFailure, registerPlainEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import { parseOwnerUserId } from "../projectBundles/ownerUserId.ts";
import { hasProjectFile, takeProjectFile, takeProjectUrls } from "./launchIntent.ts";

interface ProjectFileImport {
  filePath: string;
  userDataPath: string;
  ownerUserId: string | null;
}

interface LaunchChannelsOptions {
  requests: Pick<PageRequests, "handle">;
  assertTrustedSender: (request: PageRequest) => void;
  getUserDataPath: () => string;
  /** Makes a new project of a bundle. */
  importProjectFile: (file: ProjectFileImport) => Promise<CatalogEntry>;
  /** What the user is told when that failed. */
  importFailureOf: (error: unknown) => ProjectFileImportFailure;
}

/** Hands the page what the studio was opened with. */
export function registerLaunchIpc(options: LaunchChannelsOptions): void {
  const { requests, assertTrustedSender, getUserDataPath, importProjectFile, importFailureOf } = options;

  registerPlainEdge(
    requests,
    launchEdge,
    {
      getRequest: () => ({ projectUrls: takeProjectUrls() }),
      hasProjectFile,
      async takeProjectFile(_, input) {
        const filePath = takeProjectFile();
        // Nothing waits to be imported, which is no failure, so the input isn't even parsed.
        if (filePath === undefined) return { status: "none" };
        try {
          // Stands inside the try, so an owner that can't be parsed is reported like a failed
          // import.
          const file = { filePath, userDataPath: getUserDataPath(), ownerUserId: parseOwnerUserId(input) };
          // Without the await here, a rejected import would slip past the catch and reject the
          // page's request.
          return { status: "success", catalog: await importProjectFile(file) };
        } catch (error) {
          return importFailureOf(error);
        }
      },
    },
    { assertTrustedSender },
  );
}
