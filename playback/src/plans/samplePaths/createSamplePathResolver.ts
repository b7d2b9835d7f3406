/*
 * Turns a request for a sample into the absolute path of a file, by way of the desktop bridge.
 * Curated synth sources are tried first and take their own route. For other samples the bridge is
 * asked by path alone, and only if that yields no file are the cached bytes fetched and handed
 * over for writing. Undefined means that there is no path to give; a full disk is thrown instead.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { saysDiskIsFull } from "@corvane/page/log";
import { getSynthCuratedSource, SYNTH_CURATED_SOURCE_CATALOG, type SynthCuratedSource } from "@corvane/sound-catalog";
import { relativeSamplePath } from "../../library/manifest/instrumentAddresses.ts";
import { cachedSampleResponse } from "../../library/samples/sampleCache.ts";
import type { ResolveSamplePath } from "../../sampler/hostSamples/hostSamples.ts";
import { curatedSynthCachePath, materializeCuratedSynthSample } from "../../sampler/synth/curatedSynthSamples.ts";

/** Lets the host read instrument samples, which the page has downloaded, as files. */
export function createSamplePathResolver(): ResolveSamplePath {
  // Looked up once, when the resolver is made; without a bridge every request resolves to
  // undefined.
  const materialize = desktopBridge()?.audioSidecar.materializeInstrumentSampleCache;
  return async ({ bufferKey, sampleUrl }) => {
    // Leading slashes go because the catalog is searched by whole, equal paths.
    const path = relativeSamplePath(sampleUrl)?.replace(/^\/+/, "");
    const curated = getSynthCuratedSource(bufferKey) ?? curatedSourceAt(path);
    if (!materialize) return undefined;
    if (curated) return materializeCuratedSynthSample(curated, materialize);
    if (!path) return undefined;
    // Without bytes this only asks. A refusal is no error here, but leads on to the download.
    const known = await materialize({ relativeSamplePath: path });
    if (known.ok && known.data.absolutePath) return known.data.absolutePath;
    const bytes = await (await cachedSampleResponse(path))?.bytes();
    if (!bytes) return undefined;
    const written = await materialize({ relativeSamplePath: path, bytes });
    if (written.ok) return written.data.absolutePath;
    // The sample would only seem to be missing, and nobody would know what to do about it.
    const reason = written.error.message.replace(/^.*?(?=(?:ENOSPC|EDQUOT): )/, "");
    // The reason now starts at the error code: "write failed: ENOSPC: no space" has become
    // "ENOSPC: no space". Other failures to write still end as undefined.
    if (saysDiskIsFull(reason)) throw new Error(reason);
    return undefined;
  };
}

const curatedSourceAt = (path: string | undefined): SynthCuratedSource | undefined =>
  SYNTH_CURATED_SOURCE_CATALOG.find((source) => {
    const { relativePath } = source.asset;
    // A source is found under its full path, the same path without its leading folder, or its
    // cache path.
    const places = [relativePath, relativePath.replace(/^og-multisampled\//, ""), curatedSynthCachePath(source)];
    return path !== undefined && places.includes(path);
  });
