/*
 * Fetches the JSON file of the chosen channel, checks its shape and compares its version with the
 * running one. `configure` and `setChannel` only store values that a check reads when it starts,
 * so they must come before it. The outcome is told through events, and a failed check also throws
 * to its caller. Downloading and installing are refused.
 */
import { EventEmitter } from "node:events";
import type { ReleaseInfo } from "@corvane/agent";
import { z } from "zod";
import { compareVersions } from "./compareVersions.ts";
import { type RunningSystem, requiredMacOSForUpdate, thisSystem } from "./releaseSupport.ts";
import { type FeedChannel, UpdatedByPackageError, type Updater, type UpdaterEvents } from "./updater.ts";

const FEED_TIMEOUT_MS = 30_000;

/**
 * Other fields pass through untouched. A version needs three numbers: "1.4.0-nightly.3" is
 * accepted, "1.4" and "v1.4.0" are not.
 */
const releaseSchema = z.looseObject({
  version: z.string().regex(/^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/),
  minimumSystemVersion: z.string().optional(),
});

/**
 * Finds releases in a feed: a folder on the web that holds the newest release of each channel, as "latest.json" and
 * "nightly.json". Installing them is left to whatever package the studio came in.
 */
export function createFeedUpdater(runningVersion: string, system: RunningSystem = thisSystem()): Updater {
  const events = new EventEmitter<UpdaterEvents>();
  let feed = { url: "", automatic: false };
  let channel: FeedChannel = "latest";

  async function findRelease(): Promise<ReleaseInfo | null> {
    // A feed address with or without closing slashes leads to the same file.
    const release = await fetchRelease(`${feed.url.replace(/\/+$/, "")}/${channel}.json`);
    // A newer release that this system can't run counts as not available too. It is sent with the
    // event, so that a listener can find out which of the two reasons applies.
    if (compareVersions(release.version, runningVersion) <= 0 || !updater.isSupported(release)) {
      events.emit("not-available", release);
      return null;
    }
    events.emit("available", release);
    // Must follow "available": `followUpdater` adds the version to this error only while the
    // service's event is AVAILABLE.
    if (feed.automatic) events.emit("failed", new UpdatedByPackageError());
    return release;
  }

  const updater: Updater = {
    canInstall: false,
    on: (event, listener) => void events.on(event, listener as never),
    once: (event, listener) => void events.once(event, listener as never),
    off: (event, listener) => void events.off(event, listener as never),
    configure(next) {
      feed = next;
    },
    setChannel(next) {
      channel = next;
    },
    isSupported: (release) => requiredMacOSForUpdate(release, system) === null,
    async check() {
      events.emit("checking");
      try {
        return await findRelease();
      } catch (error) {
        // Listeners learn of background failures here, and the rethrow tells whoever awaits the
        // check.
        events.emit("failed", error as Error);
        throw error;
      }
    },
    async download() {
      throw new UpdatedByPackageError();
    },
    quitAndInstall() {
      throw new UpdatedByPackageError();
    },
  };
  return updater;
}

async function fetchRelease(url: string): Promise<ReleaseInfo> {
  const response = await askFeed(url);
  if (!response.ok) {
    // Nobody reads this body, so it is cancelled to free the connection.
    await response.body?.cancel();
    throw new Error(`The update feed answered with the status ${response.status}.`);
  }
  // An answer that isn't JSON becomes undefined, fails the schema and ends in the same error as a
  // wrong shape.
  const { data: release } = releaseSchema.safeParse(await response.json().catch(() => undefined));
  if (!release) throw new Error("The update feed's answer names no release.");
  return release;
}

/** A failed request says only in its cause what was wrong. */
async function askFeed(url: string): Promise<Response> {
  try {
    return await fetch(url, { cache: "no-cache", signal: AbortSignal.timeout(FEED_TIMEOUT_MS) });
  } catch (error) {
    const { message, cause } = error as Error & { cause?: NodeJS.ErrnoException };
    // A timeout has no cause, so the error's own message comes last.
    console.warn("[updates] The update feed can't be reached:", cause?.message || cause?.code || message);
    throw new Error("The update server can't be reached. Check your connection, then try again.", { cause: error });
  }
}
