/*
 * Checks what composeSound makes of prompts, for the most part without rendering: events are
 * compared as data, and two prompts count as alike when their instruments and notes are equal. The
 * helper fixes a tempo of 60, so that a beat lasts a second, and a chance of 0, so that the first
 * chord progression and kick pattern are taken. Only the last test renders audio, because loudness
 * over time comes from envelopes and modulation, which the events don't show.
 */
import { expect, it } from "vitest";
import { composeSound, type WantedSound } from "./composeSound.ts";
import { openOfflineRenderer } from "./offlineRenderer.ts";

/**
 * The extra music is spread last, so a test can replace the meter or add a key, a note or a
 * category.
 */
const compose = (prompt: string, seconds: number, music?: Partial<WantedSound>) =>
  composeSound({ prompt, seconds, tempoBpm: 60, chance: 0, beatsPerBar: 4, eighthsPerFeltBeat: 2, ...music });

it.each([
  ["4/4", { beatsPerBar: 4, eighthsPerFeltBeat: 2 }, [0, 4, 5, 8, 12, 13], [2, 6, 10, 14]],
  ["6/8", { beatsPerBar: 3, eighthsPerFeltBeat: 3 }, [0, 5, 6, 11], [3, 9]],
  ["12/8", { beatsPerBar: 6, eighthsPerFeltBeat: 3 }, [0, 5, 6, 12, 17, 18], [3, 9, 15, 21]],
] as const)("plays a drum beat in %s", (_, meter, kicks, snares) => {
  // Two bars, in which an eighth lasts half a second.
  const seconds = 2 * meter.beatsPerBar;
  // Starts are in seconds here, so twice a start is the number of its eighth: a kick at 2.5 s is
  // eighth 5. An event of another kind stays whole and fails the comparison.
  const eighthsOf = (prompt: string) =>
    compose(prompt, seconds, meter).map(({ events }) =>
      events.map((event) => (event.kind === "synth" ? 2 * event.startBeats : event)),
    );
  expect(eighthsOf("a beat of kick and snare")).toEqual([kicks, snares]);
});

it.each([
  ["a pad that swells", "a swelling pad"],
  ["an upbeat piano", "a piano"],
  ["subtle bells", "bells"],
  ["a bass that leaves room for the kick drum", "a bass"],
  ["a drum beat that rolls", "a drum beat"],
  ["just the hi-hats", "hat"],
  ["an 808 kick", "kick"],
  ["a pad, no drums", "a pad"],
  ["a melody without drums or bass", "a melody"],
  ["a drum beat with crisp hats", "a beat"],
  ["brass stabs on the beat", "stabs"],
  ["a bass groove", "a bass"],
  ["a drum beat without hats", "a beat of kick and snare"],
  ["a drum beat, no hi hats", "a beat of kick and snare"],
  ["a shaker loop, no kick, snare or clap", "hat"],
  ["percussion, no kick, snare or hats", "a shaker"],
  ["a shaker loop", "hat"],
  ["handclaps", "snare"],
  ["a bass drum on each beat", "kick"],
  ["electric piano chords", "a piano"],
  ["an old record crackling", "noise"],
  ["radio static", "noise"],
  ["a swoosh", "noise"],
  ["a single-note bass line", "a bass"],
  ["a snare hit on every second beat", "snares"],
  ["dark ambient drum loop, dusty snare", "a beat"],
  ["something with drums", "a beat"],
  ["tight four on the floor kick", "kick"],
  ["four-on-the-floor beat, deep bass", "a beat"],
  ["a kick pattern, one hit per beat", "kick"],
  ["a shaker groove", "hat"],
  ["chords that hit hard", "chords"],
  ["closed hihats", "hat"],
  ["finger snaps", "snare"],
  ["a cinematic hit", "an impact"],
  ["four on the floor kick with offbeat hats", "kick and hat"],
  ["a kick on each beat and claps on 2 and 4", "kick and snare"],
  ["a shaker to go with the kick", "hat"],
  ["a punchy kick with snap", "kick"],
])("takes %j for %j", (prompt, meant) => {
  // Four seconds are one full bar, so a lone drum plays its pattern here and not just one hit.
  expect(compose(prompt, 4)).toEqual(compose(meant, 4));
});

it.each([
  ["F#/G♭ Minor", "1 2 4 6 8 9 11"],
  ["A#/B♭ Major", "0 2 3 5 7 9 10"],
  ["C Dorian", "0 2 3 5 7 9 10"],
  ["C Mixolydian", "0 2 4 5 7 9 10"],
])("plays chords of the song's key, %s", (key, notes) => {
  // Four bars are needed to hear the whole scale: triads on the steps 0, 5, 3 and 4 touch all
  // seven notes between them.
  const [{ events }] = compose("piano", 16, { key });
  const played = new Set(events.map((event) => (event.kind === "synth" ? event.pitch % 12 : event)));
  expect([...played].sort((one, other) => Number(one) - Number(other)).join(" ")).toBe(notes);
});

it.each([
  ["a clap", 1],
  ["a single snare hit", 8],
])("plays %s of %d s once, at its start", (prompt, seconds) => {
  const [{ events }] = compose(prompt, seconds);
  // The array has one element, so a second hit would fail too. The clap is alone because it is
  // shorter than a bar, the snare because its prompt asks for a single hit.
  expect(events).toMatchObject([{ startBeats: 0 }]);
});

it.each([
  ["a low drone", 2],
  ["a single deep synth note", 1],
  ["a single pad chord", 3],
  ["one sustained bass note", 1],
])("holds %s to its end", (prompt, notes) => {
  const [{ events }] = compose(prompt, 16);
  expect(events).toMatchObject(Array.from({ length: notes }, () => ({ startBeats: 0, durationBeats: 16 })));
});

it.each([2, 20])("shapes a riser, a whoosh and an impact of %d seconds", async (seconds) => {
  const renderer = openOfflineRenderer(8000);
  const peaksOf = async (prompt: string, music?: Partial<WantedSound>) => {
    const sound = await renderer.render(compose(prompt, seconds, music), seconds);
    const quarter = sound.length / 4;
    // Left and right take turns, so two seconds at 8000 Hz are 32,000 values, and a quarter of
    // them is half a second.
    return [0, 1, 2, 3].map((at) =>
      sound.slice(at * quarter, (at + 1) * quarter).reduce((peak, value) => Math.max(peak, Math.abs(value)), 0),
    );
  };
  const riser = await peaksOf("a riser into the chorus");
  expect(riser).toEqual([...riser].sort((one, other) => one - other));
  const whoosh = await peaksOf("a whoosh");
  expect(Math.max(...whoosh)).toBe(whoosh[0]);
  // The second case names a category and a pitch, and must still give a struck noise instead of a
  // held note.
  for (const oneShot of [{}, { category: "fx", note: 60 } as const]) {
    const [impact, , , rest] = await peaksOf("an impact", oneShot);
    expect(rest).toBeLessThan(impact / 100);
  }
  renderer.close();
});
