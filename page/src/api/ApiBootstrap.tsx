import { useEffect, useRef } from "react";
import { useAuth } from "../session/AuthProvider.tsx";
import { initializationStore } from "../session/initializationSlice.ts";
import type { PlatformAdapter } from "../session/platformAdapter.ts";
import { createAgentApiService } from "./agentApiServiceHolder.ts";

interface ApiBootstrapProps {
  adapter: Pick<PlatformAdapter, "getInstallationId" | "getClientVersion">;
  baseUrl: string;
  onReadyChange(isReady: boolean): void;
  /** Starts what works with the service all the time. Called once, when there is a client for it. */
  startProjectClient(): void;
}

/** Sets the hosted service's client up for whoever is signed in. It shows nothing. */
export function ApiBootstrap({ adapter, baseUrl, onReadyChange, startProjectClient }: ApiBootstrapProps): null {
  const { session, refreshSession, getAccessToken } = useAuth();
  const accessToken = session?.access_token;
  const hasStarted = useRef(false);

  // The access token isn't used in here, but after a failure the next session is the next attempt.
  useEffect(() => {
    let isCurrent = true;
    async function configure(): Promise<void> {
      const [installationId, version] = await Promise.all([adapter.getInstallationId(), adapter.getClientVersion()]);
      if (!isCurrent) return;
      createAgentApiService(baseUrl, getAccessToken, refreshSession, installationId, version);
      if (!hasStarted.current) {
        startProjectClient();
        initializationStore.getState().setBootstrapStatus("selecting");
        hasStarted.current = true;
      }
      onReadyChange(true);
    }
    configure().catch((error) => {
      console.error("[ApiBootstrap] The service client could not be set up:", error);
      if (isCurrent) onReadyChange(false);
    });
    return () => {
      isCurrent = false;
    };
  }, [adapter, baseUrl, onReadyChange, startProjectClient, getAccessToken, refreshSession, accessToken]);
  return null;
}
