import { toError, useAuth } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";

export function useSignOut(onSignedOut?: () => void): () => void {
  const { logout } = useAuth();
  const { notify } = usePlatformAdapter();
  const tell = (error: unknown) => notify("warn", `You are signed out on this device only: ${toError(error).message}`);
  return () => void logout().then(onSignedOut, tell);
}
