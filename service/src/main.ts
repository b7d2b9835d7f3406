// The hosted service in small, as a program of its own. It says where it listens, and ends with whoever started it.
import { randomUUID } from "node:crypto";
import { fstatSync } from "node:fs";
import { setImmediate, setTimeout } from "node:timers/promises";
import { proofOfOwner, readOwnerKey } from "./accounts/ownerKey.ts";
import { isSameSecret } from "./accounts/secrets.ts";
import { addressAt, readHeldPort } from "./http/heldPort.ts";
import { readServiceSettings, type ServiceSettings } from "./serviceSettings.ts";
import { type RunningService, startService } from "./startService.ts";
import { DataInUseError, isDataDamage } from "./store/openDatabase.ts";

/** A service that ends first lets its last answers go out, which takes a while on a busy machine. */
const ENDING_MS = 30_000;
const LOOK_EVERY_MS = 2000;
const ANSWER_MS = 5000;
/** The exit code by which the studio knows that the data can't be read. */
const DATA_DAMAGED = 2;

let service: RunningService | undefined;
let isEnding = false;
async function end(): Promise<void> {
  if (isEnding) return;
  isEnding = true;
  await service?.close();
  process.exit(0);
}

try {
  // In a terminal nobody closes it, and in the background there is nobody who could.
  const isOnItsOwn = process.stdin.isTTY || fstatSync(0).isCharacterDevice();
  if (!isOnItsOwn) process.stdin.on("end", end).resume();
  // A studio that has ended already must not leave a service to the next one that answers for a moment and then goes.
  await setImmediate();
  const settings = readServiceSettings(process.env);
  service = await startOrFind(settings);
  process.on("SIGTERM", end);
  process.on("SIGINT", end);
  console.log(JSON.stringify({ listening: service.url }));
} catch (error) {
  const { message } = error as Error;
  console.error(`The service can't start: ${message}`);
  if (isDataDamage(error)) process.exit(DATA_DAMAGED);
  // The studio tells its user.
  process.stdout.write(`${JSON.stringify({ failed: message })}\n`, () => process.exit(1));
}

/**
 * Somebody has started the service by hand before the studio does: then that one serves both. One that doesn't answer is
 * just ending, and its data are free in a moment. Its port may be another service's by then.
 */
async function startOrFind(settings: ServiceSettings): Promise<RunningService> {
  for (const giveUpAt = Date.now() + ENDING_MS; ; ) {
    try {
      return await startService(settings);
    } catch (error) {
      if (!(error instanceof DataInUseError)) throw error;
      const port = readHeldPort(settings.dataFolder);
      const url = port && addressAt(settings.host, port);
      if (url && (await serves(url, settings.dataFolder))) {
        void endWith(url, settings.dataFolder);
        return { url, close: async () => {} };
      }
      if (Date.now() > giveUpAt) throw error;
      await setTimeout(100);
    }
  }
}

/** The studio then starts the next, which takes the other one's place. */
async function endWith(url: string, dataFolder: string): Promise<void> {
  while (await serves(url, dataFolder)) await setTimeout(LOOK_EVERY_MS);
  console.error("The service that this one had left the work to has ended.");
  process.exit(1);
}

async function serves(url: string, dataFolder: string): Promise<boolean> {
  const question = randomUUID();
  try {
    const answer = await fetch(`${url}/local/proof/${question}`, { signal: AbortSignal.timeout(ANSWER_MS) });
    const { proof } = (await answer.json()) as { proof?: unknown };
    return typeof proof === "string" && isSameSecret(proof, proofOfOwner(readOwnerKey(dataFolder), question));
  } catch {
    return false;
  }
}
