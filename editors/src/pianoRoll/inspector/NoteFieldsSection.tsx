/*
 * Shows pitch, start, end and velocity of the selected notes as text fields and turns typed text
 * into edits. Each field sends its text through a parser, then through `accept`, which makes the
 * edit and hands the formatted value back to `InspectorTextField`. With several notes the fields
 * show ranges and are disabled, so every commit concerns the one note that was read first.
 */
import { InspectorSection } from "@corvane/page/ui";
import type { NoteOperations } from "../commands/useNoteOperations.ts";
import { clampNotePitch } from "../model/edit/noteMoves.ts";
import { pitchLabel } from "../model/geometry/pitches.ts";
import { MIN_NOTE_LENGTH_BEATS } from "../model/gestures/resizeNotes.ts";
import type { Notes } from "../model/gestures/rollView.ts";
import { InspectorTextField } from "./InspectorTextField.tsx";
import {
  formatBeatValue,
  formatValueRange,
  parseBeatInput,
  parsePitchInput,
  parseVelocityInput,
} from "./noteFieldText.ts";

interface NoteFieldsSectionProps {
  /** At least one. Only a single one can be changed. */
  readonly notes: Notes;
  readonly isEditing: boolean;
  readonly operations: NoteOperations;
}

export function NoteFieldsSection({ notes, isEditing, operations }: NoteFieldsSectionProps) {
  const [note, ...others] = notes;
  // An empty selection renders no section; past this point `note` exists and `notes` has a first
  // value for the ranges.
  if (!note) return null;
  const isSingle = others.length === 0;
  // Velocities 80 and 100 give "80–100"; a single note gives just its value.
  const valuesOf = (read: (each: Notes[number]) => number, format: (value: number) => string) =>
    formatValueRange(notes.map(read), format);
  /** Null stays what it is: nothing is edited. */
  const accept = (value: number | null, edit: (value: number) => void, format: (value: number) => string) => {
    // Null goes back to the field, which then restores the value it had before typing. No
    // operation is sent.
    if (value === null) return null;
    // The returned text comes from the parsed number, not from what was typed: "1,50" in Start
    // edits to 1.5 and leaves "1.5" in the field.
    edit(value);
    return format(value);
  };
  const common = {
    disabled: !isEditing || !isSingle,
    tooltip: isSingle ? undefined : "Select one note to edit values",
  };
  // The least End that is accepted. It moves with the note's start, so an end before the start, or
  // too close to it, is refused rather than adjusted.
  const earliestEnd = note.startBeats + MIN_NOTE_LENGTH_BEATS;
  return (
    <InspectorSection title={isSingle ? "Note" : "Notes"}>
      <InspectorTextField
        {...common}
        label="Pitch"
        ariaLabel="Pitch (note name or MIDI)"
        testId="studio-midi-inspector-pitch"
        value={valuesOf(({ pitch }) => Math.round(pitch), pitchLabel)}
        onCommit={(text) => {
          const typed = parsePitchInput(text);
          // Clamped before `accept`, so the operation and the label in the field get the same
          // pitch. Null has to bypass the clamp to remain a refusal.
          const pitch = typed === null ? null : clampNotePitch(typed);
          return accept(pitch, (next) => operations.setPitch(note.id, next), pitchLabel);
        }}
      />
      <InspectorTextField
        {...common}
        label="Start"
        ariaLabel="Start (beats)"
        testId="studio-midi-inspector-start"
        inputMode="decimal"
        value={valuesOf(({ startBeats }) => startBeats, formatBeatValue)}
        onCommit={(text) =>
          accept(parseBeatInput(text, 0), (start) => operations.setStart(note.id, start), formatBeatValue)
        }
      />
      <InspectorTextField
        {...common}
        label="End"
        ariaLabel="End (beats)"
        testId="studio-midi-inspector-end"
        inputMode="decimal"
        value={valuesOf(({ startBeats, durationBeats }) => startBeats + durationBeats, formatBeatValue)}
        onCommit={(text) =>
          accept(parseBeatInput(text, earliestEnd), (end) => operations.setEnd(note.id, end), formatBeatValue)
        }
      />
      <InspectorTextField
        {...common}
        label="Velocity"
        ariaLabel="Vel (0–127)"
        testId="studio-midi-inspector-vel"
        inputMode="numeric"
        value={valuesOf(({ velocity }) => Math.round(velocity), String)}
        onCommit={(text) =>
          accept(parseVelocityInput(text), (velocity) => operations.setVelocity(note.id, velocity), String)
        }
      />
    </InspectorSection>
  );
}
