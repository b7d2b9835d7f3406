/*
 * Fills the window with a notice when this build may not open the profile, and offers a restart
 * once an update is ready. The hook at the end supplies the newest update event, from a
 * subscription and from one question about the present state. The button hands over to the desktop
 * bridge, and a failure comes back as text on the same screen. Without a bridge the event stays
 * idle and the notice stands without a button.
 */
import type { UpdateEvent } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { messageOf } from "@corvane/page/log";
import { Button } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { Gate } from "../../signIn/Gate.tsx";
import { StoredTheme } from "./StoredTheme.tsx";

const TITLE = "This profile needs a newer Corvane Studio";

/** A newer build has changed the profile in a way that this one doesn't know: nothing else may touch it. */
export function ProfileLockedScreen({ lastAppVersion }: { lastAppVersion: string | null }) {
  const update = useUpdateEvent();
  const [error, setError] = useState("");
  const usedBy = lastAppVersion ? `Corvane Studio ${lastAppVersion}` : "a newer Corvane Studio";
  const advice = lastAppVersion ? "Install that build" : "Install the newer build";

  function restart(): void {
    // The message of an earlier attempt goes first, so that it doesn't stand there while the new
    // one runs.
    setError("");
    desktopBridge()
      ?.updates.restart()
      .catch((failure) => setError(`Couldn't restart to update: ${messageOf(failure, "please try again.")}`));
  }
  return (
    <StoredTheme>
      <div role="alertdialog" aria-label={TITLE} className="whole-window" data-testid="profile-locked">
        <Gate
          title={TITLE}
          text={`This profile was used by ${usedBy}. ${advice}, or wait for the next stable release.`}
          moreText="Your projects are unchanged. This build won't open them so it can't damage them."
        >
          {update.status === "READY" && (
            <Button variant="primary" data-testid="profile-locked-restart" onClick={restart}>
              Restart to update to {update.info.version}
            </Button>
          )}
          {error && (
            <p role="alert" data-testid="profile-locked-restart-error">
              {error}
            </p>
          )}
        </Gate>
      </div>
    </StoredTheme>
  );
}

function useUpdateEvent(): UpdateEvent {
  const [event, setEvent] = useState<UpdateEvent>({ status: "IDLE" });
  useEffect(() => {
    const updates = desktopBridge()?.updates;
    // An answer to getState can be older than an event that overtook it. After the first event the
    // answer is dropped, so a late IDLE can't take away a button that READY has brought.
    let isNewest = true;
    const stop = updates?.onEvent((next) => {
      isNewest = false;
      setEvent(next);
    });
    // Asked after subscribing: a change between the two steps still arrives as an event.
    updates
      ?.getState()
      .then((state) => isNewest && setEvent(state.event))
      .catch(() => {});
    return stop;
  }, []);
  return event;
}
