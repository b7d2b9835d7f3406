/*
 * Makes a promise out of a message exchange: it listens, sends, and settles on whichever comes
 * first of answer, transport error, timeout or abort. Refusals, timeouts and cancellations resolve
 * with an error inside the result, so a caller must look at ok. Many requests can share a
 * transport, because answers to other ids are passed over.
 */
import type { AudioHostError, SidecarReply } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import type { PageRequest, PageRequestType, SidecarRpcResult, SidecarTransport } from "../sidecarTransport.ts";

export interface RpcOptions {
  /** Without one, the main process decides how long an answer may take. */
  timeoutMs?: number;
  /**
   * When it is already aborted, the request itself is never sent.
   */
  signal?: AbortSignal;
  /** Sent when nobody waits for the answer any more. */
  cancelRequest?: PageRequest;
  /** What the caller is told after a cancellation. */
  abortError?: AudioHostError;
}

/** Sends one request, and waits for the answer that bears its id. Fails only when the transport does. */
export function rpc<Type extends PageRequestType>(
  transport: SidecarTransport,
  request: PageRequest<Type>,
  { timeoutMs = 0, signal, cancelRequest, abortError }: RpcOptions = {},
): Promise<SidecarRpcResult<SidecarReply<Type>>> {
  type Result = SidecarRpcResult<SidecarReply<Type>>;
  const { id, type } = request;
  return new Promise<Result>((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isSettled = false;

    // The first outcome wins, and takes the listeners and the timer with it. Later calls do
    // nothing, so an answer that comes after a timeout is ignored.
    function settle(deliver: () => void): void {
      if (isSettled) return;
      isSettled = true;
      transport.off("message", hear);
      transport.off("error", fail);
      signal?.removeEventListener("abort", abort);
      clearTimeout(timer);
      deliver();
    }
    const fail = (error: unknown) => settle(() => reject(error instanceof Error ? error : new Error(String(error))));
    const hear = (message: unknown) => {
      if (isRecord(message) && message.id === id) settle(() => resolve(resultOf(message) as Result));
    };
    function giveUp(error: AudioHostError): void {
      // Nobody is left to hear whether the cancellation arrived, so its failure is swallowed.
      if (cancelRequest) transport.send(cancelRequest).catch(() => {});
      settle(() => resolve({ ok: false, error }));
    }
    const abort = () =>
      giveUp(abortError ?? { code: "canceled", message: `sidecar rpc canceled (${type})`, recoverable: false });

    if (signal?.aborted) return abort();
    signal?.addEventListener("abort", abort);
    // At 0, the default, no timer is set and the wait has no limit here.
    if (timeoutMs > 0) {
      const message = `sidecar rpc timed out after ${timeoutMs}ms (${type})`;
      timer = setTimeout(() => giveUp({ code: "timeout", message, recoverable: true }), timeoutMs);
    }
    // The answer may come while the request is still being sent.
    transport.on("message", hear);
    transport.on("error", fail);
    // A rejected send settles the promise at once; without this, the caller would wait for an
    // answer that may never come.
    transport.send(request as PageRequest).catch(fail);
  });
}

function resultOf(message: Readonly<Record<string, unknown>>): SidecarRpcResult {
  const { ok, type, error } = message;
  // The payload's key must be present, but its value may be anything, null included.
  if (ok === true && typeof type === "string" && Object.hasOwn(message, "payload")) {
    return { ok, payload: message.payload };
  }
  if (ok === false && type === "error" && isHostError(error)) {
    const { code, message: text, recoverable } = error;
    // Copies the three known fields, so extras in the host's error go no further.
    return { ok, error: { code, message: text, recoverable } };
  }
  // The id matched, so no better answer is to be expected: the caller gets a failure instead of
  // waiting on.
  const problem = "sidecar response had matching id but invalid envelope";
  return { ok: false, error: { code: "invalid_response", message: problem, recoverable: false } };
}

function isHostError(value: unknown): value is AudioHostError {
  return (
    isRecord(value) &&
    typeof value.code === "string" &&
    typeof value.message === "string" &&
    typeof value.recoverable === "boolean"
  );
}
