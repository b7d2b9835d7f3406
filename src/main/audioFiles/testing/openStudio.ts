/*
 * Sets up what a test needs to call IPC handlers without a desktop. The handlers registered on
 * requests land in a map, and ask looks them up there by channel name, so a test has to register
 * them before it asks; an unknown name throws. The user data directory is set before the
 * repository is fetched, and both host and store are closed when the test finishes.
 */
import type { PageRequest } from "@corvane/desktop";
import { onTestFinished } from "vitest";
import { setAudioSidecarSurroundings, shutdownAudioSidecarService } from "../../audioSidecar/index.ts";
import { openPage } from "../../audioSidecar/testing/openPage.ts";
import { quietHost } from "../../audioSidecar/testing/quietHost.ts";
import {
  closeLocalProjectRepository,
  getLocalProjectRepository,
  setUserDataDirectory,
} from "../../localProject/index.ts";
import { temporaryDirectory } from "../../localProject/testing/openTestStore.ts";

/** A real store with a project in it, the real audio host for whoever asks for it, and a page that can ask. */
export async function openStudio() {
  quietHost();
  const userData = temporaryDirectory();
  setUserDataDirectory(userData);
  setAudioSidecarSurroundings({
    app: { isPackaged: false, path: () => process.cwd() },
    onEvent: () => {},
  });
  onTestFinished(async () => {
    await shutdownAudioSidecarService();
    closeLocalProjectRepository();
  });
  const repo = getLocalProjectRepository();
  const { projectId } = (await repo.createLocalProject()).catalog;
  const handlers = new Map<string, (request: PageRequest, ...args: unknown[]) => unknown>();
  const requests = { handle: (name: string, handler: never) => void handlers.set(name, handler) } as never;
  const page = openPage();

  async function ask<Answer>({ name }: { name: string }, ...args: unknown[]): Promise<Answer> {
    // Cloned on the way in and out, so that test and handler share no objects and a value that
    // can't be cloned, such as a function, fails here.
    const answer = await handlers.get(name)!({ sender: page }, ...structuredClone(args));
    return structuredClone(answer) as Answer;
  }
  return { userData, repo, requests, page, ask, projectId };
}
