import {
  releaseNotesUrl,
  sendPlainEvent,
  type UpdateChannel,
  type UpdateEvent,
  type UpdateSnapshot,
  updatesEvents,
} from "@corvane/agent";
import type { Desktop, DesktopWindow } from "@corvane/desktop";
import type { PreferenceStore } from "../userPreferences/preferenceStore.ts";
import type { RunningSystem } from "./releaseSupport.ts";
import { applyUpdateChannel } from "./updateChannel.ts";
import type { Updater } from "./updater.ts";

/** What there is one of while the studio keeps itself up to date. */
export interface UpdateService {
  readonly desktop: Pick<Desktop, "app" | "requests" | "dialogs" | "focusedWindow">;
  readonly updater: Updater;
  readonly system: RunningSystem;
  /** Null where there is no feed that is safe to use. */
  readonly feedUrl: string | null;
  /** The makers' web site; empty where none is set. The studio's own service may move there while it starts. */
  readonly siteUrl: () => string;
  readonly getMainWindow: () => DesktopWindow | null;
  /** Takes the studio down in order, before an update takes its place. */
  readonly prepareShutdown: () => Promise<void>;
  readonly onChannelChange: (channel: UpdateChannel) => void;
  readonly openChannelStore: () => Promise<PreferenceStore>;
  /** Until then the packaged channel isn't known to be the wanted one. */
  channelLoaded: Promise<void>;
  channel: UpdateChannel;
  event: UpdateEvent;
  /** Checks that a person has asked for, and that haven't ended. */
  manualChecks: number;
  /** Whether an update is only shown as ready, so that the page can be developed. */
  isPretending: boolean;
  restarting: Promise<void> | null;
}

export function getUpdateSnapshot({ event, channel, siteUrl, desktop, updater }: UpdateService): UpdateSnapshot {
  const notes = releaseNotesUrl(siteUrl(), desktop.app.version);
  return { event, channel, canInstall: updater.canInstall, ...(notes && { releaseNotesUrl: notes }) };
}

export function useChannel(service: UpdateService, channel: UpdateChannel): void {
  service.channel = channel;
  applyUpdateChannel(service.updater, channel);
  service.onChannelChange(channel);
}

/** A downloaded update is final: nothing that comes after it counts. */
export function sendUpdateEvent(service: UpdateService, event: UpdateEvent): void {
  if (service.event.status === "READY") return;
  service.event = event;
  const window = service.getMainWindow();
  if (!window || window.isDestroyed()) return;
  try {
    sendPlainEvent(window.page, updatesEvents.event, event);
  } catch (error) {
    console.error("[updates] Failed to send update event:", error);
  }
}
