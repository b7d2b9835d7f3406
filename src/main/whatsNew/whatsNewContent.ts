/*
 * Gathers what is new in one version from two JSON documents, a spotlight and a release note,
 * requested side by side. A document that fails to load becomes undefined, and the decoders turn
 * that, like unfit content, into null. The gaps are then filled with null, an empty list or a
 * general release notes address, so the caller gets the same shape whatever went wrong.
 */
import { releaseNotesUrl, type WhatsNewContent } from "@corvane/agent";
import { errorMessage } from "@corvane/sound-catalog";
import { decodeReleaseNote, decodeSpotlight } from "./whatsNewDocuments.ts";

/**
 * Holds for each document by itself and covers reading the body too, since the signal aborts both.
 */
const FETCH_TIMEOUT_MS = 5000;

interface WhatsNewOptions {
  /** Of the web site, without a slash at its end. */
  baseUrl: string;
  previewInDevelopment: boolean;
  /** Answers nothing for a document that isn't there. */
  fetchJson?: (url: string) => Promise<unknown>;
}

/** Never fails: what can't be had is left out. */
export async function loadWhatsNewContent(
  version: string,
  { baseUrl, previewInDevelopment, fetchJson = fetchJsonWithTimeout }: WhatsNewOptions,
): Promise<WhatsNewContent> {
  async function load(folder: string): Promise<unknown> {
    if (!baseUrl) return undefined;
    const url = `${baseUrl}/${folder}/${encodeURIComponent(version)}.json`;
    try {
      return await fetchJson(url);
    } catch (error) {
      console.warn("[whats-new] Could not load", url, errorMessage(error));
      return undefined;
    }
  }

  // Neither load rejects, because each catches its own error; otherwise one failed document would
  // cost the other as well.
  const [spotlight, releaseNote] = await Promise.all([
    isPrereleaseVersion(version) ? undefined : load("changelog/spotlight"),
    load("docs/release-notes"),
  ]);
  const note = decodeReleaseNote(releaseNote, version, baseUrl);
  return {
    version,
    spotlight: decodeSpotlight(spotlight, version, baseUrl),
    highlights: note?.highlights ?? [],
    releaseNotesUrl: note?.url ?? releaseNotesUrl(baseUrl, version),
    previewInDevelopment,
  };
}

/**
 * 2.3.0-rc.1 counts as a pre-release, 2.3.0 does not.
 */
export const isPrereleaseVersion = (version: string): boolean => version.includes("-");

export async function fetchJsonWithTimeout(url: string): Promise<unknown> {
  const response = await fetch(url, { cache: "no-cache", signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
  if (response.ok) return response.json();
  // An unread body could keep its connection occupied, so it is given up explicitly.
  await response.body?.cancel();
  return undefined;
}
