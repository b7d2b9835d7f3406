/*
 * Puts the open questions about one MIDI file to the user in a modal and hands back a single
 * answer. The request's ask flags decide which choices and buttons are shown. What is picked stays
 * in local state until Enter or a button sends it to onChoose; closing or Cancel goes to onCancel
 * with no answer. Nothing is imported here, and the modal stays open for as long as the parent
 * renders it.
 */
import { type ReactNode, useId, useState } from "react";
import {
  Button,
  Checkbox,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "../../../ui/index.ts";
import { handleChoiceKeys } from "../../../ui/rovingFocus.ts";
import { formatProjectTiming } from "../../read/midiFiles/importLayout.ts";
import type { ImportTiming } from "../importing/importTiming.ts";
import type { MidiImportDecision, MidiImportPrompt } from "./decideMidiImport.ts";
import "./midiImport.css";

/**
 * The flags come without the prompt's own decision, so this dialog can't tell what holds for a
 * question that isn't asked.
 */
export interface MidiImportDialogRequest extends Pick<MidiImportPrompt, "askDestination" | "askTiming" | "askSplit"> {
  readonly fileName: string;
  /**
   * Without a name the text speaks of “The selected track”.
   */
  readonly selectedTrackName: string | null;
  readonly partCount: number;
  readonly fileTiming: ImportTiming;
  readonly projectTiming: ImportTiming;
}

/**
 * A false flag can also mean that its question wasn't asked: split is false here when a preference
 * has already settled it.
 */
export interface MidiImportAnswer extends Pick<MidiImportDecision, "applyFileTiming" | "split"> {
  /** Null when that wasn't asked. */
  readonly destination: MidiImportDecision["destination"] | null;
  /**
   * Covers destination and split. With timing as the only question it stays false.
   */
  readonly remember: boolean;
}

interface MidiImportDialogProps {
  readonly request: MidiImportDialogRequest;
  readonly onCancel: () => void;
  readonly onChoose: (answer: MidiImportAnswer) => void;
}

export function MidiImportDialog({ request, onCancel, onChoose }: MidiImportDialogProps) {
  const { askDestination, askTiming, askSplit, partCount, fileTiming, projectTiming } = request;
  // These defaults are set when the dialog mounts. A new request to the same mounted dialog would
  // keep the earlier choices.
  const [applyFileTiming, setApplyFileTiming] = useState(false);
  const [split, setSplit] = useState(true);
  const [remember, setRemember] = useState(false);
  const id = useId();
  const canRemember = askDestination || askSplit;
  // Each choice counts only if it was asked. Split starts as true, so without the mask a file with
  // one part would come back as split.
  const choose = (destination: MidiImportAnswer["destination"]) =>
    onChoose({
      destination,
      applyFileTiming: askTiming && applyFileTiming,
      split: askSplit && split,
      remember: canRemember && remember,
    });
  // Shared by Enter and the primary button, so the key never overwrites a track: that takes a
  // press on its own button.
  const chooseMain = () => choose(askDestination ? "new-track" : null);

  return (
    <Modal
      open
      zIndex="overlay"
      aria-labelledby={`${id}-title`}
      onClose={onCancel}
      onKeyDown={(event) => {
        // Other keys pass through, so Space still works the control that has the focus.
        if (event.key !== "Enter") return;
        // Whichever button has the focus would take the key.
        event.preventDefault();
        chooseMain();
      }}
    >
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel size="lg">
          <ModalHeader title="Import MIDI" titleId={`${id}-title`} description={describeRequest(request)} />
          <ModalBody className="midi-import">
            {askSplit && (
              <Choices
                legend={`Multiple instruments detected: this file has ${partCount} parts.`}
                chosen={split}
                onChoose={setSplit}
                options={[
                  { value: true, label: `Split into ${partCount} tracks` },
                  { value: false, label: "Keep as one track" },
                ]}
              />
            )}
            {askTiming && (
              <Choices
                legend="Tempo and time signature"
                chosen={applyFileTiming}
                onChoose={setApplyFileTiming}
                options={[
                  {
                    value: false,
                    label: "Keep project tempo and time signature",
                    detail: formatProjectTiming(projectTiming),
                  },
                  {
                    value: true,
                    label: "Use the file’s tempo and time signature",
                    detail: formatProjectTiming(fileTiming),
                  },
                ]}
              />
            )}
            {canRemember && (
              <label className="row" htmlFor={`${id}-remember`}>
                <Checkbox id={`${id}-remember`} checked={remember} onChange={setRemember} />
                Remember my selection
              </label>
            )}
          </ModalBody>
          <ModalFooter>
            {/* Without the focus: it comes once the file is read, and Space may be meant for the song. */}
            <Button onClick={onCancel}>Cancel</Button>
            {askDestination && <Button onClick={() => choose("overwrite")}>Overwrite selected track</Button>}
            <Button variant="primary" onClick={chooseMain}>
              {askDestination ? "Create new track" : "Import"}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

/**
 * The destination comes first, even when timing or split is asked as well, because it is the
 * question that can cost the user clips.
 */
function describeRequest({ askDestination, askTiming, fileName, selectedTrackName }: MidiImportDialogRequest): string {
  if (askDestination) {
    const track = selectedTrackName ? `“${selectedTrackName}”` : "The selected track";
    return `${track} already has clips. Put “${fileName}” on a new track, or replace every clip on the selected track. Overwriting keeps its instrument, effects, and mix.`;
  }
  // With neither destination nor timing in question, the split is what remains to be asked.
  return askTiming
    ? `“${fileName}” uses a different tempo or time signature than this project.`
    : `Choose how to import “${fileName}”.`;
}

/**
 * The value also ends each button's id, so one group can hold true and false once each.
 */
interface ChoicesProps {
  readonly legend: string;
  readonly chosen: boolean;
  readonly onChoose: (value: boolean) => void;
  readonly options: readonly { readonly value: boolean; readonly label: string; readonly detail?: ReactNode }[];
}

/**
 * The choice itself is kept by the parent. Only the chosen button has tabIndex 0, so Tab stops
 * once in the group, and handleChoiceKeys gets the keys pressed inside it.
 */
function Choices({ legend, chosen, onChoose, options }: ChoicesProps) {
  // Split and timing can be shown together, and both have a true and a false button: an id for
  // each group keeps the labels on their own buttons.
  const id = useId();
  return (
    <div role="radiogroup" aria-labelledby={`${id}-legend`} onKeyDown={handleChoiceKeys}>
      <p id={`${id}-legend`}>{legend}</p>
      {options.map(({ value, label, detail }) => (
        <label key={label} className="row" htmlFor={`${id}-${value}`}>
          {/* biome-ignore lint/a11y/useSemanticElements: a native radio button can't be drawn in the theme's colours. */}
          <button
            type="button"
            id={`${id}-${value}`}
            role="radio"
            aria-checked={value === chosen}
            tabIndex={value === chosen ? 0 : -1}
            className="box round"
            onClick={() => onChoose(value)}
          />
          {label}
          {detail && <span className="detail">{detail}</span>}
        </label>
      ))}
    </div>
  );
}
