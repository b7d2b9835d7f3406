/*
 * Opens the tour by itself for a new user and shows it for as long as the shell store says that
 * its modal is open. The effect waits for a user and for that user's projects, then marks the tour
 * as seen and opens it if so decided. Whoever opens the modal by its id gets the tour without that
 * decision.
 */
import { shellStore } from "@corvane/page/appState";
import { projectStore } from "@corvane/page/project/catalog";
import { useAuth } from "@corvane/page/session";
import { useEffect } from "react";
import { WelcomeTour } from "./WelcomeTour.tsx";
import { decideWelcomeTour, isWelcomeTourSeen, markWelcomeTourSeen } from "./welcomeTourDecision.ts";

export const WELCOME_TOUR_MODAL_ID = "welcome-tour";

/** Shows a new user around once, and everybody who asks for it. */
export function WelcomeTourHost() {
  const { authUser } = useAuth();
  const userId = authUser?.id;
  const projectsLoadedForUserId = projectStore.use.projectsLoadedForUserId();
  const isOpen = shellStore(({ modals }) => modals[WELCOME_TOUR_MODAL_ID] === true);
  useEffect(() => {
    if (!userId) return;
    // Read without subscribing, so a project added later doesn't run the effect again.
    const projectCount = projectStore.getState().projects.length;
    const isSeen = isWelcomeTourSeen(userId);
    const decision = decideWelcomeTour({ userId, projectsLoadedForUserId, projectCount, isSeen });
    if (decision === "wait") return;
    // Marked on "skip" too: a user who had projects isn't shown around after deleting them all.
    markWelcomeTourSeen(userId);
    if (decision === "open") shellStore.getState().openModal(WELCOME_TOUR_MODAL_ID);
  }, [userId, projectsLoadedForUserId]);
  return <WelcomeTour isOpen={isOpen} onClose={() => shellStore.getState().closeModal(WELCOME_TOUR_MODAL_ID)} />;
}
