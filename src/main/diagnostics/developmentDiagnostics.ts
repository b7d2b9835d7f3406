import { safeParseDiagnosticIdentifier } from "@corvane/diagnostics";

/** Names the socket on which an automation driver offers the address of its ingest service, once. */
export const DRIVER_PRODUCER_HANDOFF_ENV = "RAVO_DRIVER_PRODUCER_HANDOFF_SOCKET";

/** A service of the development tools on this machine that wants to see every diagnostic event of the page. */
export interface DevelopmentDiagnosticConfig {
  readonly sessionId: string;
  readonly endpoint: string;
  readonly ingestToken: string;
}

/** Development tools must have no hold on a build that users run, so nothing may find their settings there. */
export function disablePackagedDiagnosticEnvironment(isPackaged: boolean, environment: NodeJS.ProcessEnv): void {
  if (!isPackaged) return;
  delete environment.RAVO_DEV_SESSION_ID;
  delete environment.RAVO_DIAGNOSTICS_INGEST_ENDPOINT;
  delete environment.RAVO_DIAGNOSTICS_INGEST_TOKEN;
  delete environment[DRIVER_PRODUCER_HANDOFF_ENV];
  delete environment.RAVO_DRIVER_DIAGNOSTICS_BRIDGE;
}

export function resolveDevelopmentDiagnosticConfig(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): DevelopmentDiagnosticConfig | null {
  if (isPackaged) return null;
  return validDevelopmentDiagnosticConfig({
    sessionId: environment.RAVO_DEV_SESSION_ID,
    endpoint: environment.RAVO_DIAGNOSTICS_INGEST_ENDPOINT,
    ingestToken: environment.RAVO_DIAGNOSTICS_INGEST_TOKEN,
  });
}

export function validDevelopmentDiagnosticConfig(given: {
  sessionId?: unknown;
  endpoint?: unknown;
  ingestToken?: unknown;
}): DevelopmentDiagnosticConfig | null {
  const { endpoint, ingestToken } = given;
  const sessionId = safeParseDiagnosticIdentifier(given.sessionId);
  if (!sessionId || !ingestToken || typeof ingestToken !== "string" || !isIngestAddress(endpoint)) return null;
  return { sessionId, endpoint, ingestToken };
}

/** Nothing but this machine's own loopback address: what is sent there must not leave the machine. */
function isIngestAddress(text: unknown): text is string {
  const address = typeof text === "string" && URL.parse(text)?.href;
  return !!address && /^http:\/\/127\.0\.0\.1(?::\d+)?\/v1\/events$/.test(address);
}
