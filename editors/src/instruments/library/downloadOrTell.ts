import { errorMessageOf, pageLogger, saysDiskIsFull } from "@corvane/page/log";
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
    const advice = adviceForDownload(errorMessageOf(error, ""));
    notify("error", `“${instrument.displayName}” couldn’t be downloaded. ${advice}`, {
      label: "Try again",
      run: () => void downloadOrTell(notify, instrument, options),
    });
  }
}

/** What helps a download that has failed for that reason. */
const adviceForDownload = (reason: string): string =>
  saysDiskIsFull(reason)
    ? "Your disk is full. Make room on it, then try again."
    : "Check your connection and try again.";

/** The same for several, of which some may have come. */
export function adviceForDownloads(instrumentIds: readonly string[]): string {
  const reasons = instrumentIds.map((id) => instrumentInstallService.getInstallRecord(id)?.error ?? "");
  return adviceForDownload(reasons.find(saysDiskIsFull) ?? "");
}
