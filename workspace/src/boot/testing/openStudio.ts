import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { build } from "vite";
import { expect, vi } from "vitest";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const STUDIO = join(ROOT, "src", "main", "shell", "testing", "drivenStudio.ts");

export interface DrivenStudio {
  /** Evaluates it in the page. */
  inPage(expression: string): Promise<unknown>;
  /** Presses what has this accessible name or text. */
  press(name: string): Promise<void>;
  /** Waits until the page's text has all of these. */
  shows(...texts: string[]): Promise<void>;
  /** As a user does who closes it; answers whether the page has had its last word. */
  quit(): Promise<boolean>;
  kill(): void;
}

export async function buildStudioPage(folder: string): Promise<void> {
  await build({
    root: join(ROOT, "workspace"),
    configFile: join(ROOT, "workspace", "vite.config.ts"),
    logLevel: "warn",
    build: { outDir: join(folder, "renderer"), emptyOutDir: true },
  });
}

interface OpenStudioOptions {
  readonly built: string;
  readonly data: string;
  /** Where programs are found, among them the user's browser. */
  readonly path: string;
}

/** The real studio with its own service, as "npm start" runs it, shown to nobody. */
export function openStudio({ built, data, path }: OpenStudioOptions): DrivenStudio {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DBUS_SESSION_BUS_ADDRESS: ___, ...inherited } = process.env;
  const service = join(ROOT, "service", "src", "main.ts");
  const env = { ...inherited, PATH: path, RAVO_LOCAL_SERVICE: service };
  const child: ChildProcess = fork(STUDIO, ["headless browser", data, built], {
    env,
    execArgv: [],
    silent: true,
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (output += text));

  let asked = 0;
  async function inPage(expression: string): Promise<unknown> {
    asked += 1;
    const id = asked;
    child.send({ id, expression });
    for (;;) {
      const [answer] = await once(child, "message");
      if (answer.id !== id) continue;
      if (answer.error) throw new Error(`${answer.error}\n${output}`);
      return answer.value;
    }
  }
  // On a busy machine a whole studio takes its time to start.
  const eventually = <Answer>(look: () => Promise<Answer>) => vi.waitFor(look, { timeout: 100_000 });
  return {
    inPage,
    async press(name) {
      const isNamed = `({ ariaLabel, innerText }) => (ariaLabel ?? innerText.trim()) === ${JSON.stringify(name)}`;
      const button = `[...document.querySelectorAll("button")].find(${isNamed})`;
      // At once: "Play" is called otherwise while the instruments get ready.
      const pressing = `(() => { const found = ${button}; found?.click(); return Boolean(found); })()`;
      await eventually(async () => expect(await inPage(pressing), name).toBe(true));
    },
    shows: (...texts) =>
      eventually(async () => {
        const shown = await inPage("document.body.innerText");
        for (const text of texts) expect(shown).toContain(text);
      }),
    async quit() {
      let hasFlushed = false;
      child.on("message", (message: { hasFlushed?: boolean }) => (hasFlushed ||= message.hasFlushed === true));
      const disconnected = once(child, "disconnect");
      child.kill("SIGTERM");
      const [code] = await once(child, "exit");
      expect(code, output).toBe(0);
      // What it has said is heard to its end.
      await disconnected;
      return hasFlushed;
    },
    kill: () => void child.kill("SIGKILL"),
  };
}
