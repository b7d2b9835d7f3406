/*
 * Turns the selection, the clip's note count, the edit mode and the grid into a panel of fields
 * and buttons. The panel keeps no state of its own: edits go out through `operations`, a new grid
 * goes out through `onQuantizationChange`, and what is displayed follows from the props. The three
 * facts in `inspected` feed both the header texts and the reasons for disabled buttons, so these
 * can't disagree about the situation.
 */
import {
  InspectorActionButton,
  type InspectorActionButtonProps,
  InspectorSection,
  InspectorSelectField,
} from "@corvane/page/ui";
import { InspectorPanel, InspectorPanelHeader } from "@corvane/page/ui/panels";
import { gridOptions } from "../../music/index.ts";
import type { NoteOperations } from "../commands/useNoteOperations.ts";
import type { Notes } from "../model/gestures/rollView.ts";
import { describeInspectorHeader, noteActionDisabledReason, quantizeTitle } from "./inspectorTexts.ts";
import { NoteFieldsSection } from "./NoteFieldsSection.tsx";

interface MidiClipInspectorProps {
  readonly selectedNotes: Notes;
  readonly noteCount: number;
  /** False while a whole track is shown. */
  readonly isEditing: boolean;
  /** In beats; 0 is none. */
  readonly quantization: number;
  readonly onQuantizationChange: (beats: number) => void;
  readonly operations: NoteOperations;
}

/** Beside the piano roll: what is selected, its values, and what can be done with it. */
export function MidiClipInspector(props: MidiClipInspectorProps) {
  const { selectedNotes, noteCount, isEditing, quantization, onQuantizationChange, operations } = props;
  const selectedCount = selectedNotes.length;
  // The one summary that the header and both reasons are worked out from; a new condition for
  // disabling belongs in it and in `noteActionDisabledReason`.
  const inspected = { selectedCount, noteCount, isEditing };
  // A missing grid is reported first, even when the clip can't be edited. With a grid, no
  // selection is needed: with 0 of 5 notes selected the button stays usable, and its title says
  // that all notes are meant.
  const quantizeReason =
    quantization > 0
      ? noteActionDisabledReason(inspected, { needsSelection: false })
      : "Choose a Grid value to quantize notes";
  // Undefined means that the action is available. The same value decides both `disabled` and the
  // explanation, so a disabled button has a reason to show.
  const selectionReason = noteActionDisabledReason(inspected, { needsSelection: true });
  // Builds the buttons that need a selection. The picked type leaves out `disabled` and
  // `disabledReason`, so a caller can't set a rule of its own for one button; Quantize is built
  // separately because its rule differs.
  const onSelection = (
    action: Pick<InspectorActionButtonProps, "label" | "title" | "icon" | "command" | "onClick">,
  ) => <InspectorActionButton {...action} disabled={selectionReason !== undefined} disabledReason={selectionReason} />;
  return (
    <InspectorPanel
      label="MIDI clip inspector"
      header={<InspectorPanelHeader {...describeInspectorHeader(inspected)} />}
    >
      <NoteFieldsSection notes={selectedNotes} isEditing={isEditing} operations={operations} />
      <InspectorSection title="Grid">
        <InspectorSelectField
          label="Size"
          tooltip="Set the grid for drawing, moving, and quantizing notes"
          ariaLabel="Grid size"
          value={quantization}
          options={gridOptions(quantization)}
          onChange={onQuantizationChange}
        />
        <InspectorActionButton
          label="Quantize"
          title={quantizeTitle(selectedCount, quantization)}
          icon="chart-gantt"
          disabled={quantizeReason !== undefined}
          disabledReason={quantizeReason}
          onClick={() => operations.quantize(quantization)}
        />
      </InspectorSection>
      <InspectorSection title="Length">
        {onSelection({
          label: "Double",
          title: "Double note length",
          icon: { sign: "×2" },
          onClick: operations.doubleLength,
        })}
        {onSelection({
          label: "Halve",
          title: "Halve note length",
          icon: { sign: "÷2" },
          onClick: operations.halveLength,
        })}
        {onSelection({
          label: "Legato",
          title: "Extend each note to the next note on the same pitch",
          icon: "arrow-right-to-line",
          onClick: operations.legato,
        })}
      </InspectorSection>
      <InspectorSection title="Transform">
        {onSelection({
          label: "Duplicate",
          title: "Duplicate after the selection",
          icon: "copy",
          command: "edit.duplicate",
          onClick: operations.duplicate,
        })}
        {onSelection({
          label: "Humanize",
          title: "Add subtle timing and velocity variation",
          icon: "waypoints",
          onClick: operations.humanize,
        })}
      </InspectorSection>
    </InspectorPanel>
  );
}
