/*
 * Mounts the studio's views inside the providers they draw on and starts the page's connections
 * once. The sign-in client arrives asynchronously and goes down through AuthProvider. Readiness of
 * the hosted service travels the other way first: ApiBootstrap reports it up through setApiReady,
 * and the state then reaches the feature flags and the shell.
 */
import { ApiBootstrap, followService } from "@corvane/page/api";
import { desktopBridge, pageBuildSettings } from "@corvane/page/desktop";
import { FeatureFlagsHost } from "@corvane/page/flags";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { type AuthClient, AuthProvider, connectAuthClient } from "@corvane/page/session";
import { SettingsThemeProvider, UserSettingsProvider, useUserSetting } from "@corvane/page/settings";
import { HoverTooltipLayer, PlatformAdapterContext } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { desktopAgentAdapter } from "./desktopAgentAdapter.ts";
import { WhatsNewHost } from "./notices/WhatsNewHost.tsx";
import { startProjectClient } from "./projectClient.ts";
import { AgentExperienceShell } from "./studio/AgentExperienceShell.tsx";

const { serviceBaseUrl } = pageBuildSettings;

/** Gives every view its services: the desktop, the user's sign-in, the hosted service, the settings, the theme. */
export function AgentExperience() {
  // Undefined until connectAuthClient has answered; the type keeps that apart from null.
  const [client, setClient] = useState<AuthClient | null>();
  const [isApiReady, setApiReady] = useState(false);
  useEffect(() => {
    const bridge = desktopBridge();
    // What followService returns becomes the effect's cleanup. Without a desktop bridge there is
    // nothing to follow or to clean up.
    return bridge ? followService(bridge) : undefined;
  }, []);
  // Signing in and setting up the transfers don't wait for each other, and a failed setup is only
  // logged, so the studio stays usable without it.
  useEffect(() => {
    connectAuthClient(desktopAgentAdapter).then(setClient);
    // The main process moves the sounds by itself.
    getLocalProjectBridge()
      ?.configureAssetTransfers({ apiBaseUrl: serviceBaseUrl })
      .catch((error) => console.warn("[AgentExperience] Sounds will not be transferred:", error));
  }, []);
  return (
    <PlatformAdapterContext value={desktopAgentAdapter}>
      <AuthProvider adapter={desktopAgentAdapter} client={client}>
        <FeatureFlagsHost apiReady={isApiReady} />
        <ApiBootstrap
          adapter={desktopAgentAdapter}
          baseUrl={serviceBaseUrl}
          onReadyChange={setApiReady}
          startProjectClient={startProjectClient}
        />
        <UserSettingsProvider>
          <SettingsThemeProvider>
            <Tooltips />
            <AgentExperienceShell isApiReady={isApiReady} />
            <WhatsNewHost />
          </SettingsThemeProvider>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  );
}

/**
 * A component of its own, so that the hook runs beneath UserSettingsProvider. Called in
 * AgentExperience, it would run above the provider which that component renders.
 */
const Tooltips = () => <HoverTooltipLayer isEnabled={useUserSetting("show_hover_tooltips")} />;
