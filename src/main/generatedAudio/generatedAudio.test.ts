/*
 * Drives sound generation over IPC the way a page does, from the request through staging to
 * promotion into a project. A local HTTP server or the hosted service answers the generation
 * requests, and `openGenerator` joins that to a studio with its repository and page. Each IPC test
 * checks the replies together with the staging folder, since a right answer with a job wrongly
 * kept or lost would still be a failure. The service must be shut down before it is started again,
 * because the jobs it remembers and the manifests on disk are handed over at that point.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type GeneratedAudioJobResult, type GeneratedAudioPromotionOutcome, generatedAudioEdge } from "@corvane/agent";
import { expect, it, onTestFinished, vi } from "vitest";
import { type AssetApiConfig, getAssetApiClient } from "../assets/index.ts";
import { startHostedService } from "../assetTransfers/testing/hostedService.ts";
import { readPeakCacheEntry } from "../audioFiles/index.ts";
import { openStudio } from "../audioFiles/testing/openStudio.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { testId } from "../localProject/testing/projects.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { readBoundedBody } from "./fetchGeneratedAudio.ts";
import { registerGeneratedAudioIpc, shutdownGeneratedAudio } from "./index.ts";
import { loop, oneShot, SYNTH_ID, TRACKS, VOICE_ID } from "./testing/sounds.ts";

/**
 * Without a status the answer goes out as 200.
 */
interface Answer {
  status?: number;
  body: unknown;
}

