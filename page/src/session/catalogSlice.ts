/*
 * Keeps projects, chats and the shown order of chat ids per project in three maps, as one slice of
 * the page's store. The actions hand a function from the old catalog to its changed maps to one
 * shared helper, which merges them in. Changed maps are built anew and never altered in place, so
 * an untouched map keeps its identity.
 */
import { defineStoreSlice } from "../store/storeSlice.ts";

interface CatalogProject {
  readonly id: string;
  readonly name: string;
}

export interface CatalogChat {
  readonly id: string;
  readonly projectId: string;
  readonly title?: string | null;
  readonly userId: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** The projects and chats that the page knows by name. */
export interface Catalog {
  readonly projects: ReadonlyMap<string, CatalogProject>;
  readonly chats: ReadonlyMap<string, CatalogChat>;
  readonly chatsByProject: ReadonlyMap<string, readonly string[]>;
}

export interface CatalogState {
  catalog: Catalog;
  /** The whole list: other projects are forgotten. */
  setCatalogProjects(projects: readonly CatalogProject[]): void;
  upsertCatalogProject(project: CatalogProject): void;
  removeCatalogProject(projectId: string): void;
  /** All chats of the project, in the order in which they are shown. */
  setProjectChats(projectId: string, chats: readonly CatalogChat[]): void;
}

export const { slice: catalogSlice, store: catalogStore } = defineStoreSlice<CatalogState>("catalog", (set) => {
  const change = (next: (catalog: Catalog) => Partial<Catalog>) =>
    set(({ catalog }) => ({ catalog: { ...catalog, ...next(catalog) } }));
  return {
    catalog: { projects: new Map(), chats: new Map(), chatsByProject: new Map() },
    setCatalogProjects: (projects) => change(() => ({ projects: new Map(projects.map(projectEntry)) })),
    // A Map keeps the place of a key it already has: upserting p into p, q renames p and leaves it
    // first, while a new id goes to the end.
    upsertCatalogProject: (project) =>
      change(({ projects }) => ({ projects: new Map([...projects, projectEntry(project)]) })),
    removeCatalogProject: (projectId) =>
      change(({ projects, chats, chatsByProject }) => ({
        projects: without(projects, projectId),
        chats: new Map(chatsOutside(projectId, chats)),
        chatsByProject: without(chatsByProject, projectId),
      })),
    // The project's old chats go first, so one missing from the new list is forgotten. An empty
    // list leaves the project with an empty id list, not without an entry.
    setProjectChats: (projectId, ownChats) =>
      change(({ chats, chatsByProject }) => ({
        chats: new Map([...chatsOutside(projectId, chats), ...ownChats.map(chatEntry)]),
        chatsByProject: new Map([...chatsByProject, [projectId, ownChats.map(({ id }) => id)]]),
      })),
  };
});

/**
 * Copies the named fields, so extra ones on the caller's object, such as a tempo, don't get into
 * the store.
 */
const projectEntry = ({ id, name }: CatalogProject): [string, CatalogProject] => [id, { id, name }];

const chatEntry = ({ id, projectId, title, userId, createdAt, updatedAt }: CatalogChat): [string, CatalogChat] => [
  id,
  { id, projectId, title, userId, createdAt, updatedAt },
];

const without = <Value>(entries: ReadonlyMap<string, Value>, id: string): Map<string, Value> =>
  new Map([...entries].filter(([key]) => key !== id));

/**
 * Goes by the chat's own projectId, not by chatsByProject.
 */
const chatsOutside = (projectId: string, chats: Catalog["chats"]): [string, CatalogChat][] =>
  [...chats].filter(([, chat]) => chat.projectId !== projectId);
