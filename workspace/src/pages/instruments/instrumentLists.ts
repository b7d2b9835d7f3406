/*
 * Works out what the instrument page shows, without state or side effects. One part sorts the
 * catalog into categories, applies the search and settles which category is on show. The other
 * turns a single row and its install record into a line of text and a set of permitted actions.
 */
import { getInstallStatus, type InstrumentCatalogRow, normalizeInstrumentCategory } from "@corvane/playback/library";
import { GM_INSTRUMENT_CATEGORIES, type GmInstrumentCategory } from "@corvane/sound-catalog";

interface InstrumentCategory {
  readonly id: GmInstrumentCategory;
  /** Of those that fit the search. */
  readonly matchCount: number;
}

export interface InstrumentLists {
  /**
   * Leaves out categories the catalog has nothing in, and keeps the order of
   * `GM_INSTRUMENT_CATEGORIES`.
   */
  readonly categories: readonly InstrumentCategory[];
  readonly selected: GmInstrumentCategory;
  /** Of the selected category. */
  readonly rows: readonly InstrumentCatalogRow[];
}

/** What the page lists. The category that was chosen stays selected as long as it has something to show. */
export function listInstruments(
  catalog: readonly InstrumentCatalogRow[],
  searchText: string,
  chosen: GmInstrumentCategory,
): InstrumentLists {
  const query = searchText.trim().toLowerCase();
  const byCategory = Map.groupBy(catalog, ({ category }) => normalizeInstrumentCategory(category));
  // An empty query is contained in any text, so without a search every row fits.
  const matches = ({ displayName, id }: InstrumentCatalogRow) =>
    [displayName, id].some((text) => text.toLowerCase().includes(query));
  // A category whose rows merely don't fit the search stays, with a count of 0.
  const lists = GM_INSTRUMENT_CATEGORIES.flatMap((id) => {
    const all = byCategory.get(id);
    return all ? { id, rows: all.filter(matches) } : [];
  });
  const usable = lists.filter(({ rows }) => rows.length > 0);
  // The chosen category wins if it has hits, then the first one with hits. If nothing fits
  // anywhere, the chosen one stays as long as the catalog has it, else the first is taken. An
  // empty catalog leaves this undefined, and the chosen id is returned with no rows.
  const shown =
    usable.find(({ id }) => id === chosen) ?? usable[0] ?? lists.find(({ id }) => id === chosen) ?? lists[0];
  return {
    categories: lists.map(({ id, rows }) => ({ id, matchCount: rows.length })),
    selected: shown?.id ?? chosen,
    rows: shown?.rows ?? [],
  };
}

const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * KILOBYTE;

/**
 * 1023 gives "1023 B" and 1536 gives "1.5 KB". Megabytes are the largest unit, so 2048 of them
 * read "2048.0 MB".
 */
export function formatByteSize(bytes: number): string {
  if (bytes < KILOBYTE) return `${bytes} B`;
  if (bytes < MEGABYTE) return `${(bytes / KILOBYTE).toFixed(1)} KB`;
  return `${(bytes / MEGABYTE).toFixed(1)} MB`;
}

/** The line under an instrument's name. */
export function describeInstrument({ sampleCount, install }: InstrumentCatalogRow, usesBundledAssets: boolean): string {
  // The word is shown only where bundled assets are in use. The size is left out only when it is
  // undefined; a stored size of 0 still reads "0 B".
  const isBundled = install?.source === "bundled" && usesBundledAssets;
  return [
    `${sampleCount} samples`,
    ...(isBundled ? ["bundled"] : []),
    ...(install?.bytesStored === undefined ? [] : [formatByteSize(install.bytesStored)]),
  ].join(" · ");
}

export interface InstrumentRowState {
  readonly status: "installing" | "installed" | "broken" | "missing";
  readonly canDownload: boolean;
  readonly canRemove: boolean;
  readonly isInstalling: boolean;
  readonly isRemoving: boolean;
}

export interface BusyInstruments {
  readonly installingId: string | null;
  readonly removingId: string | null;
}

export function instrumentRowState(
  row: InstrumentCatalogRow,
  { installingId, removingId }: BusyInstruments,
  usesBundledAssets: boolean,
): InstrumentRowState {
  const install = getInstallStatus(row);
  // The id covers the time before the record says so, and the record covers installs that weren't
  // started from this row. Either one outranks a broken state and rules out removal.
  const isInstalling = install === "installing" || row.id === installingId;
  const isBroken = install === "needs_repair" || install === "failed";
  // A bundled instrument can be removed only where the bundled assets aren't in use.
  const isRemovable = row.install?.source === "downloaded" || (row.install?.source === "bundled" && !usesBundledAssets);
  return {
    status: isInstalling ? "installing" : install === "installed" ? "installed" : isBroken ? "broken" : "missing",
    canDownload: isInstalling || install !== "installed",
    canRemove: !isInstalling && (install === "installed" || isBroken) && isRemovable,
    isInstalling,
    isRemoving: row.id === removingId,
  };
}
