/*
 * Edits an envelope in two ways: EnvelopeBar offers a numeric control for each stage, and
 * envelopeAfterDrag applies a change made on the graph. Both write times in milliseconds and
 * sustain as a fraction from 0 to 1, with ENVELOPE_MAX_MS as the limit of the times.
 */
import {
  ATTACK_SCALE,
  ControlBar,
  ControlCell,
  type ControlScale,
  DECAY_SCALE,
  ENVELOPE_MAX_MS,
  formatEnvelopeTime,
  ParamValueControl,
  RELEASE_SCALE,
} from "@corvane/page/ui";
import type { SynthGenericEnvelope } from "@corvane/sound-catalog";
import type { AdsrChange } from "../graphs/adsrEdits.ts";

interface EnvelopeBarProps {
  readonly envelope: SynthGenericEnvelope;
  readonly testId: string;
  readonly onChange: (change: Partial<SynthGenericEnvelope>) => void;
}

/** The four numbers of an envelope. */
export function EnvelopeBar({ envelope, testId, onChange }: EnvelopeBarProps) {
  // The stage name selects both the field and its maximum: "attack" reads and writes attackMs and
  // is limited by ENVELOPE_MAX_MS.attack. Only the changed field is reported, so the receiver has
  // to merge it.
  const time = (label: string, stage: keyof typeof ENVELOPE_MAX_MS, scale: ControlScale) => (
    <ControlCell>
      <ParamValueControl
        label={label}
        value={envelope[`${stage}Ms`]}
        min={0}
        max={ENVELOPE_MAX_MS[stage]}
        step={1}
        coarseStep={10}
        scale={scale}
        centered
        format={formatEnvelopeTime}
        onChange={(ms) => onChange({ [`${stage}Ms`]: ms })}
      />
    </ControlCell>
  );
  // Sustain has no time scale. It is stored as a fraction and edited as a percentage, so 0.7 is
  // shown as 70 and 35 is reported as 0.35.
  return (
    <ControlBar testId={testId}>
      {time("A", "attack", ATTACK_SCALE)}
      {time("D", "decay", DECAY_SCALE)}
      <ControlCell>
        <ParamValueControl
          label="S"
          value={envelope.sustain * 100}
          min={0}
          max={100}
          step={1}
          coarseStep={5}
          centered
          format={(percent) => `${Math.round(percent)}%`}
          onChange={(percent) => onChange({ sustain: percent / 100 })}
        />
      </ControlCell>
      {time("R", "release", RELEASE_SCALE)}
    </ControlBar>
  );
}

/** The envelope as it is after a corner of its graph was moved. */
export function envelopeAfterDrag<Envelope extends SynthGenericEnvelope>(
  envelope: Envelope,
  { attack, decay, sustain, release }: AdsrChange,
): Envelope {
  // Graph times are fractions of the stage's maximum, so an attack of 0.5 becomes half of
  // ENVELOPE_MAX_MS.attack. The test is against undefined because 0 is a valid position; corners
  // that weren't moved keep their values.
  return {
    ...envelope,
    ...(attack !== undefined && { attackMs: attack * ENVELOPE_MAX_MS.attack }),
    ...(decay !== undefined && { decayMs: decay * ENVELOPE_MAX_MS.decay }),
    ...(sustain !== undefined && { sustain }),
    ...(release !== undefined && { releaseMs: release * ENVELOPE_MAX_MS.release }),
  };
}
