/**
 * The built-in drum kits' sound files by MIDI note, as they lie in the kit's folder of the instrument library. Two of
 * them are oscillator samples as well.
 */
export const DRUM_KIT_SAMPLE_FILES = Object.freeze({
  AcousticDrumKit: Object.freeze({
    35: "Kick.wav",
    36: "Kick.wav",
    37: "Rim.wav",
    38: "Snare-1.wav",
    40: "Snare-2.wav",
    41: "FloorTom.wav",
    42: "ClosedHat.wav",
    43: "FloorTom.wav",
    44: "PedalHat.wav",
    45: "RackTom.wav",
    46: "OpenHat.wav",
    47: "RackTom.wav",
    49: "Crash.wav",
    50: "RackTom.wav",
    51: "Ride.wav",
  }),
  ElectronicDrumsKit: Object.freeze({
    35: "Kicks/Kick-1.wav",
    36: "Kicks/Kick-2.wav",
    37: "Perc/Click.wav",
    38: "Snares/Snare-1.wav",
    39: "Perc/Clap.wav",
    40: "Snares/Snare-2.wav",
    41: "Snares/Snare-3.wav",
    42: "Perc/ClosedHat-1.wav",
    43: "Snares/Snare-4.wav",
    44: "Perc/ClosedHat-2.wav",
    45: "Snares/Snare-5.wav",
    46: "Perc/OpenHat.wav",
    47: "Snares/Snare-6.wav",
    48: "Snares/Snare-7.wav",
    49: "Perc/ClosedHat-3.wav",
    51: "Perc/ClosedHat-4.wav",
    52: "Perc/ClosedHat-5.wav",
    54: "Perc/Shaker-1.wav",
    55: "Perc/Shaker-2.wav",
  }),
});
