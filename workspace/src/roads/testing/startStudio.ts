import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { type Browser, chromium, type Frame, type Page } from "playwright-core";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");

/** The first studio of all builds the page before it starts, beside everything else that the machine does. */
const PATIENCE_MS = 180_000;

export interface StartedStudio {
  /** For the mouse and the keyboard. */
  readonly page: Page;
  /** What the window shows. */
  readonly studio: Frame;
  /** Errors that the page has met since it began. */
  readonly errors: readonly string[];
  /** Where all that the user has made lies; a later start may be given it. */
  readonly data: string;
  readonly process: ChildProcess;
  output(): string;
  /** As a user does who quits. */
  quit(): Promise<void>;
}

interface StudioOptions {
  readonly data?: string;
  readonly width?: number;
  readonly height?: number;
  readonly environment?: NodeJS.ProcessEnv;
}

const folders: string[] = [];
const processes: ChildProcess[] = [];
const browsers: Browser[] = [];

/** The studio as `npm start` runs it, by a link, in a browser that is driven by mouse and keyboard. */
export async function startStudio(options: StudioOptions = {}): Promise<StartedStudio> {
  const { data = newFolder(), width = 1440, height = 900, environment = {} } = options;
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DBUS_SESSION_BUS_ADDRESS: ___, ...inherited } = process.env;
  const program = spawn(process.execPath, ["scripts/start.ts"], {
    cwd: ROOT,
    env: { ...inherited, HOME: data, XDG_DATA_HOME: data, XDG_CONFIG_HOME: data, ...environment },
  });
  processes.push(program);
  let output = "";
  for (const stream of [program.stdout, program.stderr]) stream.on("data", (text) => (output += text));
  const link = await waitFor(() => {
    const found = output.match(/http:\/\/\S+\/open\?\S+/)?.[0];
    if (!found) throw new Error(`The studio has not given a link yet.\n${output}`);
    return found;
  });

  const { findBrowser } = await import(FIND_BROWSER);
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ["--no-sandbox", "--host-resolver-rules=MAP *.localhost 127.0.0.1"],
  });
  browsers.push(browser);
  const page = await browser.newPage({ viewport: { width, height } });
  // Eight studios may be starting side by side.
  page.setDefaultTimeout(PATIENCE_MS);
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(error.stack ?? error.message));
  await page.goto(link);
  const studio = await waitFor(async () => {
    const frame = page.frames().find((each) => each !== page.mainFrame() && each.url().startsWith("http"));
    if (!frame) throw new Error("The studio isn't shown yet.");
    // On a busy machine a first frame may be there that is only replaced by the studio's.
    await frame.getByRole("button").first().waitFor({ timeout: 10_000 });
    return frame;
  });
  return {
    page,
    studio,
    errors,
    data,
    process: program,
    output: () => output,
    async quit() {
      await browser.close();
      program.kill("SIGTERM");
      if (program.exitCode === null && program.signalCode === null) await once(program, "exit");
    },
  };
}

/** Not Vitest's own: the hour of work runs without it. */
async function waitFor<Result>(look: () => Result | Promise<Result>): Promise<Result> {
  for (const giveUpAt = Date.now() + PATIENCE_MS; ; await pause(50)) {
    try {
      return await look();
    } catch (error) {
      if (Date.now() > giveUpAt) throw error;
    }
  }
}

export function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "corvane-road-"));
  folders.push(folder);
  return folder;
}

/** For the end of a test, however it ended. */
export async function endStudios(): Promise<void> {
  await Promise.all(browsers.splice(0).map((browser) => browser.close().catch(() => {})));
  for (const program of processes.splice(0)) {
    if (program.exitCode !== null || program.signalCode !== null) continue;
    program.kill("SIGKILL");
    await once(program, "exit");
  }
  // A killed studio's service and browser still write down what they hold.
  for (const folder of folders.splice(0)) await waitFor(() => rmSync(folder, { recursive: true, force: true }));
}
