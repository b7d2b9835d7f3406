/*
 * Forks studioProcess.mjs over two new temporary folders and returns a small client for it. Each
 * request goes out under a number of its own and leaves a promise in a map; the reply with that
 * number settles the promise, so replies may come in any order. Call `stop` last, as it ends the
 * process and deletes the folders.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SOURCES = new URL("../../../../../src/main/", import.meta.url);

interface StudioReply {
  readonly id: number;
  readonly reply?: unknown;
  readonly error?: string;
}

/** The real main process over folders of its own. The user always chooses `folder`, or the file "tone.wav" in it. */
export async function startStudio() {
  const root = mkdtempSync(join(tmpdir(), "corvane-media-"));
  const [userData, folder] = ["data", "chosen"].map((name) => join(root, name)) as [string, string];
  for (const path of [userData, folder]) mkdirSync(path);
  const studio = fork(join(import.meta.dirname, "studioProcess.mjs"), [SOURCES.href, userData, folder], {
    execArgv: [],
    env: { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" },
    serialization: "advanced",
  });
  // The first message, with id 0, only says that the process is ready. It must be taken before the
  // listener below is added, which would find nobody waiting for 0.
  await once(studio, "message");
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  studio.on("message", ({ id, reply, error }: StudioReply) => {
    const { resolve, reject } = waiting.get(id)!;
    waiting.delete(id);
    if (error === undefined) resolve(reply);
    else reject(new Error(error));
  });
  let asked = 0;
  return {
    folder,
    invoke<Reply>(channel: string, ...args: readonly unknown[]): Promise<Reply> {
      asked += 1;
      const answer = Promise.withResolvers<unknown>();
      waiting.set(asked, answer);
      studio.send({ id: asked, channel, args });
      return answer.promise as Promise<Reply>;
    },
    async stop() {
      studio.kill();
      await once(studio, "exit");
      rmSync(root, { recursive: true, force: true });
    },
  };
}
