/*
 * Has a sample or a loop generated for the agent and placed as a clip on an audio track. A call
 * first looks for the receipt of an earlier run with the same invocation id and answers from it;
 * otherwise the input and the project are turned into a target and a full request, which
 * generateSound carries through generation, promotion and result. Once the receipt is there, the
 * warnings compare what was asked for with what the project holds by then. The tool entry and the
 * run build their result data with the same dataTag, so canceled, failed and finished calls can be
 * told apart by kind.
 */
import {
  type AudioClipGeneratedAudioTarget,
  type GenerateAudioInput,
  generateAudioInputSchema,
} from "@corvane/agent-contracts";
import { parseMeterInfo } from "@corvane/midi-shared";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { type AudioTrackGenerationRequest, deriveLoopGenerationTiming, pickDefined } from "@corvane/sound-catalog";
import { defineClientTool, type ToolCallDescriptor } from "../clientTool.ts";
import { automationOfNewClips } from "../edit/unaskedChanges.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import {
  frozenMutationResult,
  mutationCanceledResult,
  mutationFailureResult,
  withResultData,
} from "../results/mutationResult.ts";
import { stateAfterCommit } from "../results/receiptNames.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { requireToolProjectContext } from "../toolStrategyRunners.ts";
import { requireGeneratedAudioBridge } from "./generation/awaitGeneratedJob.ts";
import { buildGeneratedAudioTarget, generationContextFromProject } from "./generation/buildGeneratedAudioTarget.ts";
import { generateSound, replayGeneratedSound } from "./generation/generateSound.ts";
import type { PromotionInvocation } from "./generation/promoteGeneratedJob.ts";
import { trackNameOf } from "./generation/trackNameOf.ts";
import { warnOfNewTrack } from "./generation/warnOfNewTrack.ts";

/**
 * recordAction writes this prefix and fromReceipt reads it back, as in "generated_audio.loop", so
 * both have to keep the same form.
 */
const ACTION_PREFIX = "generated_audio.";

type GenerationKind = GenerateAudioInput["request"]["kind"];
const dataTag = (generationKind: GenerationKind) => ({ tool: "generate_audio", generationKind, heardAudio: false });

/**
 * Uses safeParse because canceled and failed calls come here too, and their input may be what
 * failed to parse. The kind is undefined then, and the result goes out without a data tag.
 */
const kindOf = (input: unknown): GenerationKind | undefined =>
  generateAudioInputSchema.safeParse(input).data?.request.kind;
const dataTagOf = ({ input }: ToolCallDescriptor) => {
  const kind = kindOf(input);
  return kind && dataTag(kind);
};

export const generateAudioToolEntry = defineClientTool<ToolResultEnvelope>({
  tool: "generate_audio",
  // The input is parsed here before anything else happens, so a malformed call throws before a
  // bridge or a snapshot is touched.
  run: (input, { port, projectId, callId, isCurrent, commit }) =>
    runGenerateAudio(generateAudioInputSchema.parse(input), {
      projectId: requireToolProjectContext(port, projectId),
      port,
      invocationId: callId,
      isCurrent,
      commit,
    }),
  results: {
    canceled: (call) => withResultData(mutationCanceledResult(idsOf(call)), dataTagOf(call)),
    failed: (error, call) => withResultData(mutationFailureResult(error, idsOf(call)), dataTagOf(call)),
    staleFailure: "failed",
    // A recorded action that is neither "generated_audio.sample" nor "generated_audio.loop" gives
    // undefined instead of a result. What is rebuilt here holds the data tag alone, without clip
    // names or warnings.
    fromReceipt(receipt, { mutationAction }) {
      const kind = (["sample", "loop"] as const).find((each) => mutationAction === ACTION_PREFIX + each);
      return kind && frozenMutationResult(receipt, { data: dataTag(kind), includeChanges: false });
    },
  },
  recordAction(_variant, input) {
    const kind = kindOf(input);
    return kind && ACTION_PREFIX + kind;
  },
});

const idsOf = ({ runId, stepId }: ToolCallDescriptor) => ({ runId, stepId });

export async function runGenerateAudio(
  input: GenerateAudioInput,
  invocation: PromotionInvocation,
): Promise<ToolResultEnvelope> {
  const { port, projectId, invocationId } = invocation;
  const generationKind = input.request.kind;
  const data = dataTag(generationKind);
  // Used as it is for a replayed call, which gets names but no warnings: those need the request
  // and the state from before the generation, and a replay has neither.
  const describe = (receipt: ProjectMutationReceipt) => ({ ...data, ...namesOfNewClip(receipt, port) });
  // Has to come before the target is built. The clip of the earlier run may already lie at the
  // wanted beat, and the room check could then refuse a call that has in fact succeeded.
  const earlier = await replayGeneratedSound(port, invocationId, describe);
  if (earlier) return earlier;

  const { target, request } = buildGeneratedAudioTarget(input, port.getSnapshot());
  // Taken before the wait, as automationOfNewClips needs the state from before the clip to compare
  // with the one after the commit.
  const before = buildToolProjectState(port.getSnapshot());
  const bridge = requireGeneratedAudioBridge();
  const workflow = {
    ...({ kind: { workflow: "audio_track", generationKind }, noun: "Generated audio", data } as const),
    // Runs after the commit, so the tempo and the state after it are read then and include what
    // changed during the generation.
    describe(receipt: ProjectMutationReceipt) {
      const warnings = [
        ...warnOfNewPlace(receipt, target),
        ...warnOfNewTempo(request, port),
        ...warnOfLength(receipt, request),
        ...warnOfBars(request),
        ...automationOfNewClips(receipt, stateAfterCommit(port, before), before),
      ];
      return { ...describe(receipt), ...(warnings.length > 0 && { warnings }) };
    },
    request: () => bridge.generateAudio({ projectId, invocationId, target, request }),
    // An audio clip is the only target this tool asks for, so a promotion without a clipId has no
    // place here that could be described.
    checkPlace(promoted: object) {
      if (!("clipId" in promoted)) throw new Error("Generated audio is not bound to an audio track");
    },
  };
  return generateSound(workflow, invocation);
}

