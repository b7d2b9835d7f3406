/** The program families of General MIDI in their order, then what they leave out. Instruments are grouped by these. */
export const GM_INSTRUMENT_CATEGORY_LABELS = Object.freeze({
  piano: "Piano",
  chromaticPercussion: "Chromatic Percussion",
  organ: "Organ",
  guitar: "Guitar",
  bass: "Bass",
  strings: "Strings",
  ensemble: "Ensemble",
  brass: "Brass",
  reed: "Reed",
  pipe: "Pipe",
  synthLead: "Synth Lead",
  synthPad: "Synth Pad",
  synthEffects: "Synth Effects",
  ethnic: "Ethnic",
  percussive: "Percussive",
  soundEffects: "Sound Effects",
  percussion: "Percussion",
  misc: "Misc",
});

export type GmInstrumentCategory = keyof typeof GM_INSTRUMENT_CATEGORY_LABELS;

export const GM_INSTRUMENT_CATEGORIES: readonly GmInstrumentCategory[] = Object.freeze(
  Object.keys(GM_INSTRUMENT_CATEGORY_LABELS) as GmInstrumentCategory[],
);
