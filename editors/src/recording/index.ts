export { createInputWatch, whenInputIsGone } from "./audio/inputWatch.ts";
export { missingSound } from "./audio/missingSound.ts";
export { readSilentTake } from "./audio/silentTake.ts";
export { finishRecordingBeforeLeaving } from "./finishRecording.ts";
export { agentTakeTrack } from "./live/liveNotes.ts";
export { hearMidiInput } from "./midi/followMidiInput.ts";
export { getMidiInputAccess, hasMidiInputs } from "./midi/midiInputAccess.ts";
export { type MidiEvent, midiSlice, midiStore } from "./midi/midiSlice.ts";
export { requestMidiInputPermission } from "./midi/waitForMidiInputs.ts";
export { getRecordingCommands, type RecordingCommands, recordingCommands } from "./recordingCommands.ts";
export {
  isRecordingBusy,
  isTakeInProject,
  isTakeRunning,
  type RecordingStatus,
  recordingSlice,
  recordingStore,
} from "./recordingSlice.ts";
export { forgetMidiTake, keepMidiTake } from "./takes/keptMidiTakes.ts";
export { createMidiInputRecorder, type MidiInputRecorder } from "./takes/midiInputRecorder.ts";
export { finalizeTakeNotes, isBelowClips, RAISED_NOTES, type TakeLoop } from "./takes/takeNotes.ts";
export { addTakeToScript } from "./takes/takeScript.ts";
export { getLiveNoteSourceHub } from "./typing/liveNoteSourceHub.ts";
export { UNSAVED_TAKE, unsavedTakeError } from "./unsavedTake.ts";
export { useAudioRecordingController, useRecordingController } from "./useRecordingController.ts";
export { whyUndoWaits } from "./whyUndoWaits.ts";
export { createImportAudioWorkflow } from "./workflow/importAudioWorkflow.ts";
export type { MediaSession } from "./workflow/mediaSession.ts";
export { mediaWorkflowError, mediaWorkflowErrorFromCode } from "./workflow/mediaWorkflowError.ts";
export { createRecordAudioWorkflow } from "./workflow/recordAudioWorkflow.ts";
export { createRecordMidiWorkflow } from "./workflow/recordMidiWorkflow.ts";
