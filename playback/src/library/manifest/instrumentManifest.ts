import { pageLogger } from "@corvane/page/log";
import { sleep } from "@corvane/page/time";
import { installStore } from "../installs/installStore.ts";
import { remoteInstrumentBaseUrl } from "./instrumentAddresses.ts";
import { type InstrumentManifest, type ManifestInstrument, type ManifestPreset, readManifest } from "./manifestFile.ts";

const MANIFEST_CACHE_TTL_MS = 300_000;
/** A network that leads nowhere lets a request hang for minutes, and tracks that could play would wait for it. */
const PATIENCE_MS = 4000;
const SILENT_LIBRARY_PAUSE_MS = 30_000;
/** A server may accept a request and never answer it. Once an answer has begun, a slow network may take its time. */
const ANSWER_TIMEOUT_MS = 30_000;
const WHOLE_ANSWER_TIMEOUT_MS = 120_000;

export interface ManifestFetchFailure {
  readonly reason: "http_error" | "network_error";
  readonly baseUrl: string;
  readonly manifestUrl: string;
  readonly status?: number;
}

interface KnownManifest {
  readonly baseUrl: string;
  readonly manifest: InstrumentManifest;
  readonly freshUntil: number;
}

let known: KnownManifest | null = null;
let inFlight: { readonly baseUrl: string; readonly manifest: Promise<InstrumentManifest | undefined> } | null = null;
let lastFailure: ManifestFetchFailure | null = null;

/**
 * The library's list, at most five minutes old. While the library can't be reached, it is the last one that was read: what
 * is installed needs it in order to play. Nothing when there never was one.
 */
export async function getInstrumentManifest(): Promise<InstrumentManifest | undefined> {
  const baseUrl = remoteInstrumentBaseUrl();
  if (known?.baseUrl === baseUrl && performance.now() < known.freshUntil) return known.manifest;
  if (inFlight?.baseUrl !== baseUrl) {
    const manifest = loadManifest(baseUrl).finally(() => {
      if (inFlight?.manifest === manifest) inFlight = null;
    });
    inFlight = { baseUrl, manifest };
  }
  return inFlight.manifest;
}

async function loadManifest(baseUrl: string): Promise<InstrumentManifest | undefined> {
  const fetching = fetchInstrumentManifest(baseUrl).then((manifest) => {
    if (manifest) remember(baseUrl, manifest, MANIFEST_CACHE_TTL_MS);
    return manifest;
  });
  const answer = await Promise.race([fetching, sleep(PATIENCE_MS).then(() => "none yet" as const)]);
  if (answer && answer !== "none yet") return answer;
  const kept = known?.baseUrl === baseUrl ? undefined : await readKeptManifest(baseUrl);
  // Rather the same object as before: what was made of it lasts.
  const manifest = known?.baseUrl === baseUrl ? known.manifest : kept;
  if (!manifest) return fetching;
  remember(baseUrl, manifest, answer === "none yet" ? SILENT_LIBRARY_PAUSE_MS : 0);
  return manifest;
}

function remember(baseUrl: string, manifest: InstrumentManifest, freshForMs: number): void {
  known = { baseUrl, manifest, freshUntil: performance.now() + freshForMs };
}

/** Asks the library itself, once. */
export async function fetchInstrumentManifest(baseUrl: string): Promise<InstrumentManifest | undefined> {
  const manifestUrl = `${baseUrl}manifest.json?v=${Date.now()}`;
  const unanswered = new AbortController();
  const timer = setTimeout(() => unanswered.abort(), ANSWER_TIMEOUT_MS);
  const signal = AbortSignal.any([unanswered.signal, AbortSignal.timeout(WHOLE_ANSWER_TIMEOUT_MS)]);
  try {
    const response = await fetch(manifestUrl, { cache: "no-store", signal }).finally(() => clearTimeout(timer));
    if (!response.ok) {
      lastFailure = { reason: "http_error", baseUrl, manifestUrl, status: response.status };
      pageLogger.warn(`[sampleScanner] manifest not found at ${manifestUrl}: ${response.status}`);
      return undefined;
    }
    const text = await response.text();
    const manifest = readManifest(JSON.parse(text));
    if (manifest) {
      lastFailure = null;
      keepManifest(baseUrl, text);
    }
    return manifest;
  } catch {
    lastFailure = { reason: "network_error", baseUrl, manifestUrl };
    pageLogger.warn(`[sampleScanner] manifest fetch failed at ${baseUrl}`);
    return undefined;
  }
}

export function clearManifestCache(): void {
  known = null;
  inFlight = null;
  lastFailure = null;
}

export const getLastManifestFailure = (): ManifestFetchFailure | null => lastFailure;

export async function findManifestInstrument(instrumentId: string): Promise<ManifestInstrument | undefined> {
  return (await getInstrumentManifest())?.instruments.find(({ id }) => id === instrumentId);
}

export async function findManifestPreset(presetId: string): Promise<ManifestPreset | undefined> {
  return (await getInstrumentManifest())?.presets.find(({ id }) => id === presetId);
}

/** Nobody waits for it: the list is of use at once, and a page without a store only has none when the library is away. */
async function keepManifest(baseUrl: string, text: string): Promise<void> {
  try {
    await installStore.open();
    await installStore.putManifest({ baseUrl, text });
  } catch (error) {
    pageLogger.debug("[sampleScanner] manifest not kept", error);
  }
}

async function readKeptManifest(baseUrl: string): Promise<InstrumentManifest | undefined> {
  try {
    await installStore.open();
    const kept = await installStore.getManifest();
    return kept?.baseUrl === baseUrl ? readManifest(JSON.parse(kept.text)) : undefined;
  } catch (error) {
    pageLogger.debug("[sampleScanner] no manifest kept", error);
    return undefined;
  }
}
