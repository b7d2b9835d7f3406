/*
 * Runs the service as a real child process and checks how it starts, gives way to another and
 * ends. `spawnService` starts a process and notes it in `running`, `start` also waits for the
 * address that it prints, and `answers` asks whether something serves there. The services of one
 * test share `folder`, so they compete for the same data. After each test what still runs is
 * killed before the folder is removed.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished } from "vitest";
import { openDatabase } from "./store/openDatabase.ts";

let folder: string;
const running: ChildProcess[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "service-main-test-"));
});
afterEach(async () => {
  for (const child of running.splice(0)) {
    // A process that has ended emits no second "exit", so waiting for it would hang. One that a
    // signal ended has no exit code, hence both checks.
    if (child.exitCode !== null || child.signalCode !== null) continue;
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  rmSync(folder, { recursive: true, force: true });
});

function spawnService(port?: number, input: "pipe" | "ignore" = "pipe"): ChildProcess {
  // A PORT in the environment of the test run would otherwise reach the services that are started
  // without one.
  const { PORT: _, ...inherited } = process.env;
  const child = spawn(process.execPath, [join(import.meta.dirname, "main.ts")], {
    env: { ...inherited, RAVO_SERVICE_DATA: folder, ...(port && { PORT: String(port) }) },
    stdio: [input, "pipe", port ? "pipe" : "ignore"],
  });
  running.push(child);
  return child;
}

async function start() {
  const child = spawnService();
  // Listened for from the beginning, since an exit that comes before a test awaits it would be
  // missed.
  const ended = once(child, "exit");
  const [line] = await once(child.stdout!, "data");
  const { listening } = JSON.parse(String(line)) as { listening: string };
  return { listening, end: () => child.stdin!.end(), ended };
}

const answers = async (url: string) => (await fetch(`${url}/docs`)).ok;

it("takes the place of one that is just ending, and leaves the work to one that goes on", async () => {
  const first = await start();
  // Somebody who is still sending holds up its end.
  const slow = connect(Number(new URL(first.listening).port), "127.0.0.1").on("error", () => {});
  // The empty line that ends the headers is never sent, so this request stays unfinished.
  await new Promise((resolve) => slow.write("GET /docs HTTP/1.1\r\n", resolve));
  await answers(first.listening);
  first.end();
  const second = await start();
  await first.ended;
  expect(await answers(second.listening)).toBe(true);

  // The second one answers with proof, so the third prints that address instead of its own and
  // stays to watch it.
  const third = await start();
  expect(third.listening).toBe(second.listening);
  second.end();
  // Whoever started it hears that it is time for another.
  expect((await third.ended)[0]).toBe(1);
});

it("doesn't begin any more for a studio that has ended", async () => {
  const child = spawnService();
  let said = "";
  child.stdout!.on("data", (text) => (said += text));
  child.stdin!.end();
  // Unlike "exit", "close" comes after the output has been read to its end, so `said` is complete.
  const [code] = await once(child, "close");
  expect([code, said]).toEqual([0, ""]);
});

it("goes on in the background, where nobody could end it with its input", async () => {
  const child = spawnService(undefined, "ignore");
  const [line] = await once(child.stdout!, "data");
  expect(await answers(JSON.parse(String(line)).listening)).toBe(true);
});

it("says how to go on when another program has the port that it was given", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  const child = spawnService(port);
  const [said] = await once(child.stderr!, "data");
  expect(String(said)).toContain(`Another program has port ${port}. End that one, or name another port in PORT.`);
});

it("waits for its data, and leaves nothing to another service that has its port meanwhile", async () => {
  const stranger = createServer((_, response) => response.end("{}")).listen(0, "127.0.0.1");
  onTestFinished(() => void stranger.close().closeAllConnections());
  await once(stranger, "listening");
  const { port } = stranger.address() as AddressInfo;
  writeFileSync(join(folder, "port"), String(port));
  const held = openDatabase(join(folder, "service.db"));
  const starting = start();
  // Only this request shows that the service has met the held data and tried the noted port. The
  // stranger's "{}" contains no proof, so the service keeps trying until the data are released.
  await once(stranger, "request");
  held.close();
  const { listening } = await starting;
  expect(new URL(listening).port).not.toBe(String(port));
  expect(await answers(listening)).toBe(true);
});
