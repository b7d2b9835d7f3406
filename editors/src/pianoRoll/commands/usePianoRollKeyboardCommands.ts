import type { CommandHandler } from "@corvane/agent";
import { registerFocusSurface, type SurfaceCommands, unlessHeld } from "@corvane/page/keyboard";
import { useLatest } from "@corvane/page/ui";
import { useEffect } from "react";
import type { NoteStep } from "../model/edit/noteMoves.ts";
import type { EditingBridgeOptions, NoteCommands } from "./usePianoRollEditingBridge.ts";

/** How far the arrow keys move a note without a grid. */
const NOTE_MOVE_STEP_FALLBACK_BEATS = 0.25;

type KeyOptions = Pick<EditingBridgeOptions, "quantization" | "isEditing" | "onEditBlocked" | "onScrollKey">;

/** While the piano roll has the focus, the shortcuts for editing act on its notes. */
export function usePianoRollKeyboardCommands(commands: NoteCommands, options: KeyOptions): void {
  const overrides = useLatest({ ...keyboardCommands(commands, options), scroll: options.onScrollKey });
  useEffect(() => registerFocusSurface("piano-roll", overrides), [overrides]);
}

function keyboardCommands(commands: NoteCommands, options: KeyOptions): SurfaceCommands<"piano-roll"> {
  const { quantization, isEditing, onEditBlocked } = options;
  const step = quantization > 0 ? quantization : NOTE_MOVE_STEP_FALLBACK_BEATS;
  // A handler that answers something says how the key goes on.
  const take = (run: () => unknown) => unlessHeld(() => void run());
  const move = (by: Partial<NoteStep>) =>
    unlessHeld(({ isRepeat }) => void commands.move({ pitch: 0, beats: 0, ...by }, isRepeat));
  const undoInClipView: CommandHandler = () => {
    if (isEditing) return "pass";
    onEditBlocked();
    return undefined;
  };
  return {
    "edit.delete": unlessHeld(() => (commands.hasSelection() ? void commands.deleteSelected() : "pass")),
    "edit.copy": take(commands.copy),
    "edit.cut": take(commands.cut),
    "edit.paste": take(commands.paste),
    "edit.duplicate": take(commands.duplicate),
    "edit.undo": undoInClipView,
    "edit.redo": undoInClipView,
    "edit.select-all": take(() => {
      commands.selectAll();
      // The browser may have selected the page's text as well.
      setTimeout(() => document.getSelection()?.removeAllRanges());
    }),
    "edit.insert": take(commands.insert),
    "edit.deselect": () => void commands.deselect(),
    "notes.move-up": move({ pitch: 1 }),
    "notes.move-down": move({ pitch: -1 }),
    "notes.move-octave-up": move({ pitch: 12 }),
    "notes.move-octave-down": move({ pitch: -12 }),
    "notes.move-left": move({ beats: -step }),
    "notes.move-right": move({ beats: step }),
  };
}
