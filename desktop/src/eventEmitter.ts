/*
 * Wraps Node's emitter in an object that has only the typed methods. Calls go straight through,
 * and `ask` adds a veto: it emits with an extra first argument and reads the result from a local
 * flag.
 */
import { EventEmitter as NodeEventEmitter } from "node:events";
import type { Emitter, Preventable } from "./desktop.ts";

export interface EventEmitter<Events extends Record<string, unknown[]>> extends Emitter<Events> {
  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void;
  /** Puts a `Preventable` before the arguments and tells whether a listener held the event back. */
  ask<Name extends keyof Events>(event: Name, ...args: AfterPreventable<Events[Name]>): boolean;
}

type AfterPreventable<Args extends unknown[]> = Args extends [Preventable, ...infer Rest] ? Rest : never;

export function createEventEmitter<Events extends Record<string, unknown[]>>(): EventEmitter<Events> {
  const emitter = new NodeEventEmitter();
  // Zero lifts Node's limit of ten listeners for an event, past which it prints a leak warning.
  emitter.setMaxListeners(0);
  const bound = {
    on: (event: string, listener: () => void) => void emitter.on(event, listener),
    once: (event: string, listener: () => void) => void emitter.once(event, listener),
    off: (event: string, listener: () => void) => void emitter.off(event, listener),
    emit: (event: string, ...args: unknown[]) => void emitter.emit(event, ...args),
    ask(event: string, ...args: unknown[]) {
      // Listeners run synchronously within `emit`, so only a `preventDefault` called before they
      // return counts; without listeners the answer is false.
      let prevented = false;
      emitter.emit(event, { preventDefault: () => (prevented = true) }, ...args);
      return prevented;
    },
  };
  return bound as unknown as EventEmitter<Events>;
}
