// A page that only signs in, for tests in the real browser.
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { ApiBootstrap } from "../../api/ApiBootstrap.tsx";
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { pageBuildSettings } from "../../desktop/buildSettings.ts";
import { AuthProvider, useAuth } from "../../session/AuthProvider.tsx";
import type { AuthClient } from "../../session/authClient.ts";
import { connectAuthClient } from "../../session/connectAuthClient.ts";
import { initializationSlice, initializationStore } from "../../session/initializationSlice.ts";
import type { PlatformAdapter } from "../../session/platformAdapter.ts";
import { composeStoreSlices } from "../../store/composeStoreSlices.ts";

composeStoreSlices(initializationSlice).bind();
/**
 * The bridge has to be on the global object before this module runs, as the next line already
 * calls it.
 */
const bridge = globalThis.corvaneDesktop!;
bridge.onFlushPendingSync(() => {});
/**
 * The probe hands out this very array, so a test that holds it also sees later notices.
 */
const notices: string[] = [];
/**
 * Counted outside React, so that a new render doesn't reset it.
 */
let starts = 0;

const adapter: PlatformAdapter = {
  getAuthToken: bridge.getAuthToken,
  // `void` drops the bridge's answer, but the promise still waits for the bridge and fails with
  // it.
  setAuthToken: async (token) => void (await bridge.setAuthToken(token)),
  getInstallationId: bridge.getInstallationId,
  getClientVersion: bridge.getAppVersion,
  // Keeps the level in front: "error" and "Offline" become "error: Offline".
  notify: (level, message) => notices.push(`${level}: ${message}`),
  flushPendingSync: async () => {},
  onFlushPendingSync: bridge.onFlushPendingSync,
  openExternal: () => {},
};
const startProjectClient = () => {
  starts += 1;
};

function SessionPage() {
  // Undefined until `connectAuthClient` has answered, which is a different state from null.
  const [client, setClient] = useState<AuthClient | null>();
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    connectAuthClient(adapter).then(setClient);
  }, []);
  return (
    <AuthProvider adapter={adapter} client={client}>
      <ApiBootstrap
        adapter={adapter}
        baseUrl={pageBuildSettings.serviceBaseUrl}
        onReadyChange={setReady}
        startProjectClient={startProjectClient}
      />
      <Probe isReady={isReady} />
    </AuthProvider>
  );
}

/** What the test sees and does. */
function Probe({ isReady }: { isReady: boolean }) {
  const auth = useAuth();
  // Set anew at each render, because `auth` and `isReady` belong to the render that made the
  // functions. A test should therefore go through `globalThis.probe` each time: an older `seen`
  // still answers with the old user, though its `starts` and `status` are read at the call.
  Object.assign(globalThis, {
    probe: {
      seen: () => ({
        isLoading: auth.isLoading,
        user: auth.authUser?.id ?? null,
        isReady,
        starts,
        status: initializationStore.getState().bootstrapStatus,
      }),
      notices,
      async signIn() {
        // Verifying only fetches the session, and installing it is a second step. Without a client
        // or without data in the answer, nothing is installed and `signIn` still resolves, so a
        // test has to look at `seen().user`.
        const answer = await auth.authClient?.verifyCode({ kind: "magiclink", token: "123", email: "" });
        if (answer?.data) await auth.authClient?.installSession(answer.data);
      },
      // The service is looked up at the call, not when the probe is made.
      flags: () => getAgentApiService().getFeatureFlags(),
      logout: auth.logout,
    },
  });
  return null;
}

// `render` only schedules the work, so the probe may not be there yet when this script ends. In
// development, StrictMode would run the effect twice and connect two times.
createRoot(document.getElementById("root")!).render(<SessionPage />);
