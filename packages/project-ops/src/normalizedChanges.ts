import type { EngineProjectSnapshot } from "./records.ts";

/** One value that a batch changed. Null is a value; a side on which there was none is absent. */
export interface NormalizedChange {
  /** The value's place, as in "tracks.{id}.name". */
  readonly path: string;
  readonly before?: unknown;
  readonly after?: unknown;
}

export function buildNormalizedProjectChanges(
  _before: EngineProjectSnapshot,
  _after: EngineProjectSnapshot,
): NormalizedChange[] {
  throw new Error("not built yet");
}
