import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import { ENGINE_EFFECT_SLOTS, effectsLatencyFrames } from "../../host/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import { effectIdentity, engineEffectDescriptors, isSameEffect } from "../tracks/engineEffects.ts";

type Parts = Pick<BridgeParts, "commandBatch" | "options" | "planInstaller" | "state">;

/** Any rate will do to tell whether a track's latency has changed. */
const LATENCY_SAMPLE_RATE = 48_000;

/** The tracks' effects, as hands change them: only the slots that differ are sent. */
export class LiveEffects {
  readonly #parts: Parts;
  /** By track, the generation of the effects that were applied last. */
  readonly #generations = new Map<string, number>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** A change that comes late must not undo a newer one. */
  applyTrackEffectsRuntime(trackId: string, effects: DeepReadonly<TrackEffects>, generation?: number): void {
    if (generation !== undefined) {
      if (generation < (this.#generations.get(trackId) ?? generation)) return;
      this.#generations.set(trackId, generation);
    }
    this.onEffectsChange(trackId, effects, this.#parts.state.tempoBpm);
  }

  onEffectsChange(trackId: string, effects: DeepReadonly<TrackEffects>, tempoBpm: number): void {
    if (!this.#sendDifference(trackId, effects, tempoBpm)) return;
    void this.#parts.planInstaller.request({ reason: "effect-change", instrumentTrackIds: [] });
  }

  /** Sends the delays that follow the tempo anew. */
  resyncDelays(tempoBpm: number): void {
    for (const { trackId, effects } of this.#parts.state.wiredTracks.routings) {
      const { delay } = effects;
      if (delay?.enabled && delay.syncDivision) this.onEffectsChange(trackId, effects, tempoBpm);
    }
  }

  /** Forgets what was sent, as the engine may not have it: the next change sends every slot. */
  clear(): void {
    this.#parts.state.wiredTracks.effectDescriptors.clear();
    this.#generations.clear();
  }

  /** Answers whether the plan has to follow: a slot has got another effect, or the track comes later than before. */
  #sendDifference(trackId: string, effects: DeepReadonly<TrackEffects>, tempoBpm: number): boolean {
    const { commandBatch, options, state } = this.#parts;
    const { wiredTracks } = state;
    const routing = wiredTracks.routingOf(trackId);
    if (!routing) return false;
    wiredTracks.update({ ...routing, effects });
    const before = wiredTracks.effectDescriptors.get(trackId);
    const after = engineEffectDescriptors(effects, tempoBpm, options);
    wiredTracks.effectDescriptors.set(trackId, after);

    // When it isn't known what the engine has, an empty slot has to be emptied as well.
    const slots = Array.from({ length: ENGINE_EFFECT_SLOTS }, (_, slot) => slot);
    const changed = slots.filter((slot) => !before || !isSameEffect(before[slot], after[slot]));
    if (changed.length === 0) return false;
    const { engineTrackId } = routing;
    commandBatch.send(
      changed.map((slot) => ({ type: "set_effect", trackId: engineTrackId, slot, effect: after[slot] ?? null })),
    );
    if (!before || changed.some((slot) => effectIdentity(before[slot]) !== effectIdentity(after[slot]))) return true;
    return effectsLatencyFrames(before, LATENCY_SAMPLE_RATE) !== effectsLatencyFrames(after, LATENCY_SAMPLE_RATE);
  }
}
