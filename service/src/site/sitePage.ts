/*
 * Puts a title and a piece of HTML into the frame that the pages share, and sends it as one
 * answer. Style, wordmark and scripts stand in the page itself, because its policy lets the
 * browser fetch nothing. sendPage makes a nonce, names it in the policy and gives it to each
 * script, then adds the links to the main pages and, for a page with sections, the contents with
 * the script that marks them. The constants below it are read only when a page is sent, so they
 * may stand after it.
 */
import type { ServerResponse } from "node:http";
import { newSecret } from "../accounts/secrets.ts";
import { TYPEFACE } from "./typeface.ts";

export interface SitePage {
  readonly title: string;
  /**
   * HTML that goes in as it is, below the heading made from the title.
   */
  readonly content: string;
  /** What can be jumped to, by the ids of the content's headings. */
  readonly sections?: readonly { readonly id: string; readonly title: string }[];
  /**
   * Source text without its element, which sendPage adds with the nonce. A script element within
   * the content wouldn't run.
   */
  readonly script?: string;
}

const PAGES = [
  { path: "/docs", title: "Manual" },
  { path: "/docs/release-notes", title: "Release notes" },
  { path: "/account", title: "Account" },
];

/** One look for all pages that the studio links to. They load nothing, and say so to the browser. */
export function sendPage(
  response: ServerResponse,
  path: string,
  { title, content, sections = [], script }: SitePage,
): void {
  // The policy and the script elements have to carry the same value, or the browser runs none of
  // the scripts.
  const nonce = newSecret();
  // 'none' covers every kind of loading that isn't named after it, such as pictures and requests
  // by script. Handlers in attributes, such as onclick, don't run either, as a nonce counts for
  // elements only.
  response.writeHead(200, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": `default-src 'none'; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'`,
  });
  const links = PAGES.map((page) => {
    // Only an equal path is marked: /docs/shortcuts and /signup have no link of their own, so
    // nothing is marked there.
    const mark = page.path === path ? ' aria-current="page"' : "";
    return `<a class="row" href="${page.path}"${mark}>${page.title}</a>`;
  });
  const contents = sections.map((section) => `<a class="row" href="#${section.id}">${section.title}</a>`);
  // Without sections the first entry is false, and without a script the second is undefined: both
  // drop out. MARK_SECTION keeps its names in a block, so that they can't clash with those of the
  // page's own script, which shares the global scope.
  const scripts = [contents.length > 0 && MARK_SECTION, script].filter(Boolean);
  // The scripts come last because they look up elements as soon as they run. The tags for head and
  // body are left out, as HTML allows: the parser adds them.
  response.end(`<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title} · Corvane Studio</title><style>${STYLE}</style>
<header>${WORDMARK}<nav aria-label="Pages">${links.join("")}</nav></header>
<div class="columns">
${contents.length > 0 ? `<nav class="contents" aria-label="On this page">${contents.join("")}</nav>` : ""}
<main><h1>${title}</h1>${content}</main></div>${scripts.map((text) => `<script nonce="${nonce}">${text}</script>`).join("")}`);
}

/** The contents show which section is being read: the last one whose heading has come up. */
const MARK_SECTION = `{
  const links = [...document.querySelectorAll(".contents a")];
  const mark = () => {
    const isAtEnd = scrollY > 0 && scrollY + innerHeight >= document.documentElement.scrollHeight - 1;
    const hasCome = (link) => document.querySelector(link.hash).getBoundingClientRect().top < 120;
    const current = isAtEnd ? links.at(-1) : (links.findLast(hasCome) ?? links[0]);
    for (const link of links) {
      if (link === current) link.setAttribute("aria-current", "location");
      else link.removeAttribute("aria-current");
    }
  };
  addEventListener("scroll", mark, { passive: true });
  addEventListener("resize", mark);
  mark();
}`;

const WORDMARK = `<svg class="wordmark" viewBox="0 0 216 53" role="img" aria-label="Corvane">
<path d="M31.5 19.8A12 12 0 1 0 31.5 36.2"/><circle cx="53" cy="28" r="12"/>
<path d="M77 40V28a11.5 11.5 0 0 1 10-11.6M95 16.5 105 39.5 115 16.5"/><circle cx="135" cy="28" r="12"/>
<path d="M147 16.5V40M160 40V27a10 10 0 0 1 20 0V40M190.5 28H214A12 12 0 1 0 210.5 36.4"/></svg>`;

