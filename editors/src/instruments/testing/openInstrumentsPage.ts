import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { startStudio, toJson } from "../../media/testing/startStudio.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://instruments.localhost/";

export interface InstrumentsPage {
  readonly page: Page;
  /** For files that a test drops. */
  readonly folder: string;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real main process. */
export async function openInstrumentsPage(theme = "studio"): Promise<InstrumentsPage> {
  const [built, userData, folder] = ["page", "data", "files"].map((name) =>
    mkdtempSync(join(tmpdir(), `instruments-${name}-`)),
  ) as [string, string, string];
  await build({
    root: join(import.meta.dirname, "instrumentsPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const studio = await startStudio(userData, folder);
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(15_000);
  await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) =>
    toJson(await studio.invoke(channel, args)),
  );
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === "/instruments/manifest.json") return route.fulfill({ json: MANIFEST });
    if (pathname.startsWith("/instruments/")) return route.fulfill({ body: SAMPLE, contentType: "audio/wav" });
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(`${ORIGIN}#${theme}`);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    folder,
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}

/** A tone that fades, in one channel at 48 kHz. */
export function fadingTone(seconds: number): Buffer {
  const frames = seconds * 48_000;
  const file = Buffer.alloc(44 + frames * 2);
  file.write("RIFF", 0);
  file.writeUInt32LE(36 + frames * 2, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(48_000, 24);
  file.writeUInt32LE(96_000, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(frames * 2, 40);
  for (let frame = 0; frame < frames; frame++) {
    const level = Math.sin((frame / 48_000) * 220 * 2 * Math.PI) * (1 - frame / frames);
    file.writeInt16LE(Math.round(level * 30_000), 44 + frame * 2);
  }
  return file;
}
const SAMPLE = fadingTone(0.5);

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
    instrument("ElectronicDrumsKit", "Electronic Kit", "percussion"),
  ],
};
