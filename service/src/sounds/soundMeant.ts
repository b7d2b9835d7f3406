import type { OneShotGenerationRequest } from "@corvane/sound-catalog";

export type Category = OneShotGenerationRequest["category"];
const DRUMS = ["kick", "snare", "hat"] as const;
export type Drum = (typeof DRUMS)[number];

/** Each takes what could pass for another sound: a "bass drum" is no bass, and an "upbeat" piano no beat. */
const WORDS = {
  kick: "kick(?: drum)?|bass drum",
  snare: "snare(?: drum)?|clap",
  hat: String.raw`\bhats?\b|shaker|tambourine|maracas`,
  beat: String.raw`drum(?:s? ?(?:and|&|n) ?bass|(?!less))|percussion|(?:\b|back|break|heart)beats?\b|\bbreaks?\b|(?<!bass )groove`,
  bass: String.raw`bass|\bsub\b|808`,
  pad: "pad|string|choir|ambient|drone",
  pluck: String.raw`pluck|\barp|\bharp|guitar|marimba`,
  keys: String.raw`piano|keys|keyboard|\borgans?\b|rhodes|bell`,
  fx: String.raw`riser|lifter|sweep|noise|impact|\bwind\b|wh?oosh|fx|vinyl|crackl|\bhiss|rumbl|cymbal|\bbooms?\b(?!.?bap)|reversed? swell|transition`,
} satisfies Partial<Record<Category | Drum | "beat", string>>;
type Sound = keyof typeof WORDS;

const ANY_SOUND = new RegExp(
  Object.entries(WORDS)
    .map(([sound, words]) => `(?<${sound}>${words})`)
    .join("|"),
  "gi",
);
/** What follows says what the sound is like, or goes with: "a bass that leaves room for the kick", "a beat with crisp hats". */
const DETAILS =
  /\b(?:with(?! only| just)|that|for|from|on|over|under|in|into|to|before|behind|between|around|against)\b.*/i;
/** Such as "no drums", or "without kick or bass". */
const UNWANTED = /\b(?:no|without)(?: any| an?| the)? [\w-]+(?: (?:or|nor) [\w-]+)*/gi;

export const withoutUnwanted = (prompt: string): string => prompt.replace(UNWANTED, "");

/** What a prompt asks for: one kind of sound, or these drums. */
export function soundMeant(prompt: string): Category | ReadonlySet<Drum> {
  const wanted = withoutUnwanted(prompt);
  const phrases = wanted.split(/[,.;:]/).map((phrase) => soundsIn(phrase.replace(DETAILS, "")));
  const things = phrases.filter((sounds) => sounds.length > 0);
  // As in "something with drums". What "the kick" refers to is in the song already.
  if (things.length === 0) things.push(soundsIn(wanted.replace(/\bthe \w+/gi, "")));
  // In an "ambient drum loop", the last word names the thing.
  const sound = things[0]!.at(-1);
  if (sound === "beat") {
    const unwanted = soundsIn(prompt.match(UNWANTED)?.join() ?? "");
    return new Set(DRUMS.filter((drum) => !unwanted.includes(drum)));
  }
  if (isDrum(sound)) return new Set(things.flat().filter(isDrum));
  return sound ?? (/chord/i.test(wanted) ? "pad" : "lead");
}

const isDrum = (sound: Sound | undefined): sound is Drum => DRUMS.some((drum) => drum === sound);

function soundsIn(text: string): Sound[] {
  return [...text.matchAll(ANY_SOUND)].flatMap(({ groups = {} }) =>
    (Object.keys(WORDS) as Sound[]).filter((sound) => groups[sound] !== undefined),
  );
}
