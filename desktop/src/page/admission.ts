import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

const COOKIE = "desktop-key";

/**
 * Who may speak to the page server. Every program and every web page on the machine can reach its port, so a request
 * has to carry this launch's secret, in a cookie that no script can read and no other site's request carries. Our own
 * browser is given it when it starts; any other gets it in exchange for a link's key, which works once.
 */
export interface Admission {
  /** A key for one opening of that page. */
  issueKey(pageId: string): string;
  /** The page that the key opens; none for a key that is unknown or used. */
  redeemKey(key: string | null): string | undefined;
  cookie: { name: string; value: string };
  cookieHeader: string;
  hasSecret(request: IncomingMessage): boolean;
}

export function createAdmission(): Admission {
  const secret = randomBytes(32).toString("base64url");
  const keys = new Map<string, string>();
  return {
    issueKey(pageId) {
      const key = randomBytes(32).toString("base64url");
      keys.set(key, pageId);
      return key;
    },
    redeemKey(key) {
      const pageId = keys.get(key ?? "");
      keys.delete(key ?? "");
      return pageId;
    },
    cookie: { name: COOKIE, value: secret },
    cookieHeader: `${COOKIE}=${secret}; Path=/; HttpOnly; SameSite=Strict`,
    hasSecret: (request) => cookiesOf(request).some((value) => isSame(value, secret)),
  };
}

/**
 * Pages of other origins, also of another port of the same host, whose requests carry the same cookies. Opening the
 * studio's own document is no secret to them: they can't look into it.
 */
export const isForeignOrigin = ({ headers }: IncomingMessage): boolean =>
  (headers.origin !== undefined && headers.origin !== `http://${headers.host}`) ||
  (headers["sec-fetch-dest"] !== "document" && ["cross-site", "same-site"].includes(String(headers["sec-fetch-site"])));

const cookiesOf = ({ headers }: IncomingMessage): string[] =>
  (headers.cookie ?? "")
    .split("; ")
    .filter((cookie) => cookie.startsWith(`${COOKIE}=`))
    .map((cookie) => cookie.slice(COOKIE.length + 1));

const isSame = (value: string, secret: string): boolean =>
  value.length === secret.length && timingSafeEqual(Buffer.from(value), Buffer.from(secret));
