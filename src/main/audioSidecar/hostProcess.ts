/*
 * Launches one audio host and holds together its process, its control channel and the requests on
 * it. The constructor spawns the process and listens for its end; connect has to succeed before
 * request can work, since it creates the HostRequests and the line reader that feeds it. When the
 * process exits, pending requests fail with one shared error, and after that onExit is told. An
 * object stands for a single launch and starts no second process.
 */
import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";
import { setImmediate } from "node:timers/promises";
import {
  AUDIO_HOST_STDERR_MAX_LINE_BYTES,
  AudioSidecarError,
  NdjsonLineReader,
  type SidecarEventLine,
  type SidecarReply,
  type SidecarRequestType,
} from "@corvane/agent";
import { connectAuthenticatedSidecarSocket } from "./controlConnection.ts";
import { HostRequests, type SidecarRequestOptions } from "./hostRequests.ts";
import {
  type AudioHostRoots,
  buildSidecarSpawnArgs,
  buildSidecarSpawnEnv,
  cleanupSocketEndpoint,
  createSidecarLaunchEndpoint,
  type SidecarLaunchEndpoint,
  type SidecarTransportMode,
} from "./launchEndpoint.ts";
import { LOG_TAG } from "./logTag.ts";
import { nativeProgramCommand } from "./nativeProgram.ts";

/**
 * With the two waits below, a host that ignores everything holds up shutDown for about 2000 + 3000
 * + 1000 + 1000 = 7000 ms.
 */
export const SIDECAR_SHUTDOWN_RPC_TIMEOUT_MS = 2000;
const SIDECAR_EXIT_WAIT_MS = 3000;
/**
 * Applies after SIGKILL as well as after SIGTERM.
 */
const SIDECAR_SIGTERM_WAIT_MS = 1000;

/**
 * Node sets either the exit code or the signal and leaves the other null.
 */
export interface HostExit {
  error: AudioSidecarError;
  exitCode: number | null;
  signal: string | null;
}

interface HostProcessOptions {
  binaryPath: string;
  transportMode: SidecarTransportMode;
  roots: AudioHostRoots;
  onEvent: (event: SidecarEventLine) => void;
  onStderrChunk: (chunk: string) => void;
  onExit: (exit: HostExit) => void;
}

/** One launch of the audio host: its process, the connection to it, and what it is asked. */
export class HostProcess {
  readonly #options: HostProcessOptions;
  readonly #endpoint: SidecarLaunchEndpoint;
  readonly #child: ChildProcess;
  /** Fires when the process has gone, or never came to be. */
  readonly #gone = new AbortController();
  #socket: Socket | null = null;
  #requests: HostRequests | null = null;

