import { getAppView, instrumentBaseId } from "@corvane/page/appState";
import type { InstrumentCatalogSnapshot } from "./catalogSnapshot.ts";
import type { InstallStatus, InstrumentInstallRecord } from "./installRecord.ts";

/** An instrument as lists show it, with what this computer has of it. */
export type InstrumentCatalogRow = InstrumentCatalogSnapshot["instruments"][number] & {
  readonly install?: InstrumentInstallRecord;
};

export function attachInstallRecords(
  snapshot: InstrumentCatalogSnapshot | null | undefined,
  records: readonly InstrumentInstallRecord[],
): readonly InstrumentCatalogRow[] {
  const installs = new Map(records.map((record) => [record.instrumentId, record]));
  return (snapshot?.instruments ?? []).map((instrument) => ({ ...instrument, install: installs.get(instrument.id) }));
}

type Row = Pick<InstrumentCatalogRow, "id" | "install">;

export const getInstallStatus = ({ install }: Row): InstallStatus => install?.status ?? "not_installed";

/** The instrument that the view itself is installing keeps its button, which shows that it is at work. */
export const canDownloadInstrument = (row: Row, busyId: string | null | undefined): boolean =>
  getInstallStatus(row) !== "installed" || row.id === busyId;

export function canRemoveInstrumentDownload(
  row: Row,
  busyId: string | null | undefined,
  usesLocalAssets: boolean,
): boolean {
  const isThere = ["installed", "needs_repair", "failed"].includes(getInstallStatus(row));
  return isThere && row.id !== busyId && (row.install?.source === "downloaded" || !usesLocalAssets);
}

/** The open project's tracks by name. */
export function tracksUsingInstrument(instrumentId: string): readonly string[] {
  const { projectId, lists, entities } = getAppView();
  const trackIds = (projectId && lists.tracksByProject.get(projectId)) || [];
  return trackIds.flatMap((id) => {
    const track = entities.tracks.get(id);
    return track && instrumentBaseId(track.presetId || track.instrumentId) === instrumentId ? [track.name || id] : [];
  });
}
