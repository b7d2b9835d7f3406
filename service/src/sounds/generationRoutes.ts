/*
 * Answers two requests for generated sounds, a one-shot and a loop or longer track. Each handler
 * checks the body and translates it into lengths in seconds and a meter in quarter notes; generate
 * then composes, renders and packs the sound as a WAV file within the JSON answer. Whatever is
 * thrown on the way, also by forUsers, ends in answeringFailures, which sends it in these routes'
 * own form.
 */
import { createHash, randomInt } from "node:crypto";
import { parseMeterInfo } from "@corvane/midi-shared";
import {
  audioTrackGenerationRequestSchema,
  capabilityIdForSoundGenerationKind,
  DEFAULT_ROOT_MIDI_NOTE,
  deriveLoopGenerationTiming,
  oneShotGenerationRequestSchema,
  SOUND_GENERATION_TARGET_SAMPLE_RATE,
  type SoundGenerationContext,
  type SoundGenerationError,
  type SoundGenerationHttpSuccess,
  type SoundGenerationKind,
} from "@corvane/sound-catalog";
import type { ForUsers } from "../accounts/signedIn.ts";
import { sendJson } from "../http/httpServer.ts";
import { Refusal } from "../http/refusal.ts";
import { readJson } from "../http/requestBody.ts";
import { type Handler, type Route, route } from "../http/router.ts";
import { composeSound, type WantedSound } from "./composeSound.ts";
import { openOfflineRenderer } from "./offlineRenderer.ts";
import { normalized, wavFile } from "./wavFile.ts";

/**
 * randomInt leaves out its upper bound, so the seed divided by this stays below 1, as the choice
 * of a progression needs.
 */
const MAX_SEED = 2 ** 31;

type LoopBars = Parameters<typeof deriveLoopGenerationTiming>[0]["bars"];

/** "Generated" sounds: the studio's own synthesizer plays them, and the answer says so. */
export function generationRoutes(forUsers: ForUsers): Route[] {
  return [
    route(
      "POST /agent/sound-generation/one-shot",
      answeringFailures(
        forUsers(async ({ request }) => {
          const { prompt, category, durationMs, rootMidiNote } = await readJson(
            request,
            oneShotGenerationRequestSchema,
          );
          // There is thus a note in each one-shot, and composeSound never gets as far as writing a
          // phrase.
          const note = rootMidiNote ?? DEFAULT_ROOT_MIDI_NOTE;
          const seconds = durationMs / 1000;
          // A single note doesn't depend on these; they are set because WantedSound requires them.
          const music = { tempoBpm: 120, beatsPerBar: 4, eighthsPerFeltBeat: 2 } as const;
          return generate("one_shot", { prompt, category, seconds, note, ...music });
        }),
      ),
    ),
    route(
      "POST /agent/sound-generation/audio-track",
      answeringFailures(
        forUsers(async ({ request }) => {
          const wanted = await readJson(request, audioTrackGenerationRequestSchema);
          const { prompt, generationContext: context } = wanted;
          // A loop is asked for in bars, so its length follows from the tempo and meter; otherwise
          // the request states the seconds.
          const seconds = wanted.kind === "loop" ? loopSeconds(wanted.bars, context) : wanted.durationSeconds;
          const { tempoBpm, key, meter } = context;
          // In quarter notes: 6/8 gives 3, 12/8 gives 6 and 7/8 gives 3.5.
          const beatsPerBar = (meter.numerator * 4) / meter.denominator;
          const eighthsPerFeltBeat = parseMeterInfo(`${meter.numerator}/${meter.denominator}`).isCompound ? 3 : 2;
          // Neither category nor note is passed, so the prompt alone decides what kind of sound it
          // is.
          return generate(wanted.kind, { prompt, seconds, tempoBpm, beatsPerBar, eighthsPerFeltBeat, key });
        }),
      ),
    ),
  ];
}

async function generate(
  kind: SoundGenerationKind,
  wanted: Omit<WantedSound, "chance">,
): Promise<SoundGenerationHttpSuccess> {
  const seed = randomInt(MAX_SEED);
  // Each request has a renderer, and so an engine process, of its own; the `finally` below ends it
  // even when composing or rendering fails.
  const renderer = openOfflineRenderer(SOUND_GENERATION_TARGET_SAMPLE_RATE);
  try {
    const sound = await renderer.render(composeSound({ ...wanted, chance: seed / MAX_SEED }), wanted.seconds);
    const file = wavFile(normalized(sound), { channels: 2, sampleRate: SOUND_GENERATION_TARGET_SAMPLE_RATE });
    // Length and hash are those of the WAV bytes, before base64 makes them longer.
    return {
      version: 1,
      kind,
      capability: capabilityIdForSoundGenerationKind(kind),
      encodedMediaType: "audio/wav",
      byteLength: file.length,
      sha256: createHash("sha256").update(file).digest("hex"),
      encodedAudioBase64: file.toString("base64"),
      provider: "Corvane Studio",
      model: "the studio's own synthesizer",
      seed,
    };
  } finally {
    renderer.close();
  }
}

function loopSeconds(bars: LoopBars, context: SoundGenerationContext): number {
  try {
    return deriveLoopGenerationTiming({ bars, context }).durationSeconds;
  } catch {
    // As a refusal this reaches the client with status 400 and isn't to be retried; the error
    // itself would become a 503 that invites another try.
    throw new Refusal(400, "CONTENT_REJECTED", "The loop would be longer than 30 seconds.");
  }
}

/** These routes have a form of refusal of their own. */
const answeringFailures =
  (handle: Handler): Handler =>
  async (ask) => {
    try {
      // Without `await` a rejected promise would leave this function before the `catch` could see
      // it.
      return await handle(ask);
    } catch (thrown) {
      const { status, error } = failureOf(thrown);
      sendJson(ask.response, status, { status: "failure", error });
      return undefined;
    }
  };

function failureOf(thrown: unknown): { status: number; error: SoundGenerationError } {
  if (thrown instanceof Refusal) {
    const { status, message } = thrown;
    // The status passes through unchanged, but there are just two codes: 401 asks for a sign-in,
    // and any other refusal counts as rejected content.
    const code = status === 401 ? "AUTH_REQUIRED" : "CONTENT_REJECTED";
    return { status, error: { code, message, retryable: false } };
  }
  // The cause goes to the log only; the client gets a general message.
  console.error("A sound couldn't be made:", thrown);
  const message = "The studio's synthesizer couldn't make the sound.";
  return { status: 503, error: { code: "PROVIDER_UNAVAILABLE", message, retryable: true } };
}
