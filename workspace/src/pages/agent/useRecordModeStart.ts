import { getRecordingCommands, recordingStore } from "@corvane/editors/recording";
import { pageLogger } from "@corvane/page/log";
import { useEffect, useRef } from "react";

const START_DELAY_MS = 100;

/** A page that was opened with "mode=record" begins with a take: once, and not again when it is loaded anew. */
export function useRecordModeStart(): void {
  const isIdle = recordingStore.use.recordingStatus() === "idle";
  const hasTried = useRef(false);
  useEffect(() => {
    if (!isIdle || hasTried.current || new URLSearchParams(location.search).get("mode") !== "record") return undefined;
    hasTried.current = true;
    const timer = setTimeout(() => {
      const recording = getRecordingCommands();
      // Before the take begins: it changes the status, which would end this.
      forgetMode();
      if (!recording) return;
      pageLogger.info("[AgentPage] Auto-starting recording from mode=record query param");
      recording.startRecording();
    }, START_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isIdle]);
}

function forgetMode(): void {
  const query = new URLSearchParams(location.search);
  query.delete("mode");
  const rest = query.toString();
  history.replaceState(history.state, "", rest ? `${location.pathname}?${rest}` : location.pathname);
}
