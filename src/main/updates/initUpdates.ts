/*
 * Sets up the one update service of this process and joins it to the updater, the page's channels
 * and a timer. The order matters: the service exists before the page can ask, the updater is
 * configured and followed before it checks, and the first check waits for the channel to load.
 * Later manual checks and questions about the channel go to the same service.
 */
import type { UpdateChannel } from "@corvane/agent";
import type { PageRequest } from "@corvane/desktop";
import { getProfileStatus } from "../localProject/profileGuard.ts";
import { createLazyPreferenceStore } from "../userPreferences/preferenceStore.ts";
import { resolvePackagedUpdateChannel, resolveUpdateUrl } from "./feedAddress.ts";
import { createFeedUpdater } from "./feedUpdater.ts";
import { followUpdater } from "./followUpdater.ts";
import { installUpdateSupportCheck, thisSystem, updateSupportDbVersion } from "./releaseSupport.ts";
import { loadUpdateChannel } from "./updateChannel.ts";
import { registerUpdateChannels } from "./updateChannels.ts";
import { checkAndShowResult, requestDesktopUpdateCheck } from "./updateChecks.ts";
import type { Updater } from "./updater.ts";
import { sendUpdateEvent, type UpdateService, useChannel } from "./updateService.ts";

/**
 * Four hours, or 14,400,000 milliseconds.
 */
export const BACKGROUND_UPDATE_CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;
export const DEV_UPDATE_READY_VERSION_ENV = "RAVO_DEV_UPDATE_READY_VERSION";

export interface UpdatesOptions
  extends Pick<UpdateService, "desktop" | "siteUrl" | "getMainWindow" | "prepareShutdown" | "onChannelChange"> {
  assertTrustedSender: (request: PageRequest) => void;
  updater?: Updater;
  system?: UpdateService["system"];
}

/**
 * Null until `initUpdates` runs. Until then a manual check does nothing and the channel reads as
 * stable.
 */
let current: UpdateService | null = null;

export const getCurrentUpdateChannel = (): UpdateChannel => current?.channel ?? "stable";

/** With `notify` a message box shows how it went, else the caller hears of a failure. */
export async function requestManualDesktopUpdateCheck({ notify = false } = {}): Promise<void> {
  if (!current) return;
  await (notify ? checkAndShowResult(current) : requestDesktopUpdateCheck(current, { manual: true }));
}

/** Completes when the first check has begun. The page may ask from the first moment, and is answered when it can be. */
export async function initUpdates({ assertTrustedSender, ...options }: UpdatesOptions): Promise<void> {
  const { app } = options.desktop;
  const system = options.system ?? thisSystem();
  // `channelLoaded` begins as a placeholder, because loading the channel needs the finished
  // service object.
  const service: UpdateService = {
    ...options,
    system,
    updater: options.updater ?? createFeedUpdater(app.version, system),
    feedUrl: resolveUpdateUrl(app),
    openChannelStore: createLazyPreferenceStore({ name: "update-channel", fallbackDirName: "ravo-update-channel" }),
    channelLoaded: Promise.resolve(),
    channel: "stable",
    event: { status: "IDLE" },
    manualChecks: 0,
    isPretending: false,
    restarting: null,
  };
  current = service;
  // Set before the page's channels are registered, so that their handlers find the real promise
  // and not the placeholder.
  service.channelLoaded = loadChannel(service);
  registerUpdateChannels(service, assertTrustedSender);

  const { updater, feedUrl } = service;
  // Without a feed the updater is left unconfigured.
  if (feedUrl) updater.configure({ url: feedUrl, automatic: true });
  installUpdateSupportCheck(updater, updateSupportDbVersion(getProfileStatus()));
  // Listens before the first check begins, so that none of its events is missed.
  followUpdater(service);
  // An installed studio ignores the variable.
  if (!app.isPackaged) pretendReadyUpdate(service, process.env[DEV_UPDATE_READY_VERSION_ENV]?.trim());

  await service.channelLoaded;
  const checkInBackground = () => void requestDesktopUpdateCheck(service);
  checkInBackground();
  // The interval first fires after four hours, hence the direct call above. `unref` keeps the
  // timer from holding the process open.
  setInterval(checkInBackground, BACKGROUND_UPDATE_CHECK_INTERVAL_MS).unref();
}

async function loadChannel(service: UpdateService): Promise<void> {
  // Nightly only for an installed studio whose package says so, otherwise stable.
  const packagedChannel = resolvePackagedUpdateChannel(service.desktop.app);
  useChannel(service, await loadUpdateChannel(service.openChannelStore, packagedChannel));
}

function pretendReadyUpdate(service: UpdateService, version: string | undefined): void {
  // An unset variable, or one with only spaces, pretends nothing.
  if (!version) return;
  // With "9.9.9" the page is told that 9.9.9 is ready, though nothing was downloaded.
  sendUpdateEvent(service, { status: "READY", info: { version, files: [] } });
  service.isPretending = true;
}
