import { randomUUID } from "node:crypto";
import type { AuthUser } from "@corvane/api-contracts";
import { Refusal } from "../http/refusal.ts";
import { isSameSecret, newSecret } from "./secrets.ts";

const HANDSHAKE_MS = 10 * 60 * 1000;
/** Of one caller. Anybody who reaches the port can begin one. */
const MAX_HANDSHAKES = 200;

/** One sign-in that a studio has begun and its user has to confirm in the browser. */
interface Handshake {
  readonly caller: string;
  readonly secret: string;
  readonly expiresAt: number;
  readonly deviceLabel?: string;
  /** The code is null once it was used. */
  confirmed?: { readonly user: AuthUser; readonly code: string | null };
}

/** They are kept in memory: after a restart the user begins again. */
interface Handshakes {
  begin(caller: string, deviceLabel?: string): { handshakeId: string; handshakeSecret: string; expiresAt: string };
  /** Null when it doesn't wait any more. */
  begunAt(id: string): number | null;
  confirm(id: string, user: AuthUser): void;
  status(id: string, secret: string): object;
  end(id: string, secret: string): void;
  /** Whether the studio is signed in with it. */
  isTaken(id: string): boolean;
  /** The user to whom the code was given, once. */
  useCode(code: string, email: string): AuthUser | undefined;
}

export function createHandshakes(): Handshakes {
  const handshakes = new Map<string, Handshake>();

  function find(id: string, secret: string): Handshake {
    const found = handshakes.get(id);
    if (!found || !isSameSecret(secret, found.secret)) throw requestIsOver();
    return found;
  }

  const isOpen = ({ expiresAt }: Handshake) => expiresAt > Date.now();

  return {
    begin(caller, deviceLabel) {
      for (const [id, handshake] of handshakes) if (!isOpen(handshake)) handshakes.delete(id);
      const ofCaller = [...handshakes].filter(([, handshake]) => handshake.caller === caller);
      if (ofCaller.length >= MAX_HANDSHAKES) handshakes.delete(ofCaller[0][0]);
      const [handshakeId, handshakeSecret] = [randomUUID(), newSecret()];
      const expiresAt = Date.now() + HANDSHAKE_MS;
      handshakes.set(handshakeId, { caller, secret: handshakeSecret, expiresAt, deviceLabel });
      return { handshakeId, handshakeSecret, expiresAt: new Date(expiresAt).toISOString() };
    },
    begunAt(id) {
      const found = handshakes.get(id);
      return found && isOpen(found) && !found.confirmed ? found.expiresAt - HANDSHAKE_MS : null;
    },
    confirm(id, user) {
      const found = handshakes.get(id);
      if (!found || !isOpen(found) || found.confirmed) throw requestIsOver();
      found.confirmed = { user, code: newSecret() };
    },
    status(id, secret) {
      const handshake = find(id, secret);
      const { expiresAt, deviceLabel, confirmed } = handshake;
      const facts = { expiresAt: new Date(expiresAt).toISOString(), ...(deviceLabel && { deviceLabel }) };
      if (confirmed?.code === null) return { status: "consumed", ...facts };
      if (!isOpen(handshake)) return { status: "expired", ...facts };
      if (!confirmed) return { status: "pending", shouldRetry: false, ...facts };
      return { status: "confirmed", userEmail: confirmed.user.email, otpCode: confirmed.code, ...facts };
    },
    end(id, secret) {
      // Its user may still be told.
      if (find(id, secret).confirmed?.code !== null) handshakes.delete(id);
    },
    isTaken: (id) => handshakes.get(id)?.confirmed?.code === null,
    useCode(code, email) {
      for (const handshake of handshakes.values()) {
        const { confirmed } = handshake;
        if (!confirmed?.code || !isOpen(handshake) || !isSameSecret(code, confirmed.code)) continue;
        if (confirmed.user.email !== email) return undefined;
        handshake.confirmed = { user: confirmed.user, code: null };
        return confirmed.user;
      }
      return undefined;
    },
  };
}

export const requestIsOver = (): Refusal =>
  new Refusal(404, "SIGN_IN_OVER", "This sign-in request has ended. Please begin again in the studio.");
