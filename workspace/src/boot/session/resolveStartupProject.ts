import type { CatalogEntry, LastOpenProjectRecord, StoredProjectView } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { readLastOpenProject } from "./lastOpenProject.ts";
import { REOPEN_FAILED, type TakenProjectFile, takeLaunchProjectFile } from "./launchProjectFile.ts";
import { projectIdFromLaunchUrl } from "./launchUrl.ts";
import { decideProjectOpen, linkFailure, lookupProjectForOpen, type ProjectOpenDecision } from "./lookupProject.ts";

export interface ProjectToOpen {
  readonly kind: "project";
  readonly projectId: string;
  readonly projectName: string;
  /** The panels as they were. */
  readonly view: StoredProjectView | null;
  /** Of a project that has just been imported, and isn't in the list yet. */
  readonly catalog: CatalogEntry | null;
}

interface HomeScreen {
  readonly kind: "home";
  readonly notice: string | null;
  /** Whether the next start may begin here too. */
  readonly rememberHome: boolean;
  /** The project that was open last will never open again. */
  readonly forgetSaved: boolean;
}

export type StartupResolution = ProjectToOpen | HomeScreen;

export interface StartupSources {
  readLaunchUrls(): Promise<readonly string[]>;
  hasProjectFile(): Promise<boolean>;
  takeProjectFile(userId: string): Promise<TakenProjectFile>;
  /** The project of a link that came while the studio ran. Whoever takes it has to open it. */
  takePendingProjectId(): string | null;
  readPageQuery(): string;
  readLastOpenProject(userId: string): Promise<LastOpenProjectRecord | null>;
  lookupProject(projectId: string, userId: string): Promise<ProjectOpenDecision>;
}

export const STARTUP_SOURCES: Omit<StartupSources, "takePendingProjectId"> = {
  async readLaunchUrls() {
    const request = await desktopBridge()?.launch.getRequest();
    return (request?.projectUrls ?? []).filter((url) => typeof url === "string");
  },
  hasProjectFile: async () => (await desktopBridge()?.launch.hasProjectFile()) === true,
  takeProjectFile: takeLaunchProjectFile,
  readPageQuery: takePageQuery,
  readLastOpenProject,
  lookupProject: lookupProjectForOpen,
};

/** What to show a user who has just signed in: a file before a link, and that before what was open last. */
export async function resolveStartupProject(userId: string, sources: StartupSources): Promise<StartupResolution> {
  const urls = await sources.readLaunchUrls().catch(() => []);
  const linkedIds = [...urls, sources.readPageQuery()].flatMap((url) => projectIdFromLaunchUrl(url) ?? []);
  const fromFile = await openProjectFile(userId, sources);
  if (fromFile) return fromFile;

  let target: string | null = sources.takePendingProjectId() ?? linkedIds[0] ?? null;
  // One more file may have come while the first was looked for.
  if (!target) {
    const fromLaterFile = await openProjectFile(userId, sources);
    if (fromLaterFile) return fromLaterFile;
    target = sources.takePendingProjectId();
  }
  if (!target) return reopenLastProject(userId, sources);
  for (;;) {
    const resolution = await openById(target, userId, sources);
    const later = sources.takePendingProjectId();
    if (!later || later === target) return resolution;
    target = later;
  }
}

async function openProjectFile(userId: string, sources: StartupSources): Promise<StartupResolution | null> {
  if (!(await sources.hasProjectFile().catch(() => false))) return null;
  const taken = await sources.takeProjectFile(userId);
  if (taken.status === "none") return null;
  if (taken.status === "failure") return homeWithNotice(taken.message);
  const { projectId, name, catalog } = taken;
  const ownerUserId = catalog.ownerUserId ?? userId;
  const lifecycle = catalog.lifecycle === "archived" ? "archived" : "local_only";
  const decision = decideProjectOpen(userId, { projectId, name, ownerUserId, lifecycle }, "unchecked");
  return decision.open ? projectToOpen(decision, null, catalog) : homeWithNotice();
}

async function openById(projectId: string, userId: string, sources: StartupSources): Promise<StartupResolution> {
  const decision = await sources.lookupProject(projectId, userId).catch(() => null);
  return decision?.open ? projectToOpen(decision) : homeWithNotice(linkFailure(decision));
}

async function reopenLastProject(userId: string, sources: StartupSources): Promise<StartupResolution> {
  const record = await sources.readLastOpenProject(userId).catch(() => null);
  if (!record?.projectId) return { kind: "home", notice: null, rememberHome: true, forgetSaved: false };
  const decision = await sources.lookupProject(record.projectId, userId).catch(() => null);
  if (decision?.open) return projectToOpen(decision, record.view);
  // What can't be reached now is tried again at the next start.
  const isGone = decision?.reason === "refused";
  return { ...homeWithNotice(), rememberHome: isGone, forgetSaved: isGone };
}

const projectToOpen = (
  { projectId, projectName }: Extract<ProjectOpenDecision, { open: true }>,
  view: StoredProjectView | null = null,
  catalog: CatalogEntry | null = null,
): ProjectToOpen => ({ kind: "project", projectId, projectName, view, catalog });

const homeWithNotice = (notice = REOPEN_FAILED): HomeScreen => ({
  kind: "home",
  notice,
  rememberHome: false,
  forgetSaved: false,
});

let isPageQueryUsed = false;

/** A page that was opened for one project doesn't go back to it at every sign-in. */
function takePageQuery(): string {
  if (isPageQueryUsed) return "";
  const { search } = location;
  isPageQueryUsed = projectIdFromLaunchUrl(search) !== null;
  return search;
}
