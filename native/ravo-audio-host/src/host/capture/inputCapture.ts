import { tmpdir } from "node:os";
import {
  type AudioHostError,
  clampRecordingOffsetMs,
  type InputCaptureStopPayload,
  type StartInputCaptureOptions,
} from "@corvane/agent/audioEngine";
import { unwritableCode } from "../../files/putFile.ts";
import type { DeviceInput, OutputDevice } from "../device/outputDevice.ts";
import { HostError, invalidRequest } from "../hostError.ts";
import type { EngineLink } from "../live/engineLink.ts";
import { newSoundRing } from "../live/soundRing.ts";
import { logError, logInfo } from "../log.ts";
import { Turns } from "../turns.ts";
import { Recorder } from "./recorder.ts";

/** An input that has given nothing for so long is gone, as with an unplugged card. Its output waits for seconds before it says so. */
const MAX_SILENT_MS = 500;

export interface StartedTake {
  transportStartSeconds: number;
  /** The file into which the take is recorded. It stays there when nobody stops the recording, also after a crash. */
  takeFilePath: string;
}

export interface StoppedTake extends Omit<InputCaptureStopPayload, "outputFilePath"> {
  /** True when the recording broke off, so that sound that was played later is missing. */
  isCut: boolean;
}

interface Take extends DeviceInput {
  recorder: Recorder;
  transportStartSeconds: number;
  /** Set once the recording has ended. It is kept until the file is in its place. */
  stopped?: StoppedTake;
}

/** Records the input, and finds out where on the timeline it belongs. */
export class InputCapture {
  readonly #device: OutputDevice;
  readonly #engine: EngineLink;
  readonly #folder: string;
  readonly #turns = new Turns();
  #take: Take | null = null;
  #breakReason: string | null = null;

  constructor(device: OutputDevice, engine: EngineLink, folder: string = tmpdir()) {
    this.#device = device;
    this.#engine = engine;
    this.#folder = folder;
  }

  /** Why a recording has broken off that hasn't been stopped yet. */
  get lastError(): AudioHostError | null {
    const take = this.#take;
    const isLost = take && !take.stopped && !take.isHeard();
    const reason = this.#breakReason ?? (isLost ? "the sound card is gone" : null);
    if (reason === null) return null;
    const message = `The recording broke off: ${reason}. What was recorded until then is kept.`;
    return { code: "recording_cut", message, recoverable: true };
  }

  get droppedFrames(): number {
    return this.#take?.recorder.missingFrames ?? 0;
  }

  start(options: StartInputCaptureOptions): Promise<StartedTake> {
    return this.#turns.take(async () => {
      // If a recording still runs, whoever started it has gone without stopping it.
      await this.#keep();
      // From here on the sound card must not be changed, since opening the input takes a moment.
      await this.#device.beginRecording();
      try {
        this.#take = await this.#begin(options);
      } catch (error) {
        this.#device.endRecording();
        throw error;
      }
      const { transportStartSeconds, recorder } = this.#take;
      return { transportStartSeconds, takeFilePath: recorder.file };
    });
  }

  /**
   * Ends the recording and moves the take to its place. When that fails, it can be called again with another place.
   * `findPlace` is called only when it is this call's turn: otherwise a later start could overtake it, and the wrong
   * take would end.
   */
  stop(findPlace: () => Promise<string>): Promise<StoppedTake> {
    return this.#turns.take(async () => {
      const outputFile = await findPlace();
      const take = this.#take;
      if (!take) throw invalidRequest("Nothing is being recorded.");
      const stopped = await this.#end(take);
      await take.recorder.moveTo(outputFile).catch((error) => {
        throw new HostError(unwritableCode(error), `The recording can't be put at "${outputFile}": ${error.message}`);
      });
      this.#forget();
      return stopped;
    });
  }

  /** Ends a recording that nobody has stopped. What was recorded stays where it is. */
  keep(): Promise<void> {
    return this.#turns.take(() => this.#keep());
  }

  async #begin({ recordingOffsetMs, transportStartSeconds, deviceId }: StartInputCaptureOptions): Promise<Take> {
    const ring = newSoundRing();
    const opened = await this.#device.openInput(deviceId, ring).catch((error) => {
      throw new HostError("input_unavailable", error.message);
    });
    const { input, sampleRate } = opened;
    const delaySeconds = opened.delaySeconds - clampRecordingOffsetMs(recordingOffsetMs) / 1000;
    let recorder: Recorder | undefined;
    try {
      const { channels } = input;
      const onBreak = (error: Error) => this.#report(error);
      recorder = await Recorder.start(ring, { folder: this.#folder, channels, sampleRate, onBreak });
      const position = await this.#engine.ask("beginTake", { ringFrame: input.startFrame, delaySeconds });
      return {
        ...opened,
        recorder,
        transportStartSeconds: transportStartSeconds ?? position,
        delaySeconds,
      };
    } catch (error) {
      closeInput(opened);
      await recorder?.finish();
      await recorder?.discard();
      throw error;
    }
  }

  async #end(take: Take): Promise<StoppedTake> {
    if (take.stopped) return take.stopped;
    const { input, recorder, sampleRate, transportStartSeconds, delaySeconds } = take;
    const wasHeard = take.isHeard();
    const stoppedMs = performance.now();
    closeInput(take);
    const start = await this.#engine.ask("endTake", undefined);
    await recorder.finish();
    this.#device.endRecording();
    const { frameCount } = recorder;
    const durationSeconds = frameCount / sampleRate;
    take.stopped = {
      durationSeconds,
      transportStartSeconds,
      transportEndSeconds: transportStartSeconds + durationSeconds,
      sampleRate,
      channels: input.channels,
      frameCount,
      placementOffsetSeconds: -delaySeconds,
      placementBeat: start?.beat ?? null,
      placementTempoBpm: start?.tempoBpm,
      leadingTrimSeconds: Math.max(0, -(start?.seconds ?? 0)),
      timingAvailable: start !== null,
      isCut: recorder.isBroken || !wasHeard || stoppedMs - recorder.lastSoundMs > MAX_SILENT_MS,
      missingFrames: recorder.missingFrames,
      lastGapSeconds: recorder.lastGapFrame / sampleRate,
    };
    return take.stopped;
  }

  async #keep() {
    const take = this.#take;
    if (!take) return;
    const { frameCount } = await this.#end(take);
    this.#forget();
    if (frameCount === 0) await take.recorder.discard();
    else logInfo(`A recording that nobody stopped is kept at "${take.recorder.file}".`);
  }

  #forget() {
    this.#take = null;
    this.#breakReason = null;
  }

  #report(error: Error) {
    this.#breakReason = unwritableCode(error) === "disk_full" ? "the disk is full" : error.message;
    logError(`The recording broke off: ${this.#breakReason}.`);
  }
}

/** The card may have gone meanwhile. What was recorded until then is still there. */
function closeInput({ input }: DeviceInput) {
  try {
    input.close();
  } catch (error) {
    logError(`The audio input can't be closed: ${(error as Error).message}`);
  }
}
