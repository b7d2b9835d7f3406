/*
 * Works out how large and how long a generated sound of each kind may be. Two byte limits for
 * decoded audio are the starting point, and the limits for the base64 text and the whole answer
 * are computed from them. The result is one frozen table by kind, and the named constants below it
 * are read from that table.
 */
import { deepFreeze } from "../record.ts";
import type { SoundGenerationKind } from "./generationKinds.ts";

export interface SoundGenerationBounds {
  /** Of the decoded audio. */
  readonly maxOutputBytes: number;
  readonly maxDurationSeconds: number;
  /** Of the whole answer that carries the audio. */
  readonly maxWireBytes: number;
  readonly maxEncodedAudioBase64Chars: number;
}

export const ONE_SHOT_MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
export const AUDIO_TRACK_MAX_OUTPUT_BYTES = 8 * 1024 * 1024;

/** Room in an answer for everything besides the audio. */
export const WIRE_OVERHEAD_BYTES = 64 * 1024;

/**
 * Built while the module loads, so the constants it uses, `WIRE_OVERHEAD_BYTES` among them, have
 * to stand above it. The functions may stand below because their declarations are hoisted.
 */
export const SOUND_GENERATION_BOUNDS: Readonly<Record<SoundGenerationKind, SoundGenerationBounds>> = deepFreeze({
  one_shot: boundsOf(ONE_SHOT_MAX_OUTPUT_BYTES, 10),
  sample: boundsOf(AUDIO_TRACK_MAX_OUTPUT_BYTES, 30),
  loop: boundsOf(AUDIO_TRACK_MAX_OUTPUT_BYTES, 30),
});

export const SOUND_GENERATION_MAX_OUTPUT_BYTES = SOUND_GENERATION_BOUNDS.one_shot.maxOutputBytes;
export const SOUND_GENERATION_MAX_WIRE_BYTES = SOUND_GENERATION_BOUNDS.one_shot.maxWireBytes;
export const SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS =
  SOUND_GENERATION_BOUNDS.one_shot.maxEncodedAudioBase64Chars;

/**
 * Read from the sample entry, and valid for loops too as long as both are built from the same
 * arguments.
 */
export const AUDIO_TRACK_SOUND_GENERATION_MAX_OUTPUT_BYTES = SOUND_GENERATION_BOUNDS.sample.maxOutputBytes;
export const AUDIO_TRACK_SOUND_GENERATION_MAX_WIRE_BYTES = SOUND_GENERATION_BOUNDS.sample.maxWireBytes;
export const AUDIO_TRACK_SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS =
  SOUND_GENERATION_BOUNDS.sample.maxEncodedAudioBase64Chars;

export function soundGenerationBoundsFor(kind: SoundGenerationKind): SoundGenerationBounds {
  return SOUND_GENERATION_BOUNDS[kind];
}

/** The length of padded base64. */
export function maxEncodedAudioBase64CharsFor(maxOutputBytes: number): number {
  // Every started group of 3 bytes takes 4 characters: 2097152 bytes make 699051 groups, hence
  // 2796204 characters.
  return Math.ceil(maxOutputBytes / 3) * 4;
}

export function wireBytesForOutput(maxOutputBytes: number): number {
  // Rounds up without padding to whole groups: 2097152 bytes give 2796203, and with the 65536 for
  // overhead 2861739. The overhead also covers the padding.
  return Math.ceil((maxOutputBytes * 4) / 3) + WIRE_OVERHEAD_BYTES;
}

function boundsOf(maxOutputBytes: number, maxDurationSeconds: number): SoundGenerationBounds {
  return {
    maxOutputBytes,
    maxDurationSeconds,
    maxWireBytes: wireBytesForOutput(maxOutputBytes),
    maxEncodedAudioBase64Chars: maxEncodedAudioBase64CharsFor(maxOutputBytes),
  };
}
