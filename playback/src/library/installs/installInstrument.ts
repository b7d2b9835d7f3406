/*
 * Brings an instrument onto this computer, either by recording that its files lie beside the page
 * or by downloading them. install looks up what is needed, joins the download running for that id
 * or starts one, and then waits as one of its followers, while startDownload writes the stages
 * into the install record. The downloads map decides whose run counts: one that is no longer
 * entered there reports no progress and no failure.
 */
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import type { GmInstrumentCategory } from "@corvane/sound-catalog";
import { findManifestInstrument, getInstrumentManifest } from "../manifest/instrumentManifest.ts";
import { buildPresetSourceMetadata } from "../presets/buildPresetSourceMetadata.ts";
import { dropCachedPresetSourceMetadata } from "../presets/presetSourceMetadataCache.ts";
import { installAborted, prefetchInstrumentSamples, throwIfAborted } from "../samples/prefetchInstrumentSamples.ts";
import { fetchInstalledSample } from "./fetchInstalledSample.ts";
import { installableSamplePaths, localInstrumentAvailable } from "./installableSamples.ts";
import { type InstrumentInstallRecord, normalizeInstrumentCategory } from "./installRecord.ts";
import {
  forgetInstall,
  getInstallRecord,
  hydrate,
  notifySubscribers,
  setInstall,
  writeBehind,
} from "./installRecords.ts";

export interface InstallProgress {
  readonly instrumentId: string;
  /** How many files have arrived. */
  readonly completed: number;
  readonly total: number;
  readonly percent: number;
}

export interface InstallOptions {
  /** Also when a copy lies beside the page. */
  readonly forceDownload?: boolean;
  readonly signal?: AbortSignal;
  /**
   * Isn't called for an instrument that lies beside the page, as there is no download to follow
   * then.
   */
  readonly onProgress?: (progress: InstallProgress) => void;
}

interface Download {
  readonly cancel: AbortController;
  readonly finished: Promise<void>;
  /** Who waits for it, by what they want to be told. */
  readonly followers: Set<(progress: InstallProgress) => void>;
}

/**
 * By instrument id, at most one each. An entry goes when its run ends or is cancelled.
 */
const downloads = new Map<string, Download>();
/** Those whose download is about to begin: which files it needs is being looked up. */
const beginning = new Set<string>();
export const isInstallBeginning = (instrumentId: string): boolean => beginning.has(instrumentId);

/** Whoever wants an instrument that is already on its way waits for the same download. */
export async function install(instrumentId: string, options: InstallOptions = {}): Promise<void> {
  beginning.add(instrumentId);
  const download = await beginInstall(instrumentId, options).catch((error) => {
    beginning.delete(instrumentId);
    // No record has changed, so subscribers would otherwise not hear that the beginning is over.
    notifySubscribers();
    throw error;
  });
  beginning.delete(instrumentId);
  if (download) await follow(instrumentId, download, options);
}

/** Answers nothing when the instrument is there by then. */
async function beginInstall(instrumentId: string, options: InstallOptions): Promise<Download | undefined> {
  await hydrate();
  if (!options.forceDownload && (await localInstrumentAvailable(instrumentId))) {
    await markBundledInstalled(instrumentId);
    return undefined;
  }
  const facts = await instrumentFacts(instrumentId);
  const samplePaths = await installableSamplePaths(instrumentId);
  if (samplePaths.length === 0) throw new Error(`No installable samples found for ${instrumentId}`);
  // The lookups above take time. A caller who gave up meanwhile starts nothing.
  throwIfAborted(options.signal);
  // Nothing is awaited between looking and entering, so two callers can't both start a download:
  // the second finds the first one's.
  return downloads.get(instrumentId) ?? startDownload(facts, samplePaths);
}

/** Who gives up leaves the others their download. It ends when nobody is left. */
async function follow(instrumentId: string, download: Download, { signal, onProgress }: InstallOptions): Promise<void> {
  const { finished, followers } = download;
  // A function of its own for each call. The set would count two callers with the same onProgress
  // as one, and the first to leave would end the download for both.
  const follower = (progress: InstallProgress) => onProgress?.(progress);
  const left = Promise.withResolvers<never>();
  const leave = () => {
    followers.delete(follower);
    // The entry may belong to a newer download by now, which this caller has no part in.
    if (followers.size === 0 && downloads.get(instrumentId) === download) cancelInstall(instrumentId);
    left.reject(installAborted());
  };
  followers.add(follower);
  signal?.addEventListener("abort", leave);
  try {
    // left only ever rejects, so leaving ends the wait of this caller alone.
    await Promise.race([finished, left.promise]);
  } finally {
    signal?.removeEventListener("abort", leave);
  }
}

type InstrumentFacts = Pick<InstrumentInstallRecord, "instrumentId" | "displayName"> & {
  readonly category: GmInstrumentCategory;
};

