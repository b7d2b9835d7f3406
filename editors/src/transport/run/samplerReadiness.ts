import { instrumentBaseId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { listProjectTracks } from "@corvane/page/project/read";
import { type InstrumentDownload, transportStore } from "@corvane/playback/host";
import {
  clearManifestCache,
  findManifestInstrument,
  getInstrumentManifest,
  instrumentInstallService,
  instrumentLibrary,
} from "@corvane/playback/library";
import { playbackTrackRecord, readPlaybackStateOwners, waitWhileInstrumentInstalling } from "@corvane/playback/plans";
import { errorMessage, isSyntheticPresetId } from "@corvane/sound-catalog";
import type { Turn } from "./turn.ts";

// The instruments of the library that the open project plays: whether this computer has them.

interface ProjectSamplerInstruments {
  readonly instrumentIds: readonly string[];
  readonly missing: readonly InstrumentDownload[];
  readonly installing: readonly InstrumentDownload[];
}

/** Without "trackIds", those of all tracks. */
export function listProjectSamplerInstrumentIds(trackIds?: readonly string[]): readonly string[] {
  const { overlays } = readPlaybackStateOwners();
  // Without the clips: it is asked with each step of a download.
  const instrumentIds = listProjectTracks(getWorkingAppView()).flatMap((track) => {
    if (trackIds && !trackIds.includes(track.id)) return [];
    const { isAudioTrack, instrumentSource, presetId } = playbackTrackRecord(track, overlays.get(track.id));
    const isFromLibrary =
      !isAudioTrack && !instrumentSource.samplerSample && presetId && !isSyntheticPresetId(presetId);
    return isFromLibrary ? instrumentBaseId(presetId) : [];
  });
  return [...new Set(instrumentIds)].sort();
}

export function getProjectSamplerInstrumentStatus(trackIds?: readonly string[]): ProjectSamplerInstruments {
  const instrumentIds = listProjectSamplerInstrumentIds(trackIds);
  const { isInstalled, isOnItsWay } = instrumentInstallService;
  return {
    instrumentIds,
    installing: instrumentIds.filter(isOnItsWay).map(downloadOf),
    missing: instrumentIds.filter((id) => !isInstalled(id) && !isOnItsWay(id)).map(downloadOf),
  };
}

function downloadOf(instrumentId: string): InstrumentDownload {
  const known =
    instrumentInstallService.getInstallRecord(instrumentId) ?? instrumentLibrary.getInstrument(instrumentId);
  return { instrumentId, displayName: known?.displayName ?? instrumentId };
}

/**
 * What is on its way is worth waiting for, unless the user has something else in mind by then. Tracks whose instrument
 * is missing stay silent.
 */
export async function waitForProjectSamplers(turn: Turn): Promise<void> {
  const { installing, missing, instrumentIds } = getProjectSamplerInstrumentStatus();
  const pending = getPendingSamplerEnsure(getWorkingAppView().projectId);
  if (installing.length === 0 && !pending) return;
  const { setPlaybackInstrumentDownloadWait } = transportStore.getState();
  const awaited = [installing, missing, instrumentIds.map(downloadOf)].find(({ length }) => length > 0) ?? [];
  setPlaybackInstrumentDownloadWait(awaited);
  let isWaiting = true;
  void withListedNames(awaited).then((named) => isWaiting && setPlaybackInstrumentDownloadWait(named));
  try {
    await turn.wait(pending?.catch(() => {}));
    await turn.wait(waitForInstallingProjectSamplers());
  } finally {
    isWaiting = false;
    setPlaybackInstrumentDownloadWait(null);
  }
}

/** One that was never on this computer is known here by its id alone until the library's list is there. */
export const withListedNames = (items: readonly InstrumentDownload[]): Promise<readonly InstrumentDownload[]> =>
  Promise.all(
    items.map(async (item) => {
      if (item.displayName !== item.instrumentId) return item;
      const listed = await findManifestInstrument(item.instrumentId).catch(() => undefined);
      return listed?.displayName ? { ...item, displayName: listed.displayName } : item;
    }),
  );

/** Answers those that it has waited for. */
export async function waitForInstallingProjectSamplers(): Promise<readonly InstrumentDownload[]> {
  const { installing } = getProjectSamplerInstrumentStatus();
  for (const { instrumentId } of installing) await waitWhileInstrumentInstalling(instrumentId);
  return installing;
}

interface EnsuredInstruments {
  readonly instrumentIds: readonly string[];
  readonly installedIds: readonly string[];
}

const ensures = new Map<string, Promise<EnsuredInstruments>>();

export const getPendingSamplerEnsure = (projectId: string): Promise<EnsuredInstruments> | null =>
  ensures.get(projectId || "local") ?? null;

/** What is on its way, and what the user has asked for with it: that is downloaded one after the other. */
export function listAwaitedInstruments(): readonly InstrumentDownload[] {
  const { installing, missing } = getProjectSamplerInstrumentStatus();
  return getPendingSamplerEnsure(getWorkingAppView().projectId) ? [...installing, ...missing] : installing;
}

/** Ends when all that the user has asked for has had its turn, unless these tracks can play without it. */
export async function waitForAskedInstruments(trackIds?: readonly string[]): Promise<void> {
  const pending = getPendingSamplerEnsure(getWorkingAppView().projectId);
  if (!pending || listProjectSamplerInstrumentIds(trackIds).every(instrumentInstallService.isInstalled)) return;
  await pending.catch(() => {});
}

/** Installs what the open project lacks. Whoever asks meanwhile gets the same answer. */
export function ensureProjectSamplerInstrumentsOnce(): Promise<EnsuredInstruments> {
  const projectId = getWorkingAppView().projectId || "local";
  const ensure =
    ensures.get(projectId) ?? ensureProjectSamplerInstruments().finally(() => void ensures.delete(projectId));
  ensures.set(projectId, ensure);
  return ensure;
}

export async function ensureProjectSamplerInstruments(): Promise<EnsuredInstruments> {
  const instrumentIds = listProjectSamplerInstrumentIds();
  const { verifyDownloadedInstalls, install, isInstalled } = instrumentInstallService;
  const installedIds: string[] = [];
  if (instrumentIds.every(isInstalled)) return { instrumentIds, installedIds };
  await verifyDownloadedInstalls();
  clearManifestCache();
  await getInstrumentManifest();
  for (const instrumentId of instrumentIds) {
    try {
      await waitWhileInstrumentInstalling(instrumentId);
      if (isInstalled(instrumentId)) continue;
      await install(instrumentId);
      installedIds.push(instrumentId);
    } catch (error) {
      const message = errorMessage(error);
      pageLogger.warn("[ensureProjectSamplerInstruments] install failed", { instrumentId, message });
    }
  }
  if (installedIds.length > 0) {
    const tag = "[ensureProjectSamplerInstruments] installed missing sampler instruments";
    pageLogger.info(tag, { instrumentIds, installedIds });
  }
  return { instrumentIds, installedIds };
}

export function formatMissingInstrumentsMessage(names: readonly string[]): string {
  const last = names.at(-1) ?? "";
  const all = names.length > 2 ? `${names.slice(0, -1).join(", ")}, and ${last}` : names.join(" and ");
  return names.length > 1
    ? `${all} instruments are missing, so their tracks will be silent during playback. Would you like to download the missing instruments?`
    : `${all} is missing, so its track will be silent during playback. Would you like to download the missing instrument?`;
}
