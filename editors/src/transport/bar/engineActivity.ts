/*
 * Turns the audio engine's diagnostics into what the interface shows: voices, load, device, plan
 * and health. A hook runs a sampling loop that fetches a report, passes the load through a hold so
 * that it stays readable, and hands React a new readout only when a field differs. The loop goes
 * by animation frames while playing or while voices sound, and by a slow timer at rest. The
 * formatting functions work on their arguments alone, so they can be used without the loop.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { normalizeEngineDiagnostics } from "@corvane/playback/bridge";
import {
  type EngineHealth,
  estimateOutputLatencyMs,
  formatDeviceStatusLine,
  getPlaybackControls,
  transportStore,
  tryGetPageAudioClock,
} from "@corvane/playback/host";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { useEffect, useState } from "react";

export const CPU_DISPLAY_HOLD_MS = 500;
export const ENGINE_IDLE_POLL_MS = 250;

export interface EngineActivityReadout {
  readonly activeVoiceCount: number;
  /** Of the time that the engine has for each block. */
  readonly cpuPercent: number | null;
  readonly deviceSummary: string | null;
  readonly planStatus: string | null;
}

/**
 * Serves as the first readout, and its keys are the fields that `isSameReadout` compares. A field
 * added to the type has to stand here too.
 */
const NOTHING: EngineActivityReadout = {
  activeVoiceCount: 0,
  cpuPercent: null,
  deviceSummary: null,
  planStatus: null,
};

/** What the engine does at this moment. It is read with every frame while something sounds, and now and then otherwise. */
export function useEngineActivityReadout(): EngineActivityReadout {
  const isPlaying = transportStore.use.isPlaying();
  const [readout, setReadout] = useState(NOTHING);
  // A change of `isPlaying` tears the loop down and starts a new one, so pressing play doesn't
  // first wait out the idle timer.
  useEffect(() => followEngineActivity(isPlaying, setReadout), [isPlaying]);
  return readout;
}

/**
 * The loop keeps its state in this closure, so a restart begins with no held figure and no shown
 * readout. The returned function ends both the pending wait and the clock's listener.
 */
function followEngineActivity(isPlaying: boolean, show: (readout: EngineActivityReadout) => void): () => void {
  let held: HeldCpuReading = { cpuPercent: null, lastDisplayAtMs: 0 };
  let shown: EngineActivityReadout | null = null;
  let sampled: SidecarDiagnostics | null = null;
  let stopWaiting = () => {};

  function sample(): EngineActivityReadout {
    const diagnostics = getPlaybackControls()?.debug?.getAudioEngineDiagnostics?.() ?? null;
    // Frames come more often than the engine's reports.
    const isKnown = diagnostics === sampled && performance.now() - held.lastDisplayAtMs < CPU_DISPLAY_HOLD_MS;
    // The same report is worked through again once the hold time is over, so that a figure held
    // back earlier can still come through. The check of `shown` lets the first sample pass:
    // without a report, null already equals the initial `sampled`.
    if (shown && isKnown) return shown;
    sampled = diagnostics;
    const { activeSamplerVoiceCount = 0, activeSynthVoiceCount = 0 } = normalizeEngineDiagnostics(diagnostics) ?? {};
    held = holdCpuReading({
      sampledCpuPercent: cpuPercentOf(diagnostics),
      displayedCpuPercent: held.cpuPercent,
      lastDisplayAtMs: held.lastDisplayAtMs,
      nowMs: performance.now(),
    });
    const next: EngineActivityReadout = {
      activeVoiceCount: activeSamplerVoiceCount + activeSynthVoiceCount,
      cpuPercent: held.cpuPercent,
      deviceSummary: describeDevice(diagnostics),
      planStatus: formatPlanStatus(diagnostics),
    };
    // React holds on to each word that changes nothing, until something does: at rest that may take hours.
    if (!shown || !isSameReadout(shown, next)) {
      shown = next;
      show(next);
    }
    return next;
  }
  // Voices count as well as `isPlaying`, so sounds that ring on after a stop are still followed
  // frame by frame.
  function sampleAndGoOn(): void {
    const { activeVoiceCount } = sample();
    if (isPlaying || activeVoiceCount > 0) {
      const frame = requestAnimationFrame(sampleAndGoOn);
      // Replaced in each round, because only the latest frame or timer is still pending.
      stopWaiting = () => cancelAnimationFrame(frame);
    } else {
      const timer = setTimeout(sampleAndGoOn, ENGINE_IDLE_POLL_MS);
      stopWaiting = () => clearTimeout(timer);
    }
  }

  const clock = tryGetPageAudioClock();
  // Listens with `sample`, not `sampleAndGoOn`: the latter would start a second loop beside the
  // first, and `stopWaiting` can cancel only one of them.
  clock?.addEventListener("statechange", sample);
  sampleAndGoOn();
  return () => {
    stopWaiting();
    clock?.removeEventListener("statechange", sample);
  };
}

