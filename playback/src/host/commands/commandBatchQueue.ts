import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  type SidecarDiagnostics,
  type SidecarReply,
} from "@corvane/agent";
import { errorMessage, isFiniteNumber } from "@corvane/sound-catalog";
import type { SidecarClient } from "../client/sidecarClient.ts";
import type { SidecarRpcResult } from "../sidecarTransport.ts";
import { type ScheduleTimes, withHostScheduleTimes } from "./scheduleTimes.ts";
import { splitCommands } from "./splitCommands.ts";

interface CommandBatchQueueOptions {
  client: Pick<SidecarClient, "commandBatch" | "getLatestDiagnostics">;
  isDisposed: () => boolean;
  /** Commands without a generation belong to every session. */
  isSampleSessionCurrent: (generation: number | undefined) => boolean;
  getScheduleTimes: () => ScheduleTimes;
  onBatchFailure: (label: string, message: string | undefined) => void;
}

export interface SendOptions {
  /** The sample session that the commands belong to; they are refused once it is over. */
  generation?: number;
  /** Sends the commands also after the bridge was disposed of: the last ones silence the engine. */
  allowDisposed?: boolean;
  skipUnchangedState?: boolean;
  /** Commands that the host can't act on are expected, and not reported as a failure. */
  softDrop?: boolean;
}

export interface CommandBatchResult {
  ok: boolean;
  error?: { message?: string };
}

const STALE_SESSION = "stale sidecar sample session";
const LAST_ACCEPTED = /batch\.sequence \S+ must be greater than last accepted (\d+)/;

/**
 * The one road for live commands: it numbers the batches, and sends the next when the last has been answered. Times are
 * on the page's audio clock, but for the "native" operations, whose times are the host's own.
 */
export class CommandBatchQueue {
  readonly #options: CommandBatchQueueOptions;
  /** The last number that was used here, or that the host has told of. */
  #lastSequence = 0;
  #tail: Promise<unknown> = Promise.resolve();
  #together: AudioEngineCommand[] | null = null;
  /** The last that waits, if it is a gesture's. */
  #waitingGesture: AudioEngineCommand[] | null = null;

  constructor(options: CommandBatchQueueOptions) {
    this.#options = options;
  }

