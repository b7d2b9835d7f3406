/*
 * Connects the page's requests for generated sounds to one service per process. Each handler
 * parses its input against a strict schema, adds a session id taken from the sending page and
 * hands the order on. The service is created on first use with its staging folder and API client,
 * and shutting down lets go of it before waiting for its end.
 */
import { generatedAudioEdge, registerPlainEdge } from "@corvane/agent";
import {
  audioClipGeneratedAudioTargetSchema,
  synthOscillatorGeneratedAudioTargetSchema,
} from "@corvane/agent-contracts";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { audioTrackGenerationRequestSchema, oneShotGenerationRequestSchema, textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { getAssetApiClient } from "../assets/index.ts";
import { getUserDataDirectory } from "../localProject/index.ts";
import { generatedAudioInvocationIdSchema, generatedAudioRunBindingSchema } from "./generatedAudioIds.ts";
import { type GeneratedAudioOrder, jobIdSchema, pathSegmentSchema } from "./generatedAudioJob.ts";
import { GeneratedAudioService } from "./generatedAudioService.ts";
import { GeneratedAudioStaging } from "./generatedAudioStaging.ts";
import { requestResult } from "./soundGenerationFailure.ts";

interface GeneratedAudioChannelsOptions {
  desktop: Pick<Desktop, "requests">;
  assertTrustedSender: (request: PageRequest) => void;
}

const projectId = pathSegmentSchema(128);
const invocationId = generatedAudioInvocationIdSchema;

/**
 * Strict objects refuse unknown keys, so a page can't send a sessionId or generationKind of its
 * own along with the order.
 */
const oneShotInput = z.strictObject({
  projectId,
  invocationId,
  trackId: z.string().check(...textLength(1, 128)),
  oscillator: synthOscillatorGeneratedAudioTargetSchema.shape.oscillator,
  request: oneShotGenerationRequestSchema,
});
const audioInput = z.strictObject({
  projectId,
  invocationId,
  target: audioClipGeneratedAudioTargetSchema,
  request: audioTrackGenerationRequestSchema,
});
const promotionInput = z.strictObject({
  projectId,
  jobId: jobIdSchema,
  runBinding: generatedAudioRunBindingSchema.optional(),
});
const cancelInput = z.strictObject({ invocationId });

/**
 * Null before the first use and again from the moment a shutdown begins.
 */
let service: GeneratedAudioService | null = null;

export function registerGeneratedAudioIpc({ desktop, assertTrustedSender }: GeneratedAudioChannelsOptions): void {
  const generatedAudio = getService();
  registerPlainEdge(
    desktop.requests,
    generatedAudioEdge,
    {
      generate(request, input) {
        // Parsed outside requestResult, so malformed input throws from the handler itself and
        // doesn't go through the wrapper for generation results.
        const { trackId, oscillator, ...order } = oneShotInput.parse(input);
        return requestResult(async () => {
          const target = synthOscillatorGeneratedAudioTargetSchema.parse({
            kind: "synthOscillator",
            trackId,
            oscillator,
          });
          // Taken from the sender and not from the input. The same page gets the same id in
          // generate, promote and cancel.
          const sessionId = rendererSessionId(request);
          return generatedAudio.generate({ ...order, sessionId, generationKind: "one_shot", target });
        });
      },
      generateAudio(request, input) {
        const order = audioInput.parse(input);
        // The kind stands in the request itself, so the page doesn't name it twice and the two
        // can't disagree.
        const { kind: generationKind } = order.request;
        const sessionId = rendererSessionId(request);
        return requestResult(() =>
          generatedAudio.generate({ ...order, sessionId, generationKind } as GeneratedAudioOrder),
        );
      },
      promote: (request, input) =>
        generatedAudio.promote({ ...promotionInput.parse(input), sessionId: rendererSessionId(request) }),
      cancel(request, input) {
        generatedAudio.cancelInvocation({ ...cancelInput.parse(input), sessionId: rendererSessionId(request) });
        // Answered in any case, whether or not there was something to cancel.
        return { canceled: true };
      },
    },
    { assertTrustedSender },
  );
  // Whoever asks for a sound waits for it, and tries again if it has failed.
  generatedAudio.initialize().catch(() => {});
}

function getService(): GeneratedAudioService {
  service ??= new GeneratedAudioService({
    staging: new GeneratedAudioStaging(getUserDataDirectory()),
    apiClient: getAssetApiClient(),
  });
  return service;
}

export async function shutdownGeneratedAudio(): Promise<void> {
  const ending = service;
  // Cleared before the wait, so that a getService call in the meantime creates a new service
  // instead of handing out the one that is ending. Without a service there is nothing to wait for.
  service = null;
  await ending?.shutdown();
}

/** A page that is trusted exists. */
const rendererSessionId = ({ sender }: PageRequest): string => `renderer-${sender!.id}`;
