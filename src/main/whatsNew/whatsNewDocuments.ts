/*
 * Checks fetched JSON against zod schemas and turns it into the content to show. Both decoders
 * parse first, then compare the version, then resolve links against the base address. They differ
 * in strictness: a note outlives an unusable link, a spotlight does not. Parsing doesn't throw, so
 * a document that never arrived ends as null like a malformed one.
 */
import { MAX_WHATS_NEW_HIGHLIGHTS, type WhatsNewSpotlight } from "@corvane/agent";
import { z } from "zod";
import { resolveSiteUrl } from "./siteAddress.ts";

const address = z.string().min(1);
/**
 * Trimming comes before the length checks, so text made of spaces alone fails and outer spaces
 * don't count towards the 400.
 */
const sentence = z.string().trim().min(1).max(400);

/**
 * A note without highlights is still valid, but a single unfit highlight fails the whole note.
 */
export const releaseNoteSchema = z.object({
  version: z.string(),
  url: address.optional(),
  highlights: z.array(sentence).default([]),
});

const slideSchema = z.object({
  title: sentence,
  body: sentence,
  media: z.object({ kind: z.enum(["image", "video"]), src: address, alt: z.string().max(400).optional() }),
});

export const spotlightSchema = z.object({
  version: z.string(),
  url: address,
  slides: z.array(slideSchema).min(1).max(3),
});

interface ReleaseNote {
  highlights: string[];
  /** Null where the note names none. */
  url: string | null;
}

/** Null for anything but a sound note on this very version. */
export function decodeReleaseNote(document: unknown, version: string, baseUrl: string): ReleaseNote | null {
  const { data: note } = releaseNoteSchema.safeParse(document);
  // Catches a failed parse too: its data is undefined, which equals no version string.
  if (note?.version !== version) return null;
  // Surplus highlights are cut off here, whereas a surplus slide makes the schema refuse its
  // spotlight.
  return {
    highlights: note.highlights.slice(0, MAX_WHATS_NEW_HIGHLIGHTS),
    url: note.url === undefined ? null : resolveSiteUrl(baseUrl, note.url),
  };
}

/** Null as well when a single link leads nowhere: half a spotlight is none. */
export function decodeSpotlight(document: unknown, version: string, baseUrl: string): WhatsNewSpotlight | null {
  const { data: spotlight } = spotlightSchema.safeParse(document);
  if (spotlight?.version !== version) return null;
  const changelogUrl = resolveSiteUrl(baseUrl, spotlight.url);
  const slides = spotlight.slides.flatMap((slide) => {
    const src = resolveSiteUrl(baseUrl, slide.media.src);
    return src ? [{ ...slide, media: { ...slide.media, src } }] : [];
  });
  // The step above drops slides without a usable source, so a shorter list betrays a bad link: two
  // left of three gives null.
  return changelogUrl && slides.length === spotlight.slides.length ? { changelogUrl, slides } : null;
}
