import type { Emitter } from "@corvane/desktop";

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

export type UpdaterEvents = {
  checking: [];
  available: [release: ReleaseInfo];
  /** With the newest release, which this build already is, or can't become. */
  "not-available": [release: ReleaseInfo];
  failed: [error: Error];
  progress: [progress: DownloadProgress];
  downloaded: [release: ReleaseInfo];
  /** On macOS, where the system's own installer takes the download over. */
  staged: [];
};

export type FeedChannel = "latest" | "nightly";

/** Finds, downloads and installs releases. No release older than the running build is ever offered. */
export interface Updater extends Emitter<UpdaterEvents> {
  /** Automatic: a release is downloaded as soon as it is found, and installed at the latest when the studio ends. */
  configure(feed: { url: string; automatic: boolean }): void;
  setChannel(channel: FeedChannel): void;
  /** Decides over every newer release before it is offered; can be replaced. */
  isSupported: (release: ReleaseInfo) => boolean;
  /** Answers the release that it offers. Reads nothing in the user-data folder, which may be out of reach. */
  check(): Promise<ReleaseInfo | null>;
  download(): Promise<void>;
  /** Ends the studio by itself. */
  quitAndInstall(): void;
}

/** Thrown by an updater that can find a release, but not install it. */
export class UpdatedByPackageError extends Error {
  override readonly name = "UpdatedByPackageError";

  constructor() {
    super("This build is updated by its package");
  }
}
