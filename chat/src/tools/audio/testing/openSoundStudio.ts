/*
 * Forks a child process that answers the desktop's channels, and joins a studio page in this
 * process to it through corvaneDesktop. A call from the page becomes a numbered message, and the
 * reply with the same number settles the promise that the page waits on. The returned helpers find
 * files, count calls, hold answers back and take everything down again.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { audioSidecarEdge, generatedAudioEdge } from "@corvane/agent";
import { openStudioPage } from "@corvane/page/project/core/testing";

const SOURCES = new URL("../../../../../src/main/", import.meta.url);

interface StudioReply {
  readonly id: number;
  readonly reply?: unknown;
  readonly error?: string;
}

/** The page's state over a real main process with the audio host, in whose folder lie the given files. */
export async function openSoundStudio(files: Readonly<Record<string, Uint8Array>>) {
  const folder = mkdtempSync(join(tmpdir(), "corvane-sound-"));
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const studio = fork(join(import.meta.dirname, "studioProcess.mjs"), [SOURCES.href, folder], {
    execArgv: [],
    env: { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" },
    serialization: "advanced",
  });
  // The child sends one message with id 0 when its handlers stand. It has to be taken here, before
  // the listener below exists, which would find nobody waiting for 0: requests count from 1.
  await once(studio, "message");
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  studio.on("message", ({ id, reply, error }: StudioReply) => {
    const { resolve, reject } = waiting.get(id)!;
    waiting.delete(id);
    if (error === undefined) resolve(reply);
    else reject(new Error(error));
  });
  let asked = 0;
  const calls: string[] = [];
  const held = new Map<string, Promise<void>>();
  const invoke = (channel: string, ...args: readonly unknown[]) => {
    calls.push(channel);
    asked += 1;
    const answer = Promise.withResolvers<unknown>();
    waiting.set(asked, answer);
    studio.send({ id: asked, channel, args });
    // The gate is looked up when the call is made, so a later hold doesn't delay it. The request
    // has gone out by then: the child does its work, and only the answer is late.
    return held.get(channel)?.then(() => answer.promise) ?? answer.promise;
  };
  const clientOf = (edge: Readonly<Record<string, { readonly name: string }>>) =>
    Object.fromEntries(
      Object.entries(edge).map(([method, { name }]) => [method, (...args: unknown[]) => invoke(name, ...args)]),
    );

  const page = await openStudioPage();
  Object.assign(globalThis.corvaneDesktop!, {
    localProject: { invoke, on: () => () => {} },
    chatAttachments: { invoke },
    audioSidecar: clientOf(audioSidecarEdge),
    generatedAudio: clientOf(generatedAudioEdge),
  });
  return {
    pathOf: (name: string) => join(folder, name),
    /** How often the main process was asked that. */
    countOf: (channel: string) => calls.filter((each) => each === channel).length,
    /** Keeps its answers from the page until the function that it returns is called. */
    hold(channel: string) {
      const release = Promise.withResolvers<void>();
      held.set(channel, release.promise);
      return () => {
        held.delete(channel);
        release.resolve();
      };
    },
    async close() {
      await page.close();
      studio.kill();
      // The folder is the child's data directory, so it is removed only after the child has
      // exited.
      await once(studio, "exit");
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
