/*
 * Runs one media action as a state machine that ends with a single result. A caller begins with
 * startCapture or runActiveWorkflow, which move the phase to active, and saves through commit.
 * Their work gets a context that throws a symbol once the workflow is cancelled, so late answers
 * lead nowhere. The closure variables are shared by all methods: settle lets the first ending win,
 * and tearDown stops the capture and cleans up once. A commit under way can't be cancelled; cancel
 * then waits for it.
 */
import type { RequestMediaActionMutationAction } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import {
  type MediaWorkflowError,
  type MediaWorkflowErrorCode,
  MediaWorkflowTransitionError,
  mediaWorkflowErrorFromCode,
  toMediaWorkflowError,
} from "./mediaWorkflowError.ts";
import { assertMediaWorkflowTransition, type MediaWorkflowPhase } from "./mediaWorkflowPhases.ts";

/**
 * The limit for each step, not for the whole teardown: stopping the capture and cleaning up run
 * one after the other, so together they may take 4000 ms.
 */
export const MEDIA_TEARDOWN_TIMEOUT_MS = 2000;

export interface MediaWorkflowHooks {
  readonly createId?: () => string;
  readonly onPhaseChange?: (phase: MediaWorkflowPhase) => void;
  /** Releases what the action holds. */
  readonly cleanup?: () => unknown;
}

interface MediaWorkflowOptions extends MediaWorkflowHooks {
  readonly kind: RequestMediaActionMutationAction;
  /** Stops a capture. It is called again for one that only began after it had been stopped. */
  readonly abortCapture?: () => unknown;
}

export type MediaWorkflowResult<Data> =
  | { readonly status: "success"; readonly data: Data }
  | { readonly status: "canceled"; readonly error?: MediaWorkflowError }
  | { readonly status: "failure"; readonly error: MediaWorkflowError };

interface MediaWorkflowSnapshot<Data> {
  readonly id: string;
  readonly kind: RequestMediaActionMutationAction;
  readonly phase: MediaWorkflowPhase;
  readonly data: Data | null;
  readonly error: MediaWorkflowError | null;
  /**
   * May be true beside a success, when the cancel came while the result was being saved.
   */
  readonly cancelRequested: boolean;
  readonly committed: boolean;
}

/** What one operation works with. Each of its steps ends the operation when it has been cancelled meanwhile. */
export interface MediaWorkflowContext {
  readonly signal: AbortSignal;
  wait<Value>(pending: Value | Promise<Value>): Promise<Value>;
  /** A capture that has begun is stopped when the workflow ends without its result. */
  acquireCapture<Value>(
    start: (signal: AbortSignal) => Value | Promise<Value>,
    hasBegun?: (value: Value) => boolean,
  ): Promise<Value>;
}

type Run<Value> = (context: MediaWorkflowContext) => Promise<Value>;

/** A media action that needs the user: it waits for them, works, saves once, and ends with exactly one result. */
export interface MediaWorkflow<Data> {
  readonly done: Promise<MediaWorkflowResult<Data>>;
  getSnapshot(): MediaWorkflowSnapshot<Data>;
  startCapture(run: Run<void>, fallbackCode?: MediaWorkflowErrorCode): Promise<void>;
  /** A whole interaction, from the first question to the result. */
  runActiveWorkflow(
    run: Run<MediaWorkflowResult<Data>>,
    fallbackCode: MediaWorkflowErrorCode,
  ): Promise<MediaWorkflowResult<Data>>;
  commit(produce: () => Promise<Data>, fallbackCode?: MediaWorkflowErrorCode): Promise<MediaWorkflowResult<Data>>;
  /** Waits for what ends the capture. */
  completeCapture<Value>(pending: Value | Promise<Value>): Promise<Value>;
  cancel(): Promise<MediaWorkflowResult<Data>>;
  /** Lets go of everything, whatever the phase. */
  cleanup(): Promise<void>;
  fail(error: unknown, code?: MediaWorkflowErrorCode): MediaWorkflowResult<Data>;
}

/** Thrown through an operation whose result nobody wants any more. */
export const MediaWorkflowOperationCanceled: unique symbol = Symbol("MediaWorkflowOperationCanceled");

