/*
 * Runs the session functions on a real database file whose page limit plays the full disk. The
 * first test checks that signing in, renewing and signing out go on in memory, and that a sign-out
 * still reaches the file. The second checks that sessions held in memory move to the file once the
 * limit is raised. Both open the file again at the end, since only that shows what was really
 * written down.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { openDatabase } from "../store/openDatabase.ts";
import { beginSession, endSession, findSession, forgetOldTokens, keepSessions, refreshSession } from "./sessions.ts";
import { localAccount } from "./users.ts";

it("signs in also when the disk is full, and leaves nobody an access token from before a start", () => {
  const folder = mkdtempSync(join(tmpdir(), "sessions-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const db = openDatabase(join(folder, "service.db"));
  const user = localAccount(db);
  const before = beginSession(db, user);
  // No page may be added any more.
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  // Far more rows than the last pages have room for, so on the way the sessions move to memory.
  const sessions = Array.from({ length: 200 }, () => beginSession(db, user));
  // Shows that the limit really holds; otherwise the test would pass without ever leaving the
  // file.
  expect(() => db.exec("CREATE TABLE more (id INTEGER)")).toThrow("full");

  for (const { access_token } of [before, ...sessions]) {
    expect(findSession(db, access_token)).toMatchObject({ userId: user.id });
  }
  const renewed = refreshSession(db, before.refresh_token);
  const { sessionId } = findSession(db, renewed.access_token)!;
  endSession(db, sessionId);
  expect(findSession(db, renewed.access_token)).toBeUndefined();
  // Drops access tokens but keeps refresh tokens that still hold, so the studio below gets in
  // again by renewing.
  forgetOldTokens(db);
  const [{ access_token, refresh_token }] = sessions;
  expect(findSession(db, access_token)).toBeUndefined();
  expect(findSession(db, refreshSession(db, refresh_token).access_token)).toBeDefined();
  db.close();
  const restarted = openDatabase(join(folder, "service.db"));
  // What stood in memory went with the connection. The session from before was in the file, so
  // this fails only because endSession deleted it there too.
  expect(() => refreshSession(restarted, before.refresh_token)).toThrow("Invalid Refresh Token");
  restarted.close();
});

it("keeps what happened on a full disk as soon as there is room again", () => {
  const folder = mkdtempSync(join(tmpdir(), "sessions-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const db = openDatabase(join(folder, "service.db"));
  const user = localAccount(db);
  const ended = beginSession(db, user);
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  const begun = Array.from({ length: 200 }, () => beginSession(db, user));
  endSession(db, findSession(db, ended.access_token)!.sessionId);
  // Without "main." the name would mean the table in memory, which hides the one in the file.
  const inFile = () => db.prepare("SELECT count(*) FROM main.sessions").pluck().get() as number;
  expect(inFile()).toBeLessThan(200);

  db.pragma("max_page_count = 1000000");
  // Has nothing of its own to write, but each write of sessions first moves those in memory to the
  // file.
  keepSessions(db);
  // 201 were begun and one has ended.
  expect(inFile()).toBe(200);
  db.close();
  const restarted = openDatabase(join(folder, "service.db"));
  for (const { refresh_token } of begun) expect(refreshSession(restarted, refresh_token).user).toEqual(user);
  expect(() => refreshSession(restarted, ended.refresh_token)).toThrow("Invalid Refresh Token");
  restarted.close();
});
