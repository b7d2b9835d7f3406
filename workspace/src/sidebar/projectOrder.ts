import { resolveSidebarProjectOrder } from "@corvane/agent";
import { type AgentProject, orderProjects } from "@corvane/chat/review";

/** The projects of each user, in that user's order. */
export type SavedProjectOrders = Readonly<Record<string, readonly string[]>>;

/** What the user hasn't arranged yet comes first, the latest on top; null when there is nothing to order. */
export function mergeSidebarProjectOrder(
  savedIds: readonly string[] | undefined,
  projects: readonly AgentProject[],
): readonly string[] | null {
  if (!savedIds && projects.length === 0) return null;
  return orderProjects(projects, savedIds).map(({ id }) => id);
}

/** The orders of all users with this one's; null when that changes nothing. Who wrote last is dropped last. */
export function withProjectOrder(
  saved: SavedProjectOrders,
  userId: string,
  ids: readonly string[],
): Record<string, string[]> | null {
  const { [userId]: before = null, ...others } = saved;
  const next = resolveSidebarProjectOrder({ ...others, [userId]: ids });
  const own = next[userId];
  return !own || (before && isSameOrder(own, before)) ? null : next;
}

const isSameOrder = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((id, index) => id === other[index]);

/**
 * Moves a project among those that are listed. Gap 0 lies before the first of them. Projects that aren't listed keep
 * their places: the listed ones change places among themselves.
 */
export function moveProjectToGap(
  order: readonly string[],
  visibleIds: readonly string[],
  projectId: string,
  gap: number,
): readonly string[] {
  const listed = [...new Set(visibleIds)];
  const from = listed.indexOf(projectId);
  const clampedGap = Math.min(listed.length, Math.max(0, gap));
  const to = clampedGap > from ? clampedGap - 1 : clampedGap;
  const places = order.flatMap((id, place) => (listed.includes(id) ? place : []));
  if (from < 0 || to === from || places.length !== listed.length) return [...order];
  const moved = listed.toSpliced(from, 1).toSpliced(to, 0, projectId);
  const next = [...order];
  for (const [index, place] of places.entries()) next[place] = moved[index]!;
  return next;
}

export function moveProjectByStep(
  order: readonly string[],
  visibleIds: readonly string[],
  projectId: string,
  step: -1 | 1,
): readonly string[] {
  const from = visibleIds.indexOf(projectId);
  const to = from + step;
  if (from < 0 || to < 0 || to >= visibleIds.length) return [...order];
  return moveProjectToGap(order, visibleIds, projectId, step < 0 ? to : to + 1);
}
