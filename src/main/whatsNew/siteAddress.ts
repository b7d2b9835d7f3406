import type { DesktopApp } from "@corvane/desktop";

/** Where the documents about new versions are; empty where no web site is set. */
export function resolveWhatsNewBaseUrl(siteUrl: string, developmentUrl: string | undefined): string {
  return (developmentUrl ?? siteUrl).replace(/\/+$/, "");
}

/** Lets the documents of a version be tried before they are published. */
export function developmentBaseUrlOverride(
  { isPackaged }: Pick<DesktopApp, "isPackaged">,
  environment: NodeJS.ProcessEnv = process.env,
): string | undefined {
  return (!isPackaged && environment.RAVO_DEV_WHATS_NEW_BASE_URL?.trim()) || undefined;
}

/** The whole address of a link in a document, or null when it is none that a browser should open. */
export function resolveSiteUrl(baseUrl: string, value: string): string | null {
  const url = URL.parse(value, `${baseUrl}/`);
  return url && ["https:", "http:"].includes(url.protocol) ? url.href : null;
}
