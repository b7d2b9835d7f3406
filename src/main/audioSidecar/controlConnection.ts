/*
 * Opens the socket through which a newly started host is controlled and authenticates on it with a
 * token. The outer function repeats single attempts until one succeeds, the signal fires or a
 * limit is reached. An attempt connects, writes the handshake line and reads one line back before
 * it hands out the socket; if it fails, it destroys its own socket.
 */
import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { buildAuthHandshakeLine } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { withDeadline } from "../withDeadline.ts";
import type { SocketEndpoint } from "./launchEndpoint.ts";

const CONNECT_TIMEOUT_MS = 30_000;
/** How long a host may take until it listens, on a busy machine too. One that has ended isn't waited for. */
const READY_TIMEOUT_MS = 60_000;
const NOT_READY_RETRY_INTERVAL_MS = 50;
/**
 * With these codes nothing listens at the path yet. They don't count as failures, and only the
 * deadline limits them.
 */
const NOT_READY_CONNECT_ERROR_CODES = ["ENOENT", "ECONNREFUSED"];
const MAX_ATTEMPTS = 3;

/** Waits until the host listens. Whatever else goes wrong is tried three times; the signal ends every wait. */
export async function connectAuthenticatedSidecarSocket(
  endpoint: SocketEndpoint,
  signal: AbortSignal,
): Promise<Socket> {
  // Measured on a monotonic clock, so a change of the system time doesn't move the deadline.
  const deadline = performance.now() + READY_TIMEOUT_MS;
  let lastError: Error | undefined;
  for (let failures = 0; ; ) {
    if (signal.aborted) throw stoppedError(signal.reason, lastError);
    try {
      return await connectAuthenticatedSidecarSocketOnce(endpoint, CONNECT_TIMEOUT_MS, signal);
    } catch (error) {
      if (signal.aborted) throw stoppedError(signal.reason, lastError);
      lastError = error as Error;
    }
    let pause = NOT_READY_RETRY_INTERVAL_MS;
    if (NOT_READY_CONNECT_ERROR_CODES.includes((lastError as NodeJS.ErrnoException).code ?? "")) {
      if (performance.now() + pause > deadline) throw lastError;
    } else {
      // The pause grows with the count: 50 ms after the first failure, 100 ms after the second,
      // and the third throws.
      if (++failures === MAX_ATTEMPTS) throw lastError;
      pause *= failures;
    }
    // An abort makes this wait reject. That is swallowed, because the head of the loop then throws
    // the error that tells why.
    await wait(pause, undefined, { signal }).catch(() => {});
  }
}

function stoppedError(reason: unknown, lastError: Error | undefined): Error {
  // A reason that is an Error says more than the last failed attempt, so it is passed on
  // unchanged.
  if (reason instanceof Error) return reason;
  const last = lastError ? ` (last error: ${lastError.message})` : "";
  return new Error(`ravo-audio-host stopped before accepting a control connection${last}`);
}

export async function connectAuthenticatedSidecarSocketOnce(
  { connectPath, authToken }: SocketEndpoint,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<Socket> {
  const socket = connect(connectPath);
  // A connection that breaks shows in its requests.
  socket.on("error", () => {});
  // Destroying with an error makes a pending connect or read reject now instead of at its timeout.
  const giveUp = () => socket.destroy(new Error("ravo-audio-host has gone"));
  signal?.addEventListener("abort", giveUp);
  try {
    await withDeadline(
      once(socket, "connect"),
      timeoutMs,
      `Timed out connecting to ravo-audio-host socket after ${timeoutMs}ms`,
    );
    socket.write(buildAuthHandshakeLine(authToken));
    assertAuthenticated(await readLineFromSocket(socket, timeoutMs));
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  } finally {
    signal?.removeEventListener("abort", giveUp);
  }
}

/** The host says no more than this line until it is asked something. */
export async function readLineFromSocket(socket: Socket, timeoutMs: number): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  let text = "";
  const read = (chunk: Buffer) => {
    text += chunk.toString("utf8");
    // The line may arrive in pieces, so the whole text so far is searched. Once resolved, later
    // chunks change nothing.
    const end = text.indexOf("\n");
    if (end >= 0) resolve(text.slice(0, end).trim());
  };
  const close = () => reject(new Error("Sidecar auth handshake failed"));
  socket.on("data", read).on("error", reject).on("close", close);
  try {
    return await withDeadline(promise, timeoutMs, "Timed out waiting for sidecar auth response");
  } finally {
    socket.off("data", read).off("error", reject).off("close", close);
  }
}

function assertAuthenticated(line: string): void {
  let reply: unknown;
  try {
    reply = JSON.parse(line);
  } catch (cause) {
    throw new Error("Sidecar auth response was not valid JSON", { cause });
  }
  if (!isRecord(reply) || reply.type !== "auth" || reply.ok !== true) throw new Error("Sidecar auth handshake failed");
}
