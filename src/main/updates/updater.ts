import type { DownloadProgress, ReleaseInfo } from "@corvane/agent";
import type { Emitter } from "@corvane/desktop";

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
  /** False for a build that some package of the system updates. */
  readonly canInstall: boolean;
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

  constructor(message = "This build is updated by its package") {
    super(message);
  }
}
