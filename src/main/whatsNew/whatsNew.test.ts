/*
 * Sends what's-new requests through the real registration, loading and decoding, with a local JSON
 * server in place of the web site. The helper below catches the handler from a fake desktop and
 * calls it as the page's request would. Each case chooses what the server answers and checks the
 * content that comes back. The environment and console.warn are replaced before every case and
 * restored after it, so no case sees the settings of another.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startJsonServer } from "../updates/testing/jsonServer.ts";
import { registerWhatsNewIpc } from "./registerWhatsNewIpc.ts";

beforeEach(() => {
  // A value set on the machine that runs the tests must not decide where an unpackaged case loads
  // from.
  vi.stubEnv("RAVO_DEV_WHATS_NEW_BASE_URL", "");
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** What the page of an installed studio is told. */
function load(siteUrl: string, version = "2.3.0", { isPackaged = true, sender = {} as object | null } = {}) {
  // Registration only stores the handler here; calling it later stands for the request.
  let handler: (request: object) => unknown = () => {};
  registerWhatsNewIpc({
    desktop: {
      app: { version, isPackaged },
      requests: { handle: (_: string, load: never) => (handler = load) },
    } as never,
    assertTrustedSender(request) {
      if (!request.sender) throw new Error("not the studio");
    },
    siteUrl: () => siteUrl,
  });
  // The async wrapper turns even a synchronous throw of the sender check into a rejection, which
  // the caller can expect with `rejects`.
  return (async () => handler({ sender }))();
}

const NOTE = "/docs/release-notes/2.3.0.json";
const SPOTLIGHT = "/changelog/spotlight/2.3.0.json";
/**
 * The spaces around the title and the relative source are deliberate: decoding must trim the one
 * and complete the other.
 */
const slide = (src = "/media/mixer.webp") => ({ title: " Mixer ", body: "It mixes.", media: { kind: "image", src } });
const spotlight = { version: "2.3.0", url: "/changelog", slides: [slide()] };

it("tells of a version what its documents say, with links that lead somewhere", async () => {
  // Eight padded points go in; five trimmed ones are expected back.
  const highlights = Array.from({ length: 8 }, (_, index) => ` Point ${index + 1} `);
  const site = await startJsonServer({
    [NOTE]: { version: "2.3.0", url: "/docs/2-3", highlights },
    [SPOTLIGHT]: spotlight,
  });
  expect(await load(site.url)).toEqual({
    version: "2.3.0",
    spotlight: {
      changelogUrl: `${site.url}/changelog`,
      slides: [{ title: "Mixer", body: "It mixes.", media: { kind: "image", src: `${site.url}/media/mixer.webp` } }],
    },
    highlights: ["Point 1", "Point 2", "Point 3", "Point 4", "Point 5"],
    releaseNotesUrl: `${site.url}/docs/2-3`,
    previewInDevelopment: false,
  });
  await expect(load(site.url, "2.3.0", { sender: null })).rejects.toThrow("not the studio");
});

// Each document breaks a limit of the schemas or the link check: 401 characters where 400 may
// stand, four slides where three may, an address that is neither http nor https.
it.each([
  ["a note with a highlight that is too long", { [NOTE]: { version: "2.3.0", highlights: ["a", "b".repeat(401)] } }],
  ["a note on another version", { [NOTE]: { version: "2.2.0", highlights: ["a"] } }],
  ["too many slides", { [SPOTLIGHT]: { ...spotlight, slides: [slide(), slide(), slide(), slide()] } }],
  ["a slide that links to a file", { [SPOTLIGHT]: { ...spotlight, slides: [slide(), slide("file:///etc/passwd")] } }],
  ["a changelog that runs a script", { [SPOTLIGHT]: { ...spotlight, url: "javascript:alert(1)" } }],
  ["a site in trouble", { [NOTE]: 500, [SPOTLIGHT]: 500 }],
])("leaves out %s", async (_, answers) => {
  const site = await startJsonServer(answers);
  // With no accepted note, the address falls back to the general page, where 2.3.0 becomes the
  // anchor v2-3-0.
  expect(await load(site.url)).toMatchObject({
    spotlight: null,
    highlights: [],
    releaseNotesUrl: `${site.url}/docs/release-notes#v2-3-0`,
  });
});

it("has release notes for a pre-release, but no spotlight", async () => {
  const site = await startJsonServer();
  const releaseNotesUrl = `${site.url}/docs/release-notes#v2-3-0-rc-1`;
  expect(await load(site.url, "2.3.0-rc.1")).toMatchObject({ releaseNotesUrl });
  // The hyphen in the version keeps the spotlight from being requested at all, so the note is the
  // only path asked for.
  expect(site.asked).toEqual(["/docs/release-notes/2.3.0-rc.1.json"]);
});

it("manages without a site, and says when one can't be reached", async () => {
  const nothing = { version: "2.3.0", spotlight: null, highlights: [], previewInDevelopment: false };
  expect(await load("")).toEqual({ ...nothing, releaseNotesUrl: "" });
  // Without a base address nothing is fetched, so there is no failure to report.
  expect(console.warn).not.toHaveBeenCalled();
  expect(await load("http://127.0.0.1:9")).toMatchObject(nothing);
  // One warning for each document, since each load catches its own failure.
  expect(console.warn).toHaveBeenCalledTimes(2);
});

it("previews documents from elsewhere, but not in an installed studio", async () => {
  const site = await startJsonServer({ [NOTE]: { version: "2.3.0", highlights: ["Soon"] } });
  // The spaces and the double slash must be stripped, or the document's path would not match.
  vi.stubEnv("RAVO_DEV_WHATS_NEW_BASE_URL", ` ${site.url}// `);
  const preview = { highlights: ["Soon"], previewInDevelopment: true };
  expect(await load("", "2.3.0", { isPackaged: false })).toMatchObject(preview);
  // The variable is still set here; only isPackaged, true by default in the helper, makes it count
  // for nothing.
  expect(await load("")).toMatchObject({ highlights: [], previewInDevelopment: false });
});
