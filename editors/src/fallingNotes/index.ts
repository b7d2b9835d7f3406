export * from "./collectFallingNotes.ts";
export * from "./createActiveNotesIndex.ts";
export * from "./FallingNotesCanvas.tsx";
export * from "./FallingNotesKeyboard.tsx";
export * from "./FallingNotesView.tsx";
export * from "./keyColumns.ts";
export * from "./useFallingNotesPlayback.ts";
