import { getAppView, shellStore } from "@corvane/page/appState";
import { forgetFocus, isEditableTarget } from "@corvane/page/keyboard";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { createAudioTakes } from "./audio/audioTakes.ts";
import { useMidiAccess } from "./midi/useMidiAccess.ts";
import { audioRecordingHandlers } from "./recordingCommands.ts";
import { createRecordingController } from "./recordingController.ts";
import { recordingStore } from "./recordingSlice.ts";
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
  const isIdle = recordingStore.use.recordingStatus() === "idle";
  // The message that a take was begun from has the focus again, and would take down the notes as letters.
  useEffect(() => {
    if (!isIdle && isEditableTarget(document.activeElement)) forgetFocus();
  }, [isIdle]);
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
