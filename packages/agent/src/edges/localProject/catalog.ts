/*
 * Sets out what can be asked about the projects in the device's catalog and what comes back. The
 * zod schemas check the arguments at run time and, through `EdgeInput`, also give the object
 * arguments their types, while the replies are plain interfaces with no schema here. Creating and
 * duplicating answer with the catalog entry and the project's state, the other requests with
 * entries alone or null. `localProjectEdge` spreads the channel table into its own.
 */
import type { WorkingGeneration } from "@corvane/project-ops";
import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import type { EdgeInput } from "./argumentRules.ts";
import type { ProjectState } from "./projectState.ts";

export type CatalogLifecycle = "local_only" | "publishing" | "publish_blocked" | "cloud_backed" | "archived";

/** A project that this device knows. */
export interface CatalogEntry {
  readonly projectId: string;
  readonly lifecycle: CatalogLifecycle;
  readonly name: string;
  readonly description: string | null;
  readonly ownerUserId: string | null;
  readonly remoteRevision: number | null;
  /**
   * The times in an entry are numbers, unlike the ISO 8601 texts of `LocalChat`, so the two can't
   * be compared without converting one.
   */
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly openedAt: number | null;
  readonly archivedAt: number | null;
  /**
   * Kept apart from `lifecycle`, which has no value for a remote deletion that is still to be
   * done, so a reader has to look at both.
   */
  readonly pendingRemoteDelete: boolean;
  readonly remoteDeleteCompletedAt: number | null;
  /** Only in listings, and only for a project with state. */
  readonly trackCount?: number;
  /** Only in listings. */
  readonly chatCount?: number;
}

export interface CreatedLocalProject {
  readonly catalog: CatalogEntry;
  readonly state: ProjectState;
}

export interface DuplicatedLocalProject extends CreatedLocalProject {
  /** The source's working generation of which it is a copy. */
  readonly sourceGeneration: WorkingGeneration;
  /** The names of the sounds that the copy can't play, since neither this device nor the hosted service has them. */
  readonly missingSounds?: readonly string[];
}

/**
 * An absent `name` passes but a null one is refused; only `description` takes both. The channel
 * makes the whole object optional too, so a call without arguments is valid.
 */
export const createLocalProjectInput = z.object({
  name: z.string().optional(),
  description: z.string().nullish(),
  projectId: idSchema.optional(),
  ownerUserId: z.string().optional(),
});

/** A project as the hosted service lists it. What is absent or null leaves what is known here. */
export const mergeCloudBackedDiscoveryInput = z.object({
  projectId: idSchema,
  name: z.string(),
  description: z.string().nullish(),
  ownerUserId: z.string().nullish(),
  remoteRevision: z.number().nullish(),
  updatedAt: z.number().optional(),
});

/**
 * Only the source is required. No defaults are filled in, so what the page leaves out reaches the
 * handler as undefined.
 */
export const duplicateLocalProjectInput = z.object({
  sourceProjectId: idSchema,
  name: z.string().optional(),
  newProjectId: idSchema.optional(),
  ownerUserId: z.string().optional(),
  /** Otherwise the copy also has what is edited while its sounds are copied. */
  asOfNow: z.boolean().optional(),
});

export const renameLocalProjectInput = z.object({ projectId: idSchema, name: z.string() });
export const listCatalogProjectsOptions = z.object({ includeArchived: z.boolean().optional() });

/**
 * Each `name` is its key in kebab case behind `localproject/`, as `recordProjectOpened` gives
 * `localproject/record-project-opened`; a test compares them, so rename both together. Keys must
 * also differ from those of the other tables that `localProjectEdge` spreads, since a later one
 * would silently replace an earlier one.
 */
export const catalogChannels = {
  createLocalProject: channel<[input?: EdgeInput<typeof createLocalProjectInput>], CreatedLocalProject>({
    name: "localproject/create-local-project",
    args: z.tuple([createLocalProjectInput.optional()]),
  }),
  listCatalogProjects: channel<[options?: EdgeInput<typeof listCatalogProjectsOptions>], CatalogEntry[]>({
    name: "localproject/list-catalog-projects",
    args: z.tuple([listCatalogProjectsOptions.optional()]),
  }),
  getCatalogProject: channel<[projectId: string], CatalogEntry | null>({
    name: "localproject/get-catalog-project",
    args: z.tuple([idSchema]),
  }),
  recordProjectOpened: channel<[projectId: string, openedAt?: number], CatalogEntry>({
    name: "localproject/record-project-opened",
    args: z.tuple([idSchema, z.number().optional()]),
  }),
  renameLocalProject: channel<[input: EdgeInput<typeof renameLocalProjectInput>], CatalogEntry>({
    name: "localproject/rename-local-project",
    args: z.tuple([renameLocalProjectInput]),
  }),
  duplicateLocalProject: channel<[input: EdgeInput<typeof duplicateLocalProjectInput>], DuplicatedLocalProject>({
    name: "localproject/duplicate-local-project",
    args: z.tuple([duplicateLocalProjectInput]),
  }),
  archiveLocalProject: channel<[projectId: string], CatalogEntry>({
    name: "localproject/archive-local-project",
    args: z.tuple([idSchema]),
  }),
  reopenLocalProject: channel<[projectId: string], CatalogEntry>({
    name: "localproject/reopen-local-project",
    args: z.tuple([idSchema]),
  }),
  markArchivedCloudDeleteCompleted: channel<[projectId: string], CatalogEntry>({
    name: "localproject/mark-archived-cloud-delete-completed",
    args: z.tuple([idSchema]),
  }),
  mergeCloudBackedDiscovery: channel<[input: EdgeInput<typeof mergeCloudBackedDiscoveryInput>], CatalogEntry>({
    name: "localproject/merge-cloud-backed-discovery",
    args: z.tuple([mergeCloudBackedDiscoveryInput]),
  }),
};
