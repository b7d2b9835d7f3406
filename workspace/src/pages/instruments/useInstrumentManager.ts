/*
 * Supplies the instrument page with its data and its actions. All data is read in one go and
 * replaced as a whole, on mounting and whenever the install service reports a change. Downloads
 * and removals therefore don't reload the list themselves but rely on that subscription; only a
 * catalog refresh loads explicitly. Functions that need no component state stand outside the hook
 * and get `notify` passed in, which also lets them be called without rendering.
 */
import {
  adviceForDownloads,
  confirmInstrumentRemoval,
  downloadOrTell,
  removeOrTell,
} from "@corvane/editors/instruments";
import { attemptOrTell, pageLogger } from "@corvane/page/log";
import type { PlatformAdapter } from "@corvane/page/session";
import { requestConfirm, usePlatformAdapter } from "@corvane/page/ui";
import {
  attachInstallRecords,
  getInstallStatus,
  getLastManifestFailure,
  type InstrumentCatalogRow,
  instrumentInstallService as installs,
  STARTER_PACK_INSTRUMENT_IDS,
  tracksUsingInstrument,
} from "@corvane/playback/library";
import { useCallback, useEffect, useRef, useState } from "react";

interface LoadedInstruments {
  readonly rows: readonly InstrumentCatalogRow[];
  readonly totalBytes: number;
  readonly starterPack: StarterPackProgress;
}

export interface StarterPackProgress {
  readonly installedCount: number;
  readonly total: number;
  /**
   * What is still to be downloaded; the page names the first entry as the current one.
   */
  readonly queue: readonly string[];
  readonly isDownloading: boolean;
}

/** The library's instruments and what this computer has of them, and the work of bringing and taking them. */
export function useInstrumentManager() {
  const { notify } = usePlatformAdapter();
  // Stays null until a read has succeeded, which is how the page tells loading from empty. A read
  // that fails later leaves the last good data in place.
  const [loaded, setLoaded] = useState<LoadedInstruments | null>(null);
  const [isRefreshing, setRefreshing] = useState(false);
  // Holds one id. A second download started meanwhile takes it over, and the first row then shows
  // as installing only through its record.
  const [installingId, setInstallingId] = useState<string | null>(null);
  const [removingId, setRemovingId] = useState<string | null>(null);
  // Number of the latest read. It is a ref because counting up must not cause a render.
  const newest = useRef(0);

  const load = useCallback(async () => {
    newest.current += 1;
    const own = newest.current;
    try {
      const next = await readInstruments();
      // A download tells of its progress more often than all this can be read.
      if (own === newest.current) setLoaded(next);
    } catch (error) {
      pageLogger.error("[InstrumentManager] Failed to load instruments", error);
    }
  }, []);
  useEffect(() => {
    void load();
    // The first read is still waiting when this subscribes, so a change during that read starts
    // another one.
    const unsubscribe = installs.subscribe(() => void load());
    return () => {
      // Makes a read that is still under way outdated, so it sets no state after unmounting.
      newest.current += 1;
      unsubscribe();
    };
  }, [load]);

  async function refreshCatalog(): Promise<void> {
    setRefreshing(true);
    // Waits for the reload as well, so the button stays disabled until the list has been read
    // again.
    await readCatalogAgain(notify, load);
    setRefreshing(false);
  }

  async function download(row: InstrumentCatalogRow): Promise<void> {
    const { id } = row;
    // What is there but damaged has to be fetched anew, hence the forced download below.
    const isBroken = ["needs_repair", "failed"].includes(getInstallStatus(row));
    setInstallingId(id);
    await downloadOrTell(notify, row, isBroken ? { forceDownload: true } : undefined);
    // If A ends after B has been marked, the mark stays at B; if A still has it, it becomes null.
    setInstallingId(unless(id));
  }

  async function remove({ id }: InstrumentCatalogRow): Promise<void> {
    // Asked before marking, so the row doesn't look busy while the question is open.
    if (!(await confirmInstrumentRemoval(id))) return;
    setRemovingId(id);
    await removeOrTell(notify, id);
    setRemovingId(unless(id));
  }

  return {
    rows: loaded?.rows ?? [],
    isLoaded: loaded !== null,
    totalBytes: loaded?.totalBytes ?? 0,
    starterPack: loaded?.starterPack ?? null,
    isRefreshing,
    installingId,
    removingId,
    refreshCatalog,
    download,
    remove,
    removeAll: () => removeAllDownloaded(notify),
    installStarterPack: () => installStarterPack(notify),
  };
}

