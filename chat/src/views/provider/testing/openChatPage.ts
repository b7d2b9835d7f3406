/*
 * Builds the store pages, starts a scripted model and a service program, opens a session for a
 * random user and loads a page whose desktop bridge hands that session to the chat. The order
 * matters: the service is started with the model's address, and the page needs the service's
 * address and session. Messages of uncaught page errors collect in the returned array, and `close`
 * ends everything.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import {
  type ScriptLine,
  startScriptedModel,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { buildStorePages } from "@corvane/page/testing";
import type { Page } from "playwright-core";

/** A page of the chat in the machine's browser, over the real store, with a scripted model behind the local service. */
export async function openChatPage(
  lines: readonly ScriptLine[],
  folder = join(import.meta.dirname, "chatPage"),
  prepare: (page: Page) => Promise<unknown> = async () => {},
): Promise<{ readonly page: Page; readonly errors: string[]; close(): Promise<void> }> {
  const pages = await buildStorePages(folder);
  const model = await startScriptedModel(lines);
  const service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  const session = JSON.stringify(await service.askAsOwner("/local/session", { userId: randomUUID() }));
  const errors: string[] = [];
  const page = await pages.open({
    viewport: { width: 900, height: 640 },
    async prepare(page) {
      page.on("pageerror", (error) => errors.push(error.message));
      // The function is sent to the page as source text, so `provideBridge` can use nothing from
      // this module and gets what it needs as its one argument.
      await page.addInitScript(provideBridge, { url: service.url, session });
      await prepare(page);
    },
  });
  return {
    page,
    errors,
    // Each part ends before the one it relies on: the page, then the service, then the model.
    async close() {
      await pages.close();
      await stopServiceProgram(service);
      await model.stop();
    },
  };
}

/** Runs in the page, before its own scripts. */
function provideBridge({ url, session }: { url: string; session: string }) {
  const page = globalThis as unknown as { corvaneDesktop: object };
  // Members already on the bridge stay unless they are named here; with no bridge yet, the spread
  // adds nothing.
  page.corvaneDesktop = {
    ...page.corvaneDesktop,
    addresses: { serviceBaseUrl: url, backendUrl: url, backendAnonKey: "studio", siteUrl: url },
    getAuthToken: async () => null,
    setAuthToken: async () => {},
    // The page gets no access token and finds the whole session, as JSON text, in place of the
    // refresh token.
    getRefreshToken: async () => session,
    setRefreshToken: async () => ({ success: true }),
    getAppVersion: async () => "1.4.0",
    userPreferences: { get: async () => undefined, set: async (patch: object) => patch },
  };
}
