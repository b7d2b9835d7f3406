import type { OneShotGenerationRequest } from "@corvane/sound-catalog";

export type Category = OneShotGenerationRequest["category"];
const DRUMS = ["kick", "snare", "hat"] as const;
export type Drum = (typeof DRUMS)[number];

/** Each takes what could pass for another sound: a "bass drum" is no bass, and an "upbeat" piano no beat. */
const WORDS = {
  kick: "kick(?: drum)?|bass drum",
  snare: String.raw`snare(?: drum)?|clap|\bsnaps?\b|\brim ?shots?\b`,
  hat: String.raw`\b(?:hi)?hats?\b|\bride\b(?: cymbal)?|shaker|tambourine|maracas`,
  beat: String.raw`drum(?:s? ?(?:and|&|n) ?bass|(?!less))|percussion|(?:\b|back|break|heart)beats?\b|\bbreaks?\b|\btoms?\b|groove`,
  bass: String.raw`bass|\bsub\b|808`,
  pad: "pad|string|choir|ambient|drone",
  pluck: String.raw`pluck|\barp|\bharp|guitar|marimba`,
  keys: String.raw`piano|keys|keyboard|\borgans?\b|rhodes|bell`,
  fx: String.raw`riser|lifter|sweep|noise|impact|cinematic hit|\bwind\b|wh?oosh|fx|vinyl|crackl|\bhiss|\b(?:radio|tv|burst of) static\b|rumbl|cymbal|\bcrash\b|\bbooms?\b(?!.?bap)|reversed? swell|transition`,
} satisfies Partial<Record<Category | Drum | "beat", string>>;
type Sound = keyof typeof WORDS;

const NAMED = Object.entries(WORDS).map(([sound, words]) => `(?<${sound}>${words})`);
/** A "bass groove" is a bass. */
const ANY_SOUND = new RegExp(`(?:${NAMED.join("|")})(?: groove)?`, "gi");

/** How a sound goes, whichever it is. */
const MANNERS = {
  /** It grows up to the place that it leads to. */
  rising: /\b(?:ris(?:es?|ers?|ing)|uplifters?|build\S*|fad(?:es?|ing) in|swell\S*|reversed?)\b/i,
  /** It dies away by itself. */
  struck: /impact|\bhit\b|boom|crash|cymbal/i,
  cymbal: /crash|cymbal/i,
  drone: /\bdrones?\b/i,
  chord: /chord|stab/i,
  /** Such as "a single clap". */
  single: new RegExp(
    String.raw`(?<!that )\bhit\b|\b(?:single|one)\b(?!.bar).*(?:\b(?:note|chord|tone|stab)\b|${WORDS.kick}|${WORDS.snare}|${WORDS.hat})`,
    "i",
  ),
  /** Such as "a single-note bass line", or "a kick pattern, one hit per beat". */
  repeated: /\b(?:lines?|loops?|melody|patterns?|riffs?|progression|each|every|per|beats|(?:off|back)beats?|on \d)\b/i,
};
type Manner = keyof typeof MANNERS;

/** What follows says what the sound is like, or goes with: "a bass that leaves room for the kick", "a beat with crisp hats". */
const DETAILS =
  /\b(?:with(?! only| just)|that|for|from|on|over|under|in|into|to|before|behind|between|around|against)\b(?!.the.floor).*/i;
const ITEM = String.raw`(?:hi hats?|[\w-]+(?: drums?)?)`;
/** Such as "no drums", or "without kick, snare or bass". */
const UNWANTED = new RegExp(
  String.raw`\b(?:no|without)(?: any| an?| the)? ${ITEM}(?:(?:, ${ITEM})*,? n?or ${ITEM}| and (?!no\b|with)${ITEM})*`,
  "gi",
);

export interface MeantSound {
  /** One kind of sound, or these drums. */
  readonly sound: Category | ReadonlySet<Drum>;
  readonly is: (manner: Manner) => boolean;
  /** The prompt without what the sound is to do without. */
  readonly wanted: string;
}

/** What a prompt asks for. */
export function soundMeant(prompt: string): MeantSound {
  const wanted = prompt.replace(UNWANTED, "");
  return { sound: namedIn(prompt, wanted), is: (manner) => MANNERS[manner].test(wanted), wanted };
}

function namedIn(prompt: string, wanted: string): MeantSound["sound"] {
  const things = thingsIn(wanted);
  // As in "something with drums". What "the kick" refers to is in the song already.
  if (things.length === 0) things.push(soundsIn(wanted.replace(/\bthe \w+/gi, "")));
  // In an "ambient drum loop", the last word names the thing.
  const sound = things[0]!.at(-1);
  if (sound === "beat") {
    const unwanted = soundsIn(prompt.match(UNWANTED)?.join() ?? "");
    const left = DRUMS.filter((drum) => !unwanted.includes(drum));
    // Percussion without any of them would be silence: a shaker remains.
    return new Set(left.length > 0 ? left : ["hat"]);
  }
  if (isDrum(sound)) {
    // More of them may follow, as in "a kick on each beat with claps on 2 and 4". A kick "with snap" is one alone.
    const others = thingsIn(wanted.replace(/\bthe [\w-]+|\b(?:with|on|snap)\b/gi, ""));
    return new Set([...things, ...others].flat().filter(isDrum));
  }
  return sound ?? (/chord|ambience|soundscape|texture/i.test(wanted) ? "pad" : "lead");
}

/** What each phrase names, where it names any. */
const thingsIn = (text: string): Sound[][] =>
  text
    .split(/[,.;:]/)
    .map((phrase) => soundsIn(phrase.replace(DETAILS, "")))
    .filter((sounds) => sounds.length > 0);

const isDrum = (sound: Sound | undefined): sound is Drum => DRUMS.some((drum) => drum === sound);

function soundsIn(text: string): Sound[] {
  return [...text.matchAll(ANY_SOUND)].flatMap(({ groups = {} }) =>
    (Object.keys(WORDS) as Sound[]).filter((sound) => groups[sound] !== undefined),
  );
}
