import { deleteCachedInstrumentSamples } from "../samples/sampleCache.ts";
import { installableSamplePaths } from "./installableSamples.ts";
import { forgetInstall, getAllInstallRecords, getInstallRecord, hydrate, notifySubscribers } from "./installRecords.ts";

export async function uninstall(instrumentId: string): Promise<void> {
  await hydrate();
  const record = getInstallRecord(instrumentId);
  // A download that is under way would end as installed, without the files that had arrived by now.
  if (!record || record.status === "installing") return;
  if (record.source === "downloaded") await deleteOwnSamples(instrumentId);
  await forgetInstall(instrumentId);
  notifySubscribers();
}

/** A library may serve one recording to several instruments: a grand piano, and the same with a softer filter. */
async function deleteOwnSamples(instrumentId: string): Promise<void> {
  const others = getAllInstallRecords().filter(
    (each) => each.source === "downloaded" && each.instrumentId !== instrumentId,
  );
  const needed = new Set((await Promise.all(others.map((each) => installableSamplePaths(each.instrumentId)))).flat());
  const own = (await installableSamplePaths(instrumentId)).filter((path) => !needed.has(path));
  // Without a list, all of the instrument's files would be meant.
  if (own.length > 0) await deleteCachedInstrumentSamples(instrumentId, own);
}

export async function uninstallAllDownloaded(): Promise<void> {
  for (const { instrumentId, source } of getAllInstallRecords())
    if (source === "downloaded") await uninstall(instrumentId);
}