/** Another one may have taken the mark. */
const unless = (id: string) => (marked: string | null) => (marked === id ? null : marked);

/**
 * Hydrating comes first, as the reads after it depend on the service's records. Records, statuses
 * and queue are read together after the last `await`, so they all show the same moment.
 */
async function readInstruments(): Promise<LoadedInstruments> {
  await installs.hydrate();
  const snapshot = await installs.getCatalogSnapshot();
  const totalBytes = await installs.getTotalBytes();
  return {
    rows: attachInstallRecords(snapshot, installs.getAllInstallRecords()),
    totalBytes,
    starterPack: {
      installedCount: STARTER_PACK_INSTRUMENT_IDS.filter((id) => installs.getStatus(id) === "installed").length,
      total: STARTER_PACK_INSTRUMENT_IDS.length,
      queue: installs.getStarterPackQueue(),
      isDownloading: installs.isStarterPackDownloading(),
    },
  };
}

/** The list stays as it was when the library can't be reached. */
export const readCatalogAgain = (notify: PlatformAdapter["notify"], show: () => Promise<void>): Promise<void> =>
  attemptOrTell(notify, "The catalog couldn’t be refreshed.", async () => {
    await installs.refreshCatalogSnapshot();
    // Comes before the check for a failure, so the list is read again even if the library wasn't
    // reached. The refresh can end without throwing though the manifest failed, so the failure is
    // asked for and thrown here to become a message.
    await show();
    if (getLastManifestFailure()) throw new Error("Check your connection and try again.");
  });

/**
 * Asks for consent only when a downloaded instrument is used by a track; otherwise removal starts
 * at once.
 */
async function removeAllDownloaded(notify: PlatformAdapter["notify"]): Promise<void> {
  const inUse = installs
    .getAllInstallRecords()
    .filter(({ source }) => source === "downloaded")
    .flatMap(({ instrumentId, displayName }) => {
      // An instrument on the tracks Lead and Pad gives "Grand Piano (Lead, Pad)". One that no
      // track uses gives an empty text and drops out.
      const trackNames = tracksUsingInstrument(instrumentId).join(", ");
      return trackNames ? `${displayName} (${trackNames})` : [];
    });
  const isWanted =
    inUse.length === 0 ||
    (await requestConfirm({
      title: "Remove all downloaded instruments?",
      explanation: `Some are in use: ${inUse.join(", ")}. Tracks will stay pinned until you reinstall.`,
      keepLabel: "Keep instruments",
      loseLabel: "Remove all",
    }));
  if (!isWanted) return;
  try {
    await installs.uninstallAllDownloaded();
  } catch (error) {
    pageLogger.error("[InstrumentManager] Removing all downloads failed", error);
    notify("error", "Not all instruments could be removed. Try again.");
  }
}

/** For the pack that was asked for by hand: what didn't come is told once, when all has been tried. */
export async function installStarterPack(notify: PlatformAdapter["notify"]): Promise<void> {
  await attemptOrTell(notify, "The starter pack couldn’t be installed.", async () => {
    await installs.seedStarterPackIfNeeded();
    // The seeding call may return while downloads are still running, so statuses are looked at
    // only after this.
    await endOfStarterPack();
    // Only this status counts as not having come; ids that are merely missing cause no message.
    const failed = STARTER_PACK_INSTRUMENT_IDS.filter((id) => installs.getStatus(id) === "failed");
    if (failed.length === 0) return;
    notify("error", `Not all of the starter pack could be downloaded. ${adviceForDownloads(failed)}`, {
      label: "Try again",
      run: () => void installStarterPack(notify),
    });
  });
}

/**
 * Subscribes before the first look, so an end in between isn't missed. The direct call settles the
 * case in which nothing is being downloaded, where no change might ever be reported. It stands
 * after the subscription because `look` needs `unsubscribe`.
 */
function endOfStarterPack(): Promise<void> {
  return new Promise((resolve) => {
    const unsubscribe = installs.subscribe(look);
    look();
    function look() {
      if (installs.isStarterPackDownloading()) return;
      unsubscribe();
      resolve();
    }
  });
}
