import { tmpdir } from "node:os";
import { clampRecordingOffsetMs, type InputCaptureStopPayload, type StartInputCaptureOptions } from "@corvane/agent";
import type { OutputDevice } from "../device/outputDevice.ts";
import type { OpenInput } from "../device/soundCards.ts";
import { HostError, invalidRequest } from "../hostError.ts";
import type { EngineLink } from "../live/engineLink.ts";
import { newSoundRing } from "../live/soundRing.ts";
import { logError, logInfo } from "../log.ts";
import { Turns } from "../turns.ts";
import { Recorder } from "./recorder.ts";

interface Take {
  input: OpenInput;
  recorder: Recorder;
  sampleRate: number;
  transportStartSeconds: number;
  /** How much later the take came in than what it was played to went out. */
  delaySeconds: number;
}

/** Records what comes in and finds out where on the timeline it belongs. */
export class InputCapture {
  readonly #device: OutputDevice;
  readonly #engine: EngineLink;
  readonly #folder: string;
  readonly #turns = new Turns();
  #take: Take | null = null;

  constructor(device: OutputDevice, engine: EngineLink, folder: string = tmpdir()) {
    this.#device = device;
    this.#engine = engine;
    this.#folder = folder;
  }

  get droppedFrames(): number {
    return this.#take?.recorder.missingFrames ?? 0;
  }

  start(options: StartInputCaptureOptions): Promise<{ transportStartSeconds: number }> {
    return this.#turns.take(async () => {
      if (this.#take) {
        // Whoever began it has gone, or would have stopped it.
        logInfo("A recording that nobody ended is dropped for a new one.");
        await this.#discard();
      }
      this.#take = await this.#begin(options);
      this.#device.isRecording = true;
      return { transportStartSeconds: this.#take.transportStartSeconds };
    });
  }

  stop(outputFile: string): Promise<Omit<InputCaptureStopPayload, "outputFilePath">> {
    return this.#turns.take(async () => {
      const take = this.#take;
      if (!take) throw invalidRequest("Nothing is being recorded.");
      this.#take = null;
      this.#device.isRecording = false;
      closeInput(take);
      const { sampleRate, transportStartSeconds, delaySeconds } = take;
      const start = await this.#engine.ask("endTake", delaySeconds);
      const frameCount = await take.recorder.finish(outputFile);
      const durationSeconds = frameCount / sampleRate;
      return {
        durationSeconds,
        transportStartSeconds,
        transportEndSeconds: transportStartSeconds + durationSeconds,
        sampleRate,
        channels: take.input.channels,
        frameCount,
        placementOffsetSeconds: -delaySeconds,
        placementBeat: start?.beat ?? null,
        leadingTrimSeconds: Math.max(0, -(start?.seconds ?? 0)),
        timingAvailable: start !== null,
      };
    });
  }

  discard(): Promise<void> {
    return this.#turns.take(() => this.#discard());
  }

  async #begin({ recordingOffsetMs, transportStartSeconds, deviceId }: StartInputCaptureOptions): Promise<Take> {
    const ring = newSoundRing();
    const opened = await this.#device.openInput(deviceId, ring).catch((error) => {
      throw new HostError("input_unavailable", error.message);
    });
    const { input, sampleRate, delaySeconds } = opened;
    try {
      const recorder = await Recorder.start(ring, this.#folder, { channels: input.channels, sampleRate });
      const position = await this.#engine.ask("beginTake", input.startFrame);
      return {
        input,
        recorder,
        sampleRate,
        transportStartSeconds: transportStartSeconds ?? position,
        delaySeconds: delaySeconds - clampRecordingOffsetMs(recordingOffsetMs) / 1000,
      };
    } catch (error) {
      input.close();
      throw error;
    }
  }

  async #discard() {
    const take = this.#take;
    this.#take = null;
    this.#device.isRecording = false;
    if (!take) return;
    closeInput(take);
    await take.recorder.discard();
  }
}

/** The card may have gone meanwhile. What was recorded until then is still there. */
function closeInput({ input }: Take) {
  try {
    input.close();
  } catch (error) {
    logError(`The audio input can't be closed: ${(error as Error).message}`);
  }
}
