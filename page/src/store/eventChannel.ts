import { reportRuntimeException } from "../diagnostics/emitDiagnostic.ts";
import { createBindingStack } from "./bindingStack.ts";

export interface EventChannel<Payload = void> {
  on(listener: (payload: Payload) => void): () => void;
  /** Calls all who listen at this moment, also when one of them fails. */
  emit(payload: Payload): void;
  reset(): void;
}

/** Whether a listener's failure is only reported, or also thrown to whoever emitted. */
export type EventChannelPolicy = "report" | "rethrow";

const policies = createBindingStack<EventChannelPolicy>();
export const bindEventChannelPolicy = policies.push;

export function createEventChannel<Payload = void>(name: string): EventChannel<Payload> {
  const listeners = createBindingStack<(payload: Payload) => void>();
  return {
    on: listeners.push,
    emit(payload) {
      const failures: unknown[] = [];
      for (const { value: listener } of listeners.entries()) {
        try {
          listener(payload);
        } catch (error) {
          failures.push(error);
          console.error(`[${name}] listener failed`, error);
          reportRuntimeException("EVENT_LISTENER_FAILED", error);
        }
      }
      if (failures.length > 0 && policies.entries().at(-1)?.value === "rethrow") throw failures[0];
    },
    reset: listeners.clear,
  };
}
