/*
 * Builds the routes by which studios sign in, stay signed in and sign out. With the owner key, a
 * studio gets a session at once. Otherwise it begins a handshake, the user confirms that in the
 * browser with a one-time key or the password, and the studio asks for the status until it finds a
 * code, which the verify route trades for a session. Handshakes, confirmation keys and waiting
 * password guesses stand in memory, while sessions are written through the database.
 */
import type { IncomingMessage } from "node:http";
import { setTimeout } from "node:timers/promises";
import { apiContracts, SESSION_ROUTES } from "@corvane/api-contracts";
import { uuidSchema } from "@corvane/project-ops";
import Database from "better-sqlite3";
import { z } from "zod";
import { Refusal } from "../http/refusal.ts";
import { checked, readJson } from "../http/requestBody.ts";
import { contractRoute, type Handler, type Route, route } from "../http/router.ts";
import { closeDatabase, type ServiceDatabase } from "../store/openDatabase.ts";
import { createConfirmationKeys } from "./confirmationKeys.ts";
import { createHandshakes, requestIsOver } from "./handshakes.ts";
import { proofOfOwner } from "./ownerKey.ts";
import { isSameSecret } from "./secrets.ts";
import { beginSession, endSession, refreshSession } from "./sessions.ts";
import type { ForUsers } from "./signedIn.ts";
import { sendSignInPage } from "./signInPage.ts";
import { localAccount, ownAccount, profileOf } from "./users.ts";

const HANDSHAKE = "/api/desktop-login/handshake";
const WRONG_PASSWORD_MS = 1000;

/**
 * Passwords typed in the browser pass through it too: one longer than 512 characters is refused
 * before it's compared.
 */
const secret = z.string().min(1).max(512);
/** The studio names the account that its projects belong to, or else all who own any. */
const localBody = z.object({ userId: uuidSchema.optional(), owners: z.array(z.string()).optional() });
const localSessionBody = localBody.extend({ studioId: uuidSchema.optional() });

interface AccountSettings {
  readonly ownerKey: string;
  /** With it a sign-in can be confirmed from another computer. */
  readonly password?: string;
}

/**
 * Each call makes its own handshakes and keys, so a sign-in begun through one set of routes can't
 * be confirmed through another.
 */
