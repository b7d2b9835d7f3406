import { readFileSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { isLoopback } from "./callers.ts";

const DEFAULT_PORT = 8787;

const portFileIn = (dataFolder: string): string => join(dataFolder, "port");

/** Where this computer reaches the service: always under the same name, if it can. */
export const addressAt = (host: string, port: number): string =>
  `http://${isLoopback(host) || ["0.0.0.0", "::"].includes(host) ? "127.0.0.1" : host}:${port}`;

/** The port of the service that works, or worked last, in the folder. */
export function readHeldPort(dataFolder: string): number | undefined {
  try {
    return Number(readFileSync(portFileIn(dataFolder), "utf8")) || undefined;
  } catch {
    return undefined;
  }
}

/**
 * Listens on the wanted port, or on the one of last time. Studios find their stored samples by the service's address, so a
 * free port that was taken once is kept.
 */
export async function listenAsBefore(
  server: Server,
  dataFolder: string,
  host: string,
  wanted: number | undefined,
): Promise<number> {
  const ports = wanted === undefined ? [readHeldPort(dataFolder) ?? DEFAULT_PORT, 0] : [wanted];
  for (const port of ports) {
    try {
      const taken = await listenOn(server, host, port);
      // On a full disk it would be lost.
      if (readHeldPort(dataFolder) !== taken) writeFileSync(portFileIn(dataFolder), String(taken));
      return taken;
    } catch (error) {
      const { code, syscall } = error as NodeJS.ErrnoException;
      // Windows says so of ports that it has set aside.
      const isSetAside = wanted === undefined && code === "EACCES" && syscall === "listen";
      if (code !== "EADDRINUSE" && !isSetAside) throw error;
    }
  }
  throw new Error(
    wanted === undefined
      ? "There is no free port for the service. Start the computer again, or see what its security software forbids."
      : `Another program has port ${wanted}. End that one, or name another port in PORT.`,
  );
}

function listenOn(server: Server, host: string, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
