/*
 * Creates the sign-in client and turns its three callbacks into notices for the user. Without a
 * backend address, key or desktop bridge it answers null, and so it does when loading or creating
 * the client throws; callers must be ready for that.
 */
import { pageBuildSettings } from "../desktop/buildSettings.ts";
import { desktopBridge } from "../desktop/desktopBridge.ts";
import { saysDiskIsFull } from "../log/index.ts";
import type { AuthClient } from "./authClient.ts";
import type { PlatformAdapter } from "./platformAdapter.ts";

/** The client of the backend that the page was built for; null when there is none, or none can be had. */
export async function connectAuthClient(
  { notify }: Pick<PlatformAdapter, "notify">,
  { backendUrl, backendAnonKey }: Pick<typeof pageBuildSettings, "backendUrl" | "backendAnonKey"> = pageBuildSettings,
): Promise<AuthClient | null> {
  const secrets = desktopBridge();
  if (!backendUrl || !backendAnonKey || !secrets) return null;
  try {
    const { createAuthClient } = await import("./createAuthClient.ts");
    const onNotKept = (reason: string) => {
      console.warn("[auth] The sign-in can't be kept:", reason);
      const text = saysDiskIsFull(reason)
        ? "Your disk is full, so your sign-in can't be kept. Make room on it, then open the studio again."
        : "This computer has no protected storage for your sign-in: you will sign in again at every start, which needs the network.";
      notify("warn", text);
    };
    const onNotForgotten = () =>
      notify(
        "error",
        "Your sign-out couldn't be stored: the next start of the studio signs you in again. Make sure that your disk has room and that the studio's folder can be written to, then sign in and out once more.",
      );
    // Reads the client that is assigned further down, so it must not run before createAuthClient
    // has returned.
    const onEnded = () => {
      const text = "Your sign-in has ended. Your work is safe on this computer: sign in again to go on.";
      notify("warn", text, undefined, nextSignIn(client));
    };
    const client = createAuthClient({
      backendUrl,
      backendAnonKey,
      secrets,
      onNotKept,
      onNotForgotten,
      onEnded,
    });
    return client;
  } catch (error) {
    console.error("[AgentExperience] Failed to initialize", error);
    return null;
  }
}

/**
 * Stays pending through other events, such as "refreshed", and resolves at the first "signed-in",
 * when it also stops listening. Without that sign-in it never settles.
 */
const nextSignIn = (client: AuthClient): Promise<void> =>
  new Promise((resolve) => {
    // The listener uses the stop function that this call returns, so it relies on not being called
    // during the registration itself.
    const stop = client.onSessionChange((event) => {
      if (event !== "signed-in") return;
      stop();
      resolve();
    });
  });
