/*
 * Registers the captured samples with the desktop's audio host and gives back a plan that refers
 * to them by the host's buffer ids. The registrations hang on one lease: it is opened first, its
 * token goes with each registration, and closing it ends them together. On success the caller owns
 * `release` and has to call it after measuring; on failure after the lease was opened, it is
 * closed here before the error goes on. Buffer ids come from a counter that the measurements of
 * the page share.
 */
import {
  type AudioSidecarIpcResult,
  buildProjectAudioContentAssetId,
  type PlaybackPlan,
  type PlaybackSampleHandleRef,
} from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { AudioAnalysisPortError } from "../../host/analysis/audioAnalysisPortError.ts";
import type { ResolveSamplePath } from "../../sampler/hostSamples/hostSamples.ts";
import { warnReleaseSampleUnavailable } from "../../sampler/hostSamples/releaseSampleWarning.ts";
import { buildSampleAssetRegistration } from "../../sampler/hostSamples/sampleRegistration.ts";
import { sidecarSampleAssetId } from "../../sampler/hostSamples/sidecarSampleAssetId.ts";
import { FILE_FAILURES, registerProjectSampleAssetWithHost } from "../../sampler/projectAudio/registerProjectAudio.ts";
import { createSamplePathResolver } from "../samplePaths/createSamplePathResolver.ts";
import type { AnalysisResource } from "./analysisResourceCapture.ts";
import type { AnalysisRenderRequest } from "./buildAnalysisRenderRequest.ts";
import { analysisFailed, assertAnalysisCurrent, type IsCurrent } from "./captureAnalysisResources.ts";
import { rebindAnalysisPlan } from "./rebindAnalysisPlan.ts";

/**
 * The counter is raised before it is read, so the first sample of a page gets 1,000,000,001.
 */
const ANALYSIS_NATIVE_BUFFER_ID_BASE = 1_000_000_000;
const ANALYSIS_LEASE_CLOSE_ATTEMPTS = 3;

/** Counts for as long as the page lives, so that no two measurements meet in the host. */
let lastBufferId = ANALYSIS_NATIVE_BUFFER_ID_BASE;

interface LeasedAnalysis {
  readonly playbackPlan: PlaybackPlan;
  /** Lets the host forget the samples. Whoever has measured calls it. */
  release(): Promise<void>;
}

type Host = NonNullable<ReturnType<typeof desktopBridge>>["audioSidecar"];

/** Lets the host hold what the plan plays, until it is released. */
export async function leaseAnalysisResources(
  { playbackPlan, resourceManifest }: Pick<AnalysisRenderRequest, "playbackPlan" | "resourceManifest">,
  isCurrent: IsCurrent = () => true,
): Promise<LeasedAnalysis> {
  // A plan without samples, such as one of plain synths, needs neither a lease nor a desktop host.
  // The empty `release` spares callers a special case.
  if (resourceManifest.length === 0) return { playbackPlan, release: async () => {} };
  const host = desktopBridge()?.audioSidecar;
  if (!host) throw analysisFailed("Desktop audio analysis resources are unavailable.", false);
  const lease = await host.openAnalysisLease();
  // An answer without a token counts as a failure, because registering and closing both name the
  // lease by it.
  if (!lease.ok || !lease.data.leaseToken) {
    throw analysisFailed("Audio analysis could not open its native resource lease.", true);
  }
  const { leaseToken } = lease.data;
  // Made before the first registration, so that the catch below can give back whatever part of the
  // samples was registered.
  const release = releaseOnce(host, leaseToken);
  try {
    const { bindings, skipped } = await registerAll(resourceManifest, host, leaseToken, isCurrent);
    // Rebinding stands inside the try as well: if the plan turns out not to fit the bindings, the
    // lease is still closed.
    return { playbackPlan: rebindAnalysisPlan(playbackPlan, bindings, skipped), release };
  } catch (error) {
    await release();
    // Cancellation and the messages meant for the user pass unchanged. Plain errors, like those
    // thrown in `register`, are replaced by one general, retryable message.
    if (error instanceof AudioAnalysisPortError) throw error;
    throw analysisFailed("Audio analysis could not prepare captured audio resources.", true);
  }
}

/**
 * A rejected call counts as a failed attempt, like an answer that isn't ok. After the third
 * failure it throws, and a later call begins again with three attempts. Once the lease is closed,
 * further calls do nothing.
 */
