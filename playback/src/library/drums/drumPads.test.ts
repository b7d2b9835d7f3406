import { expect, it } from "vitest";
import { drumKitGroups, drumKitsOfTracks, drumPadsOfTrack } from "./drumPads.ts";

const pad = (label: string) => ({ label, asset: { assetId: label, contentHash: "", durationSeconds: 1 } }) as never;
const kit = (presetId: string, drumPads: Record<string, never> = {}) => ({
  id: presetId,
  name: `Track of ${presetId}`,
  presetId,
  instrumentSource: { drumPads } as never,
});

it("puts the user's pads in the kit's places, or between them", () => {
  // The kit has 38 but not 39 or 90, so one pad replaces a built-in and two are added in order of
  // pitch. The slice starts at 2 to skip the two kicks.
  const pads = drumPadsOfTrack(kit("AcousticDrumKit:default", { 38: pad("Mine"), 39: pad("Clap"), 90: pad("Top") }));
  expect(pads.slice(2, 6)).toEqual([
    { midiNote: 37, label: "Rim" },
    { midiNote: 38, label: "Mine", userSample: true },
    { midiNote: 39, label: "Clap", userSample: true },
    { midiNote: 40, label: "Snare" },
  ]);
  expect(pads.at(-1)).toEqual({ midiNote: 90, label: "Top", userSample: true });

  const general = drumPadsOfTrack(kit("Tr808:default"));
  expect([general.length, general[3], general.at(-1)]).toEqual([
    47,
    { midiNote: 38, label: "Snare" },
    { midiNote: 81, label: "Open Triangle" },
  ]);
});

it("groups pads that are called the same, and leaves out tracks without any", () => {
  // The first four groups, Kick, Rim, Snare and Closed Hat, are skipped.
  expect(drumKitGroups(kit("AcousticDrumKit"))?.slice(4)).toEqual([
    { label: "Pedal Hat", midiNotes: [44] },
    { label: "Open Hat", midiNotes: [46] },
    { label: "Floor Tom", midiNotes: [41, 43] },
    { label: "Rack Tom", midiNotes: [45, 47, 50] },
    { label: "Crash", midiNotes: [49] },
    { label: "Ride", midiNotes: [51] },
  ]);
  // A pad left on an instrument that is no drum kit doesn't make it one.
  const piano = kit("GrandPiano", { 38: pad("Left over") });
  expect(drumKitGroups(piano)).toBeUndefined();
  expect(drumKitsOfTracks([piano, kit("ElectronicDrumsKit:default")])).toMatchObject([
    { trackId: "ElectronicDrumsKit:default", instrumentId: "ElectronicDrumsKit", pads: { length: 19 } },
  ]);
});