  /**
   * Sends without an answer, for gestures: they never wait. What they do meanwhile goes out with what waits already: a wheel
   * that is moved tells of hundreds of places a second, and the next note would come after all of their answers.
   */
  send(commands: readonly AudioEngineCommand[]): void {
    if (this.#together) {
      this.#together.push(...commands);
      return;
    }
    const gesture = [...this.#inHostTime(commands)];
    if (this.#waitingGesture) {
      this.#waitingGesture.push(...gesture);
      return;
    }
    if (this.#refusalOf(gesture, {})) return;
    void this.#enqueue(gesture, "sendCommands", {});
    this.#waitingGesture = gesture;
  }

  /** One batch for all that is sent meanwhile: hundreds of tracks would otherwise wait for as many answers. */
  sendTogether(change: () => void): void {
    const commands: AudioEngineCommand[] = [];
    this.#together = commands;
    try {
      change();
    } finally {
      this.#together = null;
    }
    this.send(commands);
  }

  async sendAndAwait(commands: readonly AudioEngineCommand[], label: string, options?: SendOptions): Promise<boolean> {
    return (await this.sendBatch(commands, label, options)).ok;
  }

  async sendNativeAndAwait(
    commands: readonly AudioEngineCommand[],
    label: string,
    options?: SendOptions,
  ): Promise<boolean> {
    return (await this.sendNativeBatch(commands, label, options)).ok;
  }

  sendBatch(
    commands: readonly AudioEngineCommand[],
    label: string,
    options?: SendOptions,
  ): Promise<CommandBatchResult> {
    return this.sendNativeBatch(this.#inHostTime(commands), label, options);
  }

  sendNativeBatch(
    commands: readonly AudioEngineCommand[],
    label: string,
    options: SendOptions = {},
  ): Promise<CommandBatchResult> {
    const refusal = this.#refusalOf(commands, options);
    return refusal ? Promise.resolve(refusal) : this.#enqueue(commands, label, options);
  }

  /**
   * The way for an instrument of that session to send. When the session is over, nothing is sent, which is no failure
   * to it.
   */
  wrapInstrumentBatch(
    label: string,
    generation: number,
  ): (commands: readonly AudioEngineCommand[]) => Promise<CommandBatchResult> {
    return async (commands) => {
      const result = await this.sendBatch(commands, label, { generation });
      return result.error?.message === STALE_SESSION ? { ok: true } : result;
    };
  }

  async awaitQueue(): Promise<void> {
    await this.#tail;
  }

  syncNextBatchSequenceFromDiagnostics(diagnostics: SidecarDiagnostics | null): void {
    const accepted = diagnostics?.lastCommandBatchSequence;
    if (isFiniteNumber(accepted)) this.#lastSequence = Math.max(this.#lastSequence, accepted);
  }

  #inHostTime(commands: readonly AudioEngineCommand[]): readonly AudioEngineCommand[] {
    return withHostScheduleTimes(commands, this.#options.getScheduleTimes());
  }

  #enqueue(commands: readonly AudioEngineCommand[], label: string, options: SendOptions): Promise<CommandBatchResult> {
    this.#waitingGesture = null;
    const dispatch = this.#tail.then(() => {
      if (this.#waitingGesture === commands) this.#waitingGesture = null;
      return this.#dispatch(commands, label, options);
    });
    this.#tail = dispatch.catch(() => {});
    return dispatch;
  }

  #refusalOf(commands: readonly AudioEngineCommand[], options: SendOptions): CommandBatchResult | null {
    const { isDisposed, isSampleSessionCurrent } = this.#options;
    if (!isSampleSessionCurrent(options.generation)) return { ok: false, error: { message: STALE_SESSION } };
    if (commands.length === 0) return { ok: true };
    return isDisposed() && !options.allowDisposed ? { ok: false } : null;
  }

  /** Sends a list in as many batches as it needs, and answers for all of them together. Never fails. */
  async #dispatch(
    commands: readonly AudioEngineCommand[],
    label: string,
    options: SendOptions,
  ): Promise<CommandBatchResult> {
    const { onBatchFailure } = this.#options;
    let accepted = 0;
    let dropped = 0;
    try {
      for (const part of splitCommands(commands)) {
        const refusal = this.#refusalOf(part, options);
        if (refusal) return refusal;
        const result = await this.#sendPart(part, options);
        if (!result.ok) {
          onBatchFailure(label, result.error.message);
          return result;
        }
        accepted += result.payload.acceptedCommands;
        dropped += result.payload.droppedCommands;
      }
    } catch (error) {
      const message = errorMessage(error);
      onBatchFailure(label, message);
      return { ok: false, error: { message } };
    }
    if (!(dropped > 0)) return { ok: true };
    const message = `native sidecar dropped ${dropped}/${accepted} command(s)`;
    if (!options.softDrop) onBatchFailure(label, message);
    return { ok: false, error: { message } };
  }

  /** The host may have accepted batches that this queue knows nothing of. It says so, and the batch goes out again. */
  async #sendPart(
    commands: AudioEngineCommand[],
    { skipUnchangedState }: SendOptions,
  ): Promise<SidecarRpcResult<SidecarReply<"command_batch">>> {
    const { client } = this.#options;
    const attempt = () => {
      this.#lastSequence += 1;
      const batch = { version: AUDIO_ENGINE_ABI_VERSION, sequence: this.#lastSequence, commands } as const;
      return client.commandBatch(batch, { skipUnchangedState });
    };
    this.syncNextBatchSequenceFromDiagnostics(client.getLatestDiagnostics());
    const result = await attempt();
    if (result.ok) return result;
    const lastAccepted = Number(LAST_ACCEPTED.exec(result.error.message)?.[1] ?? -1);
    if (lastAccepted < this.#lastSequence) return result;
    this.#lastSequence = lastAccepted;
    return attempt();
  }
}
