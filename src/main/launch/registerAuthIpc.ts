import type { Desktop, PageRequest } from "@corvane/desktop";
import { getInstallationId } from "./installationId.ts";
import { AUTH_TOKEN, createSignInSecrets, REFRESH_TOKEN } from "./signInSecrets.ts";

export interface AuthChannelsOptions {
  desktop: Pick<Desktop, "requests" | "credentials">;
  isTrustedSender: (sender: PageRequest["sender"]) => boolean;
  /** Is told of every sign-in and sign-out, whether or not it can be kept. */
  onAuthToken: (token: string | null) => void;
}

export function registerAuthIpc({ desktop, isTrustedSender, onAuthToken }: AuthChannelsOptions): void {
  const { requests, credentials } = desktop;
  const secrets = createSignInSecrets(credentials);

  async function keep(name: string, secret: string | null): Promise<{ success: boolean; error?: string }> {
    try {
      await secrets.write(name, secret);
      return { success: true };
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      console.warn(`[auth] Failed to ${secret === null ? "remove" : "keep"} the ${name}:`, reason);
      return { success: false, error: reason };
    }
  }

  requests.handle("get-auth-token", ({ sender }) => (isTrustedSender(sender) ? secrets.read(AUTH_TOKEN) : null));
  requests.handle("set-auth-token", ({ sender }, value) => {
    if (!isTrustedSender(sender)) return { success: false };
    onAuthToken(secretOf(value));
    return keep(AUTH_TOKEN, secretOf(value));
  });
  requests.handle("get-refresh-token", ({ sender }) => (isTrustedSender(sender) ? secrets.read(REFRESH_TOKEN) : null));
  requests.handle("set-refresh-token", ({ sender }, value) =>
    isTrustedSender(sender) ? keep(REFRESH_TOKEN, secretOf(value)) : { success: false },
  );
  requests.handle("get-installation-id", getInstallationId);
}

const secretOf = (value: unknown): string | null => (typeof value === "string" && value !== "" ? value : null);
