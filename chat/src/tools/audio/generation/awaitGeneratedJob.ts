import type { GeneratedAudioJobResult } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { soundGenerationErrorSchema, soundGenerationKindSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { toolCanceledError } from "../../toolCancellation.ts";
import { watchForStop } from "../watchForStop.ts";

const generatedAudioJobResultSchema: z.ZodType<GeneratedAudioJobResult> = z.discriminatedUnion("ok", [
  z.object({
    ok: z.literal(true),
    data: z.object({ jobId: z.guid(), generationKind: soundGenerationKindSchema, heardAudio: z.literal(false) }),
  }),
  z.object({ ok: z.literal(false), error: soundGenerationErrorSchema }),
]);

export function requireGeneratedAudioBridge() {
  const bridge = desktopBridge()?.generatedAudio;
  if (!bridge) throw new Error("Sound generation requires Corvane Desktop");
  return bridge;
}

export interface GenerationInvocation {
  readonly invocationId: string;
  readonly isCurrent: () => boolean;
}

/** Waits for the generation, and has it given up as soon as the user stops the call. */
export async function awaitGeneratedJob(
  pending: Promise<unknown>,
  { invocationId, isCurrent }: GenerationInvocation,
): Promise<GeneratedAudioJobResult> {
  const watch = watchForStop(isCurrent, () => void cancelGeneration(invocationId));
  try {
    const result = generatedAudioJobResultSchema.parse(await pending);
    watch.check();
    // The desktop side can give a generation up by itself: to the agent that is a call that was canceled, too.
    if (watch.hasActed || (!result.ok && result.error.code === "CANCELLED")) throw toolCanceledError();
    return result;
  } catch (error) {
    watch.check();
    throw watch.hasActed ? toolCanceledError() : error;
  } finally {
    watch.end();
  }
}

export async function cancelGeneration(invocationId: string): Promise<void> {
  try {
    await requireGeneratedAudioBridge().cancel({ invocationId });
  } catch (error) {
    pageLogger.warn("[GeneratedAudio] A generation could not be canceled", error);
  }
}
