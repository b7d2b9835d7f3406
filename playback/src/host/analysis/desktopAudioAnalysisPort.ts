/*
 * Asks the desktop's audio host to measure sound, and checks what comes back before passing it on.
 * An analysis goes out under a fresh id, while an interval watches whether the caller still wants
 * it and cancels it at the host if not. Busy refusals are retried until the pauses add up to the
 * limit; other errors go straight to the caller. The cache is a convenience on reading, where
 * trouble counts as a miss, but a refused write is reported.
 */
import {
  type AudioAnalysisCacheEntry,
  type AudioAnalysisCacheKey,
  type AudioSidecarIpcResult,
  isSidecarOfflineAnalysisResult,
  type SidecarAnalyzeOfflineRequest,
  type SidecarOfflineAnalysisResult,
  type SidecarOfflineAnalysisTarget,
} from "@corvane/agent";
import { isAudioEvidenceWarning, isSignalEvidence } from "@corvane/agent-contracts";
import { desktopBridge } from "@corvane/page/desktop";
import { sleep } from "@corvane/page/time";
import {
  AudioAnalysisPortError,
  audioAnalysisCanceled,
  BUSY_RETRY_MS,
  toAudioAnalysisPortError,
} from "./audioAnalysisPortError.ts";

interface AudioAnalysisOptions {
  /** Whether the caller still wants the result. */
  isCurrent?: () => boolean;
}

/** Measures sound with the audio host, which renders it without playing it. */
export interface DesktopAudioAnalysisPort {
  /** Waits a while for a host that is busy. */
  analyze(request: SidecarAnalyzeOfflineRequest, options?: AudioAnalysisOptions): Promise<SidecarOfflineAnalysisResult>;
  /**
   * Makes a single attempt: a busy host rejects it at once.
   */
  analyzeOnce(
    request: SidecarAnalyzeOfflineRequest,
    options?: AudioAnalysisOptions,
  ): Promise<SidecarOfflineAnalysisResult>;
  /**
   * Null for a miss, a refusal, or an entry that fails the checks.
   */
  readAssetCache(key: AudioAnalysisCacheKey): Promise<AudioAnalysisCacheEntry | null>;
  /**
   * Does nothing without a host.
   */
  writeAssetCache(key: AudioAnalysisCacheKey, entry: AudioAnalysisCacheEntry): Promise<void>;
}

const MAX_BUSY_WAIT_MS = 15_000;
/** How soon a caller that has lost interest is noticed. */
const INTEREST_CHECK_MS = 25;

export const desktopAudioAnalysisPort: DesktopAudioAnalysisPort = {
  async analyze(request, options = {}) {
    for (let waitedMs = 0; ; ) {
      try {
        return await analyzeOnce(request, options);
      } catch (error) {
        if (!(error instanceof AudioAnalysisPortError) || error.code !== "AUDIO_ENGINE_BUSY") throw error;
        const { retryAfterMs = BUSY_RETRY_MS } = error;
        // Counts the pauses, not the time that the attempts take. At 500 ms a pause, the thirtieth
        // refusal gives 15,000 and is still waited for; the next gives 15,500 and is thrown.
        waitedMs += retryAfterMs;
        if (waitedMs > MAX_BUSY_WAIT_MS) throw error;
        await waitWhileCurrent(retryAfterMs, options);
      }
    }
  },

  analyzeOnce,

  async readAssetCache(key) {
    const result = await hostBridge()
      ?.readAnalysisCache(key)
      .catch(() => null);
    const entry = result?.ok ? result.data : null;
    if (!isSignalEvidence(entry?.evidence) || !Array.isArray(entry.warnings)) return null;
    // A single bad warning discards the entry, evidence included.
    return entry.warnings.every(isAudioEvidenceWarning) ? entry : null;
  },

  async writeAssetCache(key, entry) {
    const host = hostBridge();
    if (host) await dataOf(host.writeAnalysisCache({ key, entry }));
  },
};

const hostBridge = () => desktopBridge()?.audioSidecar;

async function analyzeOnce(
  request: SidecarAnalyzeOfflineRequest,
  options: AudioAnalysisOptions = {},
): Promise<SidecarOfflineAnalysisResult> {
  const host = hostBridge();
  if (!host) throw new AudioAnalysisPortError("AUDIO_ANALYSIS_FAILED", "Desktop audio analysis is unavailable.");
  // Comes before the id and the interval, so nothing is sent or left running for a caller that has
  // already gone.
  assertCurrent(options);

  const requestId = newRequestId();
  // Without isCurrent the comparison gives undefined, which counts as interested. The interval
  // stops itself before it cancels, so the host is told once.
  const interestCheck = setInterval(() => {
    if (options.isCurrent?.() !== false) return;
    clearInterval(interestCheck);
    host.cancelAnalyzeOffline(requestId).catch(() => {});
  }, INTEREST_CHECK_MS);
  // A cancellation doesn't end the wait by itself: the promise settles when the host's call does,
  // and the check that follows replaces result or failure by the cancellation.
  try {
    // Who has lost interest isn't told of a failure, either.
    const result = await dataOf(host.analyzeOffline(requestId, request)).finally(() => assertCurrent(options));
    // A well-formed result for another track or clip is refused too.
    if (isSidecarOfflineAnalysisResult(result) && analysisResultMatchesTarget(result, request.target)) return result;
    throw new AudioAnalysisPortError("AUDIO_RESULT_INVALID", "Audio analysis returned an invalid result.");
  } finally {
    clearInterval(interestCheck);
  }
}

export function analysisResultMatchesTarget(
  result: SidecarOfflineAnalysisResult,
  target: SidecarOfflineAnalysisTarget,
): boolean {
  // A clip must match in its track as well as its own id; a mix has no id to compare.
  switch (target.kind) {
    case "clip":
      return result.kind === "clip" && result.trackId === target.trackId && result.clipId === target.clipId;
    case "track":
      return result.kind === "track" && result.trackId === target.trackId;
    case "mix":
      return result.kind === "mix";
  }
}

/** Whatever goes wrong on the way, the caller gets an error that it knows. */
async function dataOf<Data>(asking: Promise<AudioSidecarIpcResult<Data>>): Promise<Data> {
  const result = await asking.catch(() => null);
  // A success without data isn't enough, and ends as a failure that can't be retried.
  if (result?.ok && result.data != null) return result.data;
  const error = result?.ok === false ? result.error : null;
  throw toAudioAnalysisPortError(error ?? { code: "AUDIO_ANALYSIS_FAILED", recoverable: false });
}

/**
 * Sleeps in short steps, so that lost interest ends the pause early: 60 ms become 25, 25 and 10.
 */
async function waitWhileCurrent(ms: number, options: AudioAnalysisOptions): Promise<void> {
  for (let left = ms; left > 0; left -= INTEREST_CHECK_MS) {
    assertCurrent(options);
    await sleep(Math.min(left, INTEREST_CHECK_MS));
  }
  // Catches interest that was lost during the last step.
  assertCurrent(options);
}

function assertCurrent({ isCurrent }: AudioAnalysisOptions): void {
  if (isCurrent?.() === false) throw audioAnalysisCanceled();
}

const newRequestId = () => `inspect-audio-${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
