import { newCoreDoubles } from "../dsp/core.ts";

/** The longest time in which all that moves in a voice moves in one straight line. */
export const STRETCH_FRAMES = 64;

/**
 * The sound of the voice that is being rendered: the middle, and what left has more and right has less of.
 *
 * Loops read a third faster from a constant of their own module than from a parameter or an import, which is why each
 * module takes its own name for these.
 */
export const middle = newCoreDoubles(STRETCH_FRAMES);
export const side = newCoreDoubles(STRETCH_FRAMES);
