/*
 * Starts the program for a test and gives the test its folders and a way to talk to it, over the
 * child's streams or a socket. `startProgram` tells the child three of the folders through its
 * environment. Folders and process are cleaned up by `onTestFinished`, so both have to be made
 * while a test runs.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import {
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
} from "@corvane/agent/audioEngine";
import { onTestFinished } from "vitest";
import { Client, LAUNCHER } from "./client.ts";

// Starts the program and speaks to it as the studio's main process does.

export interface Folders {
  samples: string;
  outputs: string;
  plans: string;
  /** Where the program has no business. */
  elsewhere: string;
}

export function makeFolders(): Folders {
  // The temporary folder can itself be a symbolic link, as on macOS. Resolving it first gives the
  // tests real paths to compare with.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "audio-host-test-")));
  // A program that has just been killed may still write there.
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 20 }));
  const folder = (name: string) => {
    const path = join(root, name);
    mkdirSync(path);
    return path;
  };
  return {
    samples: folder("samples"),
    outputs: folder("outputs"),
    plans: folder("plans"),
    elsewhere: folder("elsewhere"),
  };
}

export function startProgram(
  args: readonly string[],
  folders: Folders,
  environment: NodeJS.ProcessEnv = {},
): ChildProcess {
  // `environment` is spread last, so a test can replace an inherited variable or one of the folder
  // roots.
  const child = spawn(LAUNCHER, args, {
    stdio: ["pipe", "pipe", "pipe"],
    env: {
      ...process.env,
      [RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV]: folders.samples,
      [RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV]: folders.outputs,
      [RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV]: folders.plans,
      ...environment,
    },
  });
  // A pipe that nobody reads fills up and can block the child when it writes, so its stderr is
  // read and thrown away.
  child.stderr?.resume();
  onTestFinished(() => void child.kill("SIGKILL"));
  return child;
}

export function startOnStreams(folders = makeFolders(), environment?: NodeJS.ProcessEnv) {
  const child = startProgram(["--stdio", "--parent-pid", String(process.pid)], folders, environment);
  return { child, folders, client: new Client(child.stdout!, child.stdin!) };
}

/** As soon as the program listens. */
export async function connectTo(path: string): Promise<Socket> {
  // `once` rejects when the socket emits an error, as it does while nothing listens yet. Each
  // round needs a new socket, and there is no limit here, so the test's own timeout has to end a
  // vain wait.
  for (;;) {
    const socket = connect(path);
    try {
      await once(socket, "connect");
      return socket;
    } catch {
      await setTimeout(50);
    }
  }
}
