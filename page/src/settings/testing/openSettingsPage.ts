import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { UpdateEvent } from "@corvane/agent";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import {
  type ServiceProgram,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/serviceProgram.ts";
import { signInStudio } from "../../api/service/testing/studio.ts";

const FIND_BROWSER = join(import.meta.dirname, "..", "..", "..", "..", "desktop", "src", "findBrowser.mjs");
/** The studio's own: the service answers no other. */
const ORIGIN = "http://app.corvaneapp.localhost/";

/** Stands in for the main process, which then can be slow, or fail. */
export interface MachineStore {
  preferences: unknown;
  /** Before each answer; what it throws fails the call. */
  before: (call: "get" | "set") => Promise<void>;
}

export interface OpenSettingsOptions {
  readonly machine?: MachineStore;
  /** A new one, unless given. */
  readonly userId?: string;
  readonly hash?: string;
  readonly width?: number;
  readonly height?: number;
}

export interface SettingsHarness {
  /** The built page's folder, for the real studio. */
  readonly built: string;
  readonly service: ServiceProgram;
  open(options?: OpenSettingsOptions): Promise<Page>;
  /** What the service keeps of the user's settings. */
  readAccount(userId: string): Promise<unknown>;
  close(): Promise<void>;
}

/** Builds the settings' own page, and opens it in the machine's browser, signed in at a real service. */
export async function openSettingsHarness(): Promise<SettingsHarness> {
  const built = mkdtempSync(join(tmpdir(), "settings-page-"));
  const outDir = join(built, "renderer");
  await build({
    root: join(import.meta.dirname, "settingsPage"),
    configFile: false,
    base: "./",
    publicDir: join(import.meta.dirname, "..", "..", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir, emptyOutDir: true, minify: false, modulePreload: false, chunkSizeWarningLimit: 10_000 },
  });
  const service = await startServiceProgram();
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ["--no-sandbox", "--disable-features=LocalNetworkAccessChecks"],
  });
  return {
    built,
    service,
    async open({
      machine = { preferences: undefined, before: async () => {} },
      userId = randomUUID(),
      hash = "",
      width = 1440,
      height = 900,
    } = {}) {
      const page = await browser.newPage({ viewport: { width, height } });
      page.setDefaultTimeout(5000);
      const session = JSON.stringify(await service.askAsOwner("/local/session", { userId }));
      await page.exposeFunction("askMachine", async (call: "get" | "set", patch?: object) => {
        await machine.before(call);
        if (call === "set") machine.preferences = { ...(machine.preferences as object), ...patch };
        return machine.preferences;
      });
      await page.addInitScript(provideBridge, { url: service.url, session });
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(outDir, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(`${ORIGIN}${hash}`);
      return page;
    },
    async readAccount(userId) {
      const { api } = await signInStudio(service, userId);
      return (await api.getUserSettings()).settings;
    },
    async close() {
      await browser.close();
      await stopServiceProgram(service);
      rmSync(built, { recursive: true, force: true });
    },
  };
}

/** Runs in the page, before its own scripts. */
function provideBridge({ url, session }: { url: string; session: string }) {
  const page = globalThis as unknown as {
    askMachine(call: string, patch?: object): Promise<unknown>;
    updateListeners: Set<(event: UpdateEvent) => void>;
    corvaneDesktop: object;
  };
  page.updateListeners = new Set();
  page.corvaneDesktop = {
    addresses: { serviceBaseUrl: url, backendUrl: url, backendAnonKey: "studio", siteUrl: url },
    getAuthToken: async () => null,
    setAuthToken: async () => {},
    getRefreshToken: async () => session,
    setRefreshToken: async () => ({ success: true }),
    getAppVersion: async () => "1.4.0",
    userPreferences: {
      get: () => page.askMachine("get"),
      set: (patch: object) => page.askMachine("set", patch),
    },
    updates: {
      onEvent(listener: (event: UpdateEvent) => void) {
        page.updateListeners.add(listener);
        return () => page.updateListeners.delete(listener);
      },
      getState: async () => ({
        event: { status: "IDLE" },
        channel: "stable",
        releaseNotesUrl: "https://site.example/notes",
      }),
      checkForUpdates: async () => {},
      setChannel: async (channel: string) => ({ event: { status: "IDLE" }, channel }),
      restart: async () => {},
    },
  };
}
