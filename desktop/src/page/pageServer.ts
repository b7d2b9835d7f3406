import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import type { WebSocket } from "ws";
import { createAdmission, isForeignOrigin } from "./admission.ts";
import { allowInlineScripts, FRAME_POLICY } from "./contentPolicy.ts";
import type { PageStart } from "./frameMessages.ts";
import { schemeOfHost, toWebAddress } from "./pageAddress.ts";
import { inlineScript } from "./pageScripts.ts";

export interface PageServerOptions {
  schemes: Map<string, (request: Request) => Promise<Response>>;
  changeHeaders(headers: Record<string, string>): Record<string, string>;
  /** Whether a redirect of a page is held back. */
  isRedirectPrevented(address: string): boolean;
  /** Where the browser keeps its things. With the same one, the pages have the same port at the next start. */
  profile?: string;
  /** Whether our own browser shows the pages. Any other opens them only with a link. */
  hasOwnBrowser(): boolean;
  frameDocument(pageId: string, nonce: string): string;
  /** Done when the document may get its script, which answers only who has the secret. */
  whenWanted(pageId: string): Promise<void>;
  /** What starts the frame; the page that a window names, else the one that there is. */
  frameStart(pageId: string): PageStart | undefined;
  pageScript(): string;
  acceptSocket(socket: WebSocket, role: string, pageId: string): void;
  answerSync(pageId: string, question: Uint8Array): Promise<Uint8Array>;
  /** Keeps a file that a browser handed over without its path. */
  keepFile(name: string, content: IncomingMessage): Promise<string>;
}

export interface PageServer {
  port: number;
  /** What a browser has to send in order to be answered. */
  cookie: { name: string; value: string; expires: number };
  /** Opens the page, in a browser that has the cookie. */
  address(pageId: string, host: string): string;
  /** Opens the page in any browser, once. */
  link(pageId: string, host: string): string;
  close(): void;
}

// Imported, the module would bring all of `fetch` along, for which the browser would have to wait.
const { createServer } = process.getBuiltinModule("node:http");

const OWN_PATH = "/.desktop/";

