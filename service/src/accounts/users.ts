import { randomUUID } from "node:crypto";
import type { AuthUser, ProfileRow } from "@corvane/api-contracts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

/** Nobody gets mail there. The address only tells the account apart from one at a real service. */
const LOCAL_EMAIL = "me@this-computer.localhost";

/**
 * The account of whoever owns the data folder. A studio names the one that it knows: its projects belong to that id, also
 * after the service's own data were lost.
 */
export function localAccount(db: ServiceDatabase, knownId?: string): AuthUser {
  const sql = knownId ? "SELECT id, email FROM users WHERE id = ?" : "SELECT id, email FROM users ORDER BY created_at";
  const existing = statement<AuthUser>(db, sql).get(...(knownId ? [knownId] : []));
  if (existing) return existing;
  const id = knownId ?? randomUUID();
  statement(db, "INSERT INTO users (id, email, created_at) VALUES (?, ?, ?)").run(id, LOCAL_EMAIL, Date.now());
  return { id, email: LOCAL_EMAIL };
}

interface Ownership {
  readonly userId?: string | undefined;
  readonly owners?: readonly string[] | undefined;
}

/** Among the owners may be accounts of another service, whose projects aren't shown here. */
export function ownAccount(db: ServiceDatabase, { userId, owners = [] }: Ownership): AuthUser {
  const isKnown = statement(db, "SELECT id FROM users WHERE id = ?");
  return localAccount(db, userId ?? owners.find((id) => isKnown.get(id)));
}

/** Null for a user who has told nothing of themselves. */
export function profileOf(db: ServiceDatabase, userId: string): ProfileRow | null {
  return statement<ProfileRow>(db, "SELECT full_name, avatar_url FROM profiles WHERE id = ?").get(userId) ?? null;
}