const isSameReadout = (one: EngineActivityReadout, other: EngineActivityReadout): boolean =>
  (Object.keys(NOTHING) as (keyof EngineActivityReadout)[]).every((key) => one[key] === other[key]);

function cpuPercentOf(diagnostics: SidecarDiagnostics | null): number | null {
  const share = normalizeEngineDiagnostics(diagnostics)?.processUtilization;
  // A share of 0.734 becomes 73. A share of 0 stays a real figure, and only a missing one becomes
  // null.
  return share === undefined ? null : Math.round(share * 100);
}

interface HeldCpuReading {
  readonly cpuPercent: number | null;
  readonly lastDisplayAtMs: number;
}

/** A figure stays long enough to be read. It comes at once, and goes at once when there is nothing to read any more. */
export function holdCpuReading({
  sampledCpuPercent,
  displayedCpuPercent,
  lastDisplayAtMs,
  nowMs,
  intervalMs = CPU_DISPLAY_HOLD_MS,
}: {
  readonly sampledCpuPercent: number | null;
  readonly displayedCpuPercent: number | null;
  readonly lastDisplayAtMs: number;
  readonly nowMs: number;
  readonly intervalMs?: number;
}): HeldCpuReading {
  // True when exactly one of the two is null: a figure appears or disappears, and neither has to
  // wait.
  const isNew = (sampledCpuPercent === null) !== (displayedCpuPercent === null);
  const isNothing = sampledCpuPercent === null && displayedCpuPercent === null;
  if (isNothing || (!isNew && nowMs - lastDisplayAtMs < intervalMs)) {
    // Keeps the old time, so the hold counts from the last accepted figure. Storing `nowMs` here
    // would push the end of the hold ahead with every sample, and the figure would never change.
    return { cpuPercent: displayedCpuPercent, lastDisplayAtMs };
  }
  return { cpuPercent: sampledCpuPercent, lastDisplayAtMs: nowMs };
}

/** "48 kHz · 256 · 5.3 ms"; null without a device that plays. */
export function describeDevice(diagnostics: SidecarDiagnostics | null): string | null {
  const { deviceOpen, sampleRate, bufferFrames, estimatedOutputLatencyMs } = diagnostics ?? {};
  const shortestMs = estimateOutputLatencyMs(bufferFrames, sampleRate);
  // A shortest latency of 0 means that the sizes give no usable figure, so the device isn't
  // described even if it is open.
  if (!deviceOpen || shortestMs === 0) return null;
  // The engine's own estimate goes first. Without a finite one, the buffer's length stands in.
  const latencyMs = isFiniteNumber(estimatedOutputLatencyMs) ? estimatedOutputLatencyMs : shortestMs;
  return formatDeviceStatusLine({ sampleRate, bufferFrames, estimatedOutputLatencyMs: latencyMs });
}

/** How far the engine is with the songs that it was given. */
export function formatPlanStatus(
  diagnostics: Pick<
    SidecarDiagnostics,
    "playbackPlanPreparedGeneration" | "playbackPlanAppliedGeneration" | "fencedPlayDeferrals" | "mailboxSupersedes"
  > | null,
): string | null {
  const {
    playbackPlanPreparedGeneration: prepared,
    playbackPlanAppliedGeneration: applied,
    fencedPlayDeferrals: waited = 0,
    mailboxSupersedes: superseded = 0,
  } = diagnostics ?? {};
  // The highest number keeps out what a page that has gone may still send. It stands for no song.
  if (!prepared || prepared === Number.MAX_SAFE_INTEGER || applied === undefined) return null;
  const delays = waited > 0 || superseded > 0 ? ` (Play waited ${waited}, superseded ${superseded})` : "";
  return `Playback plan: prepared ${prepared}, applied ${applied}${delays}`;
}

interface EngineHealthPresentation {
  readonly label: string;
  readonly heading: string;
  readonly detail: string;
  readonly toneClassName: "success" | "accent" | "error" | "secondary";
}

const TONES = {
  ok: { label: "Active", toneClassName: "success" },
  warn: { label: "Warning", toneClassName: "accent" },
  error: { label: "Error", toneClassName: "error" },
  idle: { label: "Ready", toneClassName: "secondary" },
} as const;

export function describeEngineHealth(health: EngineHealth | null): EngineHealthPresentation {
  // A health whose tone is "idle" is labelled "Ready". "Idle" is kept for having no health at all.
  if (health) return { ...TONES[health.tone], heading: health.title, detail: health.detail };
  return {
    label: "Idle",
    heading: "Audio engine idle",
    detail: "Audio engine diagnostics are not available yet.",
    toneClassName: "secondary",
  };
}

export const isEngineHealthError = (health: EngineHealth | null): boolean => health?.tone === "error";
