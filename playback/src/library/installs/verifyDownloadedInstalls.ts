import { getInstrumentManifest } from "../manifest/instrumentManifest.ts";
import { areInstrumentSamplesCached } from "../samples/sampleCache.ts";
import { markForRepair } from "./fetchInstalledSample.ts";
import { installableSamplePaths } from "./installableSamples.ts";
import { getAllInstallRecords, hydrate } from "./installRecords.ts";

/** Finds instruments whose files the browser has thrown away, or whose files the library has replaced. */
export async function verifyDownloadedInstalls(): Promise<void> {
  await hydrate();
  const downloaded = getAllInstallRecords().filter(
    ({ source, status }) => source === "downloaded" && status === "installed",
  );
  // Without the library's list, nobody knows which files there should be.
  if (downloaded.length === 0 || !(await getInstrumentManifest())) return;
  for (const { instrumentId } of downloaded) {
    const paths = await installableSamplePaths(instrumentId);
    if (paths.length === 0 || !(await areInstrumentSamplesCached(instrumentId, paths))) markForRepair(instrumentId);
  }
}
