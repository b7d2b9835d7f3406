import { withDeadline } from "../withDeadline.ts";

/** Null when the work fails, or takes too long. */
export const withinTimeout = <Answer>(work: Promise<Answer>, milliseconds: number): Promise<Answer | null> =>
  withDeadline(work, milliseconds, "It takes too long").catch(() => null);
