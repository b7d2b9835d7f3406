/**
 * Decides whether the tour opens by itself, and keeps the mark of having seen it in localStorage,
 * one key for each user.
 */
export const WELCOME_TOUR_SEEN_KEY_PREFIX = "ravo.welcome-tour.seen.";

interface WelcomeTourFacts {
  readonly userId: string;
  readonly projectsLoadedForUserId: string | null;
  readonly projectCount: number;
  readonly isSeen: boolean;
}

/** Only who has no project yet is shown around, once. */
export function decideWelcomeTour({
  userId,
  projectsLoadedForUserId,
  projectCount,
  isSeen,
}: WelcomeTourFacts): "wait" | "skip" | "open" {
  // Until the list belongs to this user, a count of 0 may only mean that nothing is loaded yet.
  if (projectsLoadedForUserId !== userId) return "wait";
  return isSeen || projectCount > 0 ? "skip" : "open";
}

export function isWelcomeTourSeen(userId: string): boolean {
  try {
    return localStorage.getItem(WELCOME_TOUR_SEEN_KEY_PREFIX + userId) === "true";
  } catch {
    // Storage that can't be read counts as not seen.
    return false;
  }
}

export function markWelcomeTourSeen(userId: string): void {
  try {
    localStorage.setItem(WELCOME_TOUR_SEEN_KEY_PREFIX + userId, "true");
  } catch {
    // Then the tour may come once more.
  }
}
