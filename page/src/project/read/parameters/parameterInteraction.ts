// A control that is moved is heard at once and written once, when it is let go. Every step asks whether the overlay is
// still its own: who touches the control again takes it over.

import { getAppView } from "../../../appState/appView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { ProjectCommitUnknownError } from "../../core/mutations/mutationOutcome.ts";
import { commitProjectMutation } from "../../core/mutations/submitProjectMutation.ts";
import { entityIntentStore } from "../entityIntentSlice.ts";
import type { TrackMix } from "../selectors/trackRecords.ts";
import { deviceParameters } from "./deviceParameters.ts";
import { effectParameters } from "./effectParameters.ts";
import type { JointWrite } from "./jointWrite.ts";
import { mixerParameters } from "./mixerParameters.ts";
import {
  NOTHING_TO_WRITE,
  type ParameterDomain,
  type ParameterDomainAdapter,
  type ParameterTarget,
  type ParameterUpdates,
} from "./parameterDomain.ts";
import { getParameterOverlay, isBeingCommitted, parameterInteractionStore } from "./parameterInteractionSlice.ts";
import { parameterRuntime } from "./parameterRuntime.ts";
import { cancelPendingParameterPreview, flushPreview, pendingPreviewOf, schedulePreview } from "./pendingPreviews.ts";

export const PARAMETER_DOMAIN_ADAPTERS: { readonly [Domain in ParameterDomain]: ParameterDomainAdapter<Domain> } = {
  mixer: mixerParameters,
  effect: effectParameters,
  device: deviceParameters,
};

/**
 * "superseded": another interaction has taken the value over, and will write it. "unknown": nobody can say whether the
 * store has the value.
 */
export type ParameterCommitResult = "committed" | "superseded" | "unknown" | FailedParameterCommit;

export interface FailedParameterCommit {
  readonly status: "failed";
  readonly error: unknown;
}

let latestGeneration = 0;

/** Takes hold of a control. Whoever does so while it is held joins in. */
export function beginParameterOverlay(target: ParameterTarget): number {
  const present = getParameterOverlay(target);
  return present && !isBeingCommitted(present) ? present.generation : startOverlay(target);
}

function startOverlay<Domain extends ParameterDomain>({ domain, trackId }: ParameterTarget<Domain>): number {
  const adapter: ParameterDomainAdapter<Domain> = PARAMETER_DOMAIN_ADAPTERS[domain];
  const value = adapter.captureDurable(trackOf(trackId));
  latestGeneration += 1;
  const overlay = { generation: latestGeneration, before: value, value };
  parameterInteractionStore.getState().setParameterOverlay(trackId, domain, overlay);
  return latestGeneration;
}

/** Lets a movement be heard, with all others since the last picture in one. */
export function previewParameterInteraction<Domain extends ParameterDomain>(
  target: ParameterTarget<Domain>,
  generation: number,
  updates: ParameterUpdates<Domain>,
): void {
  if (getParameterOverlay(target)?.generation !== generation) return;
  const adapter: ParameterDomainAdapter<Domain> = PARAMETER_DOMAIN_ADAPTERS[target.domain];
  const key = parameterPreviewKey(target);
  const waiting = pendingPreviewOf(key);
  const merged =
    waiting?.generation === generation
      ? adapter.mergePreview(waiting.updates as ParameterUpdates<Domain>, updates)
      : updates;
  schedulePreview(key, generation, merged, () => applyPreview(target, generation, merged));
}

/** For what must not wait for the next picture. */
export function playParameterAtOnce<Domain extends ParameterDomain>(
  target: ParameterTarget<Domain>,
  generation: number,
  updates: ParameterUpdates<Domain>,
): void {
  previewParameterInteraction(target, generation, updates);
  flushPreview(parameterPreviewKey(target));
}

export const parameterPreviewKey = ({ domain, trackId }: ParameterTarget): string => `${domain}:${trackId}`;

function applyPreview<Domain extends ParameterDomain>(
  target: ParameterTarget<Domain>,
  generation: number,
  updates: ParameterUpdates<Domain>,
): void {
  const { domain, trackId } = target;
  const overlay = getParameterOverlay(target);
  if (overlay?.generation !== generation) return;
  const adapter: ParameterDomainAdapter<Domain> = PARAMETER_DOMAIN_ADAPTERS[domain];
  const value = adapter.applyUpdates(overlay.value, updates);
  parameterInteractionStore.getState().setParameterOverlay(trackId, domain, { ...overlay, value });
  const runtime = parameterRuntime.current();
  if (runtime) adapter.play(runtime, trackId, value, generation);
}

