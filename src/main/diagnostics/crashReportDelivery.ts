import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CrashReportEnvelope } from "@corvane/diagnostics";

interface CrashReportEndpoint {
  address: string;
  publicKey: string;
}

const MAX_KEPT_REPORTS = 30;
const SEND_TIMEOUT_MS = 10_000;
/** By then a second launch has handed over to the first and gone, so no report is sent by both. */
const RESEND_DELAY_MS = 5000;

/**
 * An endpoint is written as one address: the project's public key, the host, the project's number. Only a service on
 * this machine may do without encryption.
 */
export function parseCrashReportEndpoint(text: string): CrashReportEndpoint | null {
  const url = URL.parse(text);
  if (!url || !/^[0-9a-f]{32}$/i.test(url.username) || !/^\/\d+$/.test(url.pathname)) return null;
  if (url.protocol !== "https:" && !(url.protocol === "http:" && url.hostname === "127.0.0.1")) return null;
  return { address: `${url.origin}${url.pathname}`, publicKey: url.username };
}

/**
 * Answers how to send an envelope. A report is written to `folder` first and deleted once it has arrived: it is the
 * crash itself, or a machine without a network, that keeps it from being sent now. Logs are never written down.
 */
export function createCrashReportDelivery(
  endpoint: CrashReportEndpoint,
  folder: string,
): (envelope: CrashReportEnvelope) => Promise<void> {
  const leftOver = keptReports(folder);
  // What can't be sent now either waits for the next start.
  if (leftOver.length > 0) setTimeout(() => resend(leftOver).catch(() => {}), RESEND_DELAY_MS).unref();

  async function resend(paths: string[]): Promise<void> {
    for (const path of paths) {
      if (!(await post(endpoint, readFileSync(path, "utf8")))) return;
      rmSync(path, { force: true });
    }
  }

  return async (envelope) => {
    const body = JSON.stringify(envelope);
    const path = envelope.log ? null : keepReport(folder, body);
    if ((await post(endpoint, body)) && path) rmSync(path, { force: true });
  };
}

/** Whether there is no use in sending it again: it has arrived, or the service doesn't want it. */
async function post({ address, publicKey }: CrashReportEndpoint, body: string): Promise<boolean> {
  try {
    const response = await fetch(address, {
      method: "POST",
      headers: { authorization: `Bearer ${publicKey}`, "content-type": "application/json" },
      body,
      signal: AbortSignal.timeout(SEND_TIMEOUT_MS),
    });
    await response.body?.cancel();
    return response.status !== 429 && response.status < 500;
  } catch {
    return false;
  }
}

function keepReport(folder: string, body: string): string | null {
  try {
    mkdirSync(folder, { recursive: true });
    for (const path of keptReports(folder).slice(0, 1 - MAX_KEPT_REPORTS)) rmSync(path, { force: true });
    const path = join(folder, `${Date.now()}-${randomUUID()}.json`);
    writeFileSync(path, body);
    return path;
  } catch {
    return null;
  }
}

/** Oldest first. */
function keptReports(folder: string): string[] {
  try {
    return readdirSync(folder)
      .sort()
      .map((name) => join(folder, name));
  } catch {
    return [];
  }
}
