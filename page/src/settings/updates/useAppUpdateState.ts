/*
 * Follows the main process's update events through the desktop bridge and offers the operations
 * that act on them. Each mounted view has one follower: its effect subscribes and asks for the
 * present state, and both answers pass through `applyUpdateEvent` into React state. The operations
 * write to the same state, and their writes are dropped once the view is gone. A restart has to
 * get past running file work and the end of a recording before the bridge is called.
 */
import type { UpdateChannel } from "@corvane/agent";
import { useEffect, useState } from "react";
import { desktopBridge } from "../../desktop/desktopBridge.ts";
import { areFilesInWork } from "../../desktop/windowHold.ts";
import { messageOf } from "../../log/messageOf.ts";
import { applyUpdateEvent, CHECK_FAILED, NO_UPDATE, type UpdateProgress } from "./appUpdate.ts";
import { prepareForRestart, RESTART_FAILED, type RestartResult } from "./restartForUpdate.ts";

interface AppUpdateState extends UpdateProgress {
  /** Whether this build can be updated at all. */
  readonly supported: boolean;
  /** Null until the main process has told. */
  readonly channel: UpdateChannel | null;
  /** Of the running version. */
  readonly releaseNotesUrl: string | null;
  readonly restarting: boolean;
  readonly canInstall: boolean;
  readonly check: () => Promise<void>;
  readonly restart: () => Promise<RestartResult>;
  readonly setChannel: (channel: UpdateChannel) => Promise<void>;
}

/** Follows the application's update for as long as the view is there. */
export function useAppUpdateState(): AppUpdateState {
  const [state, setState] = useState(START);
  // The lazy initialiser makes one follower per mount, so its flags survive renders and its
  // operations keep their identity.
  const [follower] = useState(() => createFollower(setState));
  useEffect(() => follower.follow(), [follower]);
  return { ...state, ...follower.operations };
}

/**
 * Looks the bridge up on each use, except that `supported` is settled when the follower is made.
 */
const updatesBridge = () => desktopBridge()?.updates;

const START = {
  ...NO_UPDATE,
  channel: null as UpdateChannel | null,
  releaseNotesUrl: null as string | null,
  restarting: false,
  canInstall: true,
};
type FollowedState = typeof START;

function createFollower(setState: (change: (before: FollowedState) => FollowedState) => void) {
  let isShown = false;
  // A plain variable rather than state, so a second click is caught even before React has rendered
  // the first.
  let isRestarting = false;
  const change = (values: Partial<FollowedState>) => {
    // The updater form merges into the latest state, so two changes before one render don't
    // overwrite each other.
    if (isShown) setState((before) => ({ ...before, ...values }));
  };
  const apply = (event: Parameters<typeof applyUpdateEvent>[1]) => {
    if (isShown) setState((before) => ({ ...before, ...applyUpdateEvent(before, event) }));
  };

  // Ends a restart that had begun: it frees the flag for another try, clears the busy state and
  // hands the reason back.
  function refuse(reason: string, values: Partial<FollowedState> = {}): RestartResult {
    isRestarting = false;
    change({ ...values, restarting: false });
    return { restarted: false, reason };
  }

  return {
    follow() {
      isShown = true;
      // Belongs to this one call, while `isShown` is shared and turns true again if the effect
      // reruns. Without it, a late answer to an earlier run would be applied.
      let isCurrent = true;
      const updates = updatesBridge();
      // Subscribes before asking for the state, so an event in between isn't missed.
      const unsubscribe = updates?.onEvent(apply);
      updates
        ?.getState()
        .then(({ event, channel, releaseNotesUrl, canInstall }) => {
          if (!isCurrent) return;
          apply(event);
          change({ channel, canInstall, releaseNotesUrl: releaseNotesUrl ?? null });
        })
        .catch(() => {});
      return () => {
        isShown = false;
        isCurrent = false;
        unsubscribe?.();
      };
    },
    operations: {
      supported: updatesBridge() !== undefined,

      async check() {
        const updates = updatesBridge();
        if (!updates) return;
        // Shown before the main process answers, and takes away an earlier error.
        change({ status: "CHECKING", error: null });
        try {
          // The resolved value is not used; the outcome arrives as events, and only a rejection is
          // written here.
          await updates.checkForUpdates();
        } catch (error) {
          change({ status: "ERROR", error: messageOf(error, CHECK_FAILED) });
        }
      },

      async restart(): Promise<RestartResult> {
        const restart = updatesBridge()?.restart;
        if (!restart) return { restarted: false, reason: "Restarting to update is not available in this build." };
        // Doesn't go through `refuse`, which would clear the flag of the restart that is still
        // running.
        if (isRestarting) return { restarted: false, reason: "Already restarting." };
        isRestarting = true;
        change({ restarting: true });
        try {
          // Comes before the recording is ended, so a refusal for file work leaves the recording
          // alone.
          if (areFilesInWork()) {
            return refuse(
              "An import, an export or a copy of a project is still running. Restart again when it has finished.",
            );
          }
          // With nothing bound there is nothing to end, and the undefined result counts as
          // prepared.
          const isPrepared = (await prepareForRestart.current()?.()) ?? true;
          if (!isPrepared) return refuse("The recording is still saving. Restart again when it has finished.");
          await restart();
          // The flag and the busy state stay set after success, so no second restart begins while
          // the application goes down.
          return { restarted: true };
        } catch (error) {
          const reason = messageOf(error, RESTART_FAILED);
          // The reason goes into the state as well as to the caller; the status is left as it was.
          return refuse(reason, { error: reason });
        }
      },

      async setChannel(channel: UpdateChannel) {
        // A rejection passes to the caller. Without a bridge or an answer the state keeps its old
        // channel.
        const answer = await updatesBridge()?.setChannel(channel);
        if (!answer) return;
        change({ channel: answer.channel });
        // The answer brings its own event, because what was found on one channel need not hold on
        // the other.
        apply(answer.event);
      },
    },
  };
}