/** Lets go of a control, and writes what was changed at it, with a joint write as soon as that is submitted. */
export async function commitParameterInteraction(
  target: ParameterTarget,
  generation: number,
  gesture?: HistoryGesture,
  joint?: JointWrite,
): Promise<ParameterCommitResult> {
  const { domain, trackId } = target;
  const failure = moveOrCancel(target, generation, () => flushPreview(parameterPreviewKey(target)));
  if (failure) return failure;
  const overlay = getParameterOverlay(target);
  if (overlay?.generation !== generation || isBeingCommitted(overlay)) return "superseded";
  const { setParameterOverlay, adoptParameterOverlay } = parameterInteractionStore.getState();
  setParameterOverlay(trackId, domain, { ...overlay, committedGeneration: generation } as typeof overlay);

  const result = await persistParameterOverlay(target, generation, gesture, joint);
  if (getParameterOverlay(target)?.generation !== generation) return result === "committed" ? result : "superseded";
  adoptParameterOverlay(trackId, domain);
  restoreRuntime(target, generation);
  return result;
}

/** A sound that no track may have is refused here: the control must not stay held for that. */
function moveOrCancel(target: ParameterTarget, generation: number, move: () => void): FailedParameterCommit | null {
  try {
    move();
    return null;
  } catch (error) {
    reportFailure(target, error);
    cancelParameterOverlay(target, generation);
    return { status: "failed", error };
  }
}

function reportFailure({ domain }: ParameterTarget, error: unknown): void {
  pageLogger.error(`[ParameterInteraction] ${PARAMETER_DOMAIN_ADAPTERS[domain].label} commit failed`, error);
}

async function persistParameterOverlay<Domain extends ParameterDomain>(
  target: ParameterTarget<Domain>,
  generation: number,
  gesture: HistoryGesture | undefined,
  joint: JointWrite | undefined,
): Promise<ParameterCommitResult> {
  const { domain, trackId } = target;
  const adapter: ParameterDomainAdapter<Domain> = PARAMETER_DOMAIN_ADAPTERS[domain];
  try {
    const { projectId, entities } = getAppView();
    const track = entities.tracks.get(trackId);
    const overlay = getParameterOverlay(target);
    if (overlay?.generation !== generation) return "superseded";
    const plan = track ? adapter.planCommit(track, overlay, entities) : NOTHING_TO_WRITE;
    const { ops, fields } = plan;
    if (ops.length === 0) return "committed";
    entityIntentStore.getState().beginEntityIntent("track", trackId);
    if (joint) {
      await joint.add(trackId, plan);
      return "committed";
    }
    await commitProjectMutation({
      projectId,
      ops,
      intent: { tracks: { [trackId]: fields } },
      ...(gesture && { history: { label: gesture.label, scope: gesture.scope, gesture } }),
    });
    return "committed";
  } catch (error) {
    reportFailure(target, error);
    return error instanceof ProjectCommitUnknownError ? "unknown" : { status: "failed", error };
  }
}

/** Lets go of a control as if it had never been moved. */
export function cancelParameterOverlay(target: ParameterTarget, generation: number): void {
  const overlay = getParameterOverlay(target);
  if (overlay?.generation !== generation || isBeingCommitted(overlay)) return;
  cancelPendingParameterPreview(parameterPreviewKey(target));
  parameterInteractionStore.getState().setParameterOverlay(target.trackId, target.domain, null);
  restoreRuntime(target, generation);
}

/** Lets the project's own value be heard again, unless somebody else has hold of the control. */
function restoreRuntime<Domain extends ParameterDomain>(target: ParameterTarget<Domain>, generation: number): void {
  const overlay = getParameterOverlay(target);
  const track = trackOf(target.trackId);
  const runtime = parameterRuntime.current();
  if (!runtime || !track || (overlay && overlay.generation !== generation)) return;
  const adapter: ParameterDomainAdapter<Domain> = PARAMETER_DOMAIN_ADAPTERS[target.domain];
  adapter.play(runtime, track.id, adapter.captureDurable(track), generation);
}

/** A change without a gesture of its own: a typed value, a preset. It joins a gesture that is under way. */
export async function applyParameterEdit<Domain extends ParameterDomain>(
  target: ParameterTarget<Domain>,
  updates: ParameterUpdates<Domain>,
  gesture?: HistoryGesture,
  joint?: JointWrite,
): Promise<ParameterCommitResult> {
  const present = getParameterOverlay(target);
  if (present && !isBeingCommitted(present)) {
    // The first movement of a knob may just have taken it from its lane: its own value would be heard until the next picture.
    const preview = present.value === present.before ? playParameterAtOnce : previewParameterInteraction;
    preview(target, present.generation, updates);
    return "superseded";
  }
  const generation = startOverlay(target);
  const failure = moveOrCancel(target, generation, () => previewParameterInteraction(target, generation, updates));
  return failure ?? commitParameterInteraction(target, generation, gesture, joint);
}

/** As the track is heard at this moment; null for a track that there isn't. */
export function readTrackMixerValue(trackId: string): TrackMix | null {
  const overlay = getParameterOverlay({ domain: "mixer", trackId });
  const track = trackOf(trackId);
  return overlay?.value ?? (track ? mixerParameters.captureDurable(track) : null);
}

const trackOf = (trackId: string) => getAppView().entities.tracks.get(trackId);
