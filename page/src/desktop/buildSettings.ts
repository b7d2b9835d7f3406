/// <reference types="vite/types/importMeta.d.ts" />

import { desktopBridge } from "./desktopBridge.ts";

/**
 * What was settled when the page was built: read from the environment and from ".env" files beside the page's
 * "index.html". Nothing here is secret, since every copy of the page carries it. An empty text is not set.
 */
const builtSettings = {
  basePath: import.meta.env?.BASE_URL ?? "./",
  isDevelopment: import.meta.env?.DEV ?? false,
  mode: import.meta.env?.MODE ?? "production",
  isProduction: import.meta.env?.PROD ?? false,
  isServerRendered: import.meta.env?.SSR ?? false,

  /** The hosted service: its requests, its chat and its live connection. */
  serviceBaseUrl: text(import.meta.env?.RAVO_API_BASE_URL),
  /** Where a sign-in is confirmed in the user's browser. */
  desktopSignInSiteUrl: text(import.meta.env?.RAVO_SIGN_IN_SITE_URL),
  /** Ends in "/instruments/". */
  instrumentsRemoteBase: text(import.meta.env?.RAVO_INSTRUMENTS_URL),
  /** Where the page tells of its errors, with the public key that it shows there. */
  crashReportDsn: text(import.meta.env?.RAVO_CRASH_REPORT_DSN),
  /** Who publishes this build. */
  publisher: text(import.meta.env?.RAVO_PUBLISHER),
  /** The makers' web site. */
  siteUrl: text(import.meta.env?.RAVO_SITE_URL),
  /** Where sessions are begun and renewed, and the public key with which the studio introduces itself there. */
  backendUrl: text(import.meta.env?.RAVO_BACKEND_URL),
  backendAnonKey: text(import.meta.env?.RAVO_BACKEND_ANON_KEY),

  /** "debug", "info", "warn" or "error". */
  logLevel: text(import.meta.env?.RAVO_LOG_LEVEL) || text(import.meta.env?.LOG_LEVEL),
  /** "on" asks each instrument sample's address before it is used. */
  sampleUrlVerification: text(import.meta.env?.RAVO_VERIFY_SAMPLE_URLS),
  /** "legacy" or "sf2-fluid-compat". */
  samplerGainModel: text(import.meta.env?.RAVO_SAMPLER_GAIN_MODEL),
};

/** The studio knows the addresses of this start: one built page serves any of them. */
const addresses = Object.entries(desktopBridge()?.addresses ?? {}).filter(([, address]) => address);

export const pageBuildSettings = Object.freeze({ ...builtSettings, ...Object.fromEntries(addresses) });

/** What is given to such a service stays on this computer. */
export function isServiceHere(serviceBaseUrl: string = pageBuildSettings.serviceBaseUrl): boolean {
  return /^(localhost|127\.[\d.]+|\[::1\])$/.test(URL.parse(serviceBaseUrl)?.hostname ?? "");
}

function text(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
