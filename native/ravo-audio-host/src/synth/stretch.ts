import { newCoreDoubles } from "../dsp/core.ts";

/**
 * Voices are rendered in stretches of at most this many frames. Within a stretch, everything that changes does so in a
 * straight line.
 */
export const STRETCH_FRAMES = 64;

/**
 * The sound of the voice that is being rendered, as mid and side signals: left is their sum, right their difference.
 *
 * Loops read a third faster from a constant of their own module than from a parameter or an import, which is why each
 * module takes its own name for these.
 */
export const middle = newCoreDoubles(STRETCH_FRAMES);
export const side = newCoreDoubles(STRETCH_FRAMES);
