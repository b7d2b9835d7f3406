import type { IncomingHttpHeaders } from "node:http";
import { hostname, networkInterfaces } from "node:os";
import { Refusal } from "./refusal.ts";

const STUDIO_ORIGIN = /^http:\/\/app\.corvaneapp\.localhost(:\d{1,5})?$/;

/** Under which names the service can be reached. Another one in a request means that a web page was led here. */
export function ownNames(boundTo: string): ReadonlySet<string> {
  const names = ["localhost", "127.0.0.1", "[::1]"];
  if (isLoopback(boundTo)) return new Set(names);
  const addresses = Object.values(networkInterfaces()).flatMap((list = []) =>
    list.map(({ address, family }) => (family === "IPv6" ? `[${address}]` : address)),
  );
  const own = hostname().toLowerCase();
  return new Set([...names, ...addresses, own, `${own}.local`, boundTo.toLowerCase()]);
}

export const isLoopback = (host: string): boolean => ["localhost", "127.0.0.1", "::1"].includes(host);

/** The allowed origin, if the request names one. Programs name none: for them, as for pages, the token decides. */
export function checkCaller(
  { host = "", origin }: IncomingHttpHeaders,
  names: ReadonlySet<string>,
): string | undefined {
  if (!names.has(host.toLowerCase().replace(/:\d+$/, ""))) {
    throw new Refusal(421, "WRONG_HOST", "The service doesn't answer under this name.");
  }
  if (origin === undefined || isAllowedOrigin(origin, host)) return origin;
  throw new Refusal(403, "ORIGIN_NOT_ALLOWED", "Requests from this web page aren't allowed.");
}

const isAllowedOrigin = (origin: string, host: string): boolean =>
  STUDIO_ORIGIN.test(origin) || origin === `http://${host}`;
