import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
const mainProcess = (module: string) => import(pathToFileURL(join(ROOT, "src", "main", module, "index.ts")).href);
/** Secure, or the page could make no ids. */
const ORIGIN = "http://instruments.localhost/";

export interface InstrumentsPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real project store and preset library. */
export async function openInstrumentsPage(theme = "studio"): Promise<InstrumentsPage> {
  const built = mkdtempSync(join(tmpdir(), "instruments-"));
  await build({
    root: join(import.meta.dirname, "instrumentsPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const store = await startStore();
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(5000);
  await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => store.invoke(channel, args));
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === "/instruments/manifest.json") return route.fulfill({ json: MANIFEST });
    if (pathname.startsWith("/instruments/")) return route.fulfill({ body: "RIFF", contentType: "audio/wav" });
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(`${ORIGIN}#${theme}`);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    async close() {
      await browser.close();
      store.stop();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

type Handler = (request: unknown, ...args: unknown[]) => unknown;

/** What the main process answers the page, without the desktop around it. */
async function startStore() {
  const folder = mkdtempSync(join(tmpdir(), "instruments-store-"));
  const projects = await mainProcess("localProject");
  const presets = await mainProcess("userPresets");
  projects.setUserDataDirectory(folder);
  const serveProjects = projects.serveLocalProject(projects.getLocalProjectRepository, () => {}, { deepChecks: true });
  const handlers = new Map<string, Handler>();
  presets.registerUserPresetIpc({
    desktop: { requests: { handle: (name: string, handler: Handler) => void handlers.set(name, handler) } },
    getMainWindow: () => null,
    assertTrustedSender: () => {},
  });
  return {
    invoke: (channel: string, args: readonly unknown[]) =>
      handlers.has(channel) ? handlers.get(channel)!({}, ...args) : serveProjects(channel, args),
    stop() {
      presets.closeUserPresetRepository();
      projects.closeLocalProjectRepository();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

const instrument = (id: string, displayName: string, category?: string) => ({
  id,
  displayName,
  category,
  samples: [{ path: `${id}/C4.wav`, noteName: "C4", midiNote: 60 }],
});

const MANIFEST = {
  version: 1,
  instruments: [
    instrument("GrandPiano", "Grand Piano", "piano"),
    instrument("UprightPiano", "Upright Piano", "piano"),
    instrument("FeltPiano", "Felt Piano", "piano"),
    instrument("HonkyTonk", "Honky-tonk Piano", "piano"),
    instrument("Harpsichord", "Harpsichord", "piano"),
    instrument("ChurchOrgan", "Church Organ", "organ"),
    instrument("Kora", "Kora", "harps"),
    instrument("RockKit", "Rock Kit", "percussion"),
  ],
};
