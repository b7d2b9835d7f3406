import type { CatalogEntry } from "@corvane/agent";
import type { ListedProject } from "../../appState/projectList.ts";
import type { updateProject } from "../core/commands/updateProject.ts";
import type { PublicationRecoveryEntry } from "../sync/publication/publicationCoordinator.ts";
import type { PublicationFixTarget } from "../sync/publication/publicationFix.ts";
import type { PublishableProject } from "../sync/publication/publicationGuidance.ts";
import type { PublicationCancelResult, PublicationResult } from "../sync/publication/publicationResult.ts";
import type { CloudDeleteSummary } from "./cloudDeletes.ts";
import type { ProjectChat } from "./projectChats.ts";

/** One of the user's projects as the studio lists it. What only the hosted service has comes without a lifecycle. */
export interface ProjectItem
  extends ListedProject,
    Partial<Omit<PublishableProject, keyof ListedProject | "trackCount" | "chatCount">> {
  readonly trackCount?: number;
  readonly chatCount?: number;
  readonly createdAt?: string;
}

interface PendingPublicationFix {
  readonly projectId: string;
  readonly target: PublicationFixTarget;
}

/** The user's projects, and everything that can be done to a project as a whole. */
export interface ProjectState {
  /** In the order in which they are shown. */
  projects: readonly ProjectItem[];
  projectsLoadedForUserId: string | null;
  /** Never opened on this device, and no longer at the service when it was last asked: there is nothing to open. */
  goneProjectIds: ReadonlySet<string>;
  /** Ids and names of what the hosted service had when the list was last loaded; null when it couldn't be asked. */
  listedAtService: string | null;
  /** By project: whether it is being published at this moment. */
  projectPublicationInFlight: ReadonlyMap<string, boolean>;
  /** Where to go once the project is ready. */
  pendingPublicationBlockedFix: PendingPublicationFix | null;

  /** Never fails: without the hosted service, the list is what this device has. */
  loadProjects(): Promise<void>;
  /** The same, but only when another device has published, renamed or deleted something since. */
  followServiceProjects(): Promise<void>;
  createProject(name?: string): Promise<ProjectItem>;
  duplicateProject(sourceProjectId: string, name?: string): Promise<ProjectItem>;
  /** Takes in a project that the store has just got from a file. */
  adoptImportedProject(entry: CatalogEntry): ProjectItem;
  /** Only where the hosted service keeps the projects. */
  bootstrapProjectWithChat(name?: string): Promise<{ readonly project: ProjectItem; readonly chat: ProjectChat }>;
  updateProject: typeof updateProject;
  deleteProject(projectId: string): Promise<void>;
  retryPendingCloudDeletes(): Promise<CloudDeleteSummary>;
  /** Makes the project the open one; the empty id closes it. What takes longer goes on by itself. */
  setProject(projectId: string, projectName: string): void;
  clearActiveProject(): void;

  /** Null where no store keeps the projects; so are the answers of the next one. */
  publishProject(projectId: string): Promise<PublicationResult | null>;
  cancelProjectPublication(projectId: string): Promise<PublicationCancelResult | null>;
  /** For a publication that went on by itself. */
  applyPublicationRecoveryResult(result: PublicationResult): Promise<void>;
  applyBootPublicationRecoveryResults(entries: readonly PublicationRecoveryEntry[]): Promise<void>;
  /** Shows what holds the open project's publication up. */
  requestPublicationBlockedFix(projectId: string): Promise<void>;
  /** For when the project has become ready. */
  consumePendingPublicationBlockedFix(projectId: string): void;
}

/** What the actions work on. */
export interface ProjectAccess {
  get(): ProjectState;
  set(change: Partial<ProjectState> | ((state: ProjectState) => Partial<ProjectState>)): void;
}
