/*
 * Puts together a signed-in user, a store, a network and a freshly loaded page, so that a test can
 * run several studios side by side. The page's calls go through `callStore` to the store, and
 * events come back through `tell` to the listeners the page has registered. A restart replaces the
 * page and its network but keeps the store and the sign-in, so what was stored outlives the page.
 */
import { vi } from "vitest";
import { type ServiceProgram, signInStudio } from "../../../api/service/testing/index.ts";
import type { CallInterceptor } from "../../core/testing/openStudioPage.ts";
import { startStore } from "../../core/testing/startStore.mjs";
import { openStudioNetwork, type StudioNetwork } from "./studioNetwork.ts";
import type { PageSettings, SyncedPage } from "./syncedPage.ts";

/** A whole studio: a store of its own, its own way to the service, and its page, which can be lost and started again. */
export interface SyncStudio {
  /**
   * Replaced by `restart`, as is `network`: read both from the studio again afterwards, since a
   * reference kept from before belongs to the page that has ended.
   */
  page: SyncedPage;
  network: StudioNetwork;
  /** Comes between the page and its store while it is set. */
  intercept: CallInterceptor | null;
  /** As the main process tells the page. */
  tell(event: string, payload: unknown): void;
  /** The page's end takes everything along that was on its way. */
  restart(): Promise<void>;
  close(): Promise<void>;
}

export async function openSyncStudio(
  service: ServiceProgram,
  { standIn }: Pick<PageSettings, "standIn"> = {},
): Promise<SyncStudio> {
  const store = await startStore();
  const { auth, user, token } = await signInStudio(service);
  let endPage = () => {};
  let listeners: (readonly [event: string, listener: (payload: unknown) => void])[] = [];

  function callStore(channel: string, args: readonly unknown[]): Promise<unknown> {
    const send = () => store.invoke(channel, args);
    // Looked up at each call, so a newly set interceptor counts from the next call on. `studio`
    // isn't assigned until the first page has started, so starting that page must not call the
    // store.
    return studio.intercept ? studio.intercept(channel, args, send) : send();
  }

  async function startPage(): Promise<Pick<SyncStudio, "page" | "network">> {
    const network = await openStudioNetwork(service.url);
    let isRunning = true;
    // Once the page has ended, an answer neither resolves nor rejects, so the old page's code
    // never goes on. The store still carries out a call that had already reached it.
    const whileRunning = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
      new Promise((resolve, reject) => {
        answer.then(
          (value) => isRunning && resolve(value),
          (error) => isRunning && reject(error),
        );
      });
    const localProject = {
      invoke: (channel: string, ...args: unknown[]) =>
        isRunning ? whileRunning(callStore(channel, args)) : new Promise(() => {}),
      on(event: string, listener: (payload: unknown) => void) {
        listeners.push([event, listener]);
        return () => {};
      },
    };
    // Both lines must come before the import: the reset gives this page module state of its own,
    // and `doMock` affects just the imports that follow it.
    vi.resetModules();
    vi.doMock("../../../desktop/desktopBridge.ts", () => ({ desktopBridge: () => ({ localProject }) }));
    const { startSyncedPage } = await import("./syncedPage.ts");
    const { refreshSession } = auth;
    const page = startSyncedPage({ serviceUrl: network.url, userId: user.id, token, refreshSession, standIn });
    // The flag falls first, so nothing that the closing network sets off in the old page can reach
    // the store.
    endPage = () => {
      isRunning = false;
      listeners = [];
      network.close();
      page.client.disconnect();
    };
    return { page, network };
  }

  const studio: SyncStudio = {
    intercept: null,
    tell(event, payload) {
      for (const [name, listener] of listeners) if (name === event) listener(payload);
    },
    ...(await startPage()),
    async restart() {
      endPage();
      // Changes the same studio object, so tests that hold it see the new page.
      Object.assign(studio, await startPage());
    },
    async close() {
      endPage();
      await store.stop();
    },
  };
  return studio;
}
