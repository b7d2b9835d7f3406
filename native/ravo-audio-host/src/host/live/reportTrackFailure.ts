import { logErrorAtOnce } from "../log.ts";

const reported = new Set<string>();

/** One that fails once may do so with every block. */
export function reportTrackFailure(trackId: number, error: unknown): void {
  const message = `Track ${trackId} fell silent: ${error instanceof Error ? error.stack : error}`;
  if (reported.has(message)) return;
  reported.add(message);
  logErrorAtOnce(message);
}
