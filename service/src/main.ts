// The hosted service in small, as a program of its own. It says where it listens, and ends with whoever started it.
import { addressAt, readHeldPort } from "./http/heldPort.ts";
import { readServiceSettings, type ServiceSettings } from "./serviceSettings.ts";
import { type RunningService, startService } from "./startService.ts";
import { DataInUseError } from "./store/openDatabase.ts";

try {
  const settings = readServiceSettings(process.env);
  const service = await startService(settings).catch((error) => findRunning(settings, error));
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

/** Somebody has started the service by hand before the studio does: then that one serves both. */
function findRunning({ dataFolder, host }: ServiceSettings, error: unknown): RunningService {
  const port = readHeldPort(dataFolder);
  if (!(error instanceof DataInUseError) || !port) throw error;
  return { url: addressAt(host, port), close: async () => {} };
}
