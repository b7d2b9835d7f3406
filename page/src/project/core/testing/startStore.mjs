/*
 * Runs the project store in a child process on a temporary folder and turns its messages into
 * promises. Each call gets a number, and the reply with that number settles it, so answers may
 * come in any order.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const PROGRAM = join(import.meta.dirname, "storeProcess.mjs");
const STORE_MODULE = new URL("../../../../../src/main/localProject/index.ts", import.meta.url);

export async function startStore() {
  const folder = mkdtempSync(join(tmpdir(), "corvane-page-"));
  const store = fork(PROGRAM, [STORE_MODULE.href, folder], { execArgv: [], serialization: "advanced" });
  // The child's first message, with id 0, only says that it is ready. It is consumed here, before
  // the listener below would look for a call of that number.
  await once(store, "message");

  const waiting = new Map();
  store.on("message", ({ id, reply, error }) => {
    const { resolve, reject } = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) resolve(reply);
    else reject(new Error(error));
  });
  let asked = 0;
  return {
    invoke: (channel, args) =>
      new Promise((resolve, reject) => {
        asked += 1;
        waiting.set(asked, { resolve, reject });
        store.send({ id: asked, channel, args });
      }),
    async stop() {
      store.kill();
      await once(store, "exit");
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
