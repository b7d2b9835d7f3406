/*
 * Draws the playback settings of a sample: key tracking, root note, start, end and fades. The four
 * times are built from one table, and each edit leaves as a change to a single field. The end is
 * special, because a sample that plays to its end stores no end time, so the top of that control
 * calls onPlayToEnd instead of onChange.
 */
import { ControlBar, ControlCell, formatMilliseconds, ParamValueControl } from "@corvane/page/ui";
import { midiPitchLabel } from "@corvane/playback/library";
import type { SynthOscillatorSampleSource } from "@corvane/sound-catalog";
import { parsePitchInput } from "../../../pianoRoll/inspector/noteFieldText.ts";

/**
 * Both the top of the End control and the value it shows when no end is stored, so such a sample
 * stands at the top.
 */
const LONGEST_MS = 5000;
/** So near to the longest, the sample is meant to play to its end. */
const WHOLE_FROM_MS = 4990;

type TimeField = "startMs" | "endMs" | "fadeInMs" | "fadeOutMs";

/**
 * The order counts: the first entry is placed beside the root note, and the others fill the second
 * bar.
 */
const TIMES: readonly {
  readonly field: TimeField;
  readonly label: string;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly coarseStep: number;
  /**
   * In milliseconds, shown while the source has no value for the field. It is not written to the
   * patch by being shown.
   */
  readonly whenAbsent: number;
}[] = [
  { field: "startMs", label: "Start", min: 0, max: 2000, step: 1, coarseStep: 10, whenAbsent: 0 },
  { field: "endMs", label: "End", min: 50, max: LONGEST_MS, step: 10, coarseStep: 100, whenAbsent: LONGEST_MS },
  { field: "fadeInMs", label: "In", min: 0, max: 250, step: 1, coarseStep: 5, whenAbsent: 0 },
  { field: "fadeOutMs", label: "Out", min: 0, max: 500, step: 1, coarseStep: 10, whenAbsent: 20 },
];

interface SampleSourceRowsProps {
  readonly source: SynthOscillatorSampleSource;
  readonly enabled: boolean;
  /**
   * Holds just the changed field. The caller has to lay it over the source.
   */
  readonly onChange: (change: Partial<SynthOscillatorSampleSource>) => void;
  /** The sample has no end of its own any more. */
  readonly onPlayToEnd: () => void;
}

/** How an oscillator plays its sample. */
export function SampleSourceRows({ source, enabled, onChange, onPlayToEnd }: SampleSourceRowsProps) {
  const [start, ...others] = TIMES.map(({ field, label, whenAbsent, ...range }) => (
    <ControlCell key={field}>
      <ParamValueControl
        {...range}
        label={label}
        value={source[field] ?? whenAbsent}
        enabled={enabled}
        snapToStep
        centered
        format={(ms) => (field === "endMs" && ms >= WHOLE_FROM_MS ? "Full" : formatMilliseconds(ms))}
        onChange={(ms) => {
          // With steps of 10, both 4990 and 5000 count as whole, and 4980 is the highest end that
          // is stored. Going from 4900 to 5000 removes the end, and a further move within that
          // range sends nothing, since endMs is already undefined.
          const isWhole = field === "endMs" && ms >= WHOLE_FROM_MS;
          if (!isWhole) onChange({ [field]: ms });
          else if (source.endMs !== undefined) onPlayToEnd();
        }}
      />
    </ControlCell>
  ));
  return (
    <div data-testid="synth-sample-source-rows" className="sample-rows">
      <ControlBar>
        <ControlCell>
          <button
            type="button"
            aria-pressed={source.pitchTracking}
            disabled={!enabled}
            title="Whether the sample follows the keys"
            className="sample-tracking ring-in"
            onClick={() => onChange({ pitchTracking: !source.pitchTracking })}
          >
            {source.pitchTracking ? "Track" : "Fixed"}
          </button>
        </ControlCell>
        <ControlCell>
          <ParamValueControl
            label="Root"
            value={source.rootMidiNote}
            min={0}
            max={127}
            step={1}
            coarseStep={12}
            enabled={enabled}
            snapToStep
            centered
            format={(note) => midiPitchLabel(Math.round(note)) ?? String(note)}
            read={parsePitchInput}
            onChange={(rootMidiNote) => onChange({ rootMidiNote })}
          />
        </ControlCell>
        {start}
      </ControlBar>
      <ControlBar>{others}</ControlBar>
    </div>
  );
}