/** Others may have worked on while the sound was made. */
function warnOfNewPlace(
  receipt: ProjectMutationReceipt,
  { clipName, startBeat }: AudioClipGeneratedAudioTarget,
): readonly string[] {
  // A deleted track already explains a new place, so that warning stands alone and the beat and
  // name are not compared as well.
  const warnings = warnOfNewTrack(receipt);
  if (warnings.length > 0) return warnings;
  const clip = receipt.ops.find((operation) => operation.type === "clip.create")?.clip;
  // If the clip was asked for at beat 8 and the receipt creates it at beat 12, the warning names
  // beat 12. A receipt without a created clip leaves nothing to compare.
  if (!clip || (clip.startBeat === startBeat && clip.name === clipName)) return [];
  return [
    `Others took its place or name while it was made: it is "${clip.name}" at beat ${clip.startBeat} now. Tell the user.`,
  ];
}

function warnOfNewTempo(
  { kind, generationContext: { tempoBpm } }: AudioTrackGenerationRequest,
  port: ProjectToolPort,
): readonly string[] {
  // Goes through the same function as the tempo of the request. A project without a usable tempo
  // therefore gives 120 both times and raises no false warning.
  const now = generationContextFromProject(port.getSnapshot()).tempoBpm;
  if (kind !== "loop" || now === tempoBpm) return [];
  return [
    `It was made for ${tempoBpm} BPM, and the song has ${now} by now: it doesn't fit the bars. Delete it, and generate it anew.`,
  ];
}

/** A crash has died away before its time is over. Who lets a sound end on a beat has to know its true length. */
function warnOfLength({ ops }: ProjectMutationReceipt, request: AudioTrackGenerationRequest): readonly string[] {
  const clip = ops.find((operation) => operation.type === "clip.create")?.clip;
  const seconds = clip?.audioState?.sourceDurationSeconds;
  // Asked for 3 seconds and 2.4 long, it falls short by 0.6 and is reported; at 2.95 the gap of
  // 0.05 is let pass. A longer sound gives a negative gap and no warning.
  if (request.kind !== "sample" || seconds === undefined || request.durationSeconds - seconds < 0.1) return [];
  // The plus turns the fixed text back into a number, which drops trailing zeros: "2.40" is told
  // as 2.4.
  const length = `${+seconds.toFixed(2)} seconds long, and not ${request.durationSeconds}`;
  return [`It is ${length}: the silence around it is left out. If it is to end at a certain beat, move it.`];
}

/** A loop has the bars of the music. The song counts others in 7/8 and 2/2, where four of them fill two of its own, or eight. */
function warnOfBars(request: AudioTrackGenerationRequest): readonly string[] {
  if (request.kind !== "loop") return [];
  const { bars, generationContext: context } = request;
  const meter = `${context.meter.numerator}/${context.meter.denominator}`;
  // A bar of 7/8 holds 3.5 quarter notes, so four bars make 14 beats. Divided by 7 units to a bar
  // of the song, that is 2 bars and not 4, and the warning is given.
  const beats = bars * deriveLoopGenerationTiming({ bars, context }).quarterNoteBeatsPerBar;
  const songBars = beats / parseMeterInfo(meter).absoluteUnitsPerBar;
  if (songBars === bars) return [];
  return [
    `It is ${beats} beats long. As the song counts its bars in ${meter}, that is ${songBars}, and not ${bars}: duplicate or trim it to the length that is wanted.`,
  ];
}

function namesOfNewClip({ ops }: ProjectMutationReceipt, port: ProjectToolPort): object {
  const clip = ops.find((operation) => operation.type === "clip.create")?.clip;
  if (!clip) return {};
  // May be undefined even though the clip exists. The clip name is still reported then, but no
  // selector, since that needs both names.
  const trackName = trackNameOf(port, clip.trackId);
  const { name: clipName } = clip;
  return pickDefined({
    trackName,
    trackNames: trackName ? [trackName] : undefined,
    clipName,
    clipNames: clipName ? [clipName] : undefined,
    clipSelectors: trackName && clipName ? [{ trackName, clipName }] : undefined,
  });
}
