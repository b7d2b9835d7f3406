/*
 * Speaks to the program in lines of JSON. `ask` keeps a resolver under the request's id, and
 * `#read` settles it when the answer with that id comes in; events are collected by name instead.
 * A refusal is a value from `ask` but an error from `get`. `until` polls for whatever a test can
 * only look for.
 */
import type { Readable, Writable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import {
  type AudioHostError,
  buildSidecarRequestLine,
  NdjsonLineReader,
  type SidecarEvents,
  type SidecarReply,
  type SidecarRequests,
  type SidecarRequestType,
} from "@corvane/agent/audioEngine";

/**
 * Resolved from this module, so it doesn't depend on the folder in which the tests are run.
 */
export const LAUNCHER = fileURLToPath(new URL("../../../target/release/ravo-audio-host", import.meta.url));

export type Answer<Reply> = { ok: true; payload: Reply } | { ok: false; error: AudioHostError };

/** One end of the line to the program. */
export class Client {
  readonly events: { [Name in keyof SidecarEvents]?: SidecarEvents[Name][] } = {};
  readonly #output: Writable;
  readonly #answers = new Map<string, (answer: never) => void>();
  #requestCount = 0;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    new NdjsonLineReader(input, { onLine: (line) => this.#read(JSON.parse(line)) });
  }

  /** Any members may be sent: the program must cope with wrong ones. */
  ask<Type extends SidecarRequestType>(
    type: Type,
    members: Partial<SidecarRequests[Type]["members"]> | object = {},
    id = `req-${++this.#requestCount}`,
  ): Promise<Answer<SidecarReply<Type>>> {
    // The resolver is stored before the line is sent, so even the quickest answer finds it.
    // Nothing here times out: without an answer the promise stays pending. An id must not be
    // reused while its request waits, or the later resolver replaces the earlier one.
    const answer = new Promise<Answer<SidecarReply<Type>>>((resolve) => this.#answers.set(id, resolve));
    this.send(buildSidecarRequestLine(id, type, members));
    return answer;
  }

  /** The payload; a refusal fails. */
  async get<Type extends SidecarRequestType>(type: Type, members: object = {}): Promise<SidecarReply<Type>> {
    const answer = await this.ask(type, members);
    if (answer.ok) return answer.payload;
    throw new Error(`${type}: ${answer.error.code}: ${answer.error.message}`);
  }

  send(text: string): void {
    this.#output.write(text);
  }

  #read(message: { id: string; type?: string; event: keyof SidecarEvents; payload: never }) {
    if (message.type === "event") {
      this.events[message.event] ??= [];
      this.events[message.event]!.push(message.payload);
    } else {
      // An answer to an id that nobody waits for is ignored.
      this.#answers.get(message.id)?.(message as never);
      this.#answers.delete(message.id);
    }
  }
}

/** Looks again and again, until there is something to be seen. */
export async function until<Found>(look: () => Found | Promise<Found>, maxMs = 60_000): Promise<NonNullable<Found>> {
  for (const end = performance.now() + maxMs; performance.now() < end; await setTimeout(20)) {
    const found = await look();
    // Any falsy result counts as not yet, 0 and an empty string included.
    if (found) return found;
  }
  throw new Error(`Waited ${maxMs} ms for nothing.`);
}
