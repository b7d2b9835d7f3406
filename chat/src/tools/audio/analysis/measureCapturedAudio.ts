/*
 * Measures a captured target, taking the first answer it finds: the asset cache for an unaltered
 * clip, then the session cache for the same render request and range, then a render by the host.
 * Findings are cached without the caller's description, which is made anew for each call, and a
 * result is validated before it is returned. The work waits several times while the project may
 * move on, so isCurrent is asked again after the waits and a call that is no longer wanted ends as
 * canceled.
 */
import { type SidecarOfflineAnalysisTarget, sanitizePlanId } from "@corvane/agent";
import {
  AUDIO_EVIDENCE_SCHEMA_ID,
  type AudioEvidenceResult,
  validateAudioEvidencePayload,
} from "@corvane/agent-contracts";
import { AudioAnalysisPortError, audioAnalysisCanceled } from "@corvane/playback/host";
import {
  type AudioAnalysisServices,
  buildAnalysisRenderRequest,
  leaseAnalysisResources,
  readSharedMultiTrackPlayer,
} from "@corvane/playback/plans";
import { assetCacheKey } from "./assetCacheKey.ts";
import type { CapturedAudio } from "./captureAudioTarget.ts";
import { type AudioFindings, toAudioFindings } from "./hostEvidence.ts";

export interface AudioAnalysisContext {
  readonly audioAnalysis: AudioAnalysisServices;
  readonly isCurrent: () => boolean;
}

type CacheStatus = AudioEvidenceResult["cache"];

/** Makes a result of what was found, or throws when the two don't go together. */
type DescribeFindings = (findings: AudioFindings, cache: CacheStatus) => AudioEvidenceResult;

/**
 * Throws instead of returning a flag, so that a canceled call leaves through the same path as a
 * failure and runs any cleanup on its way.
 */
export function assertStillWanted(isCurrent: () => boolean): void {
  if (!isCurrent()) throw audioAnalysisCanceled();
}

/** Rendering is dear, so what was measured before is taken from there. */
export async function measureCapturedAudio(
  captured: CapturedAudio,
  { audioAnalysis, isCurrent }: AudioAnalysisContext,
  describe: DescribeFindings,
): Promise<AudioEvidenceResult> {
  const { audioAnalysisPort, audioAnalysisSessionCache } = audioAnalysis;
  const assetKey = assetCacheKey(captured);
  // Without an asset key nothing is read and the call goes on to the session cache.
  const stored = assetKey && (await audioAnalysisPort.readAssetCache(assetKey));
  assertStillWanted(isCurrent);
  if (stored) {
    const evidence = { kind: "clip", content: stored.evidence } as const;
    return checked(describe({ evidence, warnings: stored.warnings }, { status: "hit" }));
  }

  const request = await buildRequest(captured, isCurrent);
  // The request doesn't hold the range, so it is added; otherwise bars 1 to 4 and bars 5 to 8 of
  // one track would share an entry. The schema id keeps findings of another schema apart.
  const sessionKey = { ...request, resolvedRange: captured.range, analyzerVersion: AUDIO_EVIDENCE_SCHEMA_ID };
  const known = audioAnalysisSessionCache.get(sessionKey) as AudioFindings | undefined;
  if (known) return checked(describe(known, { status: "hit" }));

  const findings = await render(request, captured, { audioAnalysis, isCurrent });
  // Described and validated before either cache is written, so findings that are refused here
  // aren't stored.
  const result = checked(describe(findings, { status: "miss" }));
  if (assetKey && findings.evidence.kind === "clip") {
    const entry = { evidence: findings.evidence.content, warnings: [...findings.warnings] };
    // A failed write is ignored, because the measurement is already at hand and the cache only
    // saves time.
    await audioAnalysisPort.writeAssetCache(assetKey, entry).catch(() => {});
    assertStillWanted(isCurrent);
  }
  // Without what is told of this call alone: another one has its own.
  audioAnalysisSessionCache.set(sessionKey, findings);
  return result;
}