/**
 * Some numbers hang together. The header is 56 high, so a scroll padding of 80 lets a heading that
 * was jumped to stop 24 below it, within the 120 at which MARK_SECTION takes it as reached. The
 * contents stick at 104, which is the header and the 48 above the columns, so they stay in place
 * from the start. The main part names its column, so it stays in the middle on pages without
 * contents.
 */
const STYLE = `${TYPEFACE}
  :root { color-scheme: light dark; --ink: light-dark(#1b1b1b, #f4f4f2); --ground: light-dark(#f7f7f5, #171615);
    --canvas: light-dark(#fff, #1d1c1a); --text-2: color-mix(in srgb, var(--ink) 78%, transparent);
    --text-3: color-mix(in srgb, var(--ink) 66%, transparent); --stroke: color-mix(in srgb, var(--ink) 10%, transparent);
    --fill: color-mix(in srgb, var(--ink) 8%, transparent); scroll-padding-top: 80px; }
  * { box-sizing: border-box; margin: 0; }
  body { background: var(--ground); color: var(--ink);
    font: 15px/24px "Helvetica Neue", Helvetica, Arial, "Liberation Sans", sans-serif; }
  header { position: sticky; top: 0; z-index: 1; display: flex; align-items: center; justify-content: space-between;
    height: 56px; padding: 0 24px 0 32px; background: var(--ground); border-bottom: 1px solid var(--stroke); }
  header nav { display: flex; gap: 4px; }
  .wordmark { height: 20px; fill: none; stroke: currentColor; stroke-width: 5; }
  .row { display: flex; align-items: center; height: 28px; padding: 0 12px; border-radius: 6px; color: var(--text-2);
    font-size: 13px; text-decoration: none; }
  .row:hover { background: color-mix(in srgb, var(--ink) 5%, transparent); }
  .row[aria-current] { background: var(--fill); color: var(--ink); }
  :focus-visible { outline: 2px solid var(--ink); outline-offset: 1px; }
  .columns { display: grid; grid-template-columns: minmax(176px, 1fr) minmax(0, 640px) minmax(0, 1fr); column-gap: 64px;
    padding: 48px 32px 64px; }
  .contents { position: sticky; top: 104px; justify-self: end; align-self: start; width: 176px; }
  .contents .row { padding: 0 8px; }
  main { grid-column: 2; }
  h1 { font-size: 22.5px; line-height: 32px; }
  h2 { margin-top: 32px; font-size: 18px; line-height: 24px; }
  main > p, li, td, figcaption { color: var(--text-2); text-wrap: pretty; }
  main > p, ul { margin-top: 8px; }
  main > p > b { color: var(--ink); }
  main a { color: inherit; }
  ul { padding-left: 16px; }
  li + li { margin-top: 4px; }
  kbd { display: inline-block; min-width: 20px; height: 20px; margin: 0 1px; padding: 0 6px; border-radius: 4px;
    background: var(--fill); color: var(--ink); font-family: inherit; font-size: 12px; line-height: 20px; text-align: center; vertical-align: 1px; }
  table { width: 100%; margin-top: 8px; border-spacing: 0; }
  td { height: 32px; border-bottom: 1px solid var(--stroke); font-size: 13px; }
  td:last-child { text-align: right; }
  figure { margin-top: 16px; }
  figure svg { display: block; width: 100%; border-radius: 10px; background: var(--canvas);
    box-shadow: 0 0 0 1px var(--stroke); }
  figure text { fill: var(--ink); }
  figcaption { margin-top: 8px; font-size: 13px; line-height: 20px; }
  .card { margin-top: 24px; border-radius: 10px; background: var(--canvas); box-shadow: 0 0 0 1px var(--stroke); }
  .card > div { display: flex; gap: 24px; padding: 12px 16px; }
  .card > div + div { border-top: 1px solid var(--stroke); }
  .card dt { flex: none; width: 144px; color: var(--text-3); }
  @media (max-width: 1000px) {
    .columns { grid-template-columns: minmax(0, 640px); justify-content: center; }
    main { grid-column: 1; }
    .contents { display: none; }
  }`;
