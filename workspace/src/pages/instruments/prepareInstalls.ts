import { pageLogger } from "@corvane/page/log";
import { hasAudioHostBridge } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";

/** Looks first for what is lost, so that the starter pack is downloaded again where it has gaps. */
export async function prepareInstalls(): Promise<void> {
  const { hydrate, verifyDownloadedInstalls, seedStarterPackIfNeeded } = instrumentInstallService;
  try {
    await hydrate();
    await verifyDownloadedInstalls();
  } catch (error) {
    pageLogger.warn("[InstrumentBootstrap] Failed to verify installed instrument cache:", error);
  }
  if (!hasAudioHostBridge()) return;
  try {
    await seedStarterPackIfNeeded();
  } catch (error) {
    pageLogger.warn("[InstrumentBootstrap] The starter pack could not be lined up:", error);
  }
}
