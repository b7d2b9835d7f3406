import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://media.localhost/";

export interface MediaPage {
  readonly page: Page;
  /** What the page has asked of the main process, but for the project itself. */
  readonly calls: string[];
  /** Files lie here, and the file browser has the folder as its root. */
  readonly folder: string;
  /** The user picks them in the next dialog. */
  pick(...names: string[]): Promise<unknown>;
  /** Calls on this channel wait until the answer is called. */
  hold(channel: string): () => void;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real store and real files. */
export async function openMediaPage(): Promise<MediaPage> {
  const [built, userData, folder] = ["page", "data", "files"].map((name) =>
    mkdtempSync(join(tmpdir(), `media-${name}-`)),
  ) as [string, string, string];
  await build({
    root: join(import.meta.dirname, "mediaPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const studio = await startStudio(userData, folder);
  const calls: string[] = [];
  const held = new Map<string, Promise<void>>();
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(10_000);
  await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) => {
    if (!channel.startsWith("localproject/")) calls.push(channel);
    await held.get(channel);
    const reply = await studio.invoke(channel, args);
    // The road to this browser knows only JSON.
    return JSON.parse(JSON.stringify(reply ?? null, (_, value) => (value instanceof Uint8Array ? [...value] : value)));
  });
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(ORIGIN);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    calls,
    folder,
    pick: (...names) => studio.invoke("pick", names),
    hold(channel) {
      const { promise, resolve } = Promise.withResolvers<void>();
      held.set(channel, promise);
      return () => {
        held.delete(channel);
        resolve();
      };
    },
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}

interface StudioReply {
  readonly id: number;
  readonly reply?: unknown;
  readonly error?: string;
}

async function startStudio(userData: string, folder: string) {
  const sources = `${pathToFileURL(join(ROOT, "src", "main")).href}/`;
  const studio = fork(join(import.meta.dirname, "studioProcess.mjs"), [sources, userData, folder], {
    cwd: ROOT,
    execArgv: [],
    env: { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" },
    serialization: "advanced",
  });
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
    invoke(channel: string, args: readonly unknown[]): Promise<unknown> {
      asked += 1;
      const answer = Promise.withResolvers<unknown>();
      waiting.set(asked, answer);
      studio.send({ id: asked, channel, args });
      return answer.promise;
    },
    async stop() {
      studio.kill();
      await once(studio, "exit");
    },
  };
}
