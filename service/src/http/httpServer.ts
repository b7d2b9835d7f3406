/*
 * Makes an HTTP server out of a list of routes. A request passes the caller check, gets its CORS
 * headers, and then goes to the preflight answer or to the handler that the router finds. An
 * object from the handler is sent as JSON with status 200. Whatever is thrown on the way ends in
 * `refuse`, which turns it into a JSON error if the answer hasn't begun.
 */
import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { isDiskFull, isWriteRefused } from "../store/spareRoom.ts";
import { checkCaller } from "./callers.ts";
import { Refusal } from "./refusal.ts";
import { createRouter, JsonText, type Route } from "./router.ts";

/**
 * Browsers hide most headers of an answer from scripts of another origin unless they are listed
 * here.
 */
const EXPOSED_HEADERS = [
  "X-Ravo-Trace-Id",
  "X-Request-Id",
  "x-ravo-context-compacted",
  "Location",
  "Upload-Offset",
  "Upload-Length",
  "Tus-Resumable",
].join(", ");

/** So much is read of the body of a refused request. */
const MAX_DRAINED_BYTES = 16 * 1024 * 1024;

export function createHttpServer(routes: readonly Route[], names: ReadonlySet<string>): Server {
  const findRoute = createRouter(routes);

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader("X-Request-Id", randomUUID());
    try {
      const origin = checkCaller(request.headers, names);
      // Comes after the check, so a refused origin gets no permission, and before routing, so that
      // a studio can also read the errors thrown there.
      allowOrigin(response, origin);
      if (request.method === "OPTIONS" && origin) return answerPreflight(request, response);
      const { pathname, searchParams } = addressOf(request);
      const isHead = request.method === "HEAD";
      // An ordinary HEAD runs the GET handler, and Node leaves the body out. A tus HEAD has a
      // route of its own.
      const { handle, params } = findRoute(isHead && !isTusUpload(request) ? "GET" : (request.method ?? ""), pathname);
      const answer = await handle({ request, response, params, query: searchParams });
      if (answer) sendJson(response, 200, answer);
    } catch (error) {
      await refuse(request, response, error);
    }
  }

  // A studio that is busy for a while keeps its connections.
  return createServer({ keepAliveTimeout: 60_000 }, (request, response) => void serve(request, response));
}

export function sendJson(response: ServerResponse, status: number, body: object): void {
  // The length sent below counts bytes, not characters: "ü" is one character but two bytes.
  const text = body instanceof JsonText ? body.text : JSON.stringify(body);
  response.writeHead(status, {
    "Content-Type": "application/json; charset=utf-8",
    "Content-Length": Buffer.byteLength(text),
    "Cache-Control": "no-store",
  });
  response.end(text);
}

/** Queries can hold secrets, so an address is never logged. */
export function addressOf({ url = "/" }: IncomingMessage): URL {
  try {
    // A request's `url` is usually just path and query, which `URL` can't read without a base.
    return new URL(url, "http://service");
  } catch {
    throw new Refusal(400, "INVALID_REQUEST", "The address isn't valid.");
  }
}

const isTusUpload = ({ headers }: IncomingMessage) => headers["tus-resumable"] !== undefined;

function allowOrigin(response: ServerResponse, origin: string | undefined): void {
  // Set even without an origin, since a cache must not give one caller's answer to another.
  response.setHeader("Vary", "Origin");
  if (!origin) return;
  // Names the one origin, as browsers don't accept "*" together with credentials.
  response.setHeader("Access-Control-Allow-Origin", origin);
  response.setHeader("Access-Control-Allow-Credentials", "true");
  response.setHeader("Access-Control-Expose-Headers", EXPOSED_HEADERS);
}

function answerPreflight({ headers }: IncomingMessage, response: ServerResponse): void {
  response.writeHead(204, {
    "Access-Control-Allow-Methods": "GET, HEAD, POST, PUT, PATCH, DELETE",
    "Access-Control-Allow-Headers": headers["access-control-request-headers"] ?? "",
    "Access-Control-Max-Age": "600",
  });
  response.end();
}

async function refuse(request: IncomingMessage, response: ServerResponse, error: unknown): Promise<void> {
  const refusal = error instanceof Refusal ? error : new Refusal(500, "SERVICE_FAILED", failureText(error));
  // A request that was broken off fails too, but that is no fault worth logging.
  if (refusal !== error && !request.destroyed) console.error(`${request.method} failed:`, error);
  // The status can't be changed any more. Cutting the connection shows the client that the answer
  // isn't whole.
  if (response.headersSent) return void response.destroy();
  // What is left of a long body still lies on the connection, so it can't serve another request.
  if (!(await readToEnd(request))) response.setHeader("Connection", "close");
  sendJson(response, refusal.status, { error: refusal.message, code: refusal.code, ...refusal.details });
}

/** Of what fails here, only this is the user's to mend. */
function failureText(error: unknown): string {
  if (isDiskFull(error)) return "The disk is full, so this couldn't be saved. Make room on it, then try again.";
  return isWriteRefused(error)
    ? "The studio's folder can't be written to, so this couldn't be saved. Check who may change it, then try again."
    : "Something went wrong in the service.";
}

/** Whoever is still sending doesn't see an answer. Answers whether the rest was short enough to be waited for. */
async function readToEnd(request: IncomingMessage): Promise<boolean> {
  let length = 0;
  try {
    // Leaving the loop early would otherwise destroy the request, and the refusal couldn't be
    // sent.
    for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      length += chunk.length;
      if (length > MAX_DRAINED_BYTES) return false;
    }
    return true;
  } catch {
    return false;
  }
}
