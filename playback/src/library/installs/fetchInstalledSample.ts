/*
 * Finds a sample of an installed instrument, beside the page or in the sample cache, depending on
 * the source in its install record. Both lookups wait for hydrate first, since the records are
 * read from memory and every instrument would seem missing before that.
 */
import { localInstrumentBaseUrl, remoteSampleUrl, sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import { cachedSampleResponse } from "../samples/sampleCache.ts";
import { InstrumentNotInstalledError, MISSING_SAMPLES, SampleNotCachedError } from "./installRecord.ts";
import { getInstallRecord, hydrate, isInstalled, setInstall } from "./installRecords.ts";

/** A file of an installed instrument. When it is gone, the instrument is marked, so that it gets installed again. */
export async function fetchInstalledSample(instrumentId: string, samplePath: string): Promise<Response> {
  await hydrate();
  const record = getInstallRecord(instrumentId);
  if (record?.status !== "installed") throw new InstrumentNotInstalledError(instrumentId);
  if (record.source === "bundled") {
    const response = await fetch(sampleFileAddress(localInstrumentBaseUrl() + samplePath));
    if (!response.ok) throw new SampleNotCachedError(instrumentId, samplePath);
    return response;
  }
  const cached = await cachedSampleResponse(samplePath);
  if (cached) return cached;
  // Marked before the throw, so that the record already asks for repair when the caller sees the
  // error.
  markForRepair(instrumentId);
  throw new SampleNotCachedError(instrumentId, samplePath);
}

export function markForRepair(instrumentId: string): void {
  const record = getInstallRecord(instrumentId);
  // Other states stay as they are: a download under way must not turn into "needs_repair".
  if (record?.status === "installed") setInstall({ ...record, status: "needs_repair", error: MISSING_SAMPLES });
}

type SampleFetchTarget = { readonly mode: "bundled" | "cached"; readonly url: string };

export async function resolveSampleFetchTarget(instrumentId: string, samplePath: string): Promise<SampleFetchTarget> {
  await hydrate();
  if (!isInstalled(instrumentId)) throw new InstrumentNotInstalledError(instrumentId);
  if (getInstallRecord(instrumentId)?.source === "bundled")
    return { mode: "bundled", url: localInstrumentBaseUrl() + samplePath };
  // The address is the remote one even though the file is in the cache. A missing file leaves the
  // record unmarked here.
  if (await cachedSampleResponse(samplePath)) return { mode: "cached", url: remoteSampleUrl(samplePath) };
  throw new SampleNotCachedError(instrumentId, samplePath);
}
