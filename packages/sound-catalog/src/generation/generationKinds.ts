import { z } from "zod";

/** A one-shot is a short pitched sound for an oscillator; a sample and a loop are audio for a track. */
export const SOUND_GENERATION_KINDS = ["one_shot", "sample", "loop"] as const;

export const soundGenerationKindSchema = z.enum(SOUND_GENERATION_KINDS);

export type SoundGenerationKind = z.infer<typeof soundGenerationKindSchema>;

/** How the audio host normalises a generated sound of each kind. */
export const SOUND_GENERATION_PROFILE_IDS = Object.freeze({
  one_shot: "ravo.generated-one-shot.v1",
  sample: "ravo.generated-sample.v1",
  loop: "ravo.generated-loop.v1",
} as const satisfies Record<SoundGenerationKind, string>);

export const soundGenerationProfileIdSchema = z.enum(Object.values(SOUND_GENERATION_PROFILE_IDS));

export const SOUND_GENERATION_CAPABILITY_IDS = Object.freeze({
  oneShot: "sound_generation.one_shot",
  audioTrack: "sound_generation.audio_track",
} as const);

type SoundGenerationCapabilityId =
  (typeof SOUND_GENERATION_CAPABILITY_IDS)[keyof typeof SOUND_GENERATION_CAPABILITY_IDS];

export function profileIdForSoundGenerationKind<Kind extends SoundGenerationKind>(
  kind: Kind,
): (typeof SOUND_GENERATION_PROFILE_IDS)[Kind] {
  return SOUND_GENERATION_PROFILE_IDS[kind];
}

export function capabilityIdForSoundGenerationKind(kind: SoundGenerationKind): SoundGenerationCapabilityId {
  return kind === "one_shot" ? SOUND_GENERATION_CAPABILITY_IDS.oneShot : SOUND_GENERATION_CAPABILITY_IDS.audioTrack;
}
