/*
 * Boils a diagnostics record and what the host knows besides down to one state with a tone, a
 * title and a detail. The checks run from the worst trouble to none and the first that applies
 * returns, so their order is the order of importance, and later checks may rely on what earlier
 * ones have ruled out. Whoever shows the state can then ask whether it may replace the current one
 * and whether it differs from it at all.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { saysDiskIsFull } from "@corvane/page/log";
import { describeCostliestRenders, type RenderCostNames } from "./costliestRenders.ts";

/** The state of the sound in a few words, for the status bar and the transport. */
export interface EngineHealth {
  tone: "ok" | "warn" | "error" | "idle";
  title: string;
  detail: string;
}

export interface EngineHealthContext {
  /** Why the song couldn't be handed to the engine. */
  playbackPlanFailure?: string | null;
  idleTitle?: string;
  idleDetail?: string;
  /** The sound is fading out: it counts as stopped. */
  transportStopping?: boolean;
  /** Dropouts in the last second. */
  recentUnderruns?: number;
  /** How long the newest plan has been waiting to be heard. */
  planApplyLagMs?: number | null;
  renderCostNames?: RenderCostNames;
}

/** More dropouts than this in a second are worth a warning. */
export const DROPOUT_ALERT_COUNT = 2;
/**
 * Titles also serve as identifiers: shouldPublishEngineHealth and exportEngineState recognize a
 * failure by comparing them. Use the constants, not copies of the text, or a change of wording
 * breaks those comparisons.
 */
export const PLAYBACK_START_FAILED_TITLE = "Playback could not start";
export const ENGINE_BEHIND_TITLE = "Audio engine is behind";
export const DROPOUTS_TITLE = "Audio is dropping out";
export const OVER_BUDGET_TITLE = "Native audio engine is over budget";
export const ENGINE_FAULTS_TITLE = "Native audio engine failure detected";

const AUDIBLE_RMS = 0.001;

/** The first thing that is wrong, or that nothing is. */
export function evaluateEngineHealth(
  diagnostics: SidecarDiagnostics | null,
  context: EngineHealthContext = {},
): EngineHealth {
  const { playbackPlanFailure, idleTitle = "Native engine idle", idleDetail, planApplyLagMs = null } = context;
  // Comes before the check for missing diagnostics, so that a song that failed to load is reported
  // even when there is no record yet.
  if (playbackPlanFailure) {
    const reason = saysDiskIsFull(playbackPlanFailure)
      ? "your disk is full. Make room on it, then try again."
      : playbackPlanFailure;
    return {
      tone: "error",
      title: PLAYBACK_START_FAILED_TITLE,
      detail: `The audio engine could not load this song: ${reason}`,
    };
  }
  if (!diagnostics) {
    const detail = idleDetail ?? "Native audio engine diagnostics are not available yet.";
    return { tone: "idle", title: idleTitle, detail };
  }

  const isPlaying = diagnostics.playing && !context.transportStopping;
  const { lastError, renderBudgetMs: budgetMs = 0, p95ProcessMs = 0, p99ProcessMs = 0 } = diagnostics;
  // Without a budget the default of 0 turns this check off. With a budget of 2 ms, a p95 of 3 ms
  // gives a warning, and an error once the p99 is above 2 ms as well.
  const isOverBudget = isPlaying && budgetMs > 0 && p95ProcessMs > budgetMs;
  const loadTone = isOverBudget && p99ProcessMs > budgetMs ? "error" : "warn";

  // Doesn't ask whether anything plays, so faults that are still counted keep the error up after a
  // stop.
  if ((lastError && !lastError.recoverable) || countFaults(diagnostics) > 0) {
    return {
      tone: "error",
      title: ENGINE_FAULTS_TITLE,
      detail:
        lastError?.message ??
        "The native sidecar reported non-finite output, clamps, dropped commands, or rejected note-ons. Reduce track/effect load and retry.",
    };
  }
  // An unrecoverable error has returned above, so this one is recoverable. A lost device is told
  // ahead of dropouts, however many there are.
  if (lastError && hasLostOutputDevice(diagnostics)) {
    return { tone: "warn", title: "Audio output device unavailable", detail: lastError.message };
  }
  const dropouts = context.recentUnderruns ?? 0;
  if (isPlaying && dropouts > DROPOUT_ALERT_COUNT) {
    const costliest = describeCostliestRenders(diagnostics, context.renderCostNames);
    return {
      tone: loadTone,
      title: DROPOUTS_TITLE,
      detail: `${dropouts} audio dropouts in the last second.${costliest} Reduce effects, active voices, or track count.`,
    };
  }
  if (isOverBudget) {
    const blocks = pluralize(diagnostics.overloadCount ?? 0, "render block", "render blocks");
    return {
      tone: loadTone,
      title: OVER_BUDGET_TITLE,
      detail: `${blocks} exceeded the audio budget. Reduce wet time effects, active voices, or track count if you hear cutouts.`,
    };
  }
  // Null means no lag worth telling; a number, even 0, brings up the warning.
  if (planApplyLagMs !== null) {
    return { tone: "warn", title: ENGINE_BEHIND_TITLE, detail: describePlanApplyLag(diagnostics, planApplyLagMs) };
  }
  // While the sound fades out its level may still be above the threshold, hence the second
  // condition.
  if (diagnostics.rmsOutput > AUDIBLE_RMS && !context.transportStopping) {
    const detail = `Playing through ${diagnostics.deviceName ?? "the output device"}.`;
    return { tone: "ok", title: "Native engine output active", detail };
  }
  if (!diagnostics.deviceOpen || !diagnostics.configured) {
    const detail = idleDetail ?? "Open the native audio device to activate playback.";
    return { tone: "idle", title: idleTitle, detail };
  }
  const detail = "No active overload or output failure is currently reported.";
  return { tone: "idle", title: "Native engine ready", detail };
}

