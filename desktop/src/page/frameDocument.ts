import { readFileSync } from "node:fs";

const STYLE = readFileSync(new URL("./frame.css", import.meta.url), "utf8");

export interface FrameLook {
  title: string;
  /** As "#rrggbb". */
  background: string;
}

/** The document around a page. Without a page's id it is a reload, and the frame remembers whose it is. */
export function frameDocument({ title, background }: FrameLook, pageId: string, address: string): string {
  const tone = isLight(background) ? "light" : "dark";
  return `<!doctype html>
<html class="${tone}" data-page="${escapeHtml(pageId)}" data-address="${escapeHtml(address)}">
<meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>${STYLE}body { background: ${escapeHtml(background)} }</style>
<body><script src="/.desktop/frame.js"></script></body>
</html>`;
}

/** What a new window shows until its page comes. */
export const blankDocument = ({ title, background }: FrameLook): string =>
  `<!doctype html><title>${escapeHtml(title)}</title><style>html { background: ${escapeHtml(background)} }</style>`;

const escapeHtml = (text: string): string =>
  text.replaceAll(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

function isLight(color: string): boolean {
  const [red, green, blue] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((part) => Number.parseInt(part, 16));
  return red * 0.3 + green * 0.6 + blue * 0.1 > 140;
}
