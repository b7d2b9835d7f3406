import { type InstrumentCatalogRow, instrumentInstallService } from "@corvane/playback/library";
import { useMemo, useSyncExternalStore } from "react";
import { readCatalog, refreshCatalog, watchCatalog } from "./catalogState.ts";
import { groupByDeviceKind, groupByFamily, toInstrumentOption } from "./instrumentOptions.ts";

/** What can be chosen for a track, with what this computer has of it. `installingId`: what the view itself is installing. */
export function useInstrumentCatalog(installingId: string | null) {
  const { rows, isHydrated, catalogError } = useSyncExternalStore(watchCatalog, readCatalog);
  const lists = useMemo(
    () => (installingId === null ? sharedListsOf(rows) : listsOf(rows, installingId)),
    [rows, installingId],
  );
  return { ...lists, isHydrated, catalogError, refresh: refreshCatalog };
}

type Rows = readonly InstrumentCatalogRow[];

function listsOf(rows: Rows, installingId: string | null) {
  const usesLocalAssets = instrumentInstallService.usesBundledInstrumentAssets();
  const options = rows.map((row) => toInstrumentOption(row, installingId, usesLocalAssets));
  return { options, categorized: groupByFamily(options), byDeviceKind: groupByDeviceKind(options) };
}

const shared = new WeakMap<Rows, ReturnType<typeof listsOf>>();

/** Every track shows a selector, and the lists are long: they are made once for all. */
function sharedListsOf(rows: Rows) {
  const lists = shared.get(rows) ?? listsOf(rows, null);
  shared.set(rows, lists);
  return lists;
}
