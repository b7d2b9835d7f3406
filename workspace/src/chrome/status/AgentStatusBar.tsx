import { RestartToUpdateButton } from "@corvane/page/settings";
import type { ReactNode } from "react";
import { useIsChatPanelHeaderVisible } from "../header/isChatPanelHeaderVisible.ts";
import { SyncStatusChip } from "../sync/SyncStatusChip.tsx";
import { CloudDeleteChip } from "./CloudDeleteChip.tsx";
import { EngineStatus } from "./EngineStatus.tsx";
import "../chrome.css";

/** Says, without being asked, whether the project is safe and whether the sound works. */
export function AgentStatusBar({ children }: { /** Stands before everything else. */ children?: ReactNode }) {
  const isHeaderVisible = useIsChatPanelHeaderVisible();
  return (
    <div role="status" aria-live="off" className="status-bar">
      <div className="status-zone">
        {children}
        <RestartToUpdateButton />
        <CloudDeleteChip />
      </div>
      {!isHeaderVisible && <SyncStatusChip />}
      <div className="status-zone end">
        <EngineStatus />
      </div>
    </div>
  );
}
