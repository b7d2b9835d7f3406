import { join } from "node:path";
import { joinModules } from "./joinModules.ts";

const moduleHere = (name: string): string => joinModules(join(import.meta.dirname, name));

/** What the frame around a page does; it waits for `startFrame`. */
export const frameModule = (): string => `const { startFrame, keepPageKey } = ${moduleHere("frame.browser.ts")};`;

/** What runs before a page's own scripts, with the bridge scripts of all pages by their ids. */
export function pageScript(bridgeScripts: Iterable<[id: string, script: string]>): string {
  const bridges = [...bridgeScripts].map(([id, script]) => `${id}: (desktopChannel) => {\n${script}\n}`);
  return `${moduleHere("page.browser.ts")}.startPage({\n${bridges.join(",\n")}\n});`;
}

/** A script within a document, which needs no request of its own. */
export const inlineScript = (text: string, nonce: string): string =>
  `<script nonce="${nonce}">${text.replaceAll(/<(?=\/script|!--)/gi, "\\x3c")}</script>`;
