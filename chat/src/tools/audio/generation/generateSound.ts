/*
 * Takes a sound through two stages, the wait for a generated job and its promotion into the
 * project, and turns the outcome into a tool result. Failures that the stages return become
 * failure envelopes, while thrown errors and cancellations are tracked and passed on to the
 * caller. The workflow supplies what differs between callers: the request, the check of the place
 * and the description of the receipt. A replay is a separate step that callers have to take before
 * they start a new generation.
 */
import type { GeneratedAudioLifecycleMetadata } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { SoundGenerationError } from "@corvane/sound-catalog";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { frozenMutationResult } from "../../results/mutationResult.ts";
import type { ToolError, ToolResultEnvelope } from "../../results/toolResultEnvelope.ts";
import { isToolCanceledError } from "../../toolCancellation.ts";
import { awaitGeneratedJob } from "./awaitGeneratedJob.ts";
import { type Promotion, type PromotionInvocation, promoteGeneratedJob } from "./promoteGeneratedJob.ts";
import { trackGeneratedAudioLifecycle } from "./trackGeneratedAudioLifecycle.ts";

type Kind = Pick<Extract<GeneratedAudioLifecycleMetadata, { action: "requested" }>, "workflow" | "generationKind">;
type Stage = "generation" | "promotion";
type Promoted = Extract<Promotion, { ok: true }>["promoted"];

/** A sound on its way to its place in the project. */
interface SoundWorkflow {
  readonly kind: Kind;
  /** "Generated audio", as the sentences for the agent begin. */
  readonly noun: string;
  /** What every result says of the call. */
  readonly data: object;
  /**
   * A function and not a promise, so that nothing is requested before generateSound has tracked
   * the start.
   */
  readonly request: () => Promise<unknown>;
  /** Throws for a sound that went elsewhere. */
  readonly checkPlace: (promoted: Promoted) => void;
  readonly describe: (receipt: ProjectMutationReceipt) => object;
}

/** What an earlier run of the same call has put into the project, before anything is checked or paid for anew. */
export async function replayGeneratedSound(
  port: ProjectToolPort,
  invocationId: string,
  describe: SoundWorkflow["describe"],
): Promise<ToolResultEnvelope | undefined> {
  // Replay is optional on the port. Without it the receipt is undefined, just as for a call that
  // has not been committed, and the caller goes on to generate.
  const receipt = await port.replayProjectMutation?.(`generated-audio:${invocationId}`);
  return receipt ? frozenMutationResult(receipt, { data: describe(receipt), includeChanges: false }) : undefined;
}

export async function generateSound(
  workflow: SoundWorkflow,
  invocation: PromotionInvocation,
): Promise<ToolResultEnvelope> {
  const { kind, noun, data, describe } = workflow;
  // The kind is spread last, so an event cannot override the workflow it is counted under.
  const track = (event: object) =>
    trackGeneratedAudioLifecycle(invocation.projectId, { ...event, ...kind } as GeneratedAudioLifecycleMetadata);
  // Takes a function so that an error thrown while the step is being started is caught as well,
  // and not only a rejected promise. The error is thrown on after tracking, since the caller turns
  // it into a result.
  const atStage = async <Result>(stage: Stage, step: () => Promise<Result>): Promise<Result> => {
    try {
      return await step();
    } catch (error) {
      track(isToolCanceledError(error) ? { action: "canceled", stage } : failedAt(stage));
      throw error;
    }
  };
  const failure = (error: ToolError | SoundGenerationError, reason: string): ToolResultEnvelope => ({
    status: "failure",
    data,
    error,
    revert: { supported: false, reason },
  });

  track({ action: "requested" });
  const job = await atStage("generation", () => awaitGeneratedJob(workflow.request(), invocation));
  // A refusal that is returned does not pass through the catch of atStage, so it is tracked here,
  // with the code the generation gave.
  if (!job.ok) {
    track(failedAt("generation", job.error.code));
    return failure(job.error, `${noun} did not commit.`);
  }

  const promotion = await atStage("promotion", () => promoteGeneratedJob(job.data.jobId, invocation));
  if (!promotion.ok) {
    track(failedAt("promotion"));
    // Only this one outcome allows the claim that nothing was committed. With any other the sound
    // may be in the project, and the agent is told that this is not known.
    const isCertain = promotion.outcome === "definitely_not_committed";
    return failure(
      { code: "ASSIGNMENT_FAILED", message: `${noun} could not be applied`, retryable: true },
      isCertain ? `${noun} did not commit.` : "The generated-audio commit outcome could not be verified.",
    );
  }
  const { promoted, receipt } = promotion;
  workflow.checkPlace(promoted);
  // An idempotent receipt stands for a commit that was already made, so counting it would count
  // the same sound twice.
  if (!receipt.idempotent) track({ action: "committed" });
  return frozenMutationResult(receipt, { data: describe(receipt), includeChanges: false });
}

/**
 * Thrown errors and failed promotions are counted as "INTERNAL"; only a refused generation brings
 * a code of its own.
 */
const failedAt = (stage: Stage, errorCode = "INTERNAL") => ({ action: "failed", stage, errorCode });
