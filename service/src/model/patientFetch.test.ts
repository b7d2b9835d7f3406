/*
 * Shortens the time that Node's own `fetch` waits to 100 ms, then has `patientFetch` ask a server
 * that is silent for 2.5 seconds. One answer must arrive whole, the other must fail with an
 * AbortError once it is given up.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { patientFetch } from "./patientFetch.ts";

/** Where Node keeps what its own `fetch` waits with. */
const WAITING = [1, 2].map((version) => Symbol.for(`undici.globalDispatcher.${version}`));

test("waits for a slow answer for longer than Node does, until it is given up", async () => {
  const server = createServer(async (request, response) => {
    await pause(2500);
    response.write(await request.setEncoding("utf8").reduce((all, piece) => all + piece, ""));
    // Other paths leave the answer open, so that the abort has a body to break off.
    if (request.url === "/whole") response.end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Makes Node set up the dispatchers that the loop reads and replaces.
  await fetch("data:,");
  for (const key of WAITING) {
    const kept = Reflect.get(globalThis, key);
    Reflect.set(globalThis, key, new kept.constructor({ headersTimeout: 100, bodyTimeout: 100 }));
    onTestFinished(() => void Reflect.set(globalThis, key, kept));
  }
  onTestFinished(() => server.closeAllConnections());

  // Five characters but six bytes in UTF-8: a content length counted in characters would be wrong.
  const ask = { method: "POST", body: "Höher" };
  const stop = new AbortController();
  const [whole, given] = await Promise.all([
    patientFetch(`${address}/whole`, ask),
    patientFetch(address, { ...ask, signal: stop.signal }),
  ]);
  expect(await whole.text()).toBe("Höher");
  stop.abort();
  await expect(given.text()).rejects.toThrow(expect.objectContaining({ name: "AbortError" }));
});
