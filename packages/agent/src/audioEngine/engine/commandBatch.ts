import { isRecord } from "@corvane/sound-catalog";
import { AUDIO_ENGINE_ABI_VERSION } from "../host/version.ts";
import { isFiniteNumber } from "../values.ts";
import { type AudioEngineCommand, isAudioEngineCommand } from "./commands.ts";

/** Longer lists have to be split, as have those whose request would be longer than a line may be. */
export const SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH = 2048;

/** Commands that the engine applies in their order. */
export interface AudioEngineCommandBatch {
  version: typeof AUDIO_ENGINE_ABI_VERSION;
  /** Must be above that of the last batch that the host accepted. */
  sequence: number;
  commands: AudioEngineCommand[];
}

export interface CommandBatchResult {
  sequence: number;
  acceptedCommands: number;
  executedCommands: number;
  /** Those that the engine could not act on. */
  droppedCommands: number;
}

export function validateAudioEngineCommandBatch(value: unknown): AudioEngineCommandBatch {
  if (!isAudioEngineCommandBatch(value)) throw new Error("Invalid AudioEngineCommandBatch shape or ABI version");
  return value;
}

export function isAudioEngineCommandBatch(value: unknown): value is AudioEngineCommandBatch {
  return (
    isRecord(value) &&
    value.version === AUDIO_ENGINE_ABI_VERSION &&
    isFiniteNumber(value.sequence) &&
    value.sequence >= 0 &&
    Array.isArray(value.commands) &&
    value.commands.length <= SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH &&
    value.commands.every(isAudioEngineCommand)
  );
}

/** How the host refuses a batch that comes out of order. The sender reads the last accepted number from it. */
export function staleBatchSequenceMessage(sequence: number, lastAccepted: number): string {
  return `batch.sequence ${sequence} must be greater than last accepted ${lastAccepted}`;
}
