/** The 128 instruments of General MIDI, in the order of their program numbers. */
export const GENERAL_MIDI_PROGRAMS: readonly string[] = [
  ["Acoustic Grand Piano", "Bright Acoustic Piano", "Electric Grand Piano", "Honky-Tonk Piano"],
  ["Electric Piano 1", "Electric Piano 2", "Harpsichord", "Clavinet"],
  ["Celesta", "Glockenspiel", "Music Box", "Vibraphone", "Marimba", "Xylophone", "Tubular Bells", "Dulcimer"],
  ["Drawbar Organ", "Percussive Organ", "Rock Organ", "Church Organ"],
  ["Reed Organ", "Accordion", "Harmonica", "Tango Accordion"],
  ["Acoustic Guitar (Nylon)", "Acoustic Guitar (Steel)", "Electric Guitar (Jazz)", "Electric Guitar (Clean)"],
  ["Electric Guitar (Muted)", "Overdriven Guitar", "Distortion Guitar", "Guitar Harmonics"],
  ["Acoustic Bass", "Electric Bass (Finger)", "Electric Bass (Pick)", "Fretless Bass"],
  ["Slap Bass 1", "Slap Bass 2", "Synth Bass 1", "Synth Bass 2"],
  ["Violin", "Viola", "Cello", "Contrabass", "Tremolo Strings", "Pizzicato Strings", "Orchestral Harp", "Timpani"],
  ["String Ensemble 1", "String Ensemble 2", "Synth Strings 1", "Synth Strings 2"],
  ["Choir Aahs", "Voice Oohs", "Synth Voice", "Orchestra Hit"],
  ["Trumpet", "Trombone", "Tuba", "Muted Trumpet", "French Horn", "Brass Section", "Synth Brass 1", "Synth Brass 2"],
  ["Soprano Sax", "Alto Sax", "Tenor Sax", "Baritone Sax", "Oboe", "English Horn", "Bassoon", "Clarinet"],
  ["Piccolo", "Flute", "Recorder", "Pan Flute", "Blown Bottle", "Shakuhachi", "Whistle", "Ocarina"],
  ["Lead 1 (Square)", "Lead 2 (Sawtooth)", "Lead 3 (Calliope)", "Lead 4 (Chiff)"],
  ["Lead 5 (Charang)", "Lead 6 (Voice)", "Lead 7 (Fifths)", "Lead 8 (Bass + Lead)"],
  ["Pad 1 (New Age)", "Pad 2 (Warm)", "Pad 3 (Polysynth)", "Pad 4 (Choir)"],
  ["Pad 5 (Bowed)", "Pad 6 (Metallic)", "Pad 7 (Halo)", "Pad 8 (Sweep)"],
  ["FX 1 (Rain)", "FX 2 (Soundtrack)", "FX 3 (Crystal)", "FX 4 (Atmosphere)"],
  ["FX 5 (Brightness)", "FX 6 (Goblins)", "FX 7 (Echoes)", "FX 8 (Sci-Fi)"],
  ["Sitar", "Banjo", "Shamisen", "Koto", "Kalimba", "Bagpipe", "Fiddle", "Shanai"],
  ["Tinkle Bell", "Agogo", "Steel Drums", "Woodblock", "Taiko Drum", "Melodic Tom", "Synth Drum", "Reverse Cymbal"],
  ["Guitar Fret Noise", "Breath Noise", "Seashore", "Bird Tweet"],
  ["Telephone Ring", "Helicopter", "Applause", "Gunshot"],
].flat();

/** What the programs of a drum channel are in nearly all modules. Any other is the standard kit, or a variation of one. */
const DRUM_KITS: Readonly<Record<number, string>> = {
  8: "Room Kit",
  16: "Power Kit",
  24: "Electronic Kit",
  25: "Analog Kit",
  32: "Jazz Kit",
  40: "Brush Kit",
  48: "Orchestra Kit",
};
/**
 * Kits are looked up in groups of eight: a program without an entry of its own is taken for a
 * variation of the kit at the start of its group. That start is the program less its remainder by
 * eight, so programs 41 to 47 all lead back to 40, the Brush Kit. Programs count from 0 here, so
 * the groups begin at multiples of eight.
 */
const PROGRAMS_OF_KIT = 8;

/** Empty for the standard kit. */
export function drumKitOfProgram(program: number): string {
  // The program's own entry has to be asked for first: 25 is the Analog Kit, but its group begins
  // at 24 and would give the Electronic Kit. Program 26 has no entry, so 26 - 2 = 24 makes it
  // Electronic. Programs 0 to 7 lead to 0, and 56 and up to starts that aren't listed either, so
  // both end as the empty text.
  return DRUM_KITS[program] ?? DRUM_KITS[program - (program % PROGRAMS_OF_KIT)] ?? "";
}
