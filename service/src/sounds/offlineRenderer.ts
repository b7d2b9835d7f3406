/*
 * Renders parts to samples by way of a separate engine process. Each renderer owns one such
 * process and one temporary folder: a request goes out as a line of JSON with an id, the answer
 * with the same id settles its promise, and the sound itself comes back as a file in the folder.
 * Samples must be added before a part refers to their numbers. Whoever opens a renderer must close
 * it, or the process and folder stay until the service exits.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineConfig,
  buildSidecarRequestLine,
  NdjsonLineReader,
  PLAYBACK_PLAN_SCHEMA_VERSION,
  type PlaybackInstrumentProgram,
  type PlaybackPlan,
  type PlaybackPlanEvent,
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
  type SidecarReply,
  type SidecarRequests,
  type SidecarRequestType,
  type SidecarResponse,
} from "@corvane/agent/audioEngine";
import { ownProgram } from "./ownProgram.ts";

/**
 * A rendering counts as a request too, so it has to be done within this minute.
 */
const REQUEST_MS = 60_000;

/** One instrument and what it plays, with all times in seconds. */
export interface Part {
  readonly instrument: PlaybackInstrumentProgram;
  /**
   * Their fields speak of beats, but the plan's tempo makes each beat a second.
   */
  readonly events: readonly PlaybackPlanEvent[];
}

/** The studio's own engine, without a sound card. */
export interface OfflineRenderer {
  /** Makes a sound file known; the answered number stands for it in notes. The file must lie in `sampleFolder`. */
  addSample(absolutePath: string, format: "ogg"): Promise<number>;
  /** Left and right samples in turns. */
  render(parts: readonly Part[], seconds: number): Promise<Float32Array>;
  /**
   * Ends the engine, which rejects the requests still waiting for an answer.
   */
  close(): void;
}

export function openOfflineRenderer(sampleRate: number, sampleFolder?: string): OfflineRenderer {
  // The temporary folder may itself lie behind a link; its real path serves both as the root
  // allowed to the engine and in the output paths.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "corvane-render-")));
  // Without a sample folder the engine may read samples from the temporary folder only.
  const host = startHost(folder, sampleFolder ? realpathSync(sampleFolder) : folder);
  let sampleCount = 0;
  // Who quits in the middle of a sound leaves nothing behind.
  const removeFolder = () => rmSync(folder, { recursive: true, force: true });
  // An exit handler can't wait for promises, which is why the folder is removed synchronously.
  process.once("exit", removeFolder);

  return {
    async addSample(absolutePath, format) {
      // Counted up before the wait, so two calls at once get the numbers 1 and 2 and not the same
      // one.
      sampleCount += 1;
      const bufferId = sampleCount;
      const assetId = `sample-${bufferId}`;
      await host.ask("register_sample_asset", { assetId, absolutePath, format, bufferId, usage: "instrument" });
      return bufferId;
    },
    async render(parts, seconds) {
      // A fresh name for each sound keeps renderings that overlap from writing to the same file.
      const outputFilePath = join(folder, randomUUID());
      await host.ask("render_offline", {
        config: configOf(sampleRate),
        playbackPlan: planOf(parts, seconds),
        durationSeconds: seconds,
        tailPolicy: { mode: "hard_cut" },
        outputFormat: "pcm_f32le",
        outputFilePath,
      });
      const bytes = await readFile(outputFilePath);
      await rm(outputFilePath);
      // Four bytes make a value, so a second of stereo at 8000 Hz is 64,000 bytes and 16,000
      // values. `slice` copies them out of the file's buffer.
      return new Float32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 4).slice();
    },
    close() {
      host.end();
      // Otherwise each closed renderer would leave a listener behind on the process.
      process.off("exit", removeFolder);
      removeFolder();
    },
  };
}

const configOf = (sampleRate: number): AudioEngineConfig => ({
  version: AUDIO_ENGINE_ABI_VERSION,
  sampleRate,
  blockSize: 128,
  maxTracks: 0,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
  maxSynthVoices: 128,
});

/** At 60 beats a minute beats are seconds. */
function planOf(parts: readonly Part[], seconds: number): PlaybackPlan {
  // Each part becomes a track, numbered from 1, with a single lane as long as the sound. Its eight
  // empty effect slots match the eight per track in configOf.
  return {
    schemaVersion: PLAYBACK_PLAN_SCHEMA_VERSION,
    engineAbiVersion: AUDIO_ENGINE_ABI_VERSION,
    revisionId: randomUUID(),
    tempoMap: [{ startBeat: 0, bpm: 60, timeSignatureNumerator: 4, timeSignatureDenominator: 4 }],
    tracks: parts.map(({ instrument, events }, index) => ({
      trackId: `part-${index + 1}`,
      engineTrackId: index + 1,
      gain: 1,
      pan: 0,
      mute: false,
      solo: false,
      effects: Array(8).fill(null),
      instrument,
      eventLanes: [{ clipId: "all", contentOffsetBeats: 0, startBeat: 0, lengthBeats: seconds, events: [...events] }],
    })),
  };
}

function startHost(outputs: string, samples: string) {
  const [command, args] = ownProgram("ravo-audio-host", ["--stdio", "--parent-pid", String(process.pid)]);
  const child: ChildProcess = spawn(command, args, {
    stdio: ["pipe", "pipe", "ignore"],
    windowsHide: true,
    env: {
      ...process.env,
      [RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV]: samples,
      [RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV]: outputs,
      [RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV]: outputs,
    },
  });
  // Requests by id, from just before they are sent until their answer arrives or the engine ends.
  const waiting = new Map<string, { resolve(payload: never): void; reject(error: Error): void }>();
  const failAll = (reason: string) => {
    for (const { reject } of waiting.values()) reject(new Error(reason));
    waiting.clear();
  };
  // A program that can't be started is reported by this event, not by an exception from `spawn`.
  child.on("error", (error) => failAll(`The audio engine can't be started: ${error.message}`));
  child.on("exit", () => failAll("The audio engine has ended."));
  // Writing to an engine that has ended raises an error here, and without a listener that would
  // bring down the service. The waiting requests learn of the end from `exit`.
  child.stdin?.on("error", () => {});
  new NdjsonLineReader(child.stdout!, {
    onLine(line) {
      const answer: SidecarResponse<never> & { type?: string } = JSON.parse(line);
      // Answers may come in any order. One whose id isn't waiting is ignored, and one that comes
      // after the timeout changes nothing, as its promise is already settled.
      const request = waiting.get(answer.id);
      waiting.delete(answer.id);
      if (answer.ok) request?.resolve(answer.payload);
      else request?.reject(new Error(`The audio engine refused: ${answer.error?.message}`));
    },
  });

  return {
    ask<Type extends SidecarRequestType>(
      type: Type,
      members: SidecarRequests[Type]["members"],
    ): Promise<SidecarReply<Type>> {
      const id = randomUUID();
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error("The audio engine took too long.")), REQUEST_MS);
        // Wraps both outcomes so that either stops the timer, which could otherwise keep the
        // process alive for up to a minute.
        const settle =
          <Value>(take: (value: Value) => void) =>
          (value: Value) => {
            clearTimeout(timer);
            take(value);
          };
        // Entered before the line is written, so that no answer can arrive ahead of its entry.
        waiting.set(id, { resolve: settle(resolve), reject: settle(reject) });
        child.stdin?.write(buildSidecarRequestLine(id, type, members));
      });
    },
    end: () => child.kill(),
  };
}
