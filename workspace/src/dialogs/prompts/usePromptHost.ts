import type { StorePort } from "@corvane/page/store";
import { useLayoutEffect, useRef, useState } from "react";

interface PromptHost<Request, Answer> {
  request(request: Request): Promise<Answer>;
}

export interface Prompt<Request, Answer> {
  /** Null while nobody asks: the dialog is closed. */
  readonly request: Request | null;
  /** Another one for each request, also for the same again: a dialog's key. */
  readonly requestNumber: number;
  readonly respond: (answer: Answer) => void;
}

/** Lets a dialog answer whoever asks through the port. Everybody gets an answer: who is pushed aside, the cancel value. */
export function usePromptHost<Request, Answer>(
  port: StorePort<PromptHost<Request, Answer>>,
  cancelValue: Answer,
): Prompt<Request, Answer> {
  const [{ request, requestNumber }, setAsked] = useState({ request: null as Request | null, requestNumber: 0 });
  const waiting = useRef<((answer: Answer) => void) | null>(null);
  const [respond] = useState(() => (answer: Answer) => {
    const resolve = waiting.current;
    waiting.current = null;
    setAsked((before) => ({ ...before, request: null }));
    resolve?.(answer);
  });
  // Before anything of the page can ask.
  useLayoutEffect(() => {
    const unbind = port.bind({
      request(next) {
        waiting.current?.(cancelValue);
        const { promise, resolve } = Promise.withResolvers<Answer>();
        waiting.current = resolve;
        setAsked((before) => ({ request: next, requestNumber: before.requestNumber + 1 }));
        return promise;
      },
    });
    return () => {
      unbind();
      respond(cancelValue);
    };
  }, [port, cancelValue, respond]);
  return { request, requestNumber, respond };
}
