import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "service-main-test-"));
const running: ChildProcess[] = [];
afterEach(() => {
  for (const child of running) child.kill("SIGKILL");
  rmSync(folder, { recursive: true, force: true });
});

async function start() {
  const { PORT: _, ...inherited } = process.env;
  const child = spawn(process.execPath, [join(import.meta.dirname, "main.ts")], {
    env: { ...inherited, RAVO_SERVICE_DATA: folder },
    stdio: ["pipe", "pipe", "ignore"],
  });
  running.push(child);
  const [line] = await once(child.stdout, "data");
  const { listening } = JSON.parse(String(line)) as { listening: string };
  return { listening, end: () => child.stdin.end(), ended: once(child, "exit") };
}

const answers = async (url: string) => (await fetch(`${url}/docs`)).ok;

it("takes the place of one that is just ending, and leaves the work to one that goes on", async () => {
  const first = await start();
  // Somebody who is still sending holds up its end.
  const slow = connect(Number(new URL(first.listening).port), "127.0.0.1").on("error", () => {});
  await new Promise((resolve) => slow.write("GET /docs HTTP/1.1\r\n", resolve));
  await answers(first.listening);
  first.end();
  const second = await start();
  await first.ended;
  expect(await answers(second.listening)).toBe(true);

  const third = await start();
  expect(third.listening).toBe(second.listening);
  second.end();
  // Whoever started it hears that it is time for another.
  expect((await third.ended)[0]).toBe(1);
}, 30_000);
