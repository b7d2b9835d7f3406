/*
 * Shows a window of 16 pads out of the 128 notes and turns arrow keys, the wheel and two buttons
 * into selections and scrolls. It holds neither the window nor the selection: it reports through
 * `onSelect` and `onScroll` and draws what the props say. `DrumPadOverview` scrolls through the
 * same callback. Only the progress of the wheel and the element in which the focus is moved are
 * kept here.
 */
import "./drums.css";
import { MIDI_NOTE_MAX, type DrumPad as UserPad } from "@corvane/page/project/read";
import { IconButton } from "@corvane/page/ui";
import { midiPitchLabel } from "@corvane/playback/library";
import { type KeyboardEvent, useRef, useState } from "react";
import type { DroppedSamples } from "../../media/index.ts";
import { DrumPad } from "./DrumPad.tsx";
import { DrumPadOverview } from "./DrumPadOverview.tsx";
import {
  createRowWheel,
  DRUM_PAD_SCROLL_STEP,
  DRUM_PAD_WINDOW_SIZE,
  HIGHEST_WINDOW_START,
  snapWindowStart,
  windowRows,
} from "./drumPadWindow.ts";

export interface DrumPadGridProps {
  readonly kitLabels: ReadonlyMap<number, string>;
  readonly userPads: ReadonlyMap<number, UserPad>;
  readonly windowStart: number;
  readonly selectedNote: number | null;
  readonly soundingNotes: ReadonlySet<number>;
  readonly importErrors: ReadonlyMap<number, string>;
  readonly onSelect: (note: number) => void;
  readonly onScroll: (start: number) => void;
  readonly onFiles: (note: number, dropped: DroppedSamples) => void;
}

/**
 * In notes. Up adds a row because higher notes lie further up. Left and right run on across the
 * ends of a row: right from 39 goes to 40, the first pad of the row above.
 */
const KEY_STEPS: Readonly<Record<string, number>> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: DRUM_PAD_SCROLL_STEP,
  ArrowDown: -DRUM_PAD_SCROLL_STEP,
};

export function DrumPadGrid(props: DrumPadGridProps) {
  const { kitLabels, userPads, selectedNote, soundingNotes, importErrors, onSelect, onScroll, onFiles } = props;
  // Snapped before use, so that the rows, the label and every scroll start from a whole row.
  const start = snapWindowStart(props.windowStart);
  const grid = useRef<HTMLDivElement>(null);
  // `createRowWheel` is passed uncalled, so that React keeps one result for as long as the grid is
  // mounted. A new one on each render would forget how far a touchpad has travelled.
  const [turnWheel] = useState(createRowWheel);

  function onKeyDown(event: KeyboardEvent) {
    const from = (event.target as HTMLElement).closest<HTMLElement>("[data-midi]");
    const step = KEY_STEPS[event.key];
    if (!from || step === undefined) return;
    const note = Number(from.dataset.midi) + step;
    // A step past either end selects nothing and leaves the key its usual effect: up from 126
    // would be 130.
    if (note < 0 || note > MIDI_NOTE_MAX) return;
    event.preventDefault();
    onSelect(note);
    // The pad may only come into view with the selection.
    requestAnimationFrame(() => grid.current?.querySelector<HTMLElement>(`[data-midi="${note}"]`)?.focus());
  }
  // The ends aren't checked here. The buttons are disabled there, and `drumPadGridStore` limits
  // what the wheel asks for.
  const scrollUp = () => onScroll(start + DRUM_PAD_SCROLL_STEP);
  const scrollDown = () => onScroll(start - DRUM_PAD_SCROLL_STEP);
  // Pads are keyed by note, so one that stays in view keeps its component when the window moves.
  return (
    <div className="drum-pads">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset belongs into a form. */}
      <div
        ref={grid}
        role="group"
        aria-label={`Drum pads ${midiPitchLabel(start)}–${midiPitchLabel(start + DRUM_PAD_WINDOW_SIZE - 1)}`}
        data-testid="drum-pad-grid"
        data-window-start={start}
        onWheel={(event) => onScroll(start + turnWheel(event) * DRUM_PAD_SCROLL_STEP)}
        onKeyDown={onKeyDown}
      >
        {windowRows(start).map((note) => (
          <DrumPad
            key={note}
            note={note}
            kitLabel={kitLabels.get(note)}
            userPad={userPads.get(note)}
            isSelected={note === selectedNote}
            isSounding={soundingNotes.has(note)}
            importError={importErrors.get(note)}
            onSelect={onSelect}
            onFiles={onFiles}
          />
        ))}
      </div>
      <div className="drum-pad-scroll">
        <IconButton
          icon="chevron-up"
          size="row"
          label="Show higher pads"
          data-testid="drum-pad-scroll-up"
          disabled={start >= HIGHEST_WINDOW_START}
          onClick={scrollUp}
        />
        <DrumPadOverview kitLabels={kitLabels} userPads={userPads} windowStart={start} onScroll={onScroll} />
        <IconButton
          icon="chevron-down"
          size="row"
          label="Show lower pads"
          data-testid="drum-pad-scroll-down"
          disabled={start <= 0}
          onClick={scrollDown}
        />
      </div>
    </div>
  );
}
