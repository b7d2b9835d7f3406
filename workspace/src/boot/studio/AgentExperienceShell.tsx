/*
 * Picks one screen from three flags in a fixed order: the session still loading, nobody signed in,
 * the API not ready, and only then the workspace. The command listener and the about dialog stand
 * beside that choice, so they stay mounted whichever screen is shown. The workspace is wrapped in
 * the chat runtime, then project switching, then the session restore, which is handed the function
 * that navigates to a project. Error capture and the window title hang on the shell itself and so
 * are at work during the sign-in too.
 */
import { ChatRuntimeProvider } from "@corvane/chat/state";
import { getMediaRequestRegistry } from "@corvane/chat/tools/media";
import { ChatProvider, ProjectSwitchProvider, useProjectNavigation } from "@corvane/chat/views";
import { desktopBridge, pageBuildSettings } from "@corvane/page/desktop";
import { sessionStore, useAuth } from "@corvane/page/session";
import { telemetryTracker } from "@corvane/page/telemetry";
import { lazy, Suspense, useEffect } from "react";
import { CommandListener } from "../../commands/index.ts";
import { AboutDialogHost } from "../../dialogs/about/AboutDialog.tsx";
import { installRendererErrorCapture } from "../../dialogs/notices/installRendererErrorCapture.ts";
import { SessionRestoreGate } from "../session/SessionRestoreGate.tsx";
import { Studio } from "./Studio.tsx";
import { WaitingScreen } from "./WaitingScreen.tsx";

// Most starts find somebody signed in, and never need it.
const AuthScreen = lazy(async () => ({ default: (await import("../../signIn/index.ts")).AuthScreen }));

/** Chooses what the window shows: the sign-in, the studio, or that one has to wait. */
export function AgentExperienceShell({ isApiReady }: { isApiReady: boolean }) {
  const { isLoading, isAuthenticated } = useAuth();
  useEffect(() => installRendererErrorCapture(), []);
  useWindowTitle();
  useTelemetry(isApiReady, isAuthenticated);
  return (
    <>
      <CommandListener />
      <AboutDialogHost />
      <Screen isLoading={isLoading} isSignedIn={isAuthenticated} isApiReady={isApiReady} />
    </>
  );
}

interface ScreenProps {
  readonly isLoading: boolean;
  readonly isSignedIn: boolean;
  readonly isApiReady: boolean;
}

function Screen({ isLoading, isSignedIn, isApiReady }: ScreenProps) {
  if (isLoading) return <WaitingScreen text="Authenticating..." />;
  if (!isSignedIn) {
    return (
      <Suspense fallback={<WaitingScreen text="Preparing sign-in..." />}>
        <AuthScreen />
      </Suspense>
    );
  }
  // Comes after the sign-in check, so a signed-out user gets the form even while the API is still
  // getting ready.
  if (!isApiReady) return <WaitingScreen text="Preparing workspace..." />;
  return (
    <ChatRuntimeProvider apiBaseUrl={pageBuildSettings.serviceBaseUrl} mediaRequests={getMediaRequestRegistry()}>
      <ProjectSwitchProvider>
        <Workspace />
      </ProjectSwitchProvider>
    </ChatRuntimeProvider>
  );
}

function Workspace() {
  // Asked for here and not in Screen: Screen renders the providers, and a component can't read a
  // context that it provides itself.
  const { navigateToProject } = useProjectNavigation();
  return (
    <SessionRestoreGate navigate={navigateToProject}>
      <ChatProvider>
        <Studio />
      </ChatProvider>
    </SessionRestoreGate>
  );
}

function useWindowTitle(): void {
  const projectName = sessionStore.use.projectName();
  useEffect(() => {
    // A name of nothing but spaces trims to "" and gives the default title. Without a bridge the
    // whole chain is skipped, and a failed call is ignored.
    desktopBridge()
      ?.setWindowTitle(projectName.trim() || "Corvane Studio")
      .catch(() => {});
  }, [projectName]);
}

/** Ends with the sign-out: what one user did is never sent as another. */
function useTelemetry(isApiReady: boolean, isSignedIn: boolean): void {
  useEffect(() => {
    if (isApiReady && isSignedIn) telemetryTracker.initialize();
  }, [isApiReady, isSignedIn]);
  // Kept apart from the start above because it hangs on the sign-in alone: when only isApiReady
  // changes, nothing is destroyed. The cleanup runs when isSignedIn turns false or the shell
  // unmounts.
  useEffect(() => (isSignedIn ? () => telemetryTracker.destroy({ clearQueue: true }) : undefined), [isSignedIn]);
}