function releaseOnce(host: Host, leaseToken: string): () => Promise<void> {
  let isReleased = false;
  return async () => {
    for (let attempt = 1; !isReleased; attempt++) {
      isReleased = await host.closeAnalysisLease(leaseToken).then(
        ({ ok }) => ok,
        () => false,
      );
      if (!isReleased && attempt === ANALYSIS_LEASE_CLOSE_ATTEMPTS) {
        throw analysisFailed("Audio analysis native resource cleanup failed.", true);
      }
    }
  };
}

/**
 * Works through the samples one at a time and sorts their logical ids: each ends in `bindings` or
 * in `skipped`, or the whole run throws. `rebindAnalysisPlan` relies on this.
 */
async function registerAll(
  resources: readonly AnalysisResource[],
  host: Host,
  leaseToken: string,
  isCurrent: IsCurrent,
) {
  const resolveSamplePath = createSamplePathResolver();
  const bindings = new Map<number, PlaybackSampleHandleRef>();
  const skipped = new Set<number>();
  for (const resource of resources) {
    // The two checks stand outside the try. Inside it, a cancellation would be taken for the
    // failure of an optional sample and swallowed.
    assertAnalysisCurrent(isCurrent);
    try {
      bindings.set(resource.logicalBufferId, await register(resource, host, leaseToken, resolveSamplePath));
    } catch (error) {
      if (!resource.optional) throw error;
      warnReleaseSampleUnavailable(nameOf(resource), error);
      skipped.add(resource.logicalBufferId);
    }
    assertAnalysisCurrent(isCurrent);
  }
  return { bindings, skipped };
}

const nameOf = (resource: AnalysisResource): string =>
  resource.kind === "projectAsset"
    ? `project:${resource.asset.assetId}`
    : `${resource.instrumentId}:${resource.bufferKey}`;

/** The last is how the main process tells of a sound that isn't there. Any other failure is the audio host's own. */
const SOUND_FAILURES = [...FILE_FAILURES, "runtime_error"];
const SOUND_MISSING = "A recording or sample that is to be measured isn't on this computer, or can't be read.";

async function register(
  resource: AnalysisResource,
  host: Host,
  leaseToken: string,
  resolveSamplePath: ResolveSamplePath,
): Promise<PlaybackSampleHandleRef> {
  // Counted up even if the registration then fails, so a number is never given to two samples.
  const bufferId = ++lastBufferId;
  if (resource.kind === "projectAsset") {
    const { projectId, asset, usage } = resource;
    // The buffer id goes into the asset id too, so a recording registered for two measurements
    // isn't known by its content alone.
    const assetId = buildProjectAudioContentAssetId(asset.contentHash, bufferId);
    const options = { nativeAssetId: assetId, analysisLeaseToken: leaseToken };
    const result = await registerProjectSampleAssetWithHost(projectId, { asset, bufferId }, usage, options);
    // Only these codes mean that the sound itself can't be had, and the user is told so. Other
    // failures become plain errors, which the caller turns into its general message.
    if (!result.ok && SOUND_FAILURES.includes(result.error?.code ?? "")) throw analysisFailed(SOUND_MISSING, true);
    assertRegistered(result, "Project audio resource registration failed");
    return { assetId, bufferId };
  }
  const { identity, bufferKey, sampleUrl, instrumentId, presetId, shape, loopStartFrame, loopEndFrame } = resource;
  const absolutePath = await resolveSamplePath({ bufferKey, sampleUrl, instrumentId, presetId });
  if (!absolutePath) throw new Error("Instrument sample path could not be resolved");
  const assetId = sidecarSampleAssetId("AudioAnalysis", presetId, String(bufferId), identity);
  const registration = buildSampleAssetRegistration({
    assetId,
    absolutePath,
    bufferId,
    usage: "instrument",
    shape,
    loop: { loopStartFrame, loopEndFrame },
  });
  // There is no registration for a file whose format the host can't take. Like the other plain
  // errors here, this only skips the sample if it is optional.
  if (!registration) throw new Error("Instrument sample format is unsupported");
  assertRegistered(await host.registerSampleAsset(registration, leaseToken), "Instrument sample registration failed");
  return { assetId, bufferId };
}

function assertRegistered(result: Pick<AudioSidecarIpcResult, "ok">, message: string): void {
  if (!result.ok) throw new Error(message);
}
