/*
 * Draws a project id from a page query or a full address; whatever can't be parsed, decoded or
 * sanitized gives null.
 */
import { sanitizePreferenceId } from "@corvane/agent";

/** The project that an address asks for: "…?projectId=<id>", "…?project=<id>" or "<scheme>://project/<id>". */
export function projectIdFromLaunchUrl(address: string): string | null {
  if (address.startsWith("?")) return projectIdFrom(idInQuery(address));
  const url = URL.parse(address);
  const isSignInLink = url?.protocol === "zuruvoravevuru:" && url.host === "auth";
  if (!url || isSignInLink) return null;
  const idInPath = url.host === "project" ? url.pathname.replace(/^\/+/, "").split("/")[0] : undefined;
  // An id in the query wins over one in the path: "project/p1?projectId=p2" gives "p2".
  return projectIdFrom(idInQuery(url.search) ?? idInPath);
}

const idInQuery = (query: string): string | undefined =>
  (/[?&]projectId=([^&]*)/.exec(query) ?? /[?&]project=([^&]*)/.exec(query))?.[1];

function projectIdFrom(encoded = ""): string | null {
  try {
    // Broken escapes such as "%E0" make decodeURIComponent throw.
    return sanitizePreferenceId(decodeURIComponent(encoded)) ?? null;
  } catch {
    return null;
  }
}
