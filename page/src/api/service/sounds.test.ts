/*
 * Asks a running service for sounds as a signed-in studio and checks the answers with the catalog
 * package's own schemas and verifier, so that both sides agree on the form. Service and studio are
 * started once and shared. `generate` sends every request and returns the status with the parsed
 * body, leaving it to each test whether a success or a failure is expected.
 */
import { createHash } from "node:crypto";
import {
  soundGenerationFailureEnvelopeSchema,
  soundGenerationHttpSuccessSchema,
  verifySoundGenerationHttpSuccess,
} from "@corvane/sound-catalog";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "./testing/index.ts";

let service: ServiceProgram;
let studio: Studio;
beforeAll(async () => {
  service = await startServiceProgram();
  studio = await signInStudio(service);
});
afterAll(() => stopServiceProgram(service));

/**
 * The verifier gets its base64 and hash functions from the caller; here Node's own serve.
 */
const decoder = {
  decodeBase64: (text: string) => Buffer.from(text, "base64"),
  sha256Hex: (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex"),
};
/**
 * At 120 beats a minute a beat lasts 0.5 s, so a bar of four lasts 2 s. The expected length of the
 * loop below rests on this.
 */
const context = { tempoBpm: 120, meter: { numerator: 4, denominator: 4 }, key: "D minor" };

/**
 * The default is worked out at each call, so a token renewed in the meantime is used. Passing
 * `undefined` selects it too.
 */
async function generate(route: string, body: object, token = studio.token()) {
  const answer = await fetch(`${service.url}/agent/sound-generation/${route}`, {
    method: "POST",
    headers: { Authorization: `Bearer ${token}` },
    body: JSON.stringify({ version: 1, ...body }),
  });
  return { status: answer.status, body: await answer.json() };
}

it.each([
  ["one-shot", { prompt: "a dark, wide pad", category: "pad", durationMs: 1000 }, 1],
  ["audio-track", { kind: "loop", prompt: "a drum beat", bars: 1, generationContext: context }, 2],
  ["audio-track", { kind: "sample", prompt: "warm bass", durationSeconds: 1.5, generationContext: context }, 1.5],
])("plays a sound for words, as long as it was wanted: %s %o", { timeout: 120_000 }, async (route, body, seconds) => {
  const answer = soundGenerationHttpSuccessSchema.parse((await generate(route, body)).body);
  expect(answer).toMatchObject({ provider: "Corvane Studio", model: "the studio's own synthesizer" });
  const verified = verifySoundGenerationHttpSuccess(answer, decoder);
  // Throwing shows the verifier's own message and lets TypeScript narrow the result to the one
  // with a `value`.
  if (!verified.ok) throw new Error(verified.error.message);
  const { bytes } = verified.value;
  // The first 44 bytes don't count as sound. For 1.5 s, 1.5 × 48,000 × 4 = 288,000 bytes must
  // follow.
  expect(bytes.length - 44).toBe(seconds * 48_000 * 4);
  const samples = new Int16Array(bytes.slice(44).buffer);
  // The root of the mean square: silence gives 0, so a sound of the right length but without
  // content fails.
  const loudness = Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);
  expect(loudness).toBeGreaterThan(500);
});

it("plays a one-shot at the note that the studio takes it for", { timeout: 120_000 }, async () => {
  const bass = async (fields: object) => {
    // The prompt stays the same, so only `fields` can change the sound. Comparing hashes works
    // because equal requests give equal bytes.
    const { body } = await generate("one-shot", { prompt: "x", category: "bass", durationMs: 1000, ...fields });
    return soundGenerationHttpSuccessSchema.parse(body).sha256;
  };
  const middleC = await bass({ rootMidiNote: 60 });
  // Without a note the service has to take 60.
  expect(await bass({})).toBe(middleC);
  expect(await bass({ rootMidiNote: 36 })).not.toBe(middleC);
});

it.each([
  [400, "CONTENT_REJECTED", { prompt: "x", bars: 3 }],
  [400, "CONTENT_REJECTED", { prompt: "x", bars: 8, generationContext: { ...context, tempoBpm: 50 } }],
  [401, "AUTH_REQUIRED", {}],
])("refuses in the form that the studio reads: %i %s", async (status, code, fields) => {
  // `fields` comes last and replaces the context in the second case: 8 bars of 4 beats at 50 a
  // minute last 38.4 s, against 16 s at 120.
  const body = { kind: "loop", generationContext: context, ...fields };
  const answer = await generate("audio-track", body, status === 401 ? "old" : undefined);
  expect(answer.status).toBe(status);
  expect(soundGenerationFailureEnvelopeSchema.parse(answer.body).error).toMatchObject({ code, retryable: false });
});
