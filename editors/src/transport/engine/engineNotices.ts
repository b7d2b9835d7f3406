/*
 * Listens for what keeps sounds from being heard and turns it into warnings. Failed instruments
 * and recoveries arrive through handlers set on the player, blocked synth notes and missing assets
 * through bindings, and the returned function takes all of them off again. Repeats are held back:
 * by time for instruments and notes, for good for assets, whose set outlives each call.
 */
import { getAppView } from "@corvane/page/appState";
import { saysDiskIsFull } from "@corvane/page/log";
import { onAssetUnavailable } from "@corvane/page/project/read";
import type { PlatformAdapter } from "@corvane/page/session";
import type { InstrumentLoadFailure, MultiTrackPlayer } from "@corvane/playback/bridge";
import { InstrumentNotInstalledError, instrumentInstallService } from "@corvane/playback/library";
import { type BlockedSynthSampleNote, bindSynthSampleNoteOnBlockedHandler } from "@corvane/playback/player";

const NOTICE_THROTTLE_MS = 15_000;
const NOTICE_THROTTLE_MAX_KEYS = 256;

/** One clip is often placed many times, and its project opened again: it is told of once. */
const toldAssets = new Set<string>();

/** Tells the user why something isn't heard. */
export function showEngineNotices(player: MultiTrackPlayer, notify: PlatformAdapter["notify"]): () => void {
  const warn = (message: string) => notify("warn", message);
  // Two separate memories, so a flood of blocked notes can't push the instrument failures out of
  // theirs.
  const [isLoadFailureNew, isBlockedNoteNew] = [throttle(), throttle()];

  player.instrumentLoadFailureHandler = (failure) => {
    // It is on its way, and is heard as soon as it is there.
    if (instrumentInstallService.isOnItsWay(failure.instrumentId)) return;
    // The user is asked whether to download it.
    if (failure.error instanceof InstrumentNotInstalledError) return;
    // Asked after the two silent cases above, since asking also counts as showing: a failure that
    // is passed over must not use up the time of a later one that should be told.
    if (!isLoadFailureNew(instrumentLoadFailureNoticeKey(failure))) return;
    const { instrumentId, attemptCount, error } = failure;
    if (error instanceof Error && saysDiskIsFull(error.message)) {
      warn("An instrument can't be loaded: your disk is full. Make room on it, then try again.");
      return;
    }
    warn(
      `Failed to load ${instrumentId} after ${attemptCount} attempts. Please try switching instruments or retrying.`,
    );
  };
  player.recoveryEventHandler = ({ success, repeated }) => {
    // A recovery that worked is silent only the first time. One that is repeated warns whether it
    // succeeded or not.
    if (success && !repeated) return;
    warn(
      repeated
        ? "Audio recovery was requested again too quickly. Stop playback and try again."
        : "Audio engine recovery failed. Stop playback and try again.",
    );
  };
  const unbinds = [
    bindSynthSampleNoteOnBlockedHandler((note) => {
      // Sorted, so the same missing samples in another order give the same key and no second
      // notice.
      const key = [projectKey(), note.trackId, note.missingSampleIds.toSorted().join(",")].join(":");
      if (isBlockedNoteNew(key)) warn(synthSampleBlockedMessage(note));
    }),
    onAssetUnavailable(({ projectId, assetId, reason }) => {
      const key = [projectId, assetId, reason].join("\0");
      if (toldAssets.has(key)) return;
      toldAssets.add(key);
      warn(
        reason === "engine-capacity"
          ? "The audio engine has no room for another sample, so playback continues without an audio clip. Reopening the project frees the samples it no longer uses."
          : "An audio clip is unavailable, so playback continues without it.",
      );
    }),
  ];
  return () => {
    player.instrumentLoadFailureHandler = null;
    player.recoveryEventHandler = null;
    for (const unbind of unbinds) unbind();
  };
}

const projectKey = () => getAppView().projectId || "none";

const instrumentLoadFailureNoticeKey = ({ trackId, presetId }: InstrumentLoadFailure): string =>
  [projectKey(), trackId, presetId].join(":");

export function synthSampleBlockedMessage({ missingSampleIds, reason }: BlockedSynthSampleNote): string {
  const subject = missingSampleIds.length === 1 ? "sample" : `${missingSampleIds.length} samples`;
  // An unavailable sample will stay silent, while any other reason is told as still loading. Two
  // missing ids read as "2 samples", a single one as "sample".
  return reason === "unavailable"
    ? `Synth ${subject} unavailable — notes that use it will be silent.`
    : `Synth ${subject} still loading — notes may be silent until preload finishes.`;
}

/** Answers whether a notice has not been shown of late, and counts it as shown. */
export function throttle(): (key: string) => boolean {
  const shownAt = new Map<string, number>();
  return (key) => {
    const now = performance.now();
    // A refusal doesn't renew the time. Shown at 0 ms, a key is refused at 10,000 and passes again
    // at 15,000, however often it was asked in between.
    if (now - (shownAt.get(key) ?? Number.NEGATIVE_INFINITY) < NOTICE_THROTTLE_MS) return false;
    // Last in the order, which is that of their times.
    shownAt.delete(key);
    shownAt.set(key, now);
    // A Map runs in the order of insertion, so the keys shown longest ago go first, until 256 are
    // left. A key dropped this way counts as new when it comes again.
    for (const [oldest] of shownAt) {
      if (shownAt.size <= NOTICE_THROTTLE_MAX_KEYS) break;
      shownAt.delete(oldest);
    }
    return true;
  };
}
