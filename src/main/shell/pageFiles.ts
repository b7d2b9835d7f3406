import { existsSync } from "node:fs";
import { join } from "node:path";
import { ENTRY_FILE } from "./rendererProtocol.ts";

/** Where a build may put the page; some tools repeat the path of their sources. */
const PAGE_DIRECTORIES = ["renderer", "renderer/src/renderer"];

export function pageDirectory(builtFiles: string): string {
  const places = PAGE_DIRECTORIES.map((directory) => join(builtFiles, directory));
  return places.find((place) => existsSync(join(place, ENTRY_FILE))) ?? places[0];
}

/** The page's entry file, or null when the page hasn't been built. */
export function getBundledRendererIndex(builtFiles: string): string | null {
  const index = join(pageDirectory(builtFiles), ENTRY_FILE);
  return existsSync(index) ? index : null;
}

export const missingPageMessage = (builtFiles: string): string =>
  `The page files were not found in ${pageDirectory(builtFiles)}. "npm start" builds them.`;

/** The address of a page that shows whoever develops the studio what is missing. */
export function missingPageDocument(message: string, background: string): string {
  const text = message.replace(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`);
  const style = `background:${background};color:#eee;font:16px system-ui;padding:2em`;
  const html = `<!doctype html><meta charset="utf-8"><title>Renderer Not Found</title>
<body style="${style}"><h1>Renderer Not Found</h1><p>${text}</p>`;
  return `data:text/html,${encodeURIComponent(html)}`;
}