export function createMediaWorkflow<Data>(options: MediaWorkflowOptions): MediaWorkflow<Data> {
  const { kind, onPhaseChange } = options;
  const id = options.createId?.() ?? crypto.randomUUID();
  // Failures and cancels are results too, so done resolves and is never rejected.
  const { promise: done, resolve } = Promise.withResolvers<MediaWorkflowResult<Data>>();

  let phase: MediaWorkflowPhase = "awaiting_user";
  let result: MediaWorkflowResult<Data> | null = null;
  let cancelRequested = false;
  // Keeps steps from overlapping. startCapture holds it until its run ends and commit until the
  // workflow settles, while runActiveWorkflow releases it early so that its run can commit.
  let isInTransition = false;
  let isInteracting = false;
  let operation = new AbortController();
  let capture: "none" | "starting" | "running" = "none";
  let teardown: Promise<MediaWorkflowError | null> | null = null;

  function enter(next: MediaWorkflowPhase) {
    if (next === phase) return;
    // Set before the observer is called, so a snapshot taken there shows the new phase. An
    // observer that throws is logged and changes nothing.
    phase = next;
    try {
      onPhaseChange?.(next);
    } catch (error) {
      pageLogger.debug("[MediaWorkflow] A phase observer failed", error);
    }
  }

  function beginTransition(to: MediaWorkflowPhase) {
    if (isInTransition) throw reentrantError("transition", phase, to);
    assertMediaWorkflowTransition(phase, to);
    isInTransition = true;
    enter(to);
  }

  function settle(ending: MediaWorkflowResult<Data>): MediaWorkflowResult<Data> {
    // The first ending wins. A failure that arrives after a cancel has settled gets the canceled
    // result back.
    if (result) return result;
    result = Object.freeze(ending);
    isInTransition = false;
    enter(ending.status);
    resolve(result);
    return result;
  }

  function fail(error: unknown, code?: MediaWorkflowErrorCode): MediaWorkflowResult<Data> {
    return settle({ status: "failure", error: toMediaWorkflowError(error, code) });
  }

  async function runOperation<Outcome>(run: Run<Outcome>): Promise<Outcome> {
    operation = new AbortController();
    const { signal } = operation;
    const check = () => {
      // Both are needed: a new operation has a fresh signal, and only cancelRequested tells it
      // that the workflow was cancelled before.
      if (signal.aborted || cancelRequested) throw MediaWorkflowOperationCanceled;
    };
    async function wait<Value>(pending: Value | Promise<Value>): Promise<Value> {
      try {
        return await pending;
      } finally {
        // Standing in finally, this also runs when the pending step rejects. After a cancel the
        // symbol then replaces the step's own error.
        check();
      }
    }
    check();
    return run({
      signal,
      wait,
      async acquireCapture(start, hasBegun = () => true) {
        check();
        // Set before the hook is called, so a cancel during a slow start still stops the capture.
        // If the start rejects, it stays "starting", and a later cleanup calls abortCapture.
        capture = "starting";
        const value = await wait(startWatched());
        // Not reached after a cancel, because wait throws first; a capture that was stopped can't
        // be marked as running again.
        capture = hasBegun(value) ? "running" : "none";
        return value;

        async function startWatched() {
          const started = await start(signal);
          // It was told to stop before it ran, which stops nothing.
          if (signal.aborted && hasBegun(started)) await settlesInTime(options.abortCapture);
          return started;
        }
      },
    });
  }

  /** Ends what is under way and lets go of everything, once. Answers what of it went wrong. */
  function tearDown(): Promise<MediaWorkflowError | null> {
    teardown ??= (async () => {
      const mustStopCapture = capture !== "none";
      // Aborted before any hook is awaited, so that the operation learns of the end even if a hook
      // hangs.
      operation.abort();
      const isStopped = !mustStopCapture || (await settlesInTime(options.abortCapture));
      if (isStopped) capture = "none";
      // Runs even when the capture couldn't be stopped in time. Either failure gives the same
      // CLEANUP_ERROR.
      const isClean = await settlesInTime(options.cleanup);
      return isStopped && isClean ? null : mediaWorkflowErrorFromCode("CLEANUP_ERROR", true);
    })();
    return teardown;
  }

  async function cancel(): Promise<MediaWorkflowResult<Data>> {
    cancelRequested = true;
    // Once saving has begun, the cancel answers with the outcome of the save.
    if (phase === "committing" || phase === "success") return done;
    const error = await tearDown();
    // After an earlier failure, settle ignores this ending and answers with the failure, but the
    // teardown has still been done.
    return settle({ status: "canceled", ...(error && { error }) });
  }

  return {
    done,
    getSnapshot: () =>
      Object.freeze({
        id,
        kind,
        phase,
        data: result?.status === "success" ? result.data : null,
        error: (result && "error" in result && result.error) || null,
        cancelRequested,
        committed: result?.status === "success",
      }),

    async startCapture(run, fallbackCode = "CAPTURE_ERROR") {
      // Stands outside the try block, so a call at the wrong time rejects and doesn't settle the
      // workflow.
      beginTransition("active");
      try {
        await runOperation(run);
      } catch (error) {
        if (error === MediaWorkflowOperationCanceled) return;
        if (error instanceof MediaWorkflowTransitionError) throw error;
        fail(error, fallbackCode);
      } finally {
        isInTransition = false;
      }
    },

    async runActiveWorkflow(run, fallbackCode) {
      if (isInteracting) throw reentrantError("operation", phase, "active");
      if (result) return result;
      try {
        beginTransition("active");
      } catch (error) {
        // An overlapping call rejects for its caller alone; failing here would end the step that
        // is still running.
        if (isReentrant(error)) throw error;
        return fail(error, "INVALID_TRANSITION");
      }
      isInTransition = false;
      isInteracting = true;
      try {
        return await runOperation(run);
      } catch (error) {
        // The cancel may still be tearing down, so its result is awaited through done.
        if (error === MediaWorkflowOperationCanceled) return done;
        return error instanceof MediaWorkflowTransitionError
          ? fail(error.toMediaWorkflowError())
          : fail(error, fallbackCode);
      } finally {
        isInteracting = false;
      }
    },

    async commit(produce, fallbackCode = "COMMIT_ERROR") {
      if (result) return result;
      if (cancelRequested) return done;
      try {
        beginTransition("committing");
      } catch (error) {
        if (isReentrant(error)) throw error;
        return fail(error, "INVALID_TRANSITION");
      }
      try {
        const data = await produce();
        // No check for a cancel after the save: what has been saved counts as a success.
        return settle({ status: "success", data });
      } catch (error) {
        // Runs before the failure is settled, so the phase stays committing meanwhile. An error of
        // the teardown is dropped in favour of that of the save.
        await tearDown();
        return fail(error, fallbackCode);
      }
    },

    async completeCapture(pending) {
      const value = await pending;
      // Reached only when the pending step succeeds. If it rejects, the capture still counts as
      // running and the teardown of commit stops it.
      capture = "none";
      return value;
    },

    cancel,
    async cleanup() {
      // Waits for the save first, so nothing that it uses is released under it.
      if (phase === "committing") await done;
      await (result ? tearDown() : cancel());
    },
    fail,
  };
}

const isReentrant = (error: unknown): boolean =>
  error instanceof MediaWorkflowTransitionError && error.code === "REENTRANT_TRANSITION";

const reentrantError = (what: "transition" | "operation", from: MediaWorkflowPhase, to: MediaWorkflowPhase) =>
  new MediaWorkflowTransitionError(
    "REENTRANT_TRANSITION",
    `Reentrant media workflow ${what} rejected while in ${from}`,
    from,
    to,
  );

/** Whether a step of the teardown succeeds before its time is up. */
async function settlesInTime(step: (() => unknown) | undefined): Promise<boolean> {
  if (!step) return true;
  const { promise: timeout, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => resolve(false), MEDIA_TEARDOWN_TIMEOUT_MS);
  // The async wrapper turns a hook that throws at once into a rejection, which the catch below
  // handles like any other.
  const isDone = (async () => {
    await step();
    return true;
  })();
  try {
    // A step that loses the race isn't stopped; it is just no longer waited for.
    return await Promise.race([isDone, timeout]);
  } catch (error) {
    pageLogger.debug("[MediaWorkflow] A step of the teardown failed", error);
    return false;
  } finally {
    clearTimeout(timer);
  }
}
