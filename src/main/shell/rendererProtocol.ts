import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { basename, dirname, extname, join, resolve } from "node:path";
import type { PageSchemes } from "@corvane/desktop";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { RENDERER_PROTOCOL_HOST, RENDERER_PROTOCOLS } from "./pageOrigin.ts";
import { waitForExistingFile } from "./waitForExistingFile.ts";

export const ENTRY_FILE = "index.html";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html",
  ".css": "text/css",
  ".js": "application/javascript",
  ".mjs": "application/javascript",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
};

/** Serves the built page from its directory under both page schemes. */
export function registerRendererProtocolHandler(schemes: Pick<PageSchemes, "handle">, directory: string): void {
  const entry = join(directory, ENTRY_FILE);
  if (!existsSync(entry)) {
    console.warn("[ravo-desktop] Renderer protocol handler not registered: index.html not found at", entry);
    return;
  }
  try {
    for (const scheme of RENDERER_PROTOCOLS) schemes.handle(scheme, ({ url }) => servePageFile(url, directory));
  } catch (error) {
    console.warn("[ravo-desktop] Failed to register renderer protocol handler:", error);
  }
}

/** Never fails: whatever goes wrong is an answer with its status. */
export async function servePageFile(address: string, directory: string): Promise<Response> {
  try {
    const { host, pathname } = new URL(address);
    if (host !== RENDERER_PROTOCOL_HOST) return plainText(400, "Bad host");
    const route = pathname === "" || pathname === "/" ? `/${ENTRY_FILE}` : pathname;
    const path = pageFilePath(route, directory);
    if (path === null) return plainText(400, "Bad path");
    if (!(await isFile(path))) return await answerWithoutFile(path, route, directory);
    return new Response(await readFile(path), {
      headers: { "content-type": rendererFileContentType(path), "cache-control": cacheControl(path, directory) },
    });
  } catch (error) {
    return plainText(500, `Internal error: ${error instanceof Error ? error.message : error}`);
  }
}

/**
 * The build names these files by their content, so they never change. What the browser keeps from start to start, it also
 * keeps compiled.
 */
const cacheControl = (path: string, directory: string): string =>
  dirname(path) === join(directory, "assets") ? "max-age=31536000, immutable" : "no-cache";

export const rendererFileContentType = (path: string): string =>
  CONTENT_TYPES[extname(path).toLowerCase()] ?? "text/plain";

/** Null for a path that leads anywhere but into the directory. */
function pageFilePath(route: string, directory: string): string | null {
  const segments = route.split("/").map(decodeSegment);
  if (segments.includes(null)) return null;
  const path = resolve(directory, `./${segments.join("/")}`);
  return path !== resolve(directory) && isPathContainedInRoot(directory, path) ? path : null;
}

/** Decoded one by one, so that no encoded character can add or leave a directory. */
function decodeSegment(segment: string): string | null {
  try {
    const decoded = decodeURIComponent(segment);
    return decoded === ".." || /[/\\\0]/.test(decoded) ? null : decoded;
  } catch {
    return null;
  }
}

/** An address without extension is a place within the page, which finds its way by itself. */
async function answerWithoutFile(path: string, route: string, directory: string): Promise<Response> {
  const entry = join(directory, ENTRY_FILE);
  // While the studio is developed, a new build replaces the files under a running window.
  const hasCome = basename(path) === ENTRY_FILE && (await waitForExistingFile(entry));
  if (!hasCome && extname(route) !== "") return plainText(404, "Not found");
  try {
    return new Response(await readFile(entry), { headers: { "content-type": "text/html" } });
  } catch {
    return plainText(404, "Not found");
  }
}

const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => !entry.isDirectory(),
    () => false,
  );

const plainText = (status: number, text: string): Response =>
  new Response(text, { status, headers: { "content-type": "text/plain" } });
