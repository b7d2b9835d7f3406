/*
 * Turns catalog entries into the lines of the page's project list and adds what an entry alone
 * doesn't give. An entry is first reshaped into a line with ISO times, without those optional
 * fields that have no value. A blocked line can then get the last error of its publication
 * attempt, and counts can be carried over from an earlier list by project id. None of these steps
 * changes a line in place.
 */
import type { CatalogEntry, CatalogLifecycle } from "@corvane/agent";
import { getCurrentPublicationAttempt } from "./catalogClient.ts";

/** One line of the page's project list. */
export interface ProjectListEntry {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  readonly lifecycle: CatalogLifecycle;
  readonly revision?: number;
  readonly updatedAt: string;
  readonly openedAt?: string;
  readonly trackCount?: number;
  readonly chatCount?: number;
  /** Why the project isn't on the hosted service yet. */
  readonly publicationError?: string;
}

export function toProjectListEntry(entry: CatalogEntry): ProjectListEntry {
  const { remoteRevision, openedAt, trackCount, chatCount } = entry;
  return {
    id: entry.projectId,
    name: entry.name,
    description: entry.description ?? null,
    lifecycle: entry.lifecycle,
    ...(remoteRevision !== null && { revision: remoteRevision }),
    updatedAt: new Date(entry.updatedAt).toISOString(),
    ...(openedAt !== null && { openedAt: new Date(openedAt).toISOString() }),
    ...(typeof trackCount === "number" && { trackCount }),
    ...(typeof chatCount === "number" && { chatCount }),
  };
}

export async function withPublicationError(entry: ProjectListEntry): Promise<ProjectListEntry> {
  // Only a blocked project costs a lookup. Without an attempt, or with an empty error, the line
  // stays as it is.
  if (entry.lifecycle !== "publish_blocked") return entry;
  const publicationError = (await getCurrentPublicationAttempt(entry.id))?.lastError;
  return publicationError ? { ...entry, publicationError } : entry;
}

/**
 * The order of the lines is kept, and one failed lookup fails the whole list.
 */
export const withPublicationErrors = (entries: readonly ProjectListEntry[]): Promise<ProjectListEntry[]> =>
  Promise.all(entries.map(withPublicationError));

type Counted = Partial<Pick<ProjectListEntry, "trackCount" | "chatCount">> & { readonly id: string };

/** The catalog can't count what only the hosted service has: then the earlier counts stay. */
export function withCarriedCounts<Entry extends Counted>(
  entries: readonly Entry[],
  earlierEntries: readonly Counted[],
): (Entry & { readonly trackCount: number; readonly chatCount: number })[] {
  const earlierById = new Map(earlierEntries.map((entry) => [entry.id, entry]));
  return entries.map((entry) => {
    const earlier = earlierById.get(entry.id);
    // A number of tracks, or at least one chat, shows that the entry was really counted, so its
    // own chat count holds. With 3 chats earlier, an entry with 2 tracks and 0 chats gets 0, but
    // one with no track count and 0 chats gets 3.
    const isCounted = typeof entry.trackCount === "number" || (entry.chatCount ?? 0) > 0;
    return {
      ...entry,
      trackCount: entry.trackCount ?? earlier?.trackCount ?? 0,
      chatCount: (isCounted ? undefined : earlier?.chatCount) ?? entry.chatCount ?? 0,
    };
  });
}
