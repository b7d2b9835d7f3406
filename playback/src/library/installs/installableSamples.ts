import { drumKitSamplePaths } from "../drums/drumKits.ts";
import { localInstrumentBaseUrl, pageServedFromFile, sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import { findManifestInstrument } from "../manifest/instrumentManifest.ts";
import { sampleFilePaths } from "../manifest/sampleEntry.ts";

/** Every file that the instrument needs; none for an instrument that nobody knows. */
export async function installableSamplePaths(instrumentId: string): Promise<readonly string[]> {
  const samples = (await findManifestInstrument(instrumentId))?.samples ?? [];
  const listed = [...new Set(samples.flatMap(sampleFilePaths))];
  return listed.length > 0 ? listed : drumKitSamplePaths(instrumentId);
}

/** Whether a copy of the instrument lies beside the page. A server beside it has none, so only a page from a file looks. */
export async function localInstrumentAvailable(instrumentId: string): Promise<boolean> {
  if (!pageServedFromFile()) return false;
  const [first] = await installableSamplePaths(instrumentId);
  if (!first) return false;
  const address = sampleFileAddress(localInstrumentBaseUrl() + first);
  return fetch(address, { method: "HEAD" }).then(
    ({ ok }) => ok,
    () => false,
  );
}
