/*
 * Connects the page's sign-in requests to the secrets and to two listeners in the main process.
 * Values from the page are first reduced to a non-empty string or null, then written, and the
 * outcome goes back as an answer. Senders that aren't trusted get the refusals listed at the end,
 * except for the installation id, which is open to all.
 */
import { authEdge, registerPlainEdge, type SecretAnswer } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import { errorMessage } from "@corvane/sound-catalog";
import { getInstallationId } from "./installationId.ts";
import { AUTH_TOKEN, REFRESH_TOKEN, type SignInSecrets } from "./signInSecrets.ts";

interface AuthChannelsOptions {
  requests: Pick<PageRequests, "handle">;
  secrets: SignInSecrets;
  assertTrustedSender: (request: PageRequest) => void;
  /** Is told of every sign-in and sign-out, whether or not it can be kept. */
  onAuthToken: (token: string | null) => void;
  /** The next page that opens at this address belongs to a sign-in that the studio has begun itself. */
  onSignInPage: (address: string) => void;
}

export function registerAuthIpc(options: AuthChannelsOptions): void {
  const { requests, secrets, assertTrustedSender, onAuthToken, onSignInPage } = options;

  // A failed write becomes an answer with its reason, so the page's request doesn't reject. The
  // log names the secret but never its value.
  async function keep(name: string, secret: string | null): Promise<SecretAnswer> {
    try {
      await secrets.write(name, secret);
      return { success: true };
    } catch (error) {
      const reason = errorMessage(error);
      console.warn(`[auth] Failed to ${secret === null ? "remove" : "keep"} the ${name}:`, reason);
      return { success: false, error: reason };
    }
  }

  registerPlainEdge(
    requests,
    authEdge,
    {
      getAuthToken: () => secrets.read(AUTH_TOKEN),
      setAuthToken(_, value) {
        // Comes before the write, so the listener hears of the token even when keeping it fails.
        onAuthToken(secretOf(value));
        return keep(AUTH_TOKEN, secretOf(value));
      },
      getRefreshToken: () => secrets.read(REFRESH_TOKEN),
      setRefreshToken: (_, value) => keep(REFRESH_TOKEN, secretOf(value)),
      announceSignInPage(_, address) {
        if (typeof address === "string") onSignInPage(address);
      },
      getInstallationId,
    },
    {
      assertTrustedSender,
      openToAll: ["getInstallationId"],
      refusals: {
        getAuthToken: null,
        getRefreshToken: null,
        setAuthToken: { success: false },
        setRefreshToken: { success: false },
      },
    },
  );
}

/**
 * Null means removal: "" and undefined both become null, while "abc" stays "abc".
 */
const secretOf = (value: unknown): string | null => (typeof value === "string" && value !== "" ? value : null);
