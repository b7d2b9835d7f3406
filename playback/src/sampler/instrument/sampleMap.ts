import { layersOfZone, type NoteLayer, type StruckNote } from "./noteLayers.ts";
import { LAYERS_PER_VOICE_GROUP } from "./samplerVoices.ts";
import type { SampleZone } from "./sampleZones.ts";
import { isRelease, selectZones } from "./selectZones.ts";

/** The samples of a loaded instrument, spread over its keys. */
export class SampleMap {
  readonly zones: readonly SampleZone[];
  readonly hasReleaseSamples: boolean;
  readonly #own: readonly SampleZone[];
  readonly #padsByKey: ReadonlyMap<number, readonly SampleZone[]>;
  readonly #isPercussive: boolean;
  /** Of notes that have been asked for, since songs repeat themselves. */
  readonly #layers = new Map<string, readonly NoteLayer[]>();

  /** A pad takes its key over from the instrument. */
  constructor(own: readonly SampleZone[], pads: readonly SampleZone[], isPercussive: boolean) {
    this.zones = [...own, ...pads];
    this.hasReleaseSamples = own.some(isRelease);
    this.#own = own;
    this.#padsByKey = Map.groupBy(pads, ({ sample }) => sample.midiNote);
    this.#isPercussive = isPercussive;
  }

  layersOf(note: StruckNote): readonly NoteLayer[] {
    const { key, velocity, dynamics, articulation } = note;
    const id = `${key}:${velocity}:${dynamics}:${articulation}`;
    const known = this.#layers.get(id);
    if (known) return known;
    const layers = selectZones(this.#padsByKey.get(key) ?? this.#own, key, velocity, articulation)
      .flatMap((zone) => layersOfZone(zone, note, this.#isPercussive))
      .slice(0, LAYERS_PER_VOICE_GROUP);
    this.#layers.set(id, layers);
    return layers;
  }
}
