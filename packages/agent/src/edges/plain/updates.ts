import { plainChannel, plainEvent } from "./plainEdge.ts";

export type UpdateChannel = "stable" | "nightly";

/** What the feed says of a release. What isn't named here passes through untouched. */
export interface ReleaseInfo {
  readonly version: string;
  /** The version of the local database that the release can open. */
  readonly dbVersion?: unknown;
  /** The oldest macOS that the release runs on, by the version of its kernel. */
  readonly minimumSystemVersion?: string;
  readonly [field: string]: unknown;
}

export interface DownloadProgress {
  readonly percent?: number;
  readonly transferred?: number;
  readonly total?: number;
  readonly [field: string]: unknown;
}

/** How the update stands, as the page is told. */
export type UpdateEvent =
  | { readonly status: "IDLE" | "CHECKING" }
  | { readonly status: "AVAILABLE" | "READY"; readonly info: ReleaseInfo }
  | { readonly status: "DOWNLOADING"; readonly progress: DownloadProgress }
  /** With `info` it is no failure: the release was found, and has to be installed from outside the studio. */
  | { readonly status: "ERROR"; readonly error: string; readonly info?: ReleaseInfo }
  | { readonly status: "UNSUPPORTED_OS"; readonly info: ReleaseInfo; readonly minimumMacOS: string };

export interface UpdateSnapshot {
  event: UpdateEvent;
  channel: UpdateChannel;
  /** Otherwise releases are installed from outside the studio. */
  canInstall: boolean;
  releaseNotesUrl?: string;
}

export const updatesEdge = {
  getState: plainChannel<() => UpdateSnapshot>("updates/get-state"),
  checkForUpdates: plainChannel<() => void>("updates/check"),
  setChannel: plainChannel<(channel: UpdateChannel) => UpdateSnapshot>("updates/set-channel", 1),
  restart: plainChannel<() => void>("updates/restart"),
};

export const updatesEvents = { event: plainEvent<UpdateEvent>("updates:event") };
