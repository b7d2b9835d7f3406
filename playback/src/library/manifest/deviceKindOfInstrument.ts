import { type DeviceKind, DRUM_KIT_INSTRUMENT_IDS } from "@corvane/sound-catalog";

/** The device that plays an instrument of the library, by what the library says about it. */
export function deviceKindOfInstrument(instrument: {
  readonly instrumentId: string;
  readonly category?: string;
  readonly deviceKind?: DeviceKind;
}): DeviceKind {
  if (instrument.deviceKind === "synth") return "synth";
  const isDrumKit =
    instrument.category === "percussion" ||
    instrument.deviceKind === "drums" ||
    DRUM_KIT_INSTRUMENT_IDS.includes(instrument.instrumentId);
  return isDrumKit ? "drums" : "sampler";
}

/** By the instrument in its id: `"GrandPiano:default"` is a preset of `"GrandPiano"`. */
export const deviceKindOfManifestPreset = ({
  id,
  category,
  deviceKind,
}: {
  readonly id: string;
  readonly category?: string;
  readonly deviceKind?: DeviceKind;
}): DeviceKind => deviceKindOfInstrument({ instrumentId: id.split(":", 1)[0] || id, category, deviceKind });
