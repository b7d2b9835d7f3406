import { readFileSync } from "node:fs";
import { frameModule, inlineScript } from "./pageScripts.ts";

const STYLE = readFileSync(new URL("./frame.css", import.meta.url), "utf8");

export interface FrameLook {
  title: string;
  /** As "#rrggbb". */
  background: string;
}

/** The document around a page, up to the script that starts it. Everybody on the machine may see this much. */
export const frameDocument = ({ title, background }: FrameLook, nonce: string): string => `<!doctype html>
<html lang="en" class="${isLight(background) ? "light" : "dark"}">
<meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>${STYLE}body { background: ${escapeHtml(background)} }</style>
<body>${inlineScript(frameModule(), nonce)}`;

/** The address of a document that looks like the window and gives way to the one at the target. */
export const firstDocument = ({ title, background }: FrameLook, target: string): string =>
  `data:text/html,${encodeURIComponent(
    `<title>${escapeHtml(title)}</title><body style="background:${escapeHtml(background)}">` +
      `<script>location.replace(${JSON.stringify(target)})</script>`,
  )}`;

const escapeHtml = (text: string): string =>
  text.replaceAll(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

function isLight(color: string): boolean {
  const [red, green, blue] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((part) => Number.parseInt(part, 16));
  return red * 0.3 + green * 0.6 + blue * 0.1 > 140;
}
