import { pageBuildSettings } from "@corvane/page/desktop";

const site = pageBuildSettings.siteUrl.replace(/\/+$/, "");
const supportAddress: unknown = import.meta.env?.RAVO_SUPPORT_ADDRESS;

export const SIGN_UP_URL = `${site}/signup`;

/** A build whose makers answer no mail leads to the manual. */
export const SUPPORT_URL = supportAddress ? `mailto:${supportAddress}` : `${site}/docs`;

/** Where a sign-in is confirmed, the preferred site first. */
export const LOGIN_SITES: readonly string[] = [pageBuildSettings.desktopSignInSiteUrl, pageBuildSettings.siteUrl];
