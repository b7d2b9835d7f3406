/**
 * Holds the suggested messages and draws three different ones by shuffling a copy, which leaves
 * this list in order.
 */
const STARTER_PROMPTS: readonly string[] = [
  "Chill vibe, cozy lofi beat with drums, keys, bass",
  "Beautiful 8 bar chord progression that makes you want to cry",
  "Music for the water level in a N64 era video game",
  "16 bar piano piece, intense, technical, and passionate",
  "Ambient dnb loop 168 bpm",
  "Cozy jazz trio, piano, bass, and drums",
  "Drunken hip-hop beat with syncopated ghost notes, played behind the beat",
  "Chords using modal interchange + secondary dominants (8 bars)",
  "16 bar EDM build up and drop",
  "Smooth R&B progression. Leave space for vocals",
];
const SHOWN = 3;

/** Others each time, in any order. */
export function drawStarterPrompts(random: () => number = Math.random): readonly string[] {
  const prompts = [...STARTER_PROMPTS];
  for (let index = prompts.length - 1; index > 0; index -= 1) {
    // Picks from the places not yet settled, the current one included: at index 9, a random 0.5
    // gives 5. The random value must stay below 1, or the index would run past the end.
    const other = Math.floor(random() * (index + 1));
    [prompts[index], prompts[other]] = [prompts[other]!, prompts[index]!];
  }
  return prompts.slice(0, SHOWN);
}
