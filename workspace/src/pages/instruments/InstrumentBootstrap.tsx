import { MissingProjectSamplersPrompt } from "@corvane/editors/instruments";
import { pageLogger } from "@corvane/page/log";
import { sessionStore } from "@corvane/page/session";
import { hasAudioHostBridge } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { useEffect } from "react";

/** Sees to it that the instruments are there which the studio and the open project need. */
export function InstrumentBootstrap() {
  const hasProject = sessionStore.use.projectId() !== "";
  useEffect(() => {
    void verifyInstalls();
    if (hasAudioHostBridge()) void seedStarterPack();
  }, []);
  return hasProject && <MissingProjectSamplersPrompt />;
}

async function verifyInstalls(): Promise<void> {
  try {
    await instrumentInstallService.hydrate();
    await instrumentInstallService.verifyDownloadedInstalls();
  } catch (error) {
    pageLogger.warn("[InstrumentBootstrap] Failed to verify installed instrument cache:", error);
  }
}

async function seedStarterPack(): Promise<void> {
  try {
    await instrumentInstallService.seedStarterPackIfNeeded();
  } catch (error) {
    pageLogger.warn("[InstrumentBootstrap] The starter pack could not be lined up:", error);
  }
}
