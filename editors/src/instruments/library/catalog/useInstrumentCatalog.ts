import { instrumentInstallService } from "@corvane/playback/library";
import { useMemo, useSyncExternalStore } from "react";
import { readCatalog, refreshCatalog, watchCatalog } from "./catalogState.ts";
import { groupByDeviceKind, groupByFamily, toInstrumentOption } from "./instrumentOptions.ts";

/** What can be chosen for a track, with what this computer has of it. `installingId`: what the view itself is installing. */
export function useInstrumentCatalog(installingId: string | null) {
  const { rows, isHydrated, catalogError } = useSyncExternalStore(watchCatalog, readCatalog);
  const lists = useMemo(() => {
    const usesLocalAssets = instrumentInstallService.usesBundledInstrumentAssets();
    const options = rows.map((row) => toInstrumentOption(row, installingId, usesLocalAssets));
    return { options, categorized: groupByFamily(options), byDeviceKind: groupByDeviceKind(options) };
  }, [rows, installingId]);
  return { ...lists, isHydrated, catalogError, refresh: refreshCatalog };
}

export type InstrumentCatalog = ReturnType<typeof useInstrumentCatalog>;
