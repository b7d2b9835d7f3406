import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type ScriptLine,
  startScriptedModel,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { openStudioPage } from "@corvane/page/project/core/testing";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** The studio's own: the service answers no other. */
const ORIGIN = "http://app.corvaneapp.localhost/";

/** The chat's page in the machine's browser, over the real store, with a scripted model behind the local service. */
export async function openChatPage(
  lines: readonly ScriptLine[],
): Promise<{ readonly page: Page; readonly errors: string[]; close(): Promise<void> }> {
  const built = mkdtempSync(join(tmpdir(), "chat-page-"));
  await build({
    root: join(import.meta.dirname, "chatPage"),
    configFile: false,
    base: "./",
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "error",
    build: {
      ...{ outDir: built, emptyOutDir: true, minify: false, modulePreload: false, chunkSizeWarningLimit: 10_000 },
      target: "esnext",
    },
  });
  const model = await startScriptedModel(lines);
  const service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  const store = await openStudioPage();
  const { invoke } = globalThis.corvaneDesktop!.localProject!;
  const { findBrowser } = await import(FIND_BROWSER);
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ["--no-sandbox", "--disable-features=LocalNetworkAccessChecks"],
  });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(5000);
  page.setDefaultNavigationTimeout(30_000);
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(error.message));
  const session = JSON.stringify(await service.askAsOwner("/local/session", { userId: randomUUID() }));
  await page.exposeFunction("askStore", (channel: string, args: unknown[]) => invoke(channel, ...args));
  await page.addInitScript(provideBridge, { url: service.url, session });
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(ORIGIN);
  return {
    ...{ page, errors },
    async close() {
      await browser.close();
      await store.close();
      await stopServiceProgram(service);
      await model.stop();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

/** Runs in the page, before its own scripts. */
function provideBridge({ url, session }: { url: string; session: string }) {
  const page = globalThis as unknown as {
    askStore(channel: string, args: unknown[]): Promise<unknown>;
    corvaneDesktop: object;
  };
  page.corvaneDesktop = {
    addresses: { serviceBaseUrl: url, backendUrl: url, backendAnonKey: "studio", siteUrl: url },
    getAuthToken: async () => null,
    setAuthToken: async () => {},
    getRefreshToken: async () => session,
    setRefreshToken: async () => ({ success: true }),
    getAppVersion: async () => "1.4.0",
    userPreferences: { get: async () => undefined, set: async (patch: object) => patch },
    localProject: {
      invoke: (channel: string, ...args: unknown[]) => page.askStore(channel, args),
      on: () => () => {},
    },
  };
}
