import type { ClipRecord, EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";

/** Where the clips lay, also the parts into which the same edit has cut them. */
export function formerPlaces(
  ops: readonly ProjectOperation[],
  { clips }: EngineProjectSnapshot,
): ReadonlyMap<string, ClipRecord> {
  const places = new Map(clips.map((clip) => [clip.id, clip]));
  for (const op of ops) {
    const whole = op.type === "clip.split" && places.get(op.clipId);
    if (!whole) continue;
    const { splitBeat: startBeat, clipId, createdClipId } = op;
    const firstBeats = startBeat - whole.startBeat;
    // Outside of it, it was moved before it was cut.
    if (firstBeats <= 0 || firstBeats >= whole.lengthBeats) continue;
    places.set(clipId, { ...whole, lengthBeats: firstBeats });
    places.set(createdClipId, { ...whole, startBeat, lengthBeats: whole.lengthBeats - firstBeats });
  }
  return places;
}
