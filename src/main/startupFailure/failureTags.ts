/*
 * Turns a failed start into flat text tags for a crash report. It first picks the one path worth
 * examining, then has its shape probed, and adds the error's own codes where they pass a strict
 * pattern. The path is told by its kind, length and other traits, not by its text.
 */
import { sqliteErrorCode } from "../localProject/sqliteErrors.ts";
import { describePathShape, type PathSurroundings } from "./pathShape.ts";

/** What a crash report tells of a failed start. */
export async function startupFailureTags(
  error: unknown,
  places: { userData: string; database: string },
  surroundings: PathSurroundings,
): Promise<Record<string, string>> {
  // Anything can be thrown: null becomes an empty object, and a plain string just has none of
  // these properties.
  const { path: errorPath, code, syscall } = (error ?? {}) as { path?: unknown; code?: unknown; syscall?: unknown };
  const sqliteCode = sqliteErrorCode(error);
  const examined = examinedPath(errorPath, sqliteCode, places);
  const shape = await describePathShape(examined.path, surroundings);
  return {
    path_source: examined.source,
    path_kind: shape.kind,
    path_root_exists: String(shape.rootExists ?? "unknown"),
    path_missing_segments: String(shape.missingSegments ?? "unknown"),
    path_length: String(shape.length),
    path_non_ascii: String(shape.hasNonAscii),
    path_onedrive: String(shape.isOneDrive),
    path_redirected: String(shape.isOutsideHome),
    ...(isMatch(code, /^[A-Z][A-Z0-9_]{1,40}$/) && { error_code: code }),
    ...(isMatch(syscall, /^[a-z_]{1,20}$/) && { error_syscall: syscall }),
    ...(sqliteCode && { sqlite_code: sqliteCode }),
  };
}

function examinedPath(
  errorPath: unknown,
  sqliteCode: string | null,
  { userData, database }: { userData: string; database: string },
): { source: string; path: string } {
  // A path named by the error comes first, as it is closest to what failed. Without one, an SQLite
  // code points to the database.
  if (typeof errorPath === "string") return { source: "error", path: errorPath };
  return sqliteCode ? { source: "local-db", path: database } : { source: "user-data", path: userData };
}

/** Only what looks like a code is sent: anything else could hold a path. */
const isMatch = (value: unknown, pattern: RegExp): value is string => typeof value === "string" && pattern.test(value);
