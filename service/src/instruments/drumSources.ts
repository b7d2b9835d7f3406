/** From which kit of the bank, and from which key of it, each file of the built-in drum kits is rendered. */
export const DRUM_FILE_SOURCES: Readonly<
  Record<"AcousticDrumKit" | "ElectronicDrumsKit", Readonly<Record<string, readonly [kit: string, key: number]>>>
> = {
  AcousticDrumKit: {
    "Kick.wav": ["StandardKit1", 36],
    "Rim.wav": ["StandardKit1", 37],
    "Snare-1.wav": ["StandardKit1", 38],
    "Snare-2.wav": ["StandardKit1", 40],
    "FloorTom.wav": ["StandardKit1", 43],
    "ClosedHat.wav": ["StandardKit1", 42],
    "PedalHat.wav": ["StandardKit1", 44],
    "RackTom.wav": ["StandardKit1", 48],
    "OpenHat.wav": ["StandardKit1", 46],
    "Crash.wav": ["StandardKit1", 49],
    "Ride.wav": ["StandardKit1", 51],
  },
  ElectronicDrumsKit: {
    "Kicks/Kick-1.wav": ["Tr808", 36],
    "Kicks/Kick-2.wav": ["ElectronicKit", 36],
    "Perc/Click.wav": ["Tr808", 37],
    "Perc/Clap.wav": ["Tr808", 39],
    "Perc/ClosedHat-1.wav": ["Tr808", 42],
    "Perc/ClosedHat-2.wav": ["Tr808", 44],
    "Perc/ClosedHat-3.wav": ["ElectronicKit", 42],
    "Perc/ClosedHat-4.wav": ["ElectronicKit", 44],
    "Perc/ClosedHat-5.wav": ["RockKit", 42],
    "Perc/OpenHat.wav": ["Tr808", 46],
    "Perc/Shaker-1.wav": ["Tr808", 70],
    "Perc/Shaker-2.wav": ["ElectronicKit", 82],
    "Snares/Snare-1.wav": ["Tr808", 38],
    "Snares/Snare-2.wav": ["ElectronicKit", 38],
    "Snares/Snare-3.wav": ["ElectronicKit", 40],
    "Snares/Snare-4.wav": ["Tr808", 40],
    "Snares/Snare-5.wav": ["RockKit", 38],
    "Snares/Snare-6.wav": ["RockKit", 40],
    "Snares/Snare-7.wav": ["Room", 38],
  },
};