/** The host plays on without its sound card, into another one or into silence, until the device is opened again. */
export function hasLostOutputDevice({ lastError }: Pick<SidecarDiagnostics, "lastError">): boolean {
  return lastError?.code === "device_unavailable" || lastError?.code === "device_lost";
}

/** While nothing plays, only another failure takes the place of one to start. */
export function shouldPublishEngineHealth(
  mapped: EngineHealth,
  current: EngineHealth | null,
  isPlaying: boolean,
): boolean {
  const showsStartFailure = current?.tone === "error" && current.title === PLAYBACK_START_FAILED_TITLE;
  // With the start failure showing and nothing playing, an idle, ok or warn state is held back. An
  // error passes, also the same failure with a new reason.
  return isPlaying || !showsStartFailure || mapped.tone === "error";
}

export function isSameEngineHealth(one: EngineHealth | null, other: EngineHealth | null): boolean {
  // Compares the contents, as evaluateEngineHealth builds a new object on each call. Two nulls are
  // the same; null and a state are not.
  return one?.tone === other?.tone && one?.title === other?.title && one?.detail === other?.detail;
}

function countFaults(diagnostics: SidecarDiagnostics): number {
  const { nonFiniteOutputCount = 0, emergencyClampCount = 0, rejectedNoteOnCount = 0 } = diagnostics;
  // The total stands in only where the count is absent. A count of 0 is taken as it is.
  const droppedCommands = diagnostics.droppedCommandCount ?? diagnostics.droppedCommandTotal ?? 0;
  return nonFiniteOutputCount + emergencyClampCount + droppedCommands + rejectedNoteOnCount;
}

function describePlanApplyLag(diagnostics: SidecarDiagnostics, lagMs: number): string {
  const { retireDeferralCount = 0, commandBacklogOverflowCount = 0, lastError } = diagnostics;
  const retirements = pluralize(retireDeferralCount, "deferred retirement", "deferred retirements");
  const overflows = pluralize(commandBacklogOverflowCount, "command backlog overflow", "command backlog overflows");
  const problem = lastError
    ? ` Last engine error${lastError.recoverable ? " (recoverable)" : ""}: ${lastError.message}.`
    : "";
  return `The latest playback change has waited ${(lagMs / 1000).toFixed(1)} s to reach the audio engine (${retirements}, ${overflows}).${problem} Reduce effects, active voices, or track count if it persists.`;
}

const pluralize = (count: number, one: string, many: string) => `${count} ${count === 1 ? one : many}`;
