/*
 * Checks requests that change the live engine before they reach it. Configuring has to come first,
 * as batches are refused until it has succeeded once. From then on each batch needs a higher
 * sequence number than the last accepted one; both facts are kept in the shared `state`.
 */
import {
  type AudioEngineCommandBatch,
  staleBatchSequenceMessage,
  validateAudioEngineCommandBatch,
  validateAudioEngineConfig,
} from "@corvane/agent/audioEngine";
import type { PreviewFiles } from "../../files/previewFiles.ts";
import { HostError, invalidRequest, refuseUnless } from "../hostError.ts";
import type { HostState } from "../hostState.ts";
import type { EngineLink } from "../live/engineLink.ts";
import type { LivePlans } from "../live/livePlans.ts";
import type { Members } from "../members.ts";
import type { Handlers } from "./handlers.ts";

/** Live changes of what is heard. */
export function engineRequests(
  engine: EngineLink,
  plans: LivePlans,
  previews: PreviewFiles,
  state: HostState,
): Handlers<"configure" | "command_batch"> {
  return {
    configure: async (members) => {
      const config = refuseUnless(() => validateAudioEngineConfig(members.config));
      // The rate of the device, once known, wins: with 44100 asked for and a device at 48000, the
      // plans get 48000, while the reply repeats 44100.
      await plans.configure({ ...config, sampleRate: state.deviceSampleRate ?? config.sampleRate });
      state.isConfigured = true;
      return { configured: true, config };
    },

    command_batch: async (members) => {
      if (!state.isConfigured) throw invalidRequest("command_batch requires configure before playback commands");
      const batch = checkedBatch(members);
      // After 7, both 7 and 6 are refused, but 9 is accepted: gaps are allowed.
      if (batch.sequence <= state.lastBatchSequence) {
        throw invalidRequest(staleBatchSequenceMessage(batch.sequence, state.lastBatchSequence));
      }
      // Noted before the wait, so that a repeated batch is refused even while the engine is still
      // busy with the first.
      state.lastBatchSequence = batch.sequence;
      return await engine.ask("applyBatch", { batch, previewFile: previewFileOf(batch, previews) });
    },
  };
}

function checkedBatch({ batch }: Members): AudioEngineCommandBatch {
  try {
    return validateAudioEngineCommandBatch(batch);
  } catch (error) {
    // The check is the same on both sides: who sends such a batch is of another version.
    throw new HostError("unsupported_version", (error as Error).message, false);
  }
}

/** All commands of a batch happen at once, so only the last preview is ever heard. */
function previewFileOf({ commands }: AudioEngineCommandBatch, previews: PreviewFiles) {
  const start = commands.findLast((command) => command.type === "preview_start");
  return start?.previewId === undefined ? undefined : previews.bufferOf(start.previewId);
}
