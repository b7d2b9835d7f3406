import { messageOf, pageLogger } from "@corvane/page/log";
import type { DeviceUpdates } from "@corvane/page/project/read";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { useContext } from "react";
import type { ChangeSound } from "./chosenSound.ts";

/** Changes settings of a sound that nobody waits for. The user is told when one couldn't be changed. */
export function useSoundEdit(onSoundChange: ChangeSound): (change: DeviceUpdates) => void {
  const notices = useContext(PlatformAdapterContext);
  return (change) => {
    onSoundChange(change).catch((error) => {
      pageLogger.error("[instruments] The sound wasn't changed:", error);
      notices?.notify("error", messageOf(error, "Device edit was not saved"));
    });
  };
}
