/*
 * Builds the right-click menu as plain data from the roll's state at the time of the call. Entries
 * that act, those in the submenus included, go through one wrapper that runs the callback and
 * closes the menu. Whether an entry is disabled depends on the note count, the selection and
 * whether the roll can be edited.
 */
import type { ContextMenuItem, ContextMenuSection } from "@corvane/page/ui/menu/contextMenu";
import { GRID_VALUES } from "../../music/index.ts";
import { QUANTIZE_CHOICES } from "../../timeline/grid/measures.ts";
import type { NoteCommands } from "../commands/usePianoRollEditingBridge.ts";

interface RollMenuInput {
  readonly quantization: number;
  readonly isEditing: boolean;
  readonly noteCount: number;
  readonly selectedCount: number;
  readonly isVelocityLaneVisible: boolean;
  readonly ghostNotesEnabled: boolean;
  readonly commands: Pick<NoteCommands, "selectAll" | "deselect" | "deleteSelected">;
  readonly onGridSizeChange: (beats: number) => void;
  readonly onQuantize: (grid: number) => void;
  readonly onToggleVelocityLane: () => void;
  readonly onToggleGhostNotes: () => void;
}

/** What a right-click in the piano roll offers. */
export function rollMenuSections(input: RollMenuInput, closeMenu: () => void): readonly ContextMenuSection[] {
  const { quantization, isEditing, noteCount, selectedCount, commands } = input;
  // Notes that are shown but can't be edited count as none, so quantizing and selecting all are
  // then disabled.
  const hasNotes = isEditing && noteCount > 0;
  // The menu closes without waiting for a promise that `run` may return. The wrapper also passes
  // no arguments on to the callback.
  const act = (run: () => unknown) => () => {
    void run();
    closeMenu();
  };
  // The current grid size is ticked within 1e-6, because fractions such as 1/3 aren't exact as
  // floating point numbers. Deselecting asks only for a selection, so it also works where nothing
  // can be edited, while deleting needs both.
  const items: readonly ContextMenuItem[] = [
    {
      id: "piano-roll-grid-size",
      label: "Grid size",
      submenu: GRID_VALUES.map(({ label, value }) => ({
        id: `piano-roll-grid-size-${value}`,
        label,
        checked: Math.abs(value - quantization) <= 1e-6,
        onSelect: act(() => input.onGridSizeChange(value)),
      })),
    },
    {
      id: "piano-roll-quantize",
      label: selectedCount > 0 ? `Quantize ${selectedCount} selected` : "Quantize notes",
      disabled: !hasNotes,
      submenu: QUANTIZE_CHOICES.map(({ label, beats }) => ({
        id: `piano-roll-quantize-${beats}`,
        label,
        onSelect: act(() => input.onQuantize(beats)),
      })),
    },
    {
      id: "piano-roll-velocity-lane",
      label: input.isVelocityLaneVisible ? "Hide velocity lane" : "Show velocity lane",
      onSelect: act(input.onToggleVelocityLane),
    },
    {
      id: "piano-roll-ghost-notes",
      label: input.ghostNotesEnabled ? "Hide ghost notes" : "Show ghost notes",
      onSelect: act(input.onToggleGhostNotes),
    },
    {
      id: "piano-roll-select-all",
      label: "Select all notes",
      command: "edit.select-all",
      disabled: !hasNotes,
      onSelect: act(commands.selectAll),
    },
    {
      id: "piano-roll-deselect-all",
      label: "Deselect all",
      command: "edit.deselect",
      disabled: selectedCount === 0,
      onSelect: act(commands.deselect),
    },
    {
      id: "piano-roll-delete-selected",
      label: "Delete selected notes",
      command: "edit.delete",
      danger: true,
      disabled: !isEditing || selectedCount === 0,
      onSelect: act(commands.deleteSelected),
    },
  ];
  return [{ id: "piano-roll", title: "Piano roll", items }];
}
