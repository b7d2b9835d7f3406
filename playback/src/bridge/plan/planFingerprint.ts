import type { PlaybackPlan } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import type { PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";

/** What a plan was made of, as far as it can be told without building another. */
export interface PlanProbe {
  readonly revisionId: string;
  readonly notesMode: PlaybackPlanNotesMode;
  readonly tempoBpm: number | null;
  readonly sampleRate: number;
}

const SAME_TEMPO_BPM = 0.000001;

export function planTempoBpm({ tempoMap }: Pick<PlaybackPlan, "tempoMap">): number | null {
  const bpm = tempoMap[0]?.bpm;
  return isFiniteNumber(bpm) ? bpm : null;
}

/**
 * Whether the host has this plan already. A plan of notes that were handed over matches none: it says nothing about the
 * project.
 */
export function planFingerprintMatches(fingerprint: PlanProbe | null, probe: PlanProbe): boolean {
  return (
    fingerprint !== null &&
    fingerprint.notesMode !== "trusted-isolated-notes" &&
    fingerprint.notesMode === probe.notesMode &&
    fingerprint.revisionId === probe.revisionId &&
    fingerprint.sampleRate === probe.sampleRate &&
    fingerprint.tempoBpm !== null &&
    isFiniteNumber(probe.tempoBpm) &&
    Math.abs(fingerprint.tempoBpm - probe.tempoBpm) < SAME_TEMPO_BPM
  );
}
