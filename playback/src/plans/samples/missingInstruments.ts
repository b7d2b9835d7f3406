import { instrumentBaseId, isUserSampleInstrumentId } from "@corvane/page/appState";
import { isUserPresetId } from "@corvane/sound-catalog";
import { instrumentInstallService } from "../../library/installs/instrumentInstallService.ts";

const LONGEST_WAIT_MS = 120_000;

/** Ends when the instrument is no longer on its way, however that went, and after two minutes at the latest. */
export function waitWhileInstrumentInstalling(instrumentId: string, longestMs = LONGEST_WAIT_MS): Promise<void> {
  const isOnItsWay = () => instrumentInstallService.isOnItsWay(instrumentId);
  if (!isOnItsWay()) return Promise.resolve();
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      unsubscribe();
      resolve();
    };
    const timer = setTimeout(finish, longestMs);
    const unsubscribe = instrumentInstallService.subscribe(() => {
      if (!isOnItsWay()) finish();
    });
  });
}

/** What the preset's instrument lacks, where anything is known of it: "installing" or another state. */
export function missingInstrumentStatus(presetId: string) {
  if (isUserPresetId(presetId)) return undefined;
  const instrumentId = instrumentBaseId(presetId);
  if (instrumentInstallService.isOnItsWay(instrumentId)) return "installing";
  const status = instrumentInstallService.getInstallRecord(instrumentId)?.status;
  return status === "installed" ? undefined : status;
}

/** Whether the preset's instrument has yet to be installed, also when nothing is known of it here. */
export const isInstrumentMissing = (presetId: string): boolean =>
  !isUserPresetId(presetId) &&
  !isUserSampleInstrumentId(presetId) &&
  !instrumentInstallService.isInstalled(instrumentBaseId(presetId));

/** The instrument's name in the library. */
export async function instrumentName(presetId: string): Promise<string> {
  const id = instrumentBaseId(presetId);
  const known = instrumentInstallService.getInstallRecord(id)?.displayName;
  if (known) return known;
  const catalog = await instrumentInstallService.getCatalogSnapshot().catch(() => undefined);
  return catalog?.instruments.find((each) => each.id === id)?.displayName ?? id;
}
