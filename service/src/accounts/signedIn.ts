/*
 * Wraps handlers so that they run only for a bearer token with a session, whose fields they then
 * receive beside the request's own.
 */
import { signInRequired } from "../http/refusal.ts";
import type { Ask, Handler } from "../http/router.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";
import { findSession, type SignedIn } from "./sessions.ts";

export type SignedInAsk = Ask & SignedIn;
/** Makes a handler that only signed-in users reach. */
export type ForUsers = (handle: Handler<SignedInAsk>) => Handler;

export const forUsersOf =
  (db: ServiceDatabase): ForUsers =>
  (handle) =>
  (ask) => {
    // A missing or malformed header leaves `token` undefined and ends in the same refusal as an
    // unknown token.
    const [, token] = /^Bearer (\S+)$/i.exec(ask.request.headers.authorization ?? "") ?? [];
    const session = token && findSession(db, token);
    if (!session) throw signInRequired();
    return handle({ ...ask, ...session });
  };
