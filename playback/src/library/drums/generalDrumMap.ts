/**
 * Builds the frozen list of pads that drumPads.ts falls back on when a kit has no samples listed.
 */
const FIRST_NOTE = 35;

/**
 * The place in the list decides the key: "Snare" at index 3 gets 35 + 3 = 38. A label put in or
 * taken out moves every later one.
 */
const LABELS = [
  ...["Acoustic Kick", "Kick", "Side Stick", "Snare", "Clap", "Electric Snare", "Low Floor Tom", "Closed Hat"],
  ...["High Floor Tom", "Pedal Hat", "Low Tom", "Open Hat", "Low-Mid Tom", "High-Mid Tom", "Crash", "High Tom"],
  ...["Ride", "China", "Ride Bell", "Tambourine", "Splash", "Cowbell", "Crash 2", "Vibraslap", "Ride 2"],
  ...["High Bongo", "Low Bongo", "Mute Conga", "Open Conga", "Low Conga", "High Timbale", "Low Timbale"],
  ...["High Agogo", "Low Agogo", "Cabasa", "Maracas", "Short Whistle", "Long Whistle", "Short Guiro", "Long Guiro"],
  ...["Claves", "High Woodblock", "Low Woodblock", "Mute Cuica", "Open Cuica", "Mute Triangle", "Open Triangle"],
];

/** What General MIDI has on the keys 35 to 81: the pads of every kit that doesn't say better. */
export const GENERAL_DRUM_MAP = Object.freeze(
  LABELS.map((label, index) => Object.freeze({ midiNote: FIRST_NOTE + index, label })),
);
