import { GM_INSTRUMENT_CATEGORIES, type GmInstrumentCategory } from "@corvane/sound-catalog";

/** One preset of the bank by its place there, and how the studio calls it. */
export interface BankInstrument {
  readonly id: string;
  readonly displayName: string;
  readonly category: GmInstrumentCategory;
  readonly deviceKind: "sampler" | "drums";
  readonly isDrumKit: boolean;
  readonly bank: number;
  readonly program: number;
}

/** Instruments that every studio has from the start, by ids that projects hold. */
const STARTERS: Readonly<Record<string, readonly [id: string, displayName: string]>> = {
  "0:0": ["GrandPiano", "Grand Piano"],
  "8:0": ["FeltPiano", "Felt Piano"],
  "0:4": ["ElectricPiano", "Electric Piano"],
  "0:25": ["AcousticGuitar", "Acoustic Guitar"],
  "0:27": ["ElectricGuitar", "Electric Guitar"],
  "0:33": ["BassGuitar", "Bass Guitar"],
  "0:49": ["StringEnsemble2", "String Ensemble 2"],
};

/** The ids by which the studio knows that it has drums before it. */
const DRUM_KITS: Readonly<Record<number, readonly [id: string, displayName: string]>> = {
  0: ["StandardKit1", "Standard Kit 1"],
  1: ["StandardKit2", "Standard Kit 2"],
  2: ["StandardKit3", "Standard Kit 3"],
  8: ["Room", "Room Kit"],
  16: ["RockKit", "Rock Kit"],
  24: ["ElectronicKit", "Electronic Kit"],
  25: ["Tr808", "Analog Kit"],
  32: ["JazzKit", "Jazz Kit"],
  40: ["BrushKit", "Brush Kit"],
  48: ["OrchestraKit", "Orchestra Kit"],
};

const PROGRAMS_OF_CATEGORY = 8;

/** How the preset is offered; nothing for one that isn't. */
export function instrumentOfPreset(preset: {
  readonly name: string;
  readonly bankMSB: number;
  readonly program: number;
  readonly isGMGSDrum: boolean;
}): BankInstrument | undefined {
  const { bankMSB: bank, program, isGMGSDrum: isDrumKit } = preset;
  if (isDrumKit) {
    const kit = DRUM_KITS[program];
    return (
      kit && { id: kit[0], displayName: kit[1], category: "percussion", deviceKind: "drums", isDrumKit, bank, program }
    );
  }
  const starter = STARTERS[`${bank}:${program}`];
  if (!starter && bank !== 0) return undefined;
  const [id, displayName] = starter ?? [preset.name.replace(/[^a-z0-9]/gi, ""), preset.name];
  const category = GM_INSTRUMENT_CATEGORIES[Math.floor(program / PROGRAMS_OF_CATEGORY)];
  return { id, displayName, category, deviceKind: "sampler", isDrumKit, bank, program };
}
