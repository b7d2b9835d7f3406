import type { EngineProjectSnapshot, TrackInstrumentSettings } from "@corvane/project-ops";
import { getParamSpecById, isRecord } from "@corvane/sound-catalog";

/**
 * Older versions let a parameter be set to anything, and played it at the end of its range. Their projects come with such
 * values, which no operation could write.
 */
export function withInstrumentValuesInRange(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  const tracks = snapshot.tracks.map((track) => {
    const { instrumentSource } = track;
    if (!isRecord(instrumentSource)) return track;
    const { synthPatch, ...macros } = instrumentSource;
    const limited = {
      ...(inRange(macros, "instrument.sampler") as object),
      ...(synthPatch !== undefined && { synthPatch: inRange(synthPatch, "instrument.synth") }),
    };
    return { ...track, instrumentSource: limited as TrackInstrumentSettings };
  });
  return { ...snapshot, tracks };
}

function inRange(value: unknown, path: string): unknown {
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, inRange(part, `${path}.${name}`)]));
  }
  const spec = typeof value === "number" ? getParamSpecById(path) : undefined;
  return spec ? Math.min(Math.max(value as number, spec.min), spec.max) : value;
}