export function accountRoutes(
  db: ServiceDatabase,
  forUsers: ForUsers,
  { ownerKey, password }: AccountSettings,
  onSessionEnded: (sessionId: string) => void,
): Route[] {
  const handshakes = createHandshakes();
  const keys = createConfirmationKeys();
  // By caller, the end of their last guess. These promises never reject, and an entry goes once no
  // guess of the caller is waiting.
  const lastGuesses = new Map<string, Promise<unknown>>();

  // The handler runs only after the key was found right, so the body of a refused request isn't
  // even read.
  const forOwner =
    (handle: Handler): Handler =>
    (ask) => {
      const given = ask.request.headers["x-ravo-owner-key"];
      if (typeof given !== "string" || !isSameSecret(given, ownerKey)) {
        throw new Refusal(403, "OWNER_KEY_REQUIRED", "Only the owner of the service's data can do this.");
      }
      return handle(ask);
    };

  /** One guess of a caller after the other, so that guessing takes for ever, but holds up nobody else. */
  async function checkPassword(given: string, caller: string): Promise<void> {
    // Three wrong guesses sent at once are refused after about 1, 2 and 3 seconds. A right one
    // waits for those before it, but adds no wait of its own.
    const guess = (lastGuesses.get(caller) ?? Promise.resolve()).then(async () => {
      // Where no password is set, each guess ends as a wrong one.
      if (password && isSameSecret(given, password)) return;
      await setTimeout(WRONG_PASSWORD_MS);
      throw new Refusal(403, "WRONG_PASSWORD", "The password isn't right. Please try again.");
    });
    // Swallows the refusal, or the next guess in the chain would fail with it instead of being
    // checked.
    const settled = guess
      .catch(() => {})
      .then(() => {
        // A later guess may have put its own promise here. Deleting that would let the next guess
        // run beside it rather than after it.
        if (lastGuesses.get(caller) === settled) lastGuesses.delete(caller);
      });
    // Set before anything is awaited, so two requests can't queue behind the same guess.
    lastGuesses.set(caller, settled);
    await guess;
  }

  return [
    route("GET /local/proof/:question", ({ params }) => ({ proof: proofOfOwner(ownerKey, params.question) })),
    route(
      "POST /local/session",
      forOwner(async ({ request }) => {
        // The studio's id isn't part of the ownership: it only makes beginSession go on with that
        // studio's earlier session.
        const { studioId, ...ownership } = await readJson(request, localSessionBody);
        const { refresh_token, user } = beginSession(db, ownAccount(db, ownership), studioId);
        return { refresh_token, user };
      }),
    ),
    route(
      "POST /local/confirmation",
      forOwner(async ({ request }) => {
        return { key: keys.issue(ownAccount(db, await readJson(request, localBody)).id) };
      }),
    ),
    // Nobody else can read the file while the service works on it.
    route(
      "POST /local/copy",
      forOwner(async () => {
        const draft = `${db.name}.copy-draft`;
        // The copy is made in steps between other work, so the service goes on answering
        // meanwhile.
        await db.backup(draft);
        // It may be put in the file's place by hand.
        closeDatabase(new Database(draft));
        return { ok: true };
      }),
    ),

    route(`POST ${HANDSHAKE}`, async ({ request }) => {
      const { deviceLabel } = await readJson(request, z.object({ deviceLabel: z.string().max(200).nullish() }));
      const handshake = handshakes.begin(callerOf(request), deviceLabel ?? undefined);
      return { ...handshake, confirmUrl: `http://${request.headers.host}/desktop-login/${handshake.handshakeId}` };
    }),
    route(`GET ${HANDSHAKE}/:id`, ({ params, query }) =>
      handshakes.status(params.id, checked(secret, query.get("secret"))),
    ),
    route(`DELETE ${HANDSHAKE}/:id`, ({ params, query }) => {
      // An unknown id and a wrong secret get the same 404, so the answer doesn't tell whether the
      // handshake exists.
      handshakes.end(params.id, checked(secret, query.get("secret")));
      return { ok: true };
    }),
    route("GET /desktop-login/:id", ({ params, response }) => {
      // The id becomes part of the page's script.
      const handshakeId = checked(uuidSchema, params.id);
      // Null for a request that's over or already confirmed. The page is sent all the same and is
      // given the null.
      const begunAt = handshakes.begunAt(handshakeId);
      sendSignInPage(response, { handshakeId, begunAt, takesPassword: password !== undefined });
      return undefined;
    }),
    route("GET /desktop-login/:id/taken", ({ params }) => ({ isTaken: handshakes.isTaken(params.id) })),
    route("POST /desktop-login/:id", async ({ request, params }) => {
      // A body with both fields counts as a key: the union takes the first shape that fits and
      // drops the rest.
      const confirmation = await readJson(
        request,
        z.union([z.object({ key: secret }), z.object({ password: secret })]),
      );
      // Asked first, so that a request that's over neither uses up a key nor waits in the queue of
      // guesses. As the password check can take a while, confirm() looks once more whether the
      // request is still open.
      if (handshakes.begunAt(params.id) === null) throw requestIsOver();
      if ("password" in confirmation) {
        await checkPassword(confirmation.password, callerOf(request));
        handshakes.confirm(params.id, localAccount(db));
        return { ok: true };
      }
      // The key is gone after this, even if it had expired or the confirmation below fails.
      const userId = keys.use(confirmation.key);
      if (!userId)
        throw new Refusal(403, "KEY_USED", "This page can't be used any more. Please begin again in the studio.");
      handshakes.confirm(params.id, localAccount(db, userId));
      return { ok: true };
    }),

    route(`POST ${SESSION_ROUTES.verify}`, async ({ request }) => {
      const code = await readJson(
        request,
        z.object({ kind: z.literal("magiclink"), token: secret, email: z.string() }),
      );
      // Works once: the code is then set to null, and the handshake's status turns to "consumed".
      const user = handshakes.useCode(code.token, code.email);
      if (!user) throw new Refusal(403, "CODE_INVALID", "The sign-in code isn't valid any more. Please try again.");
      return beginSession(db, user);
    }),
    route(`POST ${SESSION_ROUTES.refresh}`, async ({ request }) => {
      const { refresh_token } = await readJson(request, z.object({ refresh_token: secret }));
      return refreshSession(db, refresh_token);
    }),
    route(
      `POST ${SESSION_ROUTES.signOut}`,
      forUsers(({ sessionId }) => {
        // Ended first, so that by the time the callback hears of it, the session's tokens find
        // nobody any more.
        endSession(db, sessionId);
        onSessionEnded(sessionId);
        return { ok: true };
      }),
    ),
    contractRoute(
      apiContracts.account.profile,
      forUsers(({ userId }) => ({ profile: profileOf(db, userId) })),
    ),
  ];
}

/**
 * Empty if the connection is already gone. Such callers share one queue of guesses and one limit
 * of handshakes.
 */
const callerOf = ({ socket }: IncomingMessage): string => socket.remoteAddress ?? "";
