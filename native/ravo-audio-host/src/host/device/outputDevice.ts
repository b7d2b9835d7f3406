import { setTimeout as pause } from "node:timers/promises";
import {
  type AudioDeviceInfo,
  type AudioHostError,
  DEFAULT_AUDIO_IO_BUFFER_FRAMES,
  type OpenDeviceOptions,
  type OpenedDevice,
  SIDECAR_DEFAULT_SAMPLE_RATE,
  type SidecarDeviceDiagnostics,
} from "@corvane/agent/audioEngine";
import { invalidRequest } from "../hostError.ts";
import type { EngineLink } from "../live/engineLink.ts";
import { framesAhead, type SoundRing, skipSound } from "../live/soundRing.ts";
import { logError, logInfo } from "../log.ts";
import { Turns } from "../turns.ts";
import { listDevices, SYSTEM_ID, SYSTEM_NAMES } from "./deviceList.ts";
import type { CardKind, OpenCard, OpenInput, SoundCards } from "./soundCards.ts";
import { watchCard } from "./watchCard.ts";

/** Stands in where nothing can be heard, so that the studio can be used all the same. */
const SILENT = { deviceId: "none", deviceName: "No sound card" };

/** A card takes a whole buffer at once, and the next one has to be ready before it asks again. */
const LEAD_BUFFERS = 2;
const LEAD_MARGIN_SECONDS = 0.005;

/** A card that is gone may never say that it has closed. */
const MAX_CLOSE_MS = 2000;

/** After a loss, how often to look whether the card is back. */
const RETURN_CHECK_MS = 2000;

interface Output {
  options: OpenDeviceOptions;
  opened: OpenedDevice;
  /** Null for silence. */
  card: OpenCard | null;
  /** The card's own buffer, which stays as it was opened when another one is wanted during a recording. */
  cardFrames: number;
  /** Not what was asked for. */
  isSubstitute: boolean;
}

interface OutputDeviceParts {
  cards: SoundCards;
  engine: EngineLink;
  isMuted: boolean;
  /** The engine has to make sound at the card's own rate. */
  matchEngine: (sampleRate: number) => Promise<void>;
}

export interface DeviceInput {
  input: OpenInput;
  sampleRate: number;
  delaySeconds: number;
  /** False once another card plays, which doesn't hear it. */
  isHeard: () => boolean;
}

/** What the sound goes to. When that is gone, something else takes its place. */
export class OutputDevice {
  lastError: AudioHostError | null = null;
  readonly #parts: OutputDeviceParts;
  readonly #turns = new Turns();
  #isRecording = false;
  #output: Output | null = null;
  #endWatch = () => {};
  #returnTimer: NodeJS.Timeout | undefined;
  /** How often the card was opened and soon given up again. */
  #vainTries = 0;

  constructor(parts: OutputDeviceParts) {
    this.#parts = parts;
  }

  get isOpen(): boolean {
    return this.#output !== null;
  }

  get sampleRate(): number | undefined {
    return this.#output?.opened.sampleRate;
  }

