import type { ServerResponse } from "node:http";
import { COMMANDS } from "@corvane/agent";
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
      "The studio opens with your projects and settings. The editors are still being built.",
      "Projects stay on this computer until you publish them; then several studios can work on them at once.",
      "Undo takes back your own steps and leaves alone what others have done since.",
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
<p>The studio keeps your projects on this computer: begin one with New Project, and open it again from the list on the
left. The editors, the mixer and the chat with the agent are still being built.</p>`;

const shortcuts = (): string => {
  const rows = Object.values(COMMANDS).flatMap(({ label, keys }) =>
    keys.length > 0 ? `<tr><td>${label}</td><td>${keys.join(" or ").replaceAll("Mod", "Ctrl/⌘")}</td></tr>` : [],
  );
  return `<table>${rows.join("")}</table>`;
};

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
  h2 { font-size: 16px; }
</style>
<h1>${title}</h1>${content}`);
}
