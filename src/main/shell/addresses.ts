import type { StudioAddresses } from "@corvane/bridge";
import { parseCrashReportEndpoint } from "../diagnostics/crashReportDelivery.ts";

/**
 * Where the studio finds what isn't on this computer's disk. Everything is at the hosted service unless it has a variable
 * of its own. A build for users knows its addresses by itself, and no variable may lead its sign-in elsewhere.
 */
export function studioAddresses(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
  localService: string | null,
): StudioAddresses {
  const given = (name: string) => (isPackaged ? "" : environment[name]?.trim().replace(/\/+$/, "")) || "";
  const service = namedService(environment, isPackaged) || localService || "";
  const crashReportDsn = environment.RAVO_CRASH_REPORT_DSN?.trim() ?? "";
  return {
    serviceBaseUrl: service,
    backendUrl: given("RAVO_BACKEND_URL") || service,
    // The page introduces itself with some key everywhere; the service in this repository asks for none.
    backendAnonKey: given("RAVO_BACKEND_ANON_KEY") || (service && "studio"),
    desktopSignInSiteUrl: given("RAVO_SIGN_IN_SITE_URL") || service,
    siteUrl: given("RAVO_SITE_URL") || service,
    instrumentsRemoteBase: `${given("RAVO_INSTRUMENTS_URL") || (service && `${service}/instruments`)}/`.replace(
      /^\/$/,
      "",
    ),
    crashReportDsn: parseCrashReportEndpoint(crashReportDsn) ? crashReportDsn : "",
  };
}

/** Empty when nobody has named one. */
function namedService(environment: NodeJS.ProcessEnv, isPackaged: boolean): string {
  const named = environment.AGENT_API_BASE_URL?.trim() || environment.RAVO_API_BASE_URL?.trim() || "";
  return isPackaged ? "" : named.replace(/\/+$/, "");
}

/**
 * What the page may load and whom it may speak to: its own files, and the addresses above. A build for users, whose
 * addresses only its page knows, may speak to any secure one.
 */
export function pagePolicy(addresses: StudioAddresses): string {
  const { backendAnonKey: _, crashReportDsn, ...places } = addresses;
  const origins = [...new Set(Object.values(places).flatMap((place) => URL.parse(place)?.origin ?? []))];
  const services = origins.length > 0 ? origins : ["https:"];
  const sockets = services.map((origin) => origin.replace(/^http/, "ws"));
  const reports = URL.parse(crashReportDsn)?.origin ?? [];
  return [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${services.join(" ")}`,
    `media-src 'self' blob: ${services.join(" ")}`,
    `connect-src 'self' blob: data: ${[...services, ...sockets].concat(reports).join(" ")}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}
