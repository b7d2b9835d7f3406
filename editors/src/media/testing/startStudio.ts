/*
 * Runs the answering side of a test page in a forked process and turns its messages into promises
 * and events. Each request gets a number, its promise waits in a map under that number, and the
 * reply with the same number settles it. Messages that carry an event go to the caller's callback
 * instead.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");

interface StudioReply {
  readonly id: number;
  readonly reply?: unknown;
  readonly error?: string;
}

interface StudioEvent {
  readonly event: string;
  readonly payload: unknown;
}

/** What the main process answers a page: its projects, presets and files, in folders of their own. */
export async function startStudio(
  userData: string,
  folder: string,
  onEvent: (event: string, payload: unknown) => void = () => {},
) {
  const sources = `${pathToFileURL(join(ROOT, "src", "main")).href}/`;
  const studio = fork(join(import.meta.dirname, "studioProcess.mjs"), [sources, userData, folder], {
    cwd: ROOT,
    execArgv: [],
    env: { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" },
    serialization: "advanced",
  });
  // The child's first message says that it is ready and has id 0, while requests count from 1. It
  // has to be consumed here, before the listener below exists, which would find no waiting promise
  // for it.
  await once(studio, "message");
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  studio.on("message", (message: StudioReply | StudioEvent) => {
    if ("event" in message) return onEvent(message.event, message.payload);
    const { id, reply, error } = message;
    const { resolve, reject } = waiting.get(id)!;
    waiting.delete(id);
    // A reply may itself be undefined, so the error alone decides.
    if (error === undefined) resolve(reply);
    else reject(new Error(error));
  });
  let asked = 0;
  return {
    invoke(channel: string, args: readonly unknown[]): Promise<unknown> {
      asked += 1;
      const answer = Promise.withResolvers<unknown>();
      waiting.set(asked, answer);
      studio.send({ id: asked, channel, args });
      return answer.promise;
    },
    async stop() {
      studio.kill();
      // `kill` only sends a signal. The caller may count on the process being gone once this
      // resolves.
      await once(studio, "exit");
    },
  };
}

/** The road from a test to the browser's page knows nothing else. */
export const toJson = (reply: unknown): unknown =>
  JSON.parse(JSON.stringify(reply ?? null, (_, value) => (value instanceof Uint8Array ? [...value] : value)));
