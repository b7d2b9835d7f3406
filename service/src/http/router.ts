import type { IncomingMessage, ServerResponse } from "node:http";
import type { ApiContract } from "@corvane/api-contracts";
import { notFound, Refusal } from "./refusal.ts";

export interface Ask {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly params: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
}

/**
 * What it gives becomes the answer's JSON body. A handler that writes the answer itself gives nothing, and has begun it by
 * the time it ends.
 */
export type Handler<Asked extends Ask = Ask> = (ask: Asked) => object | undefined | Promise<object | undefined>;

export interface Route {
  readonly method: string;
  /** A segment such as ":projectId" stands for a parameter; a last "*" for the rest of the path. */
  readonly path: string;
  readonly handle: Handler;
}

/** `route("POST /auth/refresh", ask => …)` */
export function route(methodAndPath: string, handle: Handler): Route {
  const [method, path] = methodAndPath.split(" ");
  return { method, path, handle };
}

export const contractRoute = ({ method, route: path }: ApiContract, handle: Handler): Route => ({
  method,
  path,
  handle,
});

/** An answer's body that is JSON text already. */
export class JsonText {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type FindRoute = (method: string, path: string) => { handle: Handler; params: Record<string, string> };

export function createRouter(routes: readonly Route[]): FindRoute {
  const patterns = routes.map(({ method, path, handle }) => ({ method, handle, segments: path.split("/") }));
  return (method, path) => {
    const segments = path.split("/").map(decodeSegment);
    let isKnownPath = false;
    for (const pattern of patterns) {
      const params = matchSegments(pattern.segments, segments);
      if (params && pattern.method === method) return { handle: pattern.handle, params };
      isKnownPath ||= params !== null;
    }
    if (isKnownPath) throw new Refusal(405, "METHOD_NOT_ALLOWED", `${method} isn't possible here.`);
    throw notFound("This address");
  };
}

function matchSegments(pattern: readonly string[], segments: readonly string[]): Record<string, string> | null {
  const takesRest = pattern.at(-1) === "*";
  if (takesRest ? segments.length < pattern.length : segments.length !== pattern.length) return null;
  const params: Record<string, string> = {};
  for (const [index, part] of pattern.entries()) {
    if (takesRest && index === pattern.length - 1) params.rest = segments.slice(index).join("/");
    else if (part.startsWith(":") && segments[index]) params[part.slice(1)] = segments[index];
    else if (part !== segments[index]) return null;
  }
  return params;
}

function decodeSegment(segment: string): string {
  try {
    return segment.includes("%") ? decodeURIComponent(segment) : segment;
  } catch {
    throw new Refusal(400, "INVALID_REQUEST", "The address isn't valid.");
  }
}
