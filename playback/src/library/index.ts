export { drumKitGroups, drumKitPadsOfTrack, drumKitsOfTracks, drumPadsOfTrack } from "./drums/drumPads.ts";
export {
  attachInstallRecords,
  canDownloadInstrument,
  canRemoveInstrumentDownload,
  getInstallStatus,
  type InstrumentCatalogRow,
  tracksUsingInstrument,
} from "./installs/catalogRows.ts";
export type { InstallOptions, InstallProgress } from "./installs/installInstrument.ts";
export {
  categoryOrMisc,
  type InstallStatus,
  type InstrumentInstallRecord,
  InstrumentNotInstalledError,
  normalizeInstrumentCategory,
} from "./installs/installRecord.ts";
export { instrumentInstallService } from "./installs/instrumentInstallService.ts";
export { STARTER_PACK_INSTRUMENT_IDS } from "./installs/starterPack.ts";
export { InstrumentLibrary, instrumentLibrary } from "./instrumentLibrary.ts";
export { deviceKindOfInstrument } from "./manifest/deviceKindOfInstrument.ts";
export { relativeSamplePath, remoteInstrumentBaseUrl, remoteSampleUrl } from "./manifest/instrumentAddresses.ts";
export {
  clearManifestCache,
  findManifestInstrument,
  getInstrumentManifest,
  getLastManifestFailure,
} from "./manifest/instrumentManifest.ts";
export type { ManifestPreset, readManifest } from "./manifest/manifestFile.ts";
export {
  getInstrumentSampleEntries,
  getManifestPresetDefinition,
  getPresetSampleEntries,
} from "./manifest/sampleEntries.ts";
export { type InstrumentSampleEntry, toSampleEntry } from "./manifest/sampleEntry.ts";
export type { SampleGenerators } from "./manifest/sampleGenerators.ts";
export { midiPitchLabel, noteNameToMidi } from "./noteNames.ts";
export { resolvePresetSamples, resolvePreviewSample } from "./presets/presetSamples.ts";
export { describePresetSource, describeSynthSource, formatByteSize, samplesForPreset } from "./presets/presetSource.ts";
export {
  getCachedPresetSourceMetadata,
  type ResolvedPresetSource,
  setCachedPresetSourceMetadata,
} from "./presets/presetSourceMetadataCache.ts";
export { fetchCuratedSynthSampleBytes } from "./samples/curatedSamples.ts";
export { decodeSampleBytes, getSampleDecodingContext } from "./samples/decodeSamples.ts";
export { fetchInstalledSampleBuffer } from "./samples/fetchInstalledSampleBuffer.ts";
export { fetchInstalledSampleShape, type SampleShape } from "./samples/fetchInstalledSampleShape.ts";
export { cachedSampleResponse } from "./samples/sampleCache.ts";
export { isSampleLoadActive, onSampleLoadActivity, withSampleLoadActivity } from "./samples/sampleLoadActivity.ts";
export { acquireSharedSampleBuffer } from "./samples/sharedSampleBuffers.ts";
