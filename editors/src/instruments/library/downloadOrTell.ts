import { pageLogger } from "@corvane/page/log";
import type { PlatformAdapter } from "@corvane/page/session";
import { type InstallOptions, instrumentInstallService } from "@corvane/playback/library";

interface WantedInstrument {
  readonly id: string;
  readonly displayName: string;
}

/** For an instrument that was asked for by hand: whoever has cancelled it knows, and everybody else is told. */
export async function downloadOrTell(
  notify: PlatformAdapter["notify"],
  instrument: WantedInstrument,
  options?: InstallOptions,
): Promise<void> {
  try {
    await instrumentInstallService.install(instrument.id, options);
  } catch (error) {
    if (error instanceof Error && error.name === "AbortError") return;
    pageLogger.error(`[downloadOrTell] ${instrument.id} could not be downloaded:`, error);
    notify("error", `“${instrument.displayName}” couldn’t be downloaded. Check your connection and try again.`, {
      label: "Try again",
      run: () => void downloadOrTell(notify, instrument, options),
    });
  }
}
