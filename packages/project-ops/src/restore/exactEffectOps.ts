import type { ProjectOperation } from "../operationForms.ts";
import type { TrackRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";
import { type InstalledEffects, installedEffects } from "./effectReading.ts";
import { buildEffectDeltaOps, reorderEffects, setEffectParams } from "./effectRestoreOps.ts";
import { trackAfter } from "./trackAfter.ts";

/**
 * The operations that give a track exactly these effects. Adding an effect brings its values into their range, removing
 * one can leave the others in the wrong order, and no operation takes a single setting away: where the steps don't lead
 * there, the track gets its effects whole.
 */
export function buildExactEffectOps(track: TrackRecord, effects: TrackRecord["effects"]): ProjectOperation[] {
  const wanted = installedEffects(effects);
  const delta = buildEffectDeltaOps(track.id, track.effects, effects);
  const reached = trackAfter(track, delta);
  const operations = reached ? [...delta, ...corrections(track.id, installedEffects(reached.effects), wanted)] : delta;
  const corrected = trackAfter(track, operations);
  if (corrected && valuesEqual(installedEffects(corrected.effects), wanted)) return operations;
  return [{ type: "track.update", trackId: track.id, updates: { effects: effects ?? {} } }];
}

function corrections(trackId: string, reached: InstalledEffects, wanted: InstalledEffects): ProjectOperation[] {
  const { insertOrder } = wanted;
  const params = insertOrder.flatMap((kind) => {
    const missing = Object.entries(wanted[kind] ?? {}).filter(
      ([name, value]) => !valuesEqual(reached[kind]?.[name], value),
    );
    return setEffectParams(trackId, kind, Object.fromEntries(missing));
  });
  return valuesEqual(reached.insertOrder, insertOrder) ? params : [...params, reorderEffects(trackId, insertOrder)];
}