  /** A recording goes through the card that is open, so that from now on only the buffer can be changed. */
  beginRecording(): Promise<void> {
    return this.#turns.take(async () => {
      this.#isRecording = true;
    });
  }

  /** Now the card itself gets the buffer that was asked for meanwhile. The next recording waits for it, but nobody else. */
  endRecording(): void {
    this.#isRecording = false;
    const settle = async () => {
      const output = this.#output;
      if (output?.card && output.cardFrames !== output.opened.bufferFrames) await this.#reopen(output.options);
    };
    this.#turns.take(settle).catch((error) => logError(String(error)));
  }

  /** Through the card that plays, so that both keep step. `delaySeconds` is how much later one is than the other. */
  async openInput(deviceId: string | undefined, ring: SoundRing): Promise<DeviceInput> {
    const output = this.#output;
    if (!output?.card) throw new Error("Recording needs a sound card that plays too, and none is open.");
    const { card, opened } = output;
    const input = await card.openInput(deviceId === SYSTEM_ID ? undefined : deviceId, ring);
    const { sampleRate } = opened;
    return {
      input,
      sampleRate,
      delaySeconds: card.latencySeconds + input.latencySeconds,
      isHeard: () => this.#output?.card === card,
    };
  }

  /** What is open already stays as it is: the studio asks again before each recording, while the music plays. */
  open(options: OpenDeviceOptions): Promise<OpenedDevice> {
    const { bufferFrames } = options;
    return this.#turns.take(async () => {
      if (this.#output && isSame(options, this.#output.options) && !(await this.#canImprove(this.#output))) {
        return this.#output.opened;
      }
      if (this.#output && this.#isRecording && isSame(options, { ...this.#output.options, bufferFrames })) {
        return await this.#changeLead(this.#output, options);
      }
      // It would end with the card that it goes through.
      if (this.#isRecording)
        throw invalidRequest("Stop the recording before you change the output device or sample rate.");
      this.#vainTries = 0;
      return await this.#reopen(options);
    });
  }

  close(): Promise<void> {
    clearTimeout(this.#returnTimer);
    return this.#turns.take(() => this.#close());
  }

  list(kind: CardKind): Promise<AudioDeviceInfo[]> {
    return listDevices(this.#parts.cards, kind, this.#output?.opened);
  }

  describe(leadSeconds: number): SidecarDeviceDiagnostics {
    if (!this.#output) {
      return {
        deviceOpen: false,
        deviceName: null,
        sampleRate: SIDECAR_DEFAULT_SAMPLE_RATE,
        bufferFrames: DEFAULT_AUDIO_IO_BUFFER_FRAMES,
        channels: 2,
      };
    }
    const { opened, card } = this.#output;
    const latencySeconds = leadSeconds + (card?.latencySeconds ?? 0);
    return { deviceOpen: true, ...opened, estimatedOutputLatencyMs: 1000 * latencySeconds };
  }

  /** What was missing may have been plugged in since. */
  async #canImprove({ options, card, isSubstitute }: Output): Promise<boolean> {
    if (!isSubstitute) return false;
    const outputs = (await this.#parts.cards.list()).filter(({ kind }) => kind === "output");
    return outputs.some(({ id }) => id === options.deviceId) || (!card && outputs.length > 0);
  }

  async #changeLead(output: Output, options: OpenDeviceOptions): Promise<OpenedDevice> {
    const { bufferFrames = DEFAULT_AUDIO_IO_BUFFER_FRAMES } = options;
    this.#output = { ...output, options, opened: { ...output.opened, bufferFrames } };
    await this.#startEngine(this.#output);
    return this.#output.opened;
  }

  async #startEngine({ opened, card, cardFrames }: Output) {
    const bufferFrames = Math.max(cardFrames, opened.bufferFrames);
    const leadFrames = LEAD_BUFFERS * bufferFrames + Math.round(LEAD_MARGIN_SECONDS * opened.sampleRate);
    await this.#parts.engine.ask("open", { leadFrames, isSilent: card === null });
  }

  async #reopen(options: OpenDeviceOptions): Promise<OpenedDevice> {
    await this.#close();
    this.lastError = null;
    const output = await this.#openAny(options);
    const { sampleRate, deviceName } = output.opened;
    await this.#parts.matchEngine(sampleRate);
    await this.#startEngine(output);
    this.#output = output;
    if (output.card) {
      const { card } = output;
      const terms = { vainTries: this.#vainTries, isRecording: () => this.#isRecording };
      this.#endWatch = watchCard(this.#parts.engine.ring, terms, (hasLasted) => {
        this.#vainTries = hasLasted ? 0 : this.#vainTries + 1;
        this.#replaceLost(card).catch((error) => logError(String(error)));
      });
    }
    logInfo(`Playing through "${deviceName}" at ${sampleRate} Hz.`);
    return output.opened;
  }

  /** The device that was asked for, else the system's own, else silence. */
  async #openAny(options: OpenDeviceOptions): Promise<Output> {
    const { sampleRate, deviceId = SYSTEM_ID, bufferFrames = DEFAULT_AUDIO_IO_BUFFER_FRAMES } = options;
    const { cards, engine, isMuted } = this.#parts;
    const requestedSampleRate = sampleRate ?? null;
    for (const id of new Set([deviceId, SYSTEM_ID])) {
      try {
        const request = { sampleRate, bufferFrames, isMuted, ...(id !== SYSTEM_ID && { id }) };
        const card = await cards.open(request, engine.ring);
        const deviceName = id === SYSTEM_ID ? SYSTEM_NAMES.output : id;
        const { channels } = card;
        const opened = { requestedSampleRate, bufferFrames, deviceId: id, deviceName, channels };
        const isSubstitute = id !== deviceId;
        const cardFrames = bufferFrames;
        return { options, card, cardFrames, isSubstitute, opened: { ...opened, sampleRate: card.sampleRate } };
      } catch (error) {
        logError(`The audio output can't be opened: ${(error as Error).message}`);
        const isLast = id === SYSTEM_ID;
        this.#report(
          "device_unavailable",
          isLast
            ? "No sound card was found. Playing without sound. Connect one, then press Play again."
            : "The chosen audio output can't be opened. Playing through the system's own.",
        );
      }
    }
    const opened = { requestedSampleRate, bufferFrames, ...SILENT, channels: 2 };
    const silentRate = sampleRate ?? SIDECAR_DEFAULT_SAMPLE_RATE;
    return { options, card: null, cardFrames: 0, isSubstitute: true, opened: { ...opened, sampleRate: silentRate } };
  }

  async #close() {
    this.#endWatch();
    const output = this.#output;
    if (!output) return;
    this.#output = null;
    await this.#parts.engine.ask("close", undefined);
    const closed = output.card?.close().catch((error) => logError(`The card can't be closed: ${error.message}`));
    await Promise.race([closed, pause(MAX_CLOSE_MS, undefined, { ref: false })]);
    const { ring } = this.#parts.engine;
    skipSound(ring, framesAhead(ring));
  }

  async #replaceLost(card: OpenCard) {
    await this.#turns.take(async () => {
      // Its buffer may have been changed since it was opened.
      const lost = this.#output;
      if (lost?.card !== card) return;
      await this.#reopen(lost.options);
      this.#report(
        "device_lost",
        `"${lost.opened.deviceName}" takes no more sound. Connect it again, or choose another output in Settings, Audio.`,
      );
      this.#awaitReturn();
    });
  }

  /** Nobody may play when the card comes back, and so nobody ask for it. */
  #awaitReturn() {
    clearTimeout(this.#returnTimer);
    const look = () => this.#turns.take(() => this.#takeBack()).catch((error) => logError(String(error)));
    this.#returnTimer = setTimeout(look, RETURN_CHECK_MS).unref();
  }

  async #takeBack() {
    const output = this.#output;
    if (!output || this.lastError?.code !== "device_lost") return;
    if (!output.isSubstitute) {
      this.lastError = null;
    } else if (!this.#isRecording && (await this.#canImprove(output))) {
      // Once: a card that is there and can't be opened would interrupt the music again and again.
      await this.#reopen(output.options);
    } else {
      this.#awaitReturn();
    }
  }

  #report(code: string, message: string) {
    this.lastError = { code, message, recoverable: true };
    logError(message);
  }
}

function isSame(one: OpenDeviceOptions, other: OpenDeviceOptions): boolean {
  return (
    one.deviceId === other.deviceId && one.bufferFrames === other.bufferFrames && one.sampleRate === other.sampleRate
  );
}
