import { connect } from "node:net";
import { posix } from "node:path";
import {
  type DevelopmentDiagnosticConfig,
  DRIVER_PRODUCER_HANDOFF_ENV,
  validDevelopmentDiagnosticConfig,
} from "./developmentDiagnostics.ts";

export const MAX_HANDOFF_BYTES = 4096;

/** What a socket's address can hold on macOS, with a little to spare. */
const MAX_SOCKET_PATH_BYTES = 100;
const HANDOFF_TIMEOUT_MS = 5000;

export function resolveDriverProducerHandoffSocket(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): string | null {
  const path = environment[DRIVER_PRODUCER_HANDOFF_ENV];
  if (isPackaged || (platform !== "darwin" && platform !== "linux") || typeof path !== "string") return null;
  return posix.isAbsolute(path) && Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES ? path : null;
}

/** Null when there is none or it makes no sense; fails when the driver can't be heard out. */
export async function consumeDriverProducerHandoff(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  timeoutMs = HANDOFF_TIMEOUT_MS,
): Promise<DevelopmentDiagnosticConfig | null> {
  const path = resolveDriverProducerHandoffSocket(isPackaged, environment, platform);
  // Processes started later must not inherit it.
  delete environment[DRIVER_PRODUCER_HANDOFF_ENV];
  return path === null ? null : readHandoff(await readSocket(path, timeoutMs));
}

function readSocket(path: string, timeoutMs: number): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let bytes = 0;
    const socket = connect(path);
    const timer = setTimeout(() => socket.destroy(new Error("Driver producer handoff timed out")), timeoutMs);
    socket.on("data", (chunk) => {
      chunks.push(chunk);
      bytes += chunk.length;
      if (bytes > MAX_HANDOFF_BYTES) socket.destroy(new Error("Driver producer handoff was oversized"));
    });
    socket.on("end", () => resolve(Buffer.concat(chunks).toString()));
    socket.on("error", reject);
    socket.on("close", () => clearTimeout(timer));
  });
}

function readHandoff(text: string): DevelopmentDiagnosticConfig | null {
  const message = parseJson(text);
  if (typeof message !== "object" || message === null || Array.isArray(message)) return null;
  const { schemaVersion, ...config } = message as Record<string, unknown>;
  return schemaVersion === 1 ? validDevelopmentDiagnosticConfig(config) : null;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
