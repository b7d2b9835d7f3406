import type { ServerResponse } from "node:http";
import { COMMANDS, type CommandDefinition } from "@corvane/agent";
import { notFound } from "../http/refusal.ts";
import { type Handler, type Route, route } from "../http/router.ts";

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
      const release = RELEASES.find(({ version }) => `${version}.json` === params.file);
      if (!release) throw notFound("This version");
      const { version, anchor, highlights } = release;
      return { version, url: `/docs/release-notes#${anchor}`, highlights };
    }),
    route("GET /docs/release-notes", page("Release notes", releaseNotes)),
    route(
      "GET /docs",
      page("Corvane Studio", () => MANUAL),
    ),
    route("GET /docs/shortcuts", page("Keyboard shortcuts", shortcuts)),
    route(
      "GET /account",
      page("Your account", () => ACCOUNT),
    ),
    route(
      "GET /signup",
      page("Create an account", () => SIGN_UP),
    ),
  ];
}

const MANUAL = `
<h2>Begin</h2>
<p>Choose New Project in the File menu. The project has one track already; New track, above the tracks, makes others.
Everything is saved on this computer as you make it, so there is no Save.</p>
<h2>Write notes</h2>
<p>Double-click in a track's lane, right of its name, to make a clip. Then double-click in the piano roll below to add
a note, or choose Draw. Drag a note to move it, and its ends to change its length. The name below the track's name is
its instrument: click it to choose another.</p>
<h2>Play, record and mix</h2>
<p>The space bar plays and stops. To record, press the R of a track, and then the round button at the top. Device
shows the instrument and the effects of the track, Mix shows the mixer.</p>
<h2>Ask the agent</h2>
<p>The agent needs a model. Open Settings, Models, Manage, save a key of OpenAI, Anthropic or Google there, and turn
on the switch beside it. Then write in the chat what you want to hear. Changes, at the top, shows what the agent has
done and takes it back.</p>
<h2>Export</h2>
<p>Export, above the tracks, writes the song as a mix, as stems or as MIDI.</p>
<p><a href="/docs/shortcuts">Keyboard shortcuts</a> · <a href="/docs/release-notes">Release notes</a></p>`;

/** A command without a group belongs to the editors alone, and each says what it does there. */
const SHORTCUT_SECTIONS: Readonly<Record<string, (command: CommandDefinition) => string | undefined>> = {
  Everywhere: ({ label, group, surfaces }) => (group || !surfaces ? label.replace("…", "") : undefined),
  Arrangement: ({ group, surfaces }) => (group ? undefined : surfaces?.arrangement),
  "Piano roll": ({ group, surfaces }) => (group ? undefined : surfaces?.["piano-roll"]),
};

const shortcuts = (): string =>
  Object.entries(SHORTCUT_SECTIONS)
    .map(([title, describe]) => {
      const rows = Object.values<CommandDefinition>(COMMANDS).flatMap((command) => {
        const text = command.keys.length > 0 && describe(command);
        return text ? `<tr><td>${text}</td><td>${command.keys.map(readableKeys).join(" or ")}</td></tr>` : [];
      });
      return `<h2>${title}</h2><table>${rows.join("")}</table>`;
    })
    .join("");

const readableKeys = (keys: string): string => keys.replace("Mod", "Ctrl/⌘").replace("Arrow", "");

const ACCOUNT = `
<p>You are signed in to the service on this computer. It was set up by itself, and nothing of it leaves the machine
except your questions to the agent: these go to the provider whose key you have entered in Settings, Models.</p>`;

const SIGN_UP = `
<p>This service keeps one account, for whoever uses this computer, so nothing needs to be created.</p>`;

const releaseNotes = (): string =>
  RELEASES.map(
    ({ version, anchor, highlights }) =>
      `<h2 id="${anchor}">${version}</h2><ul>${highlights.map((text) => `<li>${text}</li>`).join("")}</ul>`,
  ).join("");

const page =
  (title: string, content: () => string): Handler =>
  ({ response }) => {
    sendPage(response, title, content());
    return undefined;
  };

function sendPage(response: ServerResponse, title: string, content: string): void {
  response.writeHead(200, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'",
  });
  response.end(`<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title>
<style>
  :root { color-scheme: light dark; }
  body { max-width: 64ch; margin: 0 auto; padding: 48px 16px; font: 14px/22px "Helvetica Neue", Helvetica, Arial, sans-serif; }
  h1 { font-size: 20px; }
  h2 { margin-top: 32px; font-size: 16px; }
  td { padding-right: 24px; vertical-align: top; }
</style>
<h1>${title}</h1>${content}`);
}