  constructor(options: HostProcessOptions) {
    this.#options = options;
    const { binaryPath, transportMode, roots } = options;
    this.#endpoint = createSidecarLaunchEndpoint(transportMode);
    const { command, args } = nativeProgramCommand(binaryPath);
    // Stdin is a pipe only when requests travel over it. Stdout is one in both modes, which is why
    // it has to be drained in socket mode.
    this.#child = spawn(command, [...args, ...buildSidecarSpawnArgs(this.#endpoint, process.pid)], {
      env: buildSidecarSpawnEnv(this.#endpoint, process.env, roots),
      stdio: [transportMode === "stdio" ? "pipe" : "ignore", "pipe", "pipe"],
      windowsHide: true,
    });
    this.#child.once("exit", (exitCode, signal) => this.#leave(exitCode, signal));
    // Stays on for good: an error event without a listener would be thrown, and a signal that
    // can't be delivered raises one just as a failed spawn does.
    this.#child.on("error", (cause) => {
      console.error(LOG_TAG, "process error:", cause);
      this.#fail(new AudioSidecarError("spawn_failed", cause.message, { binaryPath, cause }));
    });
    // Libraries may print there, and a pipe that nobody reads fills up.
    if (transportMode === "socket") this.#child.stdout?.resume();
    if (this.#child.stderr) this.#followErrors(this.#child.stderr);
  }

  get processId(): number | undefined {
    return this.#child.pid;
  }

  /**
   * Asks for more than a running process: it is false before connect has finished, after a signal
   * was sent and once the socket has closed. In stdio mode there is no socket, and that last test
   * passes.
   */
  get isAlive(): boolean {
    return (
      !this.#hasExited &&
      !this.#child.killed &&
      this.#requests !== null &&
      (this.#socket === null || !this.#socket.closed)
    );
  }

  async connect(): Promise<void> {
    const { pid, stdin, stdout, stderr } = this.#child;
    const { binaryPath } = this.#options;
    // Why a program couldn't be started is told a moment later.
    if (pid === undefined) await setImmediate();
    // Throws the error that #fail gave as the reason, so the caller learns of spawn_failed or
    // sidecar_exited and not of a connection that didn't work.
    this.#gone.signal.throwIfAborted();
    if (!stderr) {
      throw new AudioSidecarError("spawn_failed", "Failed to open stderr pipe for ravo-audio-host", { binaryPath });
    }
    if (this.#endpoint.mode === "socket") {
      this.#socket = await connectAuthenticatedSidecarSocket(this.#endpoint, this.#gone.signal);
      this.#open(this.#socket, this.#socket);
    } else if (stdin && stdout) {
      // Writing to a host that has gone raises an error here, which would end this process if
      // nobody listened. The request itself learns of it from the callback of its write.
      stdin.on("error", () => {});
      this.#open(stdout, stdin);
    } else {
      throw new AudioSidecarError("spawn_failed", "Failed to open stdio pipes for ravo-audio-host", { binaryPath });
    }
  }

  async request<Type extends SidecarRequestType>(
    type: Type,
    payload?: object,
    options?: SidecarRequestOptions,
  ): Promise<SidecarReply<Type>> {
    if (this.#requests && this.isAlive) return this.#requests.send(type, payload, options);
    throw new AudioSidecarError("sidecar_exited", "ravo-audio-host is not running");
  }

  /** Whether an answer with this id may still come. */
  isAwaited(id: string): boolean {
    return this.#requests?.isAwaited(id) ?? false;
  }

  /** Asks the host to end, and makes it if it doesn't. */
  async shutDown(): Promise<void> {
    // Comes first, so that no new work gets in between; the shutdown request is the one type still
    // let through. If the host exits before it answers, that request fails, but the wait below
    // sees the exit and nothing is killed.
    this.#requests?.end();
    if (this.isAlive) {
      try {
        await this.request("shutdown", {}, { timeoutMs: SIDECAR_SHUTDOWN_RPC_TIMEOUT_MS });
      } catch (error) {
        console.warn(LOG_TAG, "shutdown RPC failed:", error);
      }
      if (await this.#exitsWithin(SIDECAR_EXIT_WAIT_MS)) return;
    }
    await this.kill();
  }

  /**
   * SIGKILL follows only if the process is still there a second after SIGTERM. The method returns
   * after the second wait even when no exit was seen.
   */
  async kill(): Promise<void> {
    for (const signal of ["SIGTERM", "SIGKILL"] as const) {
      if (this.#hasExited) return;
      try {
        this.#child.kill(signal);
      } catch (error) {
        console.warn(LOG_TAG, `${signal} failed:`, error);
      }
      await this.#exitsWithin(SIDECAR_SIGTERM_WAIT_MS);
    }
  }

  /** A process that was sent a signal may still be there, and one that couldn't be started never was. */
  get #hasExited(): boolean {
    const { pid, exitCode, signalCode } = this.#child;
    return pid === undefined || exitCode !== null || signalCode !== null;
  }

  #open(input: Readable, writer: Writable) {
    this.#requests = new HostRequests({
      writer,
      onEvent: this.#options.onEvent,
      onHung: () => {
        console.error(LOG_TAG, "ravo-audio-host has stopped answering; ending it");
        // Nothing is settled here. The exit that follows leads to #leave, which fails what is
        // pending.
        this.#child.kill("SIGKILL");
      },
    });
    const requests = this.#requests;
    new NdjsonLineReader(input, {
      onLine: (line) => requests.receive(line),
      onProtocolError: (message) => console.error(LOG_TAG, message),
    });
  }

  #leave(exitCode: number | null, signal: string | null) {
    const reason = signal === null ? `code ${exitCode ?? "unknown"}` : `signal ${signal}`;
    const { binaryPath, onExit } = this.#options;
    const error = new AudioSidecarError("sidecar_exited", `ravo-audio-host exited unexpectedly (${reason})`, {
      binaryPath,
    });
    // Before onExit, so that requests are rejected and the endpoint is cleaned up by the time the
    // owner hears of the exit.
    this.#fail(error);
    onExit({ error, exitCode, signal });
  }

  /**
   * May run twice, for an error and then an exit. The second time nothing is pending, and the
   * signal keeps its first reason. The abort also ends a connect that is still trying.
   */
  #fail(error: AudioSidecarError) {
    this.#requests?.failAll(error);
    this.#gone.abort(error);
    this.#socket?.destroy();
    cleanupSocketEndpoint(this.#endpoint);
  }

  #followErrors(stderr: Readable) {
    // In stream mode the decoder holds back a character that is split between two chunks until its
    // rest arrives.
    const decoder = new TextDecoder();
    stderr.on("data", (chunk: Buffer) => this.#options.onStderrChunk(decoder.decode(chunk, { stream: true })));
    logAudioHostStderr(stderr);
  }

  #exitsWithin(timeoutMs: number): Promise<boolean> {
    if (this.#hasExited) return Promise.resolve(true);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    // Resolves with false when time is up and doesn't reject. Whichever of timer and listener is
    // left over is removed, so repeated waits don't pile up listeners.
    const timer = setTimeout(resolve, timeoutMs, false);
    const exited = () => resolve(true);
    this.#child.once("exit", exited);
    return promise.finally(() => {
      clearTimeout(timer);
      this.#child.off("exit", exited);
    });
  }
}

/**
 * Lines without this mark, such as "[ravo-audio-host] [warn] ..." or the output of a library, are
 * logged as errors.
 */
const INFORMATION = /^\[ravo-audio-host\]\s*\[(info|debug)\]/;

export function logAudioHostStderr(stderr: Readable): void {
  new NdjsonLineReader(stderr, {
    onLine: (line) =>
      INFORMATION.test(line) ? console.info(LOG_TAG, "[stderr]", line) : console.error(LOG_TAG, "[stderr]", line),
    onProtocolError: (message) => console.error(LOG_TAG, "[stderr]", message),
    maxLineBytes: AUDIO_HOST_STDERR_MAX_LINE_BYTES,
  });
}
