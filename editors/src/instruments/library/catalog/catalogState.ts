// One catalogue for the whole page, however many tracks show a selector. It follows the library while somebody looks.

import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import {
  attachInstallRecords,
  type InstrumentCatalogRow,
  instrumentInstallService,
  instrumentLibrary,
} from "@corvane/playback/library";
import { keepInstrumentNames } from "./knownNames.ts";

interface CatalogState {
  readonly rows: readonly InstrumentCatalogRow[];
  /** A first load has finished, well or badly. */
  readonly isHydrated: boolean;
  readonly catalogError: string | null;
}

const UNAVAILABLE: CatalogState = {
  rows: [],
  isHydrated: true,
  catalogError: "Unable to load instrument catalog.",
};

/** Nothing tells that the service can be reached again, or that there is room on the disk to say what is installed. */
const RETRY_MS = 10_000;

let state: CatalogState = { rows: [], isHydrated: false, catalogError: null };
let refreshing: Promise<void> | null = null;
let hasMoreToRead = false;
let watchers = 0;
let stopWatching = () => {};
const changed = createEventChannel("instrumentCatalog");

export const readCatalog = (): CatalogState => state;

export function watchCatalog(listener: () => void): () => void {
  const removeListener = changed.on(listener);
  watchers += 1;
  if (watchers === 1) startWatching();
  return () => {
    removeListener();
    watchers -= 1;
    if (watchers === 0) stopWatching();
  };
}

function startWatching(): void {
  const unsubscribes = [
    instrumentInstallService.subscribe(() => void refreshCatalog()),
    instrumentLibrary.subscribe(() => void refreshCatalog()),
  ];
  const retries = setInterval(() => {
    if (state.catalogError || !instrumentInstallService.isHydrated()) void refreshCatalog();
  }, RETRY_MS);
  stopWatching = () => {
    clearInterval(retries);
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
  void refreshCatalog();
}

/** Never fails. A download reports more often than the catalogue can be read: what comes meanwhile is read in one. */
export function refreshCatalog(): Promise<void> {
  hasMoreToRead = true;
  refreshing ??= readUntilCurrent();
  return refreshing;
}

async function readUntilCurrent(): Promise<void> {
  while (hasMoreToRead) {
    hasMoreToRead = false;
    const next = await loadCatalog().catch((error) => {
      pageLogger.error("[useInstrumentCatalog] Failed to refresh catalog:", error);
      return UNAVAILABLE;
    });
    if (isSame(state, next)) continue;
    state = next;
    changed.emit();
  }
  refreshing = null;
}

async function loadCatalog(): Promise<CatalogState> {
  const snapshot = await instrumentInstallService.getCatalogSnapshot();
  if (!snapshot?.instruments.length) return UNAVAILABLE;
  keepInstrumentNames(snapshot.instruments);
  const rows = attachInstallRecords(snapshot, instrumentInstallService.getAllInstallRecords());
  return { rows, isHydrated: true, catalogError: null };
}

function isSame(one: CatalogState, other: CatalogState): boolean {
  return (
    one.isHydrated === other.isHydrated &&
    one.catalogError === other.catalogError &&
    one.rows.length === other.rows.length &&
    one.rows.every((row, index) => isSameRow(row, other.rows[index]))
  );
}

/** A record is replaced whenever anything in it changes. */
const isSameRow = (one: InstrumentCatalogRow, other: InstrumentCatalogRow): boolean =>
  one.install === other.install &&
  (["id", "displayName", "category", "deviceKind"] as const).every((field) => one[field] === other[field]);
