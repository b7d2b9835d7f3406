/*
 * Answers the addresses of the web pages for release notes, manual, shortcuts, account and
 * sign-up. Each page route wraps a function in page, which calls it for each request and gives its
 * result to sendPage. The shortcuts are made from the agent package's commands and the release
 * notes from RELEASES, so a change there shows up here by itself. One route returns data instead
 * of a page, with a link into the release notes.
 */
import { COMMANDS, type CommandDefinition } from "@corvane/agent";
import { notFound } from "../http/refusal.ts";
import { type Handler, type Route, route } from "../http/router.ts";
import { MANUAL } from "./manual.ts";
import { type SitePage, sendPage } from "./sitePage.ts";

// The few pages of a web site that the studio links to.

interface Release {
  readonly version: string;
  /** As the studio's links name it. */
  readonly anchor: string;
  readonly highlights: readonly string[];
}

const RELEASES: readonly Release[] = [
  {
    version: "0.1.0",
    anchor: "v0-1-0",
    highlights: [
      "Write, record and mix by hand",
      "Ask the agent, and take back what it did",
      "Export as WAV, FLAC, MP3 or MIDI",
    ],
  },
];

export function siteRoutes(): Route[] {
  return [
    route("GET /docs/release-notes/:file", ({ params }) => {
      // The file is named after the version, so "0.1.0.json" finds the release and "0.1.0" alone
      // doesn't.
      const release = RELEASES.find(({ version }) => `${version}.json` === params.file);
      if (!release) throw notFound("This version");
      const { version, anchor, highlights } = release;
      return { version, url: `/docs/release-notes#${anchor}`, highlights };
    }),
    route(
      "GET /docs/release-notes",
      page("/docs/release-notes", () => ({ title: "Release notes", content: releaseNotes() })),
    ),
    route(
      "GET /docs",
      page("/docs", () => MANUAL),
    ),
    route(
      "GET /docs/shortcuts",
      page("/docs/shortcuts", () => ({ title: "Keyboard shortcuts", content: shortcuts() })),
    ),
    route(
      "GET /account",
      page("/account", () => ({ title: "Your account", content: ACCOUNT, script: NAME_ACCOUNT })),
    ),
    route(
      "GET /signup",
      page("/signup", () => ({ title: "Create an account", content: SIGN_UP })),
    ),
  ];
}

/** A command without a group belongs to the editors alone, and each says what it does there. */
const SHORTCUT_SECTIONS: Readonly<Record<string, (command: CommandDefinition) => string | undefined>> = {
  // A command with a group is listed here and in no other table, and so is one without surfaces.
  // Undefined means no row.
  Everywhere: ({ label, group, surfaces }) => (group || !surfaces ? label.replace("…", "") : undefined),
  // A command without a group that has texts for both editors gets a row in each of their tables.
  Arrangement: ({ group, surfaces }) => (group ? undefined : surfaces?.arrangement),
  "Piano roll": ({ group, surfaces }) => (group ? undefined : surfaces?.["piano-roll"]),
};

const shortcuts = (): string =>
  Object.entries(SHORTCUT_SECTIONS)
    .map(([title, describe]) => {
      const rows = Object.values<CommandDefinition>(COMMANDS).flatMap((command) => {
        // A command without keys gives false, and one that doesn't belong in this table undefined:
        // either way the empty list makes flatMap add no row.
        const text = command.keys.length > 0 && describe(command);
        return text
          ? `<tr><td>${text}</td><td>${command.keys.map((keys) => `<kbd>${readableKeys(keys)}</kbd>`).join(" or ")}</td></tr>`
          : [];
      });
      return `<h2>${title}</h2><table>${rows.join("")}</table>`;
    })
    .join("");

/**
 * "ArrowUp" is shown as "Up", and "Mod" as the key of either system.
 */
const readableKeys = (keys: string): string => keys.replace("Mod", "Ctrl/⌘").replace("Arrow", "");

/**
 * NAME_ACCOUNT puts its rows at the top of this dl, Email first and then Name, so Name ends up
 * above Email. Without the dl it would fail.
 */
const ACCOUNT = `
<p>It was made on this computer when you first opened the studio.</p>
<dl class="card">
<div><dt>Your projects</dt><dd>They stay on this computer until you publish them.</dd></div>
<div><dt>Your questions</dt><dd>What you ask the agent goes to the provider whose key you entered, or to the model
server that you named, with the parts of the song that it needs.</dd></div>
<div><dt>Sign out</dt><dd>In the studio: Settings, Profile.</dd></div>
</dl>`;

/**
 * Everybody on the computer may open this page, so the service doesn't say whose account it is. The studio does, in the
 * part of the address that no browser sends along.
 */
const NAME_ACCOUNT = `
  const told = new URLSearchParams(location.hash.slice(1));
  for (const name of ["Email", "Name"]) {
    const value = told.get(name.toLowerCase());
    if (!value) continue;
    const row = document.createElement("div");
    row.append(document.createElement("dt"), document.createElement("dd"));
    [row.firstChild.textContent, row.lastChild.textContent] = [name, value];
    document.querySelector("dl").prepend(row);
  }`;

const SIGN_UP = `
<p>This service keeps one account, for whoever uses this computer, so nothing needs to be created.</p>`;

/**
 * The id has to be the anchor, since the link that the JSON route gives ends in it.
 */
const releaseNotes = (): string =>
  RELEASES.map(
    ({ version, anchor, highlights }) =>
      `<h2 id="${anchor}">${version}</h2><ul>${highlights.map((text) => `<li>${text}</li>`).join("")}</ul>`,
  ).join("");

/**
 * The path serves only to mark the page's link in the header, so it has to repeat the one in the
 * route.
 */
const page =
  (path: string, describe: () => SitePage): Handler =>
  ({ response }) => {
    sendPage(response, path, describe());
    return undefined;
  };
