/*
 * Answers what a preset plays, for callers that can wait and, through a hook, for components. A
 * request takes the cached answer, joins one that is still running for the same preset, or works
 * the answer out from the install record, the manifest and the samples. The hook asks again
 * whenever the install service tells of a change.
 */
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import {
  describePresetSource,
  describeSynthSource,
  getCachedPresetSourceMetadata,
  getManifestPresetDefinition,
  instrumentInstallService,
  type ResolvedPresetSource,
  resolvePresetSamples,
  setCachedPresetSourceMetadata,
} from "@corvane/playback/library";
import { isSyntheticPresetId } from "@corvane/sound-catalog";
import { useNewestAnswer } from "./useNewestAnswer.ts";

/**
 * Holds requests only while they run, by normalized preset id. Each entry goes when its promise
 * settles, so a later call starts afresh unless the cache has the answer.
 */
const resolving = new Map<string, Promise<ResolvedPresetSource>>();

/** Says in one line what a preset plays: how many samples, over which keys, in which format. */
export async function getInstrumentSourceMetadata(id: string): Promise<ResolvedPresetSource> {
  const presetId = normalizeInstrumentDisplayId(id);
  if (isSyntheticPresetId(presetId)) return { metadata: describeSynthSource(), status: "synthetic" };
  const known = getCachedPresetSourceMetadata(presetId) ?? resolving.get(presetId);
  if (known) return known;
  const resolved = resolveInstrumentSourceMetadata(presetId).finally(() => resolving.delete(presetId));
  // No await comes between the lookup and this line, so two calls in the same turn can't both
  // start resolving.
  resolving.set(presetId, resolved);
  const answer = await resolved;
  // What couldn't be found out now may be known the next time.
  if (answer.metadata) setCachedPresetSourceMetadata(presetId, answer);
  return answer;
}

export async function resolveInstrumentSourceMetadata(presetId: string): Promise<ResolvedPresetSource> {
  try {
    const instrumentId = instrumentBaseId(presetId);
    await instrumentInstallService.hydrate();
    const record = instrumentInstallService.getInstallRecord(instrumentId);
    const stored = record?.presetSourceMetadata?.[presetId];
    // Metadata stored with the install spares the lookup in the manifest and the resolving of
    // samples.
    if (stored) return { metadata: stored, status: "ready" };
    const [entry, samples] = await Promise.all([
      getManifestPresetDefinition(presetId),
      resolvePresetSamples(presetId, instrumentId),
    ]);
    const category = entry?.category ?? record?.category;
    const metadata = describePresetSource({ category, samples, presetId, bytesStored: record?.bytesStored });
    return { metadata, status: "ready" };
  } catch (error) {
    pageLogger.warn("[InstrumentSourceMetadata] Failed to resolve preset metadata", error);
    // A failure becomes an answer without metadata instead of a rejection, which useNewestAnswer
    // has no handler for. The caller sees that metadata is absent and keeps it out of the cache.
    return { metadata: undefined, status: "ready" };
  }
}

/**
 * Defined once, because useNewestAnswer has it among its effect's dependencies: a new object in
 * each render would run the effect, set state and render again without end.
 */
const NO_METADATA: Pick<ResolvedPresetSource, "metadata"> = { metadata: undefined };

export const useInstrumentSourceMetadata = (presetId: string | null) =>
  useNewestAnswer(presetId, getInstrumentSourceMetadata, NO_METADATA, instrumentInstallService.subscribe);
