/*
 * Connects the requests of pages to the file browser's service, imports, previews and search.
 * Registration builds these parts once. Each request then gets handlers made for the page that
 * sent it, since search and the folder dialog depend on that page. Known failures go back as
 * answers, while others are logged and replaced by a general error.
 */
import { type EdgeHandlers, type EdgeResult, fileBrowserEdge, registerEdge, serveEdge } from "@corvane/agent";
import type { Desktop, DesktopApp, DesktopPage, PageRequest } from "@corvane/desktop";
import { getLocalProjectRepository } from "../localProject/index.ts";
import { fileBrowserFailureOf } from "./fileBrowserError.ts";
import { FileBrowserService } from "./fileBrowserService.ts";
import { appFileBrowserImports, type FileBrowserImports } from "./imports.ts";
import { appFileBrowserPreviews, type FileBrowserPreviews } from "./previews.ts";
import { createDefaultFileBrowserRootsStore } from "./rootsStore.ts";
import { createFileBrowserSearchRunner, type FileBrowserSearchRunner } from "./searchRunner.ts";
import { suggestionLocationsOf } from "./suggestions.ts";

let service: FileBrowserService | null = null;

export function getFileBrowserService(app: Pick<DesktopApp, "path">): FileBrowserService {
  // The first call decides which app the service uses, and later calls get the same service
  // whatever they pass. The locations are given as a function, so the folders are looked up when
  // the service asks for them.
  service ??= new FileBrowserService({
    store: createDefaultFileBrowserRootsStore(),
    suggestionLocations: () => suggestionLocationsOf(app),
  });
  return service;
}

interface FileBrowserChannelsOptions {
  desktop: Pick<Desktop, "app" | "dialogs" | "requests" | "windows">;
  assertTrustedSender: (request: PageRequest) => void;
  browser?: FileBrowserService;
}

export function registerFileBrowserIpc({
  desktop,
  assertTrustedSender,
  browser = getFileBrowserService(desktop.app),
}: FileBrowserChannelsOptions): void {
  // Bound because it is handed on as a bare function and would otherwise lose its service.
  const resolveBrowserFile = browser.resolveFilePath.bind(browser);
  // Must outlive a single request: the search runner remembers the running search of each page,
  // and a new runner for each request could not end the former search.
  const parts: FileBrowserParts = {
    browser,
    imports: appFileBrowserImports(resolveBrowserFile, getLocalProjectRepository),
    previews: appFileBrowserPreviews(resolveBrowserFile),
    search: createFileBrowserSearchRunner((query, signal) => browser.search(query, signal)),
  };
  registerEdge<PageRequest>(
    desktop.requests,
    fileBrowserEdge,
    (channel, args, { sender }) => serveFileBrowser(createFileBrowserHandlers(parts, desktop, sender!), channel, args),
    assertTrustedSender,
  );
}

interface FileBrowserParts {
  browser: FileBrowserService;
  imports: FileBrowserImports;
  previews: FileBrowserPreviews;
  search: FileBrowserSearchRunner;
}

function createFileBrowserHandlers(
  { browser, imports, previews, search }: FileBrowserParts,
  desktop: Pick<Desktop, "dialogs" | "windows">,
  page: DesktopPage,
): EdgeHandlers<typeof fileBrowserEdge> {
  return {
    listRoots: () => browser.listRoots(),
    addRoot: () => browser.addRoot(() => pickFolderFor(page, desktop)),
    removeRoot: async (rootId) => ({ removed: await browser.removeRoot(rootId) }),
    listDir: (rootId, relPath) => browser.listDir(rootId, relPath),
    search: (query, requestId) => search(page, query, requestId),
    listSuggestions: () => browser.listSuggestions(),
    addSuggestion: (suggestionId) => browser.addSuggestion(suggestionId),
    areTooLarge: imports.areTooLarge,
    importAudio: imports.importAudio,
    readMidi: imports.readMidi,
    previewLoad: previews.previewLoad,
  };
}

async function pickFolderFor(
  page: DesktopPage,
  desktop: Pick<Desktop, "dialogs" | "windows">,
): Promise<string | undefined> {
  // Compares the page object itself. If no window holds it, the dialog is asked for without one.
  const window = desktop.windows().find((each) => each.page === page);
  // An empty answer leaves the folder undefined, which is how the service learns that none was
  // picked.
  const [folder] = await desktop.dialogs.openFiles(
    { title: "Add folder", button: "Add Folder", kind: "folder" },
    window,
  );
  return folder;
}

/** The page learns of the failures that it knows. What else went wrong is for the log. */
async function serveFileBrowser(
  handlers: EdgeHandlers<typeof fileBrowserEdge>,
  channel: string,
  args: readonly unknown[],
): Promise<EdgeResult> {
  try {
    const serve = serveEdge(fileBrowserEdge, handlers, { deepChecks: false, failureOf: fileBrowserFailureOf });
    // Awaited here so that a rejection lands in the catch below and not with the caller.
    return await serve(channel, args);
  } catch (error) {
    console.error(`[file-browser:${channel}]`, error);
    // Carries neither the cause nor its message, so paths and other details stay out of the
    // answer.
    throw new Error("File browser request failed");
  }
}
