/*
 * Orders a generated sound for one oscillator of a synth track and describes the outcome for the
 * agent. A result that this invocation already has is replayed first; otherwise the track is
 * checked and a workflow is handed to `generateSound`. Both ways share `describe`, which reads the
 * receipt's snapshot from before the change to warn of what the user did or lost meanwhile.
 */
import type { EditDeviceWorkflowInput } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { trackDeviceKind } from "@corvane/page/project/read";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import { isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import { buildOneShotGenerationRequest } from "@corvane/sound-catalog";
import { requireGeneratedAudioBridge } from "../../audio/generation/awaitGeneratedJob.ts";
import { generateSound, replayGeneratedSound } from "../../audio/generation/generateSound.ts";
import type { PromotionInvocation } from "../../audio/generation/promoteGeneratedJob.ts";
import { trackNameOf } from "../../audio/generation/trackNameOf.ts";
import { newTrackOf, warnOfNewTrack } from "../../audio/generation/warnOfNewTrack.ts";
import type { ToolResultEnvelope } from "../../results/toolResultEnvelope.ts";
import { instrumentOf, refuseOtherInstrument } from "../../runs/knownInstruments.ts";

export const GENERATED_ONE_SHOT_ACTION_PREFIX = "generated_one_shot.";

/**
 * Shared between the workflow's data and each described result, hence frozen; `describe` spreads
 * it into a new object.
 */
export const ONE_SHOT_RESULT_DATA = Object.freeze({
  tool: "edit_device",
  action: "generate_one_shot",
  generationKind: "one_shot",
  heardAudio: false,
} as const);

/** Has a sound generated and puts it on an oscillator of the track's synthesizer. */
export async function runGenerateOneShot(
  { workflow: { trackId, oscillator, request } }: EditDeviceWorkflowInput,
  invocation: PromotionInvocation,
  answer: Parameters<typeof refuseOtherInstrument>[0],
): Promise<ToolResultEnvelope> {
  const { port, projectId, invocationId } = invocation;
  /** As it was when the sound was ordered. */
  let asked: TrackRecord | undefined;
  // In a replay `asked` is still undefined, so the warning about another instrument can't appear
  // there, while that about a lost sample can.
  const describe = (receipt: ProjectMutationReceipt) => {
    // If the receipt tells of a new track, the sound is there and its name is reported instead of
    // that of the requested one.
    const trackName = trackNameOf(port, newTrackOf(receipt)?.id ?? trackId);
    // Without a snapshot of the track there is nothing to compare, and both warnings that depend
    // on it are left out.
    const former = receipt.revert.beforeSnapshots.tracks[trackId];
    const isOther = former && asked && instrumentOf(former) !== instrumentOf(asked);
    const warnings = [
      ...warnOfNewTrack(receipt),
      ...(isOther ? [OTHER_INSTRUMENT] : []),
      ...(former ? replacedSample(former, oscillator) : []),
    ];
    return {
      ...ONE_SHOT_RESULT_DATA,
      oscillator,
      ...(trackName && { trackName, trackNames: [trackName] }),
      ...(warnings.length > 0 && { warnings }),
    };
  };
  // Has to come before the checks on the track: a finished result is returned even if the track
  // has been deleted or changed since.
  const earlier = await replayGeneratedSound(port, invocationId, describe);
  if (earlier) return earlier;

  const track = port.getSnapshot().entities.tracks.get(trackId);
  if (!track) throw new Error(`Track not found: ${trackId}`);
  refuseOtherInstrument(answer, track);
  if (isAudioTrack(track) || trackDeviceKind(track) !== "synth") {
    throw new Error("Generated one-shots require a Synth track");
  }
  // Kept from before the wait, so that `describe` can compare its instrument with the one found
  // when the sound arrives.
  asked = track;
  // The bridge is fetched and the request built before the workflow exists, so a failure in either
  // comes before anything is ordered.
  const bridge = requireGeneratedAudioBridge();
  const oneShot = buildOneShotGenerationRequest(request);
  const workflow = {
    kind: { workflow: "synth", generationKind: "one_shot" },
    noun: "Generated one-shot",
    data: ONE_SHOT_RESULT_DATA,
    // A function, so that the order goes out only when `generateSound` calls it.
    request: () => bridge.generate({ projectId, invocationId, trackId, oscillator, request: oneShot }),
    checkPlace(promoted: object) {
      if (!("oscillator" in promoted)) throw new Error("Generated one-shot is not bound to a Synth oscillator");
    },
    describe,
  } as const;
  return generateSound(workflow, invocation);
}

const OTHER_INSTRUMENT =
  "The user has chosen another instrument for the track while the sound was made, and it plays in that one now. Tell the user.";

/** The user may have chosen it while the new one was made. */
function replacedSample(former: TrackRecord, oscillator: EditDeviceWorkflowInput["workflow"]["oscillator"]): string[] {
  // An empty preset id falls back to the instrument id, which `??` would not do.
  const patch = resolveTrackSynthPatch(former.presetId || former.instrumentId, former.instrumentSource);
  const { source } = patch[oscillator];
  // Only a sample from the project's own assets is worth a warning here; an oscillator in any
  // other mode is replaced without one.
  if (source.mode !== "sample" || source.sampleRef.kind !== "projectAsset") return [];
  const { displayName = "without a name" } = source.sampleRef;
  return [`${oscillator} has lost the sample that it played before, "${displayName}": only undo brings it back.`];
}
