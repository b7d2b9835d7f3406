import type { Preventable } from "@corvane/desktop";
import { isDesktopRendererOrigin } from "./pageOrigin.ts";

/** What the operating system may be asked to open; with any other scheme a page could start programs. */
export const EXTERNAL_URL_PROTOCOLS = ["http:", "https:", "mailto:"];

type OpenUrl = (url: string) => Promise<void>;

/** Answers whether the address was handed to the operating system. */
export function openAllowedExternalUrl(address: string, open: OpenUrl): boolean {
  const url = URL.parse(address);
  if (!url || !EXTERNAL_URL_PROTOCOLS.includes(url.protocol)) {
    console.warn("[ravo-desktop] Blocked external URL with a disallowed scheme");
    return false;
  }
  open(url.href).catch((error) => console.warn("[ravo-desktop] Failed to open external URL:", error));
  return true;
}

/** The window shows nothing but the studio; other addresses open where the user reads other pages. */
export function keepRendererOnAppOrigin(event: Preventable, target: string, open: OpenUrl): void {
  if (isDesktopRendererOrigin(target)) return;
  event.preventDefault();
  openAllowedExternalUrl(target, open);
}
