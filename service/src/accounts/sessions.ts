import { randomUUID } from "node:crypto";
import type { AuthUser } from "@corvane/api-contracts";
import { Refusal } from "../http/refusal.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { isDiskFull, writeWithSpareRoom } from "../store/spareRoom.ts";
import { hashOf, newSecret } from "./secrets.ts";

const HOUR_MS = 60 * 60 * 1000;
const ACCESS_MS = HOUR_MS;
const REFRESH_MS = 90 * 24 * HOUR_MS;

interface IssuedSession {
  readonly access_token: string;
  readonly refresh_token: string;
  /** In seconds since 1970. */
  readonly expires_at: number;
  readonly user: AuthUser;
}

export interface SignedIn {
  readonly userId: string;
  readonly sessionId: string;
}

/** A studio that names itself goes on with its last session: what it has written in the chats before is still its own. */
export function beginSession(db: ServiceDatabase, user: AuthUser, studioId?: string): IssuedSession {
  return writeSessions(db, () => {
    const sessionId = studioId ? `${studioId} ${user.id}` : randomUUID();
    // In memory, nothing else keeps the ids apart.
    const insert = "INSERT INTO sessions SELECT ?, ?, ? WHERE NOT EXISTS (SELECT 1 FROM sessions WHERE id = ?)";
    statement(db, insert).run(sessionId, user.id, Date.now(), sessionId);
    return issueTokens(db, sessionId, user, null);
  });
}

/**
 * A refresh token holds until its successor is used. If the answer that brought the successor was lost on its way, the
 * studio asks again with the old one, and must not be signed out for it.
 */
export function refreshSession(db: ServiceDatabase, refreshToken: string): IssuedSession {
  return writeSessions(db, () => {
    const hash = hashOf(refreshToken);
    const found = statement<{ session_id: string; predecessor: string | null; id: string; email: string }>(
      db,
      `SELECT session_id, predecessor, users.id, email
       FROM session_tokens JOIN sessions ON sessions.id = session_id JOIN users ON users.id = user_id
       WHERE hash = ? AND kind = 'refresh' AND expires_at > ?`,
    ).get(hash, Date.now());
    if (!found) throw new Refusal(400, "INVALID_REFRESH_TOKEN", "Invalid Refresh Token: Already Used");
    if (found.predecessor) {
      const used = "DELETE FROM session_tokens WHERE kind = 'refresh' AND (hash = ? OR predecessor = ? AND hash <> ?)";
      statement(db, used).run(found.predecessor, found.predecessor, hash);
    }
    return issueTokens(db, found.session_id, { id: found.id, email: found.email }, hash);
  });
}

export function findSession(db: ServiceDatabase, accessToken: string): SignedIn | undefined {
  return statement<SignedIn>(
    db,
    `SELECT user_id AS userId, session_id AS sessionId
     FROM session_tokens JOIN sessions ON sessions.id = session_id
     WHERE hash = ? AND kind = 'access' AND expires_at > ?`,
  ).get(hashOf(accessToken), Date.now());
}

export function endSession(db: ServiceDatabase, sessionId: string): void {
  writeSessions(db, () => statement(db, "DELETE FROM sessions WHERE id = ?").run(sessionId));
  // Where a full disk has moved them to memory, the one in the file would hold again after the next start.
  const end = () => void statement(db, "DELETE FROM main.sessions WHERE id = ?").run(sessionId);
  if (!writeWithSpareRoom(db, end)) console.warn("The disk is full: a sign-out is written down once there is room.");
}

/** Before the service ends: what a full disk has kept in memory is gone after that. */
export const keepSessions = (db: ServiceDatabase): void => writeSessions(db, () => {});

/**
 * At each start. Whoever took the port in the moment in which the last service ended may have got an access token; studios
 * renew theirs by themselves.
 */
export function forgetOldTokens(db: ServiceDatabase): void {
  writeSessions(db, () => {
    statement(db, "DELETE FROM session_tokens WHERE kind = 'access' OR expires_at <= ?").run(Date.now());
    statement(db, "DELETE FROM sessions WHERE id NOT IN (SELECT session_id FROM session_tokens)").run();
  });
}

/**
 * Whoever finds their disk full has to get to their projects all the same. From then on the sessions stand in memory, where
 * the same statements find them, until a later write finds room for them.
 */
function writeSessions<Result>(db: ServiceDatabase, work: () => Result): Result {
  try {
    return db.transaction(() => {
      moveToFile(db);
      return work();
    })();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    db.exec(`PRAGMA temp_store = MEMORY;
      CREATE TEMP TABLE IF NOT EXISTS sessions AS SELECT * FROM main.sessions;
      CREATE TEMP TABLE IF NOT EXISTS session_tokens AS SELECT * FROM main.session_tokens`);
    return db.transaction(work)();
  }
}

function moveToFile(db: ServiceDatabase): void {
  const areInMemory = statement(db, "SELECT 1 FROM temp.sqlite_schema WHERE name = 'sessions'").get();
  if (!areInMemory) return;
  // In memory, an ended session leaves its tokens behind.
  db.exec(`DELETE FROM main.sessions;
    INSERT INTO main.sessions SELECT * FROM temp.sessions;
    INSERT INTO main.session_tokens SELECT * FROM temp.session_tokens
      WHERE session_id IN (SELECT id FROM temp.sessions);
    DROP TABLE temp.sessions;
    DROP TABLE temp.session_tokens`);
}

function issueTokens(
  db: ServiceDatabase,
  sessionId: string,
  user: AuthUser,
  predecessor: string | null,
): IssuedSession {
  const [accessToken, refreshToken] = [newSecret(), newSecret()];
  const now = Date.now();
  const insert = statement(db, "INSERT INTO session_tokens VALUES (?, ?, ?, ?, ?)");
  insert.run(hashOf(accessToken), sessionId, "access", null, now + ACCESS_MS);
  insert.run(hashOf(refreshToken), sessionId, "refresh", predecessor, now + REFRESH_MS);
  return {
    access_token: accessToken,
    refresh_token: refreshToken,
    expires_at: Math.floor((now + ACCESS_MS) / 1000),
    user,
  };
}
