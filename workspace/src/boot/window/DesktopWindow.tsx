import type { ProfileStatus } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { lazy, Suspense, useEffect, useState } from "react";
import { AgentExperience } from "../AgentExperience.tsx";
import { NotificationToasts } from "../notices/NotificationToasts.tsx";
import { FailureBoundary } from "./FailureBoundary.tsx";
import "./window.css";

const ProfileLockedScreen = lazy(async () => ({
  default: (await import("./ProfileLockedScreen.tsx")).ProfileLockedScreen,
}));

/** The whole window. There is one for as long as the page lives. */
export function DesktopWindow() {
  const [profile, setProfile] = useState<ProfileStatus | null>(null);
  const [isFullscreen, setFullscreen] = useState(false);
  useEffect(() => desktopBridge()?.onFullscreenChange(setFullscreen), []);
  useEffect(() => {
    askForProfile().then(setProfile);
  }, []);
  return (
    <div className="desktop-window" data-fullscreen={isFullscreen || undefined}>
      {profile?.locked && (
        <Suspense>
          <ProfileLockedScreen lastAppVersion={profile.lastAppVersion} />
        </Suspense>
      )}
      {profile?.locked === false && (
        <FailureBoundary>
          <AgentExperience />
          <NotificationToasts />
        </FailureBoundary>
      )}
    </div>
  );
}

/** The store refuses a profile that it can't open by itself too: not to know is no reason to keep the user out. */
async function askForProfile(): Promise<ProfileStatus> {
  try {
    return (await desktopBridge()?.getProfileStatus()) ?? { locked: false };
  } catch {
    return { locked: false };
  }
}
