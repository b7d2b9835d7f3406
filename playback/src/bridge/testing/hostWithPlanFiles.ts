/*
 * Starts a native host for a test and wraps its send, so that a request with a plan has the plan
 * written to a temporary folder and carries the file's path instead. Other requests pass
 * unchanged.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
} from "@corvane/agent";
import { onTestFinished, vi } from "vitest";
import type { PageRequest } from "../../host/index.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { wavFile } from "../../plans/testing/wavFile.ts";

/**
 * Plans go through files, as the main process does it: they are longer than a request's line. The host can also read a
 * second of sound at `samplePath`.
 */
export function startHostWithPlanFiles() {
  const folder = mkdtempSync(join(tmpdir(), "plans-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const samplePath = join(folder, "sample.wav");
  // One second at 48 kHz, at half of full scale. A cycle takes 2π × 20, about 126 frames, which
  // makes a tone of roughly 382 Hz.
  const wave = Float32Array.from({ length: 48_000 }, (_, frame) => 0.5 * Math.sin(frame / 20));
  writeFileSync(samplePath, wavFile(wave, 48_000));
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV, folder);
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV, folder);
  // The stubbed roots are in place only during this construction, so they must be set before it.
  const host = new NativeHostTransport();
  vi.unstubAllEnvs();
  // Keeps the original send; the replacement would otherwise call itself.
  const send = host.send.bind(host);
  host.send = (request) => {
    if (!("plan" in request)) return send(request);
    const { plan, ...members } = request;
    const planFilePath = join(folder, `${request.id}.json`);
    writeFileSync(planFilePath, JSON.stringify(plan), { mode: 0o600 });
    return send({ ...members, planFilePath } as unknown as PageRequest);
  };
  return { host, samplePath };
}
