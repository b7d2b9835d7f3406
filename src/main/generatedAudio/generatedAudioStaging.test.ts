/*
 * Drives GeneratedAudioStaging against real temporary folders. The first test fills the byte
 * budget with reservations, then checks which errors come back and what frees room again. The
 * second lays out folders as an earlier process might leave them and lists them through a fresh
 * instance. The third lets the preparation of the root fail once and then succeed.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { testId } from "../localProject/testing/projects.ts";
import { estimateReservationBytes, GeneratedAudioStaging } from "./generatedAudioStaging.ts";
import { generationContext, readyJobs } from "./testing/sounds.ts";

const [, job] = readyJobs("project");
const manifest = {
  ...job!,
  state: "assigning",
  assignment: { assetId: testId(1), contentHash: "a".repeat(64) },
} as const;
const sample = (durationSeconds: number) => ({
  generationKind: "sample" as const,
  request: { kind: "sample" as const, version: 1 as const, prompt: "Rain", durationSeconds, generationContext },
});

it("holds 256 MiB, of which each sound takes what it may need", async () => {
  // Worked out: 12.5 s counts as 13 s, so 44 + 13 × 48,000 × 2 × 4 = 4,992,044 bytes of audio,
  // plus 16,384 for the manifest and 8,388,608 for the delivery, makes 13,397,036.
  expect([12.5, 30].map((seconds) => estimateReservationBytes(sample(seconds)))).toEqual([13_397_036, 19_925_036]);
  const oneShots = [1000, 10_000].map((durationMs) => ({ ...readyJobs("project")[0]!.request, durationMs }) as never);
  expect(oneShots.map((request) => estimateReservationBytes({ generationKind: "one_shot", request }))).toEqual([
    2_305_580, 4_033_580,
  ]);

  const staging = new GeneratedAudioStaging(temporaryDirectory());
  const exhausted = "Generated-audio in-flight byte budget exhausted";
  // Thirteen reservations of 19,925,036 bytes make 259,025,468 of 268,435,456, which leaves
  // 9,409,988, too little for another of 30 s.
  for (let number = 1; number <= 13; number += 1) await staging.reserveJob(testId(number), sample(30));
  await expect(staging.reserveJob(testId(14), sample(30))).rejects.toThrow(exhausted);
  // One second needs 8,789,036 bytes and would still fit, so it is the repeated id that is refused
  // here.
  await expect(staging.reserveJob(testId(1), sample(1))).rejects.toThrow("Generated-audio job already exists");
  await expect(staging.reserveJob("../../project", sample(1))).rejects.toThrow("Generated-audio jobId is unsafe");
  await expect(staging.writeEncoded(testId(14), Buffer.of(1))).rejects.toThrow("byte reservation is missing");

  const encoded = await staging.writeEncoded(testId(1), Buffer.of(1));
  writeFileSync(staging.normalizedPath(testId(1)), "");
  // Growing the file to 30,000,000 bytes brings the total to 269,100,432, which is over the
  // budget. The delivered file has to survive that refusal.
  truncateSync(staging.normalizedPath(testId(1)), 30_000_000);
  await expect(staging.finishReady(testId(1))).rejects.toThrow(exhausted);
  expect(existsSync(encoded)).toBe(true);
  await staging.deleteJob(testId(1));
  await staging.reserveJob(testId(14), sample(30));
});

it("keeps through a restart only what may be in a project", async () => {
  const userData = temporaryDirectory();
  const root = join(userData, "generated-audio-staging");
  const elsewhere = temporaryDirectory();
  writeFileSync(join(elsewhere, "song.wav"), "song");
  const put = (number: number, files: Record<string, string>) => {
    mkdirSync(join(root, testId(number)), { recursive: true });
    for (const [name, text] of Object.entries(files)) writeFileSync(join(root, testId(number), name), text);
  };
  const text = (fields: object) => JSON.stringify({ ...manifest, ...fields });
  const normalized = { "normalized.wav": "sound" };
  put(1, { ...normalized, "manifest.json": text({ jobId: testId(1) }) });
  // Without a manifest the sound can't have reached a project, so its folder goes.
  put(2, normalized);
  put(3, { "encoded.wav": "sound", "manifest.json": text({ jobId: testId(3) }) });
  // The manifest is valid but names job 1 while lying in the folder of job 4.
  put(4, { ...normalized, "manifest.json": text({ jobId: testId(1) }) });
  // Trailing blanks are still valid JSON, so it is the size alone, one byte over 16,384, that
  // rules this one out.
  put(5, { ...normalized, "manifest.json": text({ jobId: testId(5) }).padEnd(16_385) });
  put(6, { ...normalized, "manifest.json": text({ jobId: testId(6), assignment: undefined }) });
  // The link itself must go, while the song in the folder it points to must stay.
  symlinkSync(elsewhere, join(root, testId(7)));
  writeFileSync(join(root, "notes.txt"), "");

  const staging = new GeneratedAudioStaging(userData);
  expect(await staging.listAssigningJobs()).toEqual([{ ...manifest, jobId: testId(1) }]);
  expect([readdirSync(root), readdirSync(elsewhere)]).toEqual([[testId(1)], ["song.wav"]]);
  await staging.close();
  // Deleting goes through the queue, which close has shut. Reading a manifest doesn't, and so
  // still works.
  await expect(staging.deleteJob(testId(1))).rejects.toThrow("Generated-audio staging is closing");
  expect(await staging.readAssigning(testId(1))).toMatchObject({ assignment: manifest.assignment });
});

it("works once its folder can be made, although it couldn't at first", async () => {
  const userData = temporaryDirectory();
  // A plain file where the folder belongs makes mkdir fail until it is taken away.
  writeFileSync(join(userData, "generated-audio-staging"), "");
  const staging = new GeneratedAudioStaging(userData);
  await expect(staging.initialize()).rejects.toThrow();
  rmSync(staging.root);
  await staging.reserveJob(testId(1), sample(1));
});
