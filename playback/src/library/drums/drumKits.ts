import { DRUM_KIT_SAMPLE_FILES } from "@corvane/sound-catalog";
import { midiPitchLabel } from "../noteNames.ts";

/** What one pad of a built-in kit plays. */
interface DrumKitSample {
  readonly midiNote: number;
  readonly baseNote: string;
  /** Inside of the kit's folder. */
  readonly sourcePath: string;
  readonly label: string;
}

type DrumKitId = keyof typeof DRUM_KIT_SAMPLE_FILES;

/** The built-in kits have their pads here, so that the library needs to list no samples for them. */
export const DRUM_KIT_SAMPLES: Readonly<Record<DrumKitId, readonly DrumKitSample[]>> = Object.freeze({
  AcousticDrumKit: kitSamples("AcousticDrumKit", [
    [35, "Kick"],
    [36, "Kick"],
    [37, "Rim"],
    [38, "Snare"],
    [40, "Snare"],
    [42, "Closed Hat"],
    [44, "Pedal Hat"],
    [46, "Open Hat"],
    [41, "Floor Tom"],
    [43, "Floor Tom"],
    [45, "Rack Tom"],
    [47, "Rack Tom"],
    [50, "Rack Tom"],
    [49, "Crash"],
    [51, "Ride"],
  ]),
  ElectronicDrumsKit: kitSamples("ElectronicDrumsKit", [
    [35, "Kick"],
    [36, "Kick"],
    [37, "Click"],
    [38, "Snare"],
    [39, "Clap"],
    [40, "Snare"],
    [41, "Snare"],
    [42, "Closed Hat"],
    [43, "Snare"],
    [44, "Closed Hat"],
    [45, "Snare"],
    [46, "Open Hat"],
    [47, "Snare"],
    [48, "Snare"],
    [49, "Closed Hat"],
    [51, "Closed Hat"],
    [52, "Closed Hat"],
    [54, "Shaker"],
    [55, "Shaker"],
  ]),
});

/** What a preview of a kit plays. Other instruments show their middle C. */
export const DRUM_KIT_PREVIEW_NOTE = 38;

function kitSamples<Kit extends DrumKitId>(
  kitId: Kit,
  pads: readonly (readonly [midiNote: keyof (typeof DRUM_KIT_SAMPLE_FILES)[Kit] & number, label: string])[],
): readonly DrumKitSample[] {
  const files: Readonly<Record<number, string>> = DRUM_KIT_SAMPLE_FILES[kitId];
  return Object.freeze(
    pads.map(([midiNote, label]) => ({
      midiNote,
      baseNote: midiPitchLabel(midiNote)!,
      sourcePath: files[midiNote],
      label,
    })),
  );
}

/** The pads of a built-in kit; none for any other instrument. */
export const drumKitSamplesOf = (instrumentId: string): readonly DrumKitSample[] =>
  isBuiltInDrumKit(instrumentId) ? DRUM_KIT_SAMPLES[instrumentId] : [];

export const isBuiltInDrumKit = (instrumentId: string): instrumentId is DrumKitId =>
  Object.hasOwn(DRUM_KIT_SAMPLES, instrumentId);

export const drumKitSamplePaths = (kitId: string): readonly string[] => [
  ...new Set(drumKitSamplesOf(kitId).map(({ sourcePath }) => samplePath(kitId, sourcePath))),
];

/** With addresses relative to the library's. */
export const drumKitSampleEntries = (kitId: string) =>
  drumKitSamplesOf(kitId).map(({ midiNote, baseNote, sourcePath }) => ({
    midiNote,
    baseNote,
    url: samplePath(kitId, sourcePath),
    presetId: `${kitId}:default`,
  }));

const samplePath = (kitId: string, sourcePath: string): string => `og-multisampled/${kitId}/${sourcePath}`;