/** Serves the page schemes on the loopback interface to this application's own page, and to nobody else. */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const admission = createAdmission();
  const server = createServer((request, response) => {
    respond(request, response).catch((error) => {
      console.error("[desktop] Failed to answer the page:", error);
      if (response.headersSent) response.destroy();
      else sendText(response, 500, "Internal error");
    });
  });
  const listenAt = (port: number) =>
    new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(port, "127.0.0.1", () => {
        server.off("error", reject);
        resolve();
      });
    });
  // A browser that was given a link keeps the page's settings and instruments under its port.
  // Should another program always have that port, it is the next one every time.
  const own = options.profile ? portOf(options.profile) : 0;
  await listenAt(own)
    .catch(() => listenAt(own && own + 1))
    .catch(() => listenAt(0));
  const { port } = server.address() as AddressInfo;

  const schemeOf = (request: IncomingMessage) => schemeOfHost(request.headers.host, options.schemes.keys(), port);

  async function respond(request: IncomingMessage, response: ServerResponse) {
    const scheme = schemeOf(request);
    if (!scheme) return sendText(response, 403, "Unknown host");
    const url = request.url?.startsWith("/") ? URL.parse(`http://${request.headers.host}${request.url}`) : null;
    if (!url) return sendText(response, 400, "Bad address");

    if (url.pathname === `${OWN_PATH}start` && options.hasOwnBrowser()) {
      return sendFrame(response, url.searchParams.get("page") ?? "");
    }
    if (url.pathname === `${OWN_PATH}open`) {
      const pageId = admission.redeemKey(url.searchParams.get("key"));
      if (!pageId) return sendText(response, 403, "This link has been used. Start the studio again for a new one.");
      response.setHeader("Set-Cookie", admission.cookieHeader);
      return sendFrame(response, pageId, admission.pageKey);
    }
    if (isForeignOrigin(request)) return sendText(response, 403, "Foreign origin");
    if (!admission.hasSecret(request)) return sendText(response, 403, "Open the studio with the link that it printed");

    if (url.pathname.startsWith(OWN_PATH)) return respondOwn(url, request, response);
    if (request.headers["sec-fetch-dest"] === "document") {
      return sendFrame(response, "");
    }
    return respondFromScheme(scheme, request, response);
  }

  /** A page key comes along only with what a link opened: who has no more than the cookie isn't told. */
  async function sendFrame(response: ServerResponse, pageId: string, pageKey?: string) {
    const nonce = randomUUID();
    response.writeHead(200, {
      "Content-Type": "text/html; charset=utf-8",
      "Cache-Control": "no-store",
      "Referrer-Policy": "same-origin",
      "Content-Security-Policy": allowInlineScripts(FRAME_POLICY, nonce),
    });
    response.write(options.frameDocument(pageId, nonce));
    await options.whenWanted(pageId);
    if (pageKey) response.write(inlineScript(`keepPageKey(${JSON.stringify(pageKey)});`, nonce));
    response.end(`<script src="${OWN_PATH}frame.js?page=${encodeURIComponent(pageId)}"></script>`);
  }

  async function respondOwn(url: URL, request: IncomingMessage, response: ServerResponse) {
    const pageId = url.searchParams.get("page") ?? "";
    if (request.method === "POST" && !admission.hasPageKey(request)) return sendText(response, 403, "No page key");
    switch (`${request.method} ${url.pathname.slice(OWN_PATH.length)}`) {
      case "GET frame.js":
        response.writeHead(200, { "Content-Type": "text/javascript; charset=utf-8", "Cache-Control": "no-store" });
        return response.end(frameScript(pageId));
      case "POST ticket":
        return response.end(admission.issueTicket());
      case "POST sync":
        return response.end(await options.answerSync(pageId, await buffer(request)));
      case "POST file":
        return response.end(await options.keepFile(url.searchParams.get("name") ?? "", request));
    }
    return sendText(response, 404, "Not found");
  }

  /** Our own browser goes nowhere but here, so there the cookie is enough to be told the key. */
  function frameScript(pageId: string): string {
    const args = [options.frameStart(pageId) ?? null, ...(options.hasOwnBrowser() ? [admission.pageKey] : [])];
    return `startFrame(${args.map((arg) => JSON.stringify(arg)).join(", ")});`;
  }

  async function respondFromScheme(scheme: string, request: IncomingMessage, response: ServerResponse) {
    const handler = options.schemes.get(scheme)!;
    const answer = await handler(webRequest(`${scheme}://app${request.url}`, request));
    const isPage = isNavigation(request) && answer.headers.get("content-type")?.startsWith("text/html");
    const headers = Object.fromEntries(answer.headers);
    if (headers.location) {
      const target = new URL(headers.location, `${scheme}://app${request.url}`).href;
      // An answer without content leaves the page where it is.
      if (isNavigation(request) && options.isRedirectPrevented(target)) return response.writeHead(204).end();
      headers.location = toWebAddress(target, options.schemes.keys(), usedPort(request)) ?? target;
    }
    if (isPage) {
      delete headers["content-length"];
      headers["content-type"] = "text/html; charset=utf-8";
    }
    const nonce = randomUUID();
    const body = isPage
      ? Buffer.from(withScript(withNonce(await answer.text(), nonce), inlineScript(options.pageScript(), nonce)))
      : answer.body;
    const changed = options.changeHeaders(headers);
    const policy = changed["content-security-policy"];
    if (isPage && policy) changed["content-security-policy"] = allowInlineScripts(policy, nonce);
    response.writeHead(answer.status, answer.statusText || undefined, changed);
    if (!body || body instanceof Buffer) return response.end(body ?? undefined);
    // A page that goes away in the middle is no failure.
    await pipeline(Readable.fromWeb(body as ReadableStream), response).catch(() => {});
  }

  // The socket library is loaded while the browser starts.
  const sockets = import("ws").then(
    ({ WebSocketServer }) => new WebSocketServer({ noServer: true, perMessageDeflate: true, maxPayload: 2 ** 30 }),
  );
  server.on("upgrade", async (request, socket, head) => {
    // Node leaves the socket to its listener, and a peer that hangs up must not end the application.
    socket.on("error", () => {});
    const isOwn = schemeOf(request) && request.headers.origin && !isForeignOrigin(request);
    if (!isOwn || !admission.hasSecret(request) || !request.url?.startsWith(`${OWN_PATH}channel?`)) {
      return socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
    }
    const parameters = new URLSearchParams(request.url.slice(request.url.indexOf("?")));
    if (!admission.redeemTicket(parameters.get("ticket"))) {
      return socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
    }
    (await sockets).handleUpgrade(request, socket, head, (accepted) =>
      options.acceptSocket(accepted, parameters.get("role") ?? "", parameters.get("page") ?? ""),
    );
  });

  return {
    port,
    cookie: admission.cookie,
    address: (pageId, host) => `http://${host}${OWN_PATH}start?page=${pageId}`,
    link: (pageId, host) => `http://${host}${OWN_PATH}open?key=${admission.issueKey(pageId)}`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** None when the browser maps the page's host to this server by itself. */
const usedPort = ({ headers }: IncomingMessage): number | undefined => Number(headers.host?.split(":")[1]) || undefined;

const isNavigation = (request: IncomingMessage): boolean => request.headers["sec-fetch-mode"] === "navigate";

function webRequest(address: string, request: IncomingMessage): Request {
  const headers = Object.entries(request.headers).filter(([name]) => name !== "cookie" && name !== "host");
  const hasBody = request.method !== "GET" && request.method !== "HEAD";
  return new Request(address, {
    method: request.method,
    headers: headers.map(([name, value]) => [name, String(value)] as [string, string]),
    ...(hasBody ? { body: Readable.toWeb(request) as ReadableStream, duplex: "half" } : {}),
  });
}

/** The document's own scripts run, and none that somebody has got into it later. */
const withNonce = (html: string, nonce: string): string =>
  html.replaceAll(/<script(?![^>]*\ssrc=)/gi, `<script nonce="${nonce}"`);

/** As the first one of the document, so that it runs before the page's own. */
function withScript(html: string, script: string): string {
  const head = /<head(\s[^>]*)?>/i.exec(html) ?? /<!doctype[^>]*>/i.exec(html);
  const place = head ? head.index + head[0].length : 0;
  return html.slice(0, place) + script + html.slice(place);
}

function sendText(response: ServerResponse, status: number, text: string) {
  response.writeHead(status, { "Content-Type": "text/plain; charset=utf-8", "Cache-Control": "no-store" });
  response.end(`${text}\n`);
}

/** Below those that systems give out by themselves. */
function portOf(profile: string): number {
  const [first, count] = [20_000, 12_000];
  const sum = [...profile].reduce((soFar, letter) => (soFar * 31 + letter.codePointAt(0)!) % 1_000_003, 7);
  return first + (sum % count);
}
