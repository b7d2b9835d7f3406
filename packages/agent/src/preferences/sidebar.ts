import { isRecord } from "@corvane/sound-catalog";
import { resolveChoice } from "./choice.ts";
import { sanitizePreferenceId } from "./preferenceId.ts";

export const SIDEBAR_PROJECT_ORDER_ID_CAP = 5000;
export const SIDEBAR_PROJECT_ORDER_USER_CAP = 16;

const SIDEBAR_GROUPINGS = ["project", "recency"] as const;
export type SidebarGroupBy = (typeof SIDEBAR_GROUPINGS)[number];

export const resolveSidebarGroupBy = (value: unknown): SidebarGroupBy => resolveChoice(SIDEBAR_GROUPINGS, value);

/** Each project once, where it comes first. */
export function resolveCollapsedProjectIds(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return [...new Set(value.map(sanitizePreferenceId).filter((id) => id !== undefined))];
}

/** The projects of each user, in the order that the user gave them; of the users, those who changed it last. */
export function resolveSidebarProjectOrder(value: unknown): Record<string, string[]> {
  const orders = new Map<string, string[]>();
  for (const [key, ids] of Object.entries(isRecord(value) ? value : {})) {
    const userId = sanitizePreferenceId(key);
    if (userId === undefined || !Array.isArray(ids)) continue;
    orders.delete(userId);
    orders.set(userId, resolveCollapsedProjectIds(ids).slice(0, SIDEBAR_PROJECT_ORDER_ID_CAP));
  }
  return Object.fromEntries([...orders].slice(-SIDEBAR_PROJECT_ORDER_USER_CAP));
}