/** Answers at once, with a tone unless told otherwise, for what isn't about the sound. */
async function openToneService() {
  const path = join(temporaryDirectory(), "tone.wav");
  writeTone(path);
  const tone = answerFor(readFileSync(path));
  const service: { answer: Answer } = { answer: { body: tone } };
  const server = createServer((_, response) => {
    const { status = 200, body } = service.answer;
    // An empty string is sent as an empty body, not as the JSON text `""`, so a test can answer
    // with something that isn't JSON at all.
    response.writeHead(status).end(body && JSON.stringify(body));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose, so the address can't be read before the server listens.
  await once(server, "listening");
  const apiBaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // This is the same object that the request handler reads, so replacing `answer` on it changes
  // the next response.
  return Object.assign(service, { apiBaseUrl, authToken: "token" });
}

/**
 * Length and hash are taken from the same bytes, so the answer agrees with itself until a test
 * overrides a field.
 */
const answerFor = (sound: Buffer) => ({
  version: 1,
  kind: "one_shot",
  capability: "sound_generation.one_shot",
  encodedMediaType: "audio/wav",
  byteLength: sound.length,
  sha256: createHash("sha256").update(sound).digest("hex"),
  encodedAudioBase64: sound.toString("base64"),
  provider: "provider",
  model: "model",
});

async function openGenerator(service: AssetApiConfig) {
  const studio = await openStudio();
  const { repo, projectId, ask, userData } = studio;
  await repo.applyLocalMutation({ projectId, clientOpId: "tracks", ops: TRACKS });
  getAssetApiClient().configure(service);
  const { requests } = studio;
  // Kept apart from the opening so that a test can register again after a shutdown, as a new
  // process would.
  const start = () =>
    registerGeneratedAudioIpc({ desktop: { requests }, assertTrustedSender: assertTrustedRendererSender });
  start();
  onTestFinished(shutdownGeneratedAudio);
  // The service logs promotions that fail with `console.debug`, and some tests make them fail on
  // purpose.
  vi.spyOn(console, "debug").mockReturnValue();
  return {
    ...studio,
    start,
    generate: (input: object) => ask<GeneratedAudioJobResult>(generatedAudioEdge.generate, input),
    generateAudio: (input: object) => ask<GeneratedAudioJobResult>(generatedAudioEdge.generateAudio, input),
    promote: (jobId: string, more: object = {}) =>
      ask<GeneratedAudioPromotionOutcome>(generatedAudioEdge.promote, { projectId, jobId, ...more }),
    cancel: (invocationId: string) => ask(generatedAudioEdge.cancel, { invocationId }),
    staged: () => readdirSync(join(userData, "generated-audio-staging")),
  };
}

/**
 * Throws the reply's own message, so a failed generation shows up here and not as a missing job id
 * later.
 */
const jobIdOf = (reply: GeneratedAudioJobResult) => {
  if (!reply.ok) throw new Error(reply.error.message);
  return reply.data.jobId;
};

/**
 * Also the answer to a page that doesn't own the job, in which case the job stays with its owner.
 */
const NOT_COMMITTED = { ok: false, outcome: "definitely_not_committed" };
/**
 * The job can be promoted again after this. A service that has shut down answers the same, before
 * it looks for the job.
 */
const UNKNOWN = { ok: false, outcome: "unknown_retryable" };
const FAILED = { ok: false, error: { code: "INTERNAL", message: "Sound generation failed", retryable: false } };
const CANCELLED = {
  ok: false,
  error: { code: "CANCELLED", message: "Sound generation cancelled.", retryable: false },
};

it("puts what the hosted service generates on an oscillator and on an audio track", async () => {
  const { line, token, stop } = await startHostedService();
  onTestFinished(stop);
  const generator = await openGenerator({ apiBaseUrl: line.url, authToken: token });
  const { repo, projectId, userData, generate, generateAudio, promote, staged } = generator;
  const bass = await generate(oneShot(projectId, "bass"));
  expect(bass).toEqual({ ok: true, data: { jobId: staged()[0], generationKind: "one_shot", heardAudio: false } });
  const loopId = jobIdOf(await generateAudio(loop(projectId, "beat")));
  // The loop is asked for twice at once: the second request joins the promotion that is running
  // and gets its answer, so there is one clip.
  const [onOscillator, asClip, again] = await Promise.all([promote(jobIdOf(bass)), promote(loopId), promote(loopId)]);
  expect(again).toEqual(asClip);
  expect(staged()).toEqual([]);

  const assets = await repo.listProjectAssets(projectId);
  // The quotes around the kind make it match a whole JSON string and not part of a longer word.
  const [bassAsset, loopAsset] = ["one_shot", "loop"].map(
    (kind) => assets.find(({ generatedProvenance }) => JSON.stringify(generatedProvenance).includes(`"${kind}"`))!,
  );
  expect(onOscillator).toMatchObject({ ok: true, data: { assetId: bassAsset!.assetId, oscillator: "oscB" } });
  expect(asClip).toMatchObject({ ok: true, data: { assetId: loopAsset!.assetId, clipId: testId(3) } });
  const { tracks, clips } = (await repo.getProjectState(projectId))!.workingSnapshot;
  expect(tracks[0]?.instrumentSource?.synthPatch).toMatchObject({
    oscB: { source: { mode: "sample", rootMidiNote: 60, sampleRef: { asset: { assetId: bassAsset!.assetId } } } },
  });
  // Two bars of 7/8 at 124 BPM, in a project at 120.
  const seconds = (7 * 60) / 124;
  expect(clips).toMatchObject([{ trackId: VOICE_ID, startBeat: 4, asset: { assetId: loopAsset!.assetId } }]);
  // Two bars of 7/8 are 7 quarter notes, so 7 × 60 / 124 ≈ 3.387 seconds. The project's 120 BPM
  // has two beats to the second, which makes about 6.774 beats.
  expect(clips[0]!.lengthBeats).toBeCloseTo(seconds * 2, 3);
  const peaks = readPeakCacheEntry(userData, loopAsset!.contentHash!);
  // 3.387 seconds at 48,000 frames each round to 162,581 frames.
  expect(peaks).toMatchObject({ frameCount: Math.round(seconds * 48_000), channels: 2 });
  expect(Math.max(...peaks!.max)).toBeGreaterThan(0.1);
});

it("gives up what is replaced, cancelled or left behind, and keeps it from other pages", async () => {
  const { projectId, page, generate, promote, cancel, staged } = await openGenerator(await openToneService());
  const input = oneShot(projectId, "bass");
  // Not awaited, so that the next request for the same invocation finds this one running and
  // aborts it.
  const replaced = generate(input);
  const first = jobIdOf(await generate(input));
  expect(await replaced).toEqual(CANCELLED);
  // The job before it was ready but not promoted, so it is discarded before the new sound is
  // generated.
  const second = jobIdOf(await generate(input));
  expect([staged(), await promote(first)]).toEqual([[second], NOT_COMMITTED]);

  const { id } = page;
  Object.assign(page, { id: id + 1000 });
  // Cancelling answers the same whether or not it found anything, so the folder is what shows that
  // the other page's job was left alone.
  expect([await promote(second), await cancel("bass"), staged()]).toEqual([
    NOT_COMMITTED,
    { canceled: true },
    [second],
  ]);
  Object.assign(page, { id });
  await cancel("bass");
  expect(await promote(second)).toEqual(NOT_COMMITTED);
  // Cancelling doesn't wait for the folder to be removed.
  await vi.waitFor(() => expect(staged()).toEqual([]));

  await generate(input);
  // Still running when the shutdown begins, while the job above is ready: one has to be aborted
  // and the other discarded.
  const interrupted = generate({ ...input, invocationId: "lead" });
  await shutdownGeneratedAudio();
  expect([await interrupted, staged()]).toEqual([CANCELLED, []]);
  expect([await generate(input), await promote(second)]).toEqual([FAILED, UNKNOWN]);
});

it("keeps a sound whose fate the store can't tell, and brings it into the project once", async () => {
  const { start, repo, projectId, generate, promote, cancel, staged } = await openGenerator(await openToneService());
  const jobId = jobIdOf(await generate(oneShot(projectId, "bass")));
  // While this lookup fails, nobody can tell whether the mutation was applied, so the job must be
  // kept.
  const readReplay = vi.spyOn(repo, "getLocalMutationByClientOpId").mockRejectedValue(new Error("The disk is busy"));
  expect([await promote(jobId), staged()]).toEqual([UNKNOWN, [jobId]]);

  // The mutation gets through, and its answer doesn't.
  const assign = repo.assignCollectedAssetMutation.bind(repo);
  // One lookup finds nothing recorded, which lets the promotion go on to the mutation. Those after
  // it fail again, so the result can't be confirmed.
  readReplay.mockResolvedValueOnce(null);
  vi.spyOn(repo, "assignCollectedAssetMutation").mockImplementationOnce(async (assignment) => {
    await assign(assignment);
    throw new Error("The disk is busy");
  });
  expect([await promote(jobId), staged()]).toEqual([UNKNOWN, [jobId]]);
  // Has no effect: the job has left the ready ones, and the next generation returns the same id
  // instead of a new sound.
  await cancel("bass");
  expect(await generate(oneShot(projectId, "bass"))).toMatchObject({ data: { jobId } });
  // The shutdown clears what is known in memory. The new start finds the job again by the manifest
  // in its folder.
  await shutdownGeneratedAudio();
  start();
  expect(await generate(oneShot(projectId, "bass"))).toMatchObject({ data: { jobId } });
  // Restored after the restart, so that the job was still unsettled when the new service took it
  // over.
  readReplay.mockRestore();
  expect(await promote(jobId)).toMatchObject({ ok: true, data: { oscillator: "oscB", result: { idempotent: true } } });
  // Arrays must agree in length here, so `[{}]` stands for exactly one asset, whatever it holds.
  expect([staged(), await repo.listProjectAssets(projectId)]).toMatchObject([[], [{}]]);

  // Another sound for the same call finds that the project has one.
  const late = await promote(jobIdOf(await generate(oneShot(projectId, "bass"))));
  // The mutation's id is derived from the invocation, so a new job for "bass" meets the mutation
  // that was applied before.
  expect(late).toMatchObject({ ok: true, data: { result: { idempotent: true } } });
  expect([staged(), await repo.listProjectAssets(projectId)]).toMatchObject([[], [{}]]);

  // Its track is gone by now: it gets another.
  const orphan = jobIdOf(await generate(oneShot(projectId, "lead")));
  // Deleted between generation and promotion, under an invocation that hasn't changed the project
  // yet, so this can't be answered from an earlier mutation.
  await repo.applyLocalMutation({ projectId, clientOpId: "gone", ops: [{ type: "track.delete", trackId: SYNTH_ID }] });
  expect([await promote(orphan), staged()]).toMatchObject([{ ok: true, data: { oscillator: "oscB" } }, []]);
});

it("tells the page in its own words what went wrong, and keeps nothing", async () => {
  const service = await openToneService();
  const { projectId, page, generate, generateAudio, staged } = await openGenerator(service);
  const input = oneShot(projectId, "bass");
  // The service's own message must not reach the page, while the code and the time to wait do.
  const busy = { code: "RATE_LIMITED", message: "queue-7 is full", retryable: true, retryAfterMs: 5000 };
  // Length and hash are right for these bytes, but they aren't audio, so the answer fails when the
  // sound itself is examined.
  const success = answerFor(Buffer.from("no sound at all"));
  const sample = { kind: "sample", capability: "sound_generation.audio_track" };
  const invalid = {
    code: "INVALID_PROVIDER_OUTPUT",
    message: "Generated audio was invalid. Please try again.",
    retryable: true,
  };
  const cases: [status: number, body: unknown, error: object][] = [
    [429, { status: "failure", error: busy }, { ...busy, message: "Audio generation is busy. Please try again." }],
    [500, "", FAILED.error],
    [200, { ...success, ...sample }, FAILED.error],
    [200, { ...success, byteLength: 10 }, FAILED.error],
    [200, success, invalid],
  ];
  for (const [status, body, error] of cases) {
    service.answer = { status, body };
    // The body stands on both sides so that a failure shows which case it was.
    expect([body, await generate(input)]).toEqual([body, { ok: false, error }]);
  }
  const slow = loop(projectId, "beat");
  // Eight bars of 4/4 at 60 BPM are 32 beats, which last 32 seconds.
  const generationContext = { tempoBpm: 60, meter: { numerator: 4, denominator: 4 } };
  const tooLong = { ...slow, request: { ...slow.request, bars: 8, generationContext } };
  service.answer = { body: { ...success, ...sample, kind: "loop" } };
  expect(await generateAudio(tooLong)).toEqual({ ok: false, error: invalid });
  getAssetApiClient().setAuthToken(null);
  // The folder is checked once for all the failures above, as any of them could have left
  // something.
  expect([await generate(input), staged()]).toEqual([FAILED, []]);

  // A malformed request or an untrusted page makes the call itself reject, unlike a failed
  // generation, which is a reply with `ok: false`.
  await expect(generate({ ...input, more: 1 })).rejects.toThrow("Unrecognized key");
  page.close();
  await expect(generate(input)).rejects.toThrow("Untrusted IPC sender for audio sidecar");
});

it("reads no more of an answer than it may hold", async () => {
  // The declared length is given separately, so it can contradict the body.
  const read = (body: string, length?: string) =>
    readBoundedBody(new Response(body, { headers: length ? { "content-length": length } : {} }), 4);
  // Four bytes with a limit of 4: the limit itself is allowed.
  expect(await read("four")).toBe("four");
  // The first has no declared length and is caught by its five bytes. The others hold four, but
  // are refused for a header that says 5 or isn't a single number.
  for (const tooMuch of [read("fives"), read("four", "5"), read("four", "4, 4")]) {
    await expect(tooMuch).rejects.toThrow("Sound generation response exceeded the wire limit");
  }
});
