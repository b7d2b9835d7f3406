// The hosted service in small, as a program of its own. It says where it listens, and ends with whoever started it.
import { setTimeout } from "node:timers/promises";
import { addressAt, readHeldPort } from "./http/heldPort.ts";
import { readServiceSettings, type ServiceSettings } from "./serviceSettings.ts";
import { type RunningService, startService } from "./startService.ts";
import { DataInUseError } from "./store/openDatabase.ts";

/** A service that ends first lets its last answers go out. */
const ENDING_MS = 6000;
const LOOK_EVERY_MS = 2000;
const ANSWER_MS = 5000;

try {
  const settings = readServiceSettings(process.env);
  const service = await startOrFind(settings);
  console.log(JSON.stringify({ listening: service.url }));
  let isEnding = false;
  const end = async () => {
    if (isEnding) return;
    isEnding = true;
    await service.close();
    process.exit(0);
  };
  process.on("SIGTERM", end);
  process.on("SIGINT", end);
  // In a terminal nobody closes it.
  if (!process.stdin.isTTY) process.stdin.on("end", end).resume();
} catch (error) {
  console.error(`The service can't start: ${(error as Error).message}`);
  process.exit(1);
}

/**
 * Somebody has started the service by hand before the studio does: then that one serves both. One that doesn't answer is
 * just ending, and its data are free in a moment.
 */
async function startOrFind(settings: ServiceSettings): Promise<RunningService> {
  for (const giveUpAt = Date.now() + ENDING_MS; ; ) {
    try {
      return await startService(settings);
    } catch (error) {
      if (!(error instanceof DataInUseError)) throw error;
      const port = readHeldPort(settings.dataFolder);
      const url = port && addressAt(settings.host, port);
      if (url && (await answers(url))) {
        void endWith(url);
        return { url, close: async () => {} };
      }
      if (Date.now() > giveUpAt) throw error;
      await setTimeout(100);
    }
  }
}

/** The studio then starts the next, which takes the other one's place. */
async function endWith(url: string): Promise<void> {
  while (await answers(url)) await setTimeout(LOOK_EVERY_MS);
  console.error("The service that this one had left the work to has ended.");
  process.exit(1);
}

async function answers(url: string): Promise<boolean> {
  try {
    return (await fetch(`${url}/docs`, { signal: AbortSignal.timeout(ANSWER_MS) })).ok;
  } catch {
    return false;
  }
}
