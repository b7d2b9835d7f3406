import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

const COOKIE = "desktop-key";
/** The page's second secret, which it sends along itself. */
const PAGE_KEY_HEADER = "x-desktop-page-key";

/** A browser drops a cookie without an end with its last window, but a window may be opened again. */
const COOKIE_SECONDS = 30 * 24 * 60 * 60;
/** The socket is opened at once. */
const TICKET_MS = 30_000;

/**
 * Who may speak to the page server. Every program and every web page on the machine can reach its port, so a request
 * has to carry this launch's secret, in a cookie that no script can read and no other site's request carries. Our own
 * browser is given it when it starts; any other gets it in exchange for a link's key, which works once.
 *
 * Cookies don't separate ports: another server on this machine would see this one if the user visited it. So whatever
 * reaches the application also needs the page's key, which the page keeps where only its own address can read it.
 */
export interface Admission {
  /** A key for one opening of that page. */
  issueKey(pageId: string): string;
  /** The page that the key opens; none for a key that is unknown or used. */
  redeemKey(key: string | null): string | undefined;
  cookie: { name: string; value: string; expires: number };
  cookieHeader: string;
  hasSecret(request: IncomingMessage): boolean;
  pageKey: string;
  hasPageKey(request: IncomingMessage): boolean;
  /** Opens one socket. */
  issueTicket(): string;
  redeemTicket(ticket: string | null): boolean;
}

export function createAdmission(): Admission {
  const secret = createSecret();
  const pageKey = createSecret();
  const keys = new Map<string, string>();
  const tickets = new Map<string, number>();
  return {
    issueKey(pageId) {
      const key = createSecret();
      keys.set(key, pageId);
      return key;
    },
    redeemKey(key) {
      const pageId = keys.get(key ?? "");
      keys.delete(key ?? "");
      return pageId;
    },
    cookie: { name: COOKIE, value: secret, expires: Math.floor(Date.now() / 1000) + COOKIE_SECONDS },
    cookieHeader: `${COOKIE}=${secret}; Path=/; Max-Age=${COOKIE_SECONDS}; HttpOnly; SameSite=Strict`,
    hasSecret: (request) => cookiesOf(request).some((value) => isSame(value, secret)),
    pageKey,
    hasPageKey: ({ headers }) => isSame(String(headers[PAGE_KEY_HEADER] ?? ""), pageKey),
    issueTicket() {
      for (const [ticket, endsAt] of tickets) if (endsAt < Date.now()) tickets.delete(ticket);
      const ticket = createSecret();
      tickets.set(ticket, Date.now() + TICKET_MS);
      return ticket;
    },
    redeemTicket(ticket) {
      const endsAt = tickets.get(ticket ?? "") ?? 0;
      tickets.delete(ticket ?? "");
      return endsAt >= Date.now();
    },
  };
}

const createSecret = (): string => randomBytes(32).toString("base64url");

/**
 * Pages of other origins, also of another port of the same host, whose requests carry the same cookies. Those may not
 * open the studio's own document either: it would take the place of the one that the user has open. Other sites' requests
 * for it come without the cookie.
 */
export const isForeignOrigin = ({ headers }: IncomingMessage): boolean =>
  (headers.origin !== undefined && headers.origin !== `http://${headers.host}`) ||
  headers["sec-fetch-site"] === "same-site" ||
  (headers["sec-fetch-site"] === "cross-site" && headers["sec-fetch-dest"] !== "document");

const cookiesOf = ({ headers }: IncomingMessage): string[] =>
  (headers.cookie ?? "")
    .split("; ")
    .filter((cookie) => cookie.startsWith(`${COOKIE}=`))
    .map((cookie) => cookie.slice(COOKIE.length + 1));

/** Bytes are counted, not characters: the comparison throws for unequal lengths. */
function isSame(value: string, secret: string): boolean {
  const [given, expected] = [Buffer.from(value), Buffer.from(secret)];
  return given.length === expected.length && timingSafeEqual(given, expected);
}
