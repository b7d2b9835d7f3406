import { MIDI_NOTE_MAX } from "@corvane/page/project/read";
import { midiPitchLabel } from "@corvane/playback/library";
import type { DrumPadGridProps } from "./DrumPadGrid.tsx";
import { DRUM_PAD_SCROLL_STEP, DRUM_PAD_WINDOW_SIZE } from "./drumPadWindow.ts";

/** From the highest row to the lowest, each by its first note. */
const ROWS = Array.from(
  { length: (MIDI_NOTE_MAX + 1) / DRUM_PAD_SCROLL_STEP },
  (_, index) => MIDI_NOTE_MAX + 1 - (index + 1) * DRUM_PAD_SCROLL_STEP,
);
/** A row that was pressed becomes the second from below. */
const ROWS_BELOW = 1.5 * DRUM_PAD_SCROLL_STEP;

type DrumPadOverviewProps = Pick<DrumPadGridProps, "kitLabels" | "userPads" | "windowStart" | "onScroll">;

/** All 128 pads at once, and which of them are in view. */
export function DrumPadOverview({ kitLabels, userPads, windowStart, onScroll }: DrumPadOverviewProps) {
  return (
    <div className="drum-pad-overview" data-testid="drum-pad-overview">
      {ROWS.map((first) => (
        <button
          key={first}
          type="button"
          tabIndex={-1}
          data-testid={`drum-pad-overview-row-${first}`}
          data-in-view={first >= windowStart && first < windowStart + DRUM_PAD_WINDOW_SIZE}
          aria-label={`Show pads ${midiPitchLabel(first)}–${midiPitchLabel(first + DRUM_PAD_SCROLL_STEP - 1)}`}
          onClick={() => onScroll(first - ROWS_BELOW)}
        >
          {[0, 1, 2, 3].map((offset) => {
            const note = first + offset;
            const mark = userPads.has(note) ? "user" : kitLabels.has(note) ? "kit" : undefined;
            return <i key={note} className={mark} data-testid={mark && `drum-pad-overview-note-${note}`} />;
          })}
        </button>
      ))}
    </div>
  );
}