async function instrumentFacts(instrumentId: string): Promise<InstrumentFacts> {
  const instrument = await findManifestInstrument(instrumentId);
  const category = normalizeInstrumentCategory(instrument?.category);
  return { instrumentId, displayName: instrument?.displayName ?? instrumentId, category };
}

function startDownload(facts: InstrumentFacts, samplePaths: readonly string[]): Download {
  const { instrumentId } = facts;
  const cancel = new AbortController();
  const followers: Download["followers"] = new Set();
  // A download that was cancelled may end after a newer one has begun. The record is then the newer one's.
  const isCurrent = () => downloads.get(instrumentId)?.cancel === cancel;

  async function run(): Promise<void> {
    // A cancel that came before the run began leaves no "installing" record behind.
    throwIfAborted(cancel.signal);
    // What all stages share. setInstall replaces the whole record, so each stage starts from this
    // and carries over no old error or progress.
    const record = { ...facts, source: "downloaded", installedAt: null, sampleCount: samplePaths.length } as const;
    setInstall({ ...record, status: "installing", downloadProgress: 0 });
    try {
      const manifest = await getInstrumentManifest();
      const stored = await prefetchInstrumentSamples(instrumentId, {
        samplePaths,
        signal: cancel.signal,
        onProgress(completed, total) {
          if (!isCurrent()) return;
          // A whole number: 2 of 3 files give 66.67, which becomes 67.
          const percent = Math.round((completed / total) * 100);
          // A record that was forgotten meanwhile isn't brought back by mere progress.
          if (getInstallRecord(instrumentId))
            setInstall({ ...record, status: "installing", downloadProgress: percent });
          for (const follower of followers) follower({ instrumentId, completed, total, percent });
        },
      });
      const installed = await attachPresetSourceMetadata({
        ...record,
        ...stored,
        status: "installed",
        installedAt: Date.now(),
        downloadProgress: 100,
        ...(manifest?.version !== undefined && { manifestVersion: String(manifest.version) }),
      });
      // Building the metadata takes time too. A cancel during it must not be followed by an
      // "installed" record.
      throwIfAborted(cancel.signal);
      setInstall(installed);
    } catch (error) {
      // A cancelled run has lost its entry, so it isn't recorded as failed. The error still
      // reaches those who wait for finished.
      const hasRecord = isCurrent() && getInstallRecord(instrumentId);
      if (hasRecord) setInstall({ ...record, status: "failed", error: errorMessageOf(error, "Unknown error") });
      throw error;
    } finally {
      if (isCurrent()) downloads.delete(instrumentId);
    }
  }

  // It begins after it has been entered, so that it finds itself current.
  const download = { cancel, followers, finished: Promise.resolve().then(run) };
  downloads.set(instrumentId, download);
  return download;
}

/** Ends the download. The files that have arrived stay for the next one. */
export function cancelInstall(instrumentId: string): void {
  const download = downloads.get(instrumentId);
  // Removed before the abort, so that the run no longer finds itself current when the abort
  // reaches it.
  downloads.delete(instrumentId);
  download?.cancel.abort(installAborted());
  const record = getInstallRecord(instrumentId);
  // A record in another state, such as "installed", outlives the cancel.
  if (record?.status !== "installing") return;
  const { downloadProgress: _, ...rest } = record;
  // Who watches the instrument is told so before the record goes.
  setInstall({ ...rest, status: "not_installed", error: "Install cancelled" });
  // The record leaves memory at once. The deletion on disk follows, and its failure is only
  // logged.
  writeBehind(forgetInstall(instrumentId));
}

/** Its files lie beside the page. */
export async function markBundledInstalled(instrumentId: string): Promise<void> {
  const record: InstrumentInstallRecord = {
    ...(await instrumentFacts(instrumentId)),
    source: "bundled",
    status: "installed",
    installedAt: Date.now(),
    sampleCount: (await installableSamplePaths(instrumentId)).length,
  };
  // Entered before the metadata is built, because fetchInstalledSample, which the build is given,
  // refuses an instrument that isn't recorded as installed. The second call adds the metadata.
  setInstall(record);
  setInstall(await attachPresetSourceMetadata(record));
}

/**
 * The metadata is an extra: when building it fails, the record comes back without it and the
 * installation goes on. The cached copy is dropped only after a build that worked.
 */
async function attachPresetSourceMetadata(record: InstrumentInstallRecord): Promise<InstrumentInstallRecord> {
  const { instrumentId, category, bytesStored } = record;
  try {
    const options = { category, bytesStored, fetchInstalledSample };
    const presetSourceMetadata = await buildPresetSourceMetadata(instrumentId, options);
    dropCachedPresetSourceMetadata(instrumentId);
    return { ...record, presetSourceMetadata };
  } catch (error) {
    pageLogger.warn(`[InstrumentInstallService] Failed to build source metadata for ${instrumentId}`, error);
    return record;
  }
}
