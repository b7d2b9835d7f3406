import { type PlanTransportFence, type PlaybackPlan, resolveEffectInstanceAutomationLanes } from "@corvane/agent";
import type { AudioGeneration } from "@corvane/project-ops";
import type { PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";
import type { PlaybackProjectSnapshot } from "../../plans/playbackProjectSnapshot.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { BridgeResult } from "../playbackBridge.ts";
import { buildPlaybackPlanEnvelope, nextPlanSendGeneration, RENDERER_EPOCH } from "./planEnvelope.ts";
import { type PlanProbe, planFingerprintMatches, planTempoBpm } from "./planFingerprint.ts";
import { failure, OK } from "./results.ts";

export type PlanSenderParts = Pick<BridgeParts, "client" | "commandBatch" | "planFollowUp" | "readiness" | "state">;

export interface PlanInstallReport {
  readonly plan: PlaybackPlan;
  /** What the plan was built from; null for one that was handed over whole. */
  readonly project: PlaybackProjectSnapshot | null;
  /** False for the tempo of a hand that is still dragging it. */
  readonly tempoFromProject: boolean;
  readonly omittedAssetIds: readonly string[];
}

/** Where a plan comes from, which tells whether it still counts when it gets to the host. */
export interface PlanSendContext extends Omit<PlanInstallReport, "plan"> {
  /** The project's audio generation. */
  readonly generation: number | null;
  readonly sendGeneration: AudioGeneration;
  /** The sender's epoch when the work on the plan began. */
  readonly epoch: number;
  readonly notesMode: PlaybackPlanNotesMode;
}

/** A plan that nobody needs any more isn't sent, and that is no failure. */
export interface SendResult extends BridgeResult {
  readonly installed?: true;
}

export const DISPOSED: BridgeResult = { ok: false, reason: "Native audio sidecar is disposed" };

/** Knows which plan the host plays, and lets none replace a newer one. */
export class PlanSender {
  readonly #parts: PlanSenderParts;
  /** Rises when the host's plan is gone: what was under way by then was made for another state of the host. */
  #epoch = 0;
  #installed: { readonly plan: PlaybackPlan; readonly fingerprint: PlanProbe } | null = null;
  #installedSendGeneration = 0;
  /**
   * The state of the project that the installed plan was built from. Generations of different projects can't be
   * compared.
   */
  #basis: { readonly projectId: string; readonly generation: number } | null = null;
  #omitted: { readonly projectId: string; readonly assetIds: readonly string[] } | null = null;

  constructor(parts: PlanSenderParts) {
    this.#parts = parts;
  }

  get epoch(): number {
    return this.#epoch;
  }

  get installedPlan(): PlaybackPlan | null {
    return this.#installed?.plan ?? null;
  }

  /** True when the installed plan plays some notes alone, to be listened to, and not the song. */
  get playsIsolatedNotes(): boolean {
    return this.#installed?.fingerprint.notesMode === "trusted-isolated-notes";
  }

  /** Null until a plan was taken. It outlives the plan: a start that comes late must not wait for another one. */
  playFence(): PlanTransportFence | null {
    const audioGeneration = this.#installedSendGeneration;
    return audioGeneration > 0 ? { rendererEpoch: RENDERER_EPOCH, audioGeneration } : null;
  }

  matches(probe: PlanProbe): boolean {
    return planFingerprintMatches(this.#installed?.fingerprint ?? null, probe);
  }

  /** The project's audio generation that plays, as far as it is known. */
  basisGenerationOf(projectId: string): number | null {
    return this.#basis?.projectId === projectId ? this.#basis.generation : null;
  }

  omittedAssetIdsOf(projectId: string): readonly string[] {
    return this.#omitted?.projectId === projectId ? this.#omitted.assetIds : [];
  }

  /** Replaces the host's plan when it has one, unless the new plan must be installed from nothing. */
  async send(
    given: PlaybackPlan,
    context: PlanSendContext,
    { isForced, mustInstall = false }: { readonly isForced: boolean; readonly mustInstall?: boolean },
  ): Promise<SendResult> {
    const { client, commandBatch, planFollowUp, state } = this.#parts;
    if (state.isDisposed) return DISPOSED;
    let plan: PlaybackPlan;
    try {
      plan = resolveEffectInstanceAutomationLanes(given);
    } catch (error) {
      return failure(error, "Failed to project playback automation for native host");
    }
    const fingerprint = this.#probeOf(plan, context.notesMode);
    const replaces = this.#installed !== null && !mustInstall;
    if (replaces && !isForced && this.matches(fingerprint)) return OK;

    // What a hand has changed before must not arrive after the plan, and change it back.
    await commandBatch.awaitQueue();
    if (state.isDisposed || this.#isSuperseded(context)) return OK;
    const envelope = buildPlaybackPlanEnvelope(context.sendGeneration);
    const answer = await (replaces
      ? client.replacePlaybackPlan(plan, envelope)
      : client.installPlaybackPlan(plan, envelope));
    if (!answer.ok) return { ok: false, reason: answer.error.message };
    if (answer.payload.outcome === "superseded" || this.#isSuperseded(context)) return OK;

    const { project, generation, tempoFromProject, omittedAssetIds } = context;
    this.#installedSendGeneration = context.sendGeneration;
    if (project && generation !== null) this.#basis = { projectId: project.projectId, generation };
    if (project) this.#omitted = { projectId: project.projectId, assetIds: omittedAssetIds };
    this.#installed = { plan, fingerprint };
    // At once, before anybody hears of the plan who waits for it.
    planFollowUp.onPlaybackPlanInstalled({ plan, project, tempoFromProject, omittedAssetIds });
    return { ok: true, installed: true };
  }

  /** Whether the host has no plan now; null when it couldn't be asked. */
  async clear(): Promise<"cleared" | "superseded" | null> {
    const { client, commandBatch, state } = this.#parts;
    if (state.isDisposed) return null;
    const envelope = buildPlaybackPlanEnvelope(nextPlanSendGeneration());
    await commandBatch.awaitQueue();
    const answer = await client.clearPlaybackPlan(envelope).catch(() => null);
    if (!answer?.ok) return null;
    return answer.payload.outcome === "superseded" ? "superseded" : "cleared";
  }

  forget(): void {
    this.#epoch += 1;
    this.#installed = null;
    this.#basis = null;
  }

  #isSuperseded({ epoch, sendGeneration, generation, project }: PlanSendContext): boolean {
    if (epoch !== this.#epoch || sendGeneration <= this.#installedSendGeneration) return true;
    const basis = project && this.basisGenerationOf(project.projectId);
    return generation !== null && basis !== null && generation < basis;
  }

  #probeOf(plan: PlaybackPlan, notesMode: PlaybackPlanNotesMode): PlanProbe {
    const { revisionId } = plan;
    return { revisionId, notesMode, tempoBpm: planTempoBpm(plan), sampleRate: this.#parts.readiness.sampleRate };
  }
}
