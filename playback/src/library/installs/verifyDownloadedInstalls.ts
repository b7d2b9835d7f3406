import { getInstrumentManifest } from "../manifest/instrumentManifest.ts";
import { areInstrumentSamplesCached } from "../samples/sampleCache.ts";
import { markForRepair } from "./fetchInstalledSample.ts";
import { installableSamplePaths } from "./installableSamples.ts";
import { getAllInstallRecords, hydrate } from "./installRecords.ts";

/** Finds instruments whose files the browser has thrown away, or whose files the library has replaced. */
export async function verifyDownloadedInstalls(): Promise<void> {
  await hydrate();
  // Nobody knows then which files there should be.
  if (!(await getInstrumentManifest())) return;
  for (const { instrumentId, source, status } of getAllInstallRecords()) {
    if (source !== "downloaded" || status !== "installed") continue;
    const paths = await installableSamplePaths(instrumentId);
    if (paths.length === 0 || !(await areInstrumentSamplesCached(instrumentId, paths))) markForRepair(instrumentId);
  }
}
