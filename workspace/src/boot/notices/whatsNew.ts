/*
 * Decides whether a version is news and turns its content into a spotlight or a toast.
 * announceUpdate compares the version with the one in localStorage and then stores it;
 * announceAgain does neither. Both load the content through the bridge and pass it to
 * buildAnnouncement.
 */
import { releaseNotesUrl, type WhatsNewContent, type WhatsNewSlide, type WhatsNewSpotlight } from "@corvane/agent";
import { desktopBridge, pageBuildSettings } from "@corvane/page/desktop";

const SEEN_VERSION_KEY = "ravo.whatsNew.seenVersion";
const MEDIA_PATIENCE_MS = 8000;

export type Announcement =
  | ({ readonly kind: "spotlight"; readonly version: string } & WhatsNewSpotlight)
  | ({ readonly kind: "toast" } & Pick<WhatsNewContent, "version" | "highlights" | "releaseNotesUrl">);

/**
 * Empty when the version is unknown: no bridge, a failed call or a blank answer.
 */
export async function runningVersion(): Promise<string> {
  const version = await desktopBridge()
    ?.getAppVersion()
    .catch(() => "");
  return version?.trim() ?? "";
}

/** Once after each update. Null when there is nothing to tell. */
export async function announceUpdate(version: string): Promise<Announcement | null> {
  const seen = readSeenVersion();
  // With nothing seen, this counts as a first start and not as an update. Storage that can't be
  // read looks the same, so then nothing is told either.
  if (!seen) {
    writeSeenVersion(version);
    return null;
  }
  const content = await loadContent(version);
  // A hyphen marks a pre-release, which needs highlights to be news: without them, 1.4.0 to
  // 1.5.0-beta.1 is passed over, but 1.4.0 to 1.5.0 is told.
  const isNews = seen !== version && !(version.includes("-") && content.highlights.length === 0);
  const announcement = isNews || content.previewInDevelopment ? await buildAnnouncement(content) : null;
  // Stored only once the announcement is built, so a page closed while pictures load tells it at
  // the next start.
  if (seen !== version) writeSeenVersion(version);
  return announcement;
}

export const announceAgain = async (version: string): Promise<Announcement> =>
  buildAnnouncement(await loadContent(version));

async function loadContent(version: string): Promise<WhatsNewContent> {
  const content = await desktopBridge()
    ?.whatsNew.load()
    .catch(() => null);
  return (
    content ?? {
      version,
      spotlight: null,
      highlights: [],
      releaseNotesUrl: releaseNotesUrl(pageBuildSettings.siteUrl, version),
      previewInDevelopment: false,
    }
  );
}

/** Slides whose pictures can't be had would be worse than the few lines of a toast. */
async function buildAnnouncement(content: WhatsNewContent): Promise<Announcement> {
  const { version, spotlight, highlights, releaseNotesUrl: notesUrl } = content;
  const hasSlides = spotlight !== null && spotlight.slides.length > 0;
  // A single slide that fails or takes over 8 seconds makes it a toast. All load at once, so the
  // waits don't add up.
  if (hasSlides && (await Promise.all(spotlight.slides.map(isMediaLoaded))).every(Boolean)) {
    return { kind: "spotlight", version, ...spotlight };
  }
  return { kind: "toast", version, highlights, releaseNotesUrl: notesUrl };
}

function isMediaLoaded({ media: { kind, src } }: WhatsNewSlide): Promise<boolean> {
  // Whichever comes first of loading, error and timeout decides; later calls of resolve do
  // nothing.
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const element = kind === "video" ? document.createElement("video") : new Image();
  if (element instanceof HTMLVideoElement) Object.assign(element, { muted: true, preload: "auto" });
  element.addEventListener(kind === "video" ? "loadeddata" : "load", () => resolve(true));
  element.addEventListener("error", () => resolve(false));
  setTimeout(() => resolve(false), MEDIA_PATIENCE_MS);
  // Set last, when the listeners are in place.
  element.src = src;
  return promise;
}

function readSeenVersion(): string | null {
  try {
    const version = localStorage.getItem(SEEN_VERSION_KEY);
    return version?.trim() ? version : null;
  } catch {
    return null;
  }
}

function writeSeenVersion(version: string): void {
  try {
    localStorage.setItem(SEEN_VERSION_KEY, version);
  } catch (error) {
    // Without the stored version, the same news may be told again at the next start.
    console.debug("[whatsNew] The version was not kept:", error);
  }
}
