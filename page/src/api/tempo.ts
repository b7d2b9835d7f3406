import { clampNumber } from "@corvane/sound-catalog";

/** The tempo that a project can have, in whole beats per minute. */
export const clampTempoBpm = (tempo: unknown): number => Math.round(clampNumber(tempo, 20, 300, 120));
