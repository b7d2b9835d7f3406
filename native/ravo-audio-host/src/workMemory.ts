import type { ResourceLimits } from "node:worker_threads";

/**
 * For threads that nobody hears directly. What they make is mostly of use for a moment, and left to itself it fills up to
 * 128 MB in each before it is cleared away. It is cleared in shorter pauses this way, but in more of them.
 */
export const WORK_MEMORY: ResourceLimits = { maxYoungGenerationSizeMb: 12 };
