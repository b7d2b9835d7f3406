/*
 * Gathers the functions for installing, removing, checking and reading instruments into one
 * object, and answers questions that need more than one of them. The state lies in the imported
 * modules: the install records on one side, the queue of the starter pack on the other. Methods
 * here combine the two at each call and keep nothing themselves. Most read the records as they are
 * in memory, so hydrate has to have run before their answers are complete; getTotalBytes sees to
 * that itself.
 */
import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { pageServedFromFile } from "../manifest/instrumentAddresses.ts";
import { cachedInstrumentBytes } from "../samples/sampleCache.ts";
import { cacheManifestSnapshot, getCatalogSnapshot, refreshCatalogSnapshot } from "./catalogSnapshot.ts";
import { fetchInstalledSample, resolveSampleFetchTarget } from "./fetchInstalledSample.ts";
import { cancelInstall, install, isInstallBeginning } from "./installInstrument.ts";
import type { InstrumentInstallRecord } from "./installRecord.ts";
import {
  getAllInstallRecords,
  getInstallRecord,
  getStatus,
  hydrate,
  isHydrated,
  isInstalled,
  subscribe,
} from "./installRecords.ts";
import {
  cancelStarterPackQueue,
  getStarterPackQueue,
  hastenStarterPack,
  isStarterPackDownloading,
  seedStarterPackIfNeeded,
} from "./starterPack.ts";
import { uninstall, uninstallAllDownloaded } from "./uninstallInstrument.ts";
import { verifyDownloadedInstalls } from "./verifyDownloadedInstalls.ts";

/** Played by the synthesizer, and so always there. */
export const BUILT_IN_SYNTH_PRESET_IDS = ["Sine Wave", "Saw Wave", "Square Wave", "Triangle Wave"];

/** Which instruments this computer has: the one place for the whole page that puts them there, and takes them away. */
export const instrumentInstallService = {
  subscribe,
  hydrate,
  isHydrated,
  getInstallRecord,
  getAllInstallRecords,
  getStatus,
  getSource: (instrumentId: string) => getInstallRecord(instrumentId)?.source ?? null,
  isInstalled,
  /** It is being downloaded, or waits for its turn: whoever needs it doesn't have to ask for it. */
  isOnItsWay(instrumentId: string): boolean {
    // Taken from the object and not from the imports of the same name, so a method replaced on the
    // object counts here too.
    const { getStatus, getStarterPackQueue } = instrumentInstallService;
    const status = getStatus(instrumentId);
    // Covers the time before there is a record that says installing.
    const isAwaited = isInstallBeginning(instrumentId) || getStarterPackQueue().includes(instrumentId);
    // An instrument can be installed while its name still stands in the queue, which only drops it
    // when its turn comes. Installed therefore outweighs waiting.
    return status === "installing" || (status !== "installed" && isAwaited);
  },
  getInstalled: () =>
    getAllInstallRecords()
      .filter(({ status }) => status === "installed" || status === "installing")
      .map(installRecordToDefinition),
  /** What can be put on a track without asking for a download: what is here or on its way. */
  getAssignablePresetIds(): readonly string[] {
    const here = getAllInstallRecords().filter(({ status }) => status === "installed" || status === "installing");
    // The one being downloaded for the starter pack is in both lists, since it leaves the queue
    // only at the end. The set below removes the repetition.
    const instrumentIds = [...here.map(({ instrumentId }) => instrumentId), ...getStarterPackQueue()];
    const presetIds = instrumentIds.map((id) => normalizeInstrumentDisplayId(id));
    return [...new Set([...presetIds, ...BUILT_IN_SYNTH_PRESET_IDS])];
  },

  install,
  cancelInstall,
  uninstall,
  uninstallAllDownloaded,
  verifyDownloadedInstalls,
  fetchInstalledSample,
  resolveSampleFetchTarget,

  seedStarterPackIfNeeded,
  hastenStarterPack,
  getStarterPackQueue,
  isStarterPackDownloading,
  cancelStarterPackQueue,

  cacheManifestSnapshot,
  getCatalogSnapshot,
  refreshCatalogSnapshot,

  async getTotalBytes(): Promise<number> {
    await hydrate();
    const downloaded = getAllInstallRecords().filter(
      (each) => each.source === "downloaded" && each.status === "installed",
    );
    // Only a missing size is measured in the cache, while a stored 0 stands. With 5 stored and 10
    // measured the total is 15, and with nothing downloaded it is 0.
    const sizes = downloaded.map(({ bytesStored, instrumentId }) => bytesStored ?? cachedInstrumentBytes(instrumentId));
    return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
  },
  usesBundledInstrumentAssets: pageServedFromFile,
};

/**
 * Instruments still under way are listed as well, and are told apart by loading. The samples stay
 * empty here, whatever the instrument has.
 */
const installRecordToDefinition = ({ instrumentId, displayName, category, status }: InstrumentInstallRecord) => ({
  id: instrumentId,
  displayName,
  category,
  samples: [],
  loaded: status === "installed",
  loading: status === "installing",
});
