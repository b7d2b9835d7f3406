import { messageOf } from "@corvane/page/log";
import { useAuth } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";

export function useSignOut(onSignedOut?: () => void): () => void {
  const { logout } = useAuth();
  const { notify } = usePlatformAdapter();
  const tell = (error: unknown) => {
    const reason = messageOf(error, "the sign-in service can't be reached.");
    notify("warn", `You are signed out on this device only: ${reason}`);
  };
  return () => void logout().then(onSignedOut, tell);
}
