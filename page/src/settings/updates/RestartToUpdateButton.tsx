/*
 * Draws a button that restarts into a waiting update and turns a refused or failed restart into a
 * warning through the platform adapter.
 */
import { messageOf } from "../../log/messageOf.ts";
import { Button } from "../../ui/Button.tsx";
import { usePlatformAdapter } from "../../ui/platformAdapter.ts";
import { RESTART_FAILED } from "./restartForUpdate.ts";
import { useAppUpdateState } from "./useAppUpdateState.ts";

/** Is there only while an update waits. */
export function RestartToUpdateButton() {
  const { notify } = usePlatformAdapter();
  const { status, pendingVersion, restarting, restart } = useAppUpdateState();
  // Has to stay below both hooks, because React needs the same hooks to run in every render.
  if (status !== "READY") return null;
  const name = pendingVersion ? `Restart to update to ${pendingVersion}` : "Restart to update";

  async function onClick() {
    try {
      const result = await restart();
      // A refusal is an ordinary result with a reason and doesn't throw; the catch below is for a
      // promise that rejects.
      if (!result.restarted) notify("warn", result.reason);
    } catch (error) {
      notify("warn", messageOf(error, RESTART_FAILED));
    }
  }

  return (
    <Button
      size="row"
      title={name}
      aria-label={name}
      data-testid="restart-to-update"
      isBusy={restarting}
      onClick={onClick}
    >
      {restarting ? "Restarting…" : "Restart to update"}
    </Button>
  );
}
