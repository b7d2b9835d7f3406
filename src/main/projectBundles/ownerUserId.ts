import { isRecord } from "@corvane/sound-catalog";

/** Whom the page wants an imported project to belong to; null for nobody. */
export function parseOwnerUserId(request: unknown): string | null {
  const id = isRecord(request) ? request.ownerUserId : undefined;
  return typeof id === "string" && id.length >= 1 && id.length <= 128 ? id : null;
}
