/*
 * Checks the audio host's answers before the rest of the program relies on them. A missing or
 * malformed required field throws, while an optional one is left out or gets a default. Only known
 * fields are handed on.
 */
import type { InputCaptureStopPayload } from "@corvane/agent";
import { isFiniteNumber, isRecord } from "@corvane/sound-catalog";

// What the audio host answers when a take begins and ends.

interface StartedCapture {
  transportStartSeconds: number;
  /** Where the take grows. */
  takeFilePath?: string;
}

export function parseInputCaptureStartPayload(payload: unknown): StartedCapture {
  // An answer that is no object is read as an empty one, so it fails the check below with the same
  // error.
  const { transportStartSeconds, takeFilePath } = isRecord(payload) ? payload : {};
  if (!isFiniteNumber(transportStartSeconds)) {
    throw new Error("Sidecar start_input_capture payload missing transportStartSeconds");
  }
  return { transportStartSeconds, ...(typeof takeFilePath === "string" && { takeFilePath }) };
}

/**
 * Serves both to check the fields and to copy them, so a name added here becomes required in each
 * answer to a stop.
 */
const NUMBERS = [
  "durationSeconds",
  "transportStartSeconds",
  "transportEndSeconds",
  "sampleRate",
  "channels",
  "frameCount",
  "placementOffsetSeconds",
  "leadingTrimSeconds",
] as const;

export function parseInputCaptureStopPayload(payload: unknown): InputCaptureStopPayload {
  const { placementBeat, timingAvailable, outputFilePath, ...rest } = isRecord(payload) ? payload : {};
  // A placementBeat of null passes, but a missing one is undefined and fails.
  const isValid =
    NUMBERS.every((name) => isFiniteNumber(rest[name])) &&
    (placementBeat === null || isFiniteNumber(placementBeat)) &&
    typeof timingAvailable === "boolean" &&
    typeof outputFilePath === "string";
  if (!isValid) throw new Error("Sidecar returned an invalid stop_input_capture payload");
  const numbers = Object.fromEntries(NUMBERS.map((name) => [name, rest[name]])) as Record<
    (typeof NUMBERS)[number],
    number
  >;
  // These may be missing without spoiling the take. A tempo of 0 is left out like a missing one,
  // and isCut holds only for a real true.
  const { isCut, missingFrames, placementTempoBpm, lastGapSeconds } = rest;
  return {
    ...numbers,
    placementBeat,
    timingAvailable,
    outputFilePath,
    isCut: isCut === true,
    missingFrames: isFiniteNumber(missingFrames) ? missingFrames : 0,
    ...(isFiniteNumber(placementTempoBpm) && placementTempoBpm > 0 && { placementTempoBpm }),
    ...(isFiniteNumber(lastGapSeconds) && { lastGapSeconds }),
  };
}