/**
 * The points in the signal that the host is asked to measure. They correspond to the parts of the
 * evidence that are read from its result for each kind.
 */
const TAPS = {
  clip: ["content"],
  track: ["preFx", "postFx", "postFader"],
  mix: ["master", "tracks", "buses"],
} as const;

type RenderRequest = Awaited<ReturnType<typeof buildRequest>>;

async function buildRequest({ project, target }: CapturedAudio, isCurrent: () => boolean) {
  const player = readSharedMultiTrackPlayer();
  // Marked as retryable, since the engine may have been set up by the next try.
  if (!player) {
    const message = "Audio analysis requires the initialized project audio engine.";
    throw new AudioAnalysisPortError("AUDIO_ANALYSIS_FAILED", message, { retryable: true });
  }
  const request = await buildAnalysisRenderRequest({ project: heardIn(project, target), player, isCurrent });
  assertStillWanted(isCurrent);
  // There is nothing to play on such a track, so the plan has none for it.
  const planned = new Set(request.playbackPlan.tracks.map(({ trackId }) => trackId));
  // The plan holds sanitized ids, so the project's id has to be sanitized before it is compared.
  if (target.kind === "track" && !planned.has(sanitizePlanId(target.trackId, "track"))) {
    const message = `"${project.tracksById[target.trackId]!.name}" is silent: it has no notes and no recordings.`;
    throw new AudioAnalysisPortError("AUDIO_TARGET_NOT_FOUND", message);
  }
  // From here on the request's target has plan ids, while the captured target keeps the project's.
  // Only the first may go to the host.
  return { ...request, target: inPlan(target), taps: TAPS[target.kind] };
}

/** What other tracks play isn't in it, and its instruments and recordings may not be on this device. */
const heardIn = (project: CapturedAudio["project"], target: SidecarOfflineAnalysisTarget): CapturedAudio["project"] =>
  target.kind === "mix" ? project : { ...project, trackIds: [target.trackId] };

/**
 * Clip and track ids are sanitized with different prefixes, matching those used when track ids are
 * looked up again.
 */
function inPlan(target: SidecarOfflineAnalysisTarget): SidecarOfflineAnalysisTarget {
  if (target.kind === "mix") return target;
  const trackId = sanitizePlanId(target.trackId, "track");
  if (target.kind === "track") return { kind: "track", trackId };
  return { kind: "clip", trackId, clipId: sanitizePlanId(target.clipId, "clip") };
}

async function render(
  request: RenderRequest,
  { project, range }: CapturedAudio,
  { audioAnalysis, isCurrent }: AudioAnalysisContext,
): Promise<AudioFindings> {
  // The leased resources are held until the analysis has ended. The check that follows is inside
  // the try block, so a call canceled by then still releases them.
  const { playbackPlan, release } = await leaseAnalysisResources(request, isCurrent);
  try {
    assertStillWanted(isCurrent);
    const { config, setupBatch, target } = request;
    const { startSeconds: rangeStartSeconds, endSeconds: rangeEndSeconds } = range;
    const result = await audioAnalysis.audioAnalysisPort.analyze(
      { config, setupBatch, playbackPlan, target, rangeStartSeconds, rangeEndSeconds },
      { isCurrent },
    );
    assertStillWanted(isCurrent);
    // Takes the captured project and not the current one, so names are those from when the call
    // began.
    return toAudioFindings(result, project);
  } finally {
    await release();
  }
}

/**
 * Passes on the validator's own code and message, and returns the result itself rather than the
 * validated payload.
 */
function checked(result: AudioEvidenceResult): AudioEvidenceResult {
  const payload = validateAudioEvidencePayload(result);
  if (!payload.ok) throw new AudioAnalysisPortError(payload.error.code, payload.error.message);
  return result;
}
