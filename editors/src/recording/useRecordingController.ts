import { getAppView, shellStore } from "@corvane/page/appState";
import { forgetFocus, isEditableTarget, isGoingByTab } from "@corvane/page/keyboard";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { createAudioTakes } from "./audio/audioTakes.ts";
import { useMidiAccess } from "./midi/useMidiAccess.ts";
import { audioRecordingHandlers } from "./recordingCommands.ts";
import { createRecordingController } from "./recordingController.ts";
import { isTakeRunning, recordingStore } from "./recordingSlice.ts";
import { recoverTakes } from "./recoverTakes.ts";
import { useComputerKeyboardNotes } from "./typing/useComputerKeyboardNotes.ts";

/** Lets the user play and record. Mounted once, by the studio's main page, with `useAudioRecordingController`. */
export function useRecordingController(): void {
  const { notify } = usePlatformAdapter();
  const [controller] = useState(() => createRecordingController(notify));
  useEffect(() => controller.mount(), [controller]);
  useMidiAccess({ onMessage: controller.handleMidiInputMessage });
  const isTyping = recordingStore.use.typingEnabled();
  const isInFront = shellStore.use.activeDesktopPage() === "workspace";
  useComputerKeyboardNotes({
    enabled: isTyping && isInFront,
    octaveOffset: recordingStore.use.typingOctaveOffset(),
    onOctaveOffsetChange: recordingStore.getState().setTypingOctaveOffset,
    onNoteOn: controller.handleLiveNoteOn,
    onNoteOff: controller.handleLiveNoteOff,
  });
  const isRunning = isTakeRunning(recordingStore.use.recordingStatus());
  // The message that a take was begun from has the focus again, and would take down the notes as letters.
  useEffect(() => {
    const field = document.activeElement;
    if (!isRunning || !(field instanceof HTMLElement) || !isEditableTarget(field)) return undefined;
    forgetFocus();
    // Who presses Stop writes on there. Who ends the take with a key goes on with the song.
    return () => {
      if (document.activeElement?.closest(".transport-bar") && !isGoingByTab()) field.focus();
    };
  }, [isRunning]);
}

/** Lets audio tracks be recorded, and brings back the takes that were left behind when their project opens. */
export function useAudioRecordingController(): void {
  const { notify } = usePlatformAdapter();
  useEffect(() => audioRecordingHandlers.bind(createAudioTakes(notify)), [notify]);
  const projectId = sessionStore.use.projectId();
  const isReady = initializationStore.use.bootstrapStatus() === "ready";
  useEffect(() => {
    if (projectId && isReady && getAppView().projectId === projectId) void recoverTakes(projectId, notify);
  }, [projectId, isReady, notify]);
}
