// Whoever links to the release notes builds the same address: the main process and the page alike.

/** A notice is read in passing. */
export const MAX_WHATS_NEW_HIGHLIGHTS = 5;

/** Empty where no web site is set: then there are no release notes to link to. */
export const releaseNotesUrl = (siteUrl: string, version: string): string =>
  siteUrl && `${siteUrl}/docs/release-notes#${releaseNotesAnchor(version)}`;

/** "v1-4-0-beta-2" for 1.4.0-beta.2. */
export const releaseNotesAnchor = (version: string): string => `v${version.replace(/[^a-z0-9]+/gi, "-")}`;
