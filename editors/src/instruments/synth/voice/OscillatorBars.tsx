/*
 * Shows one oscillator of a synth patch as three bars of controls for its pitch, its unison voices
 * and the mix. The numbers come from the patch, and an edit leaves as a small update holding just
 * the field that was turned. Edits to the oscillator go through onChange, while sub and noise
 * belong to the patch as a whole and go through onPatchUpdate. The oscillator's level takes a
 * longer way, through an automation hook that can block the control.
 */
import { ControlBar, ControlCell, LevelSwitch, ParamValueControl, type ParamValueControlProps } from "@corvane/page/ui";
import type { SynthOscillatorUpdate, SynthPatch, SynthPatchUpdate } from "@corvane/sound-catalog";
import { type BindInstrumentAutomation, useAutomatedControl } from "../../device/useAutomatedControl.ts";
import type { OscillatorKey } from "./oscillatorUpdates.ts";

interface OscillatorBarsProps {
  readonly patch: SynthPatch;
  /**
   * Picks which oscillator of the patch is read here. The caller must send what comes through
   * onChange to that same oscillator.
   */
  readonly oscillatorKey: OscillatorKey;
  /**
   * Undefined leaves the level as a plain control without automation.
   */
  readonly instrumentAutomation: BindInstrumentAutomation | undefined;
  /**
   * Receives a partial change, such as { unison: { voices: 3 } }. The receiver has to merge it, or
   * detune and spread would be lost.
   */
  readonly onChange: (change: SynthOscillatorUpdate) => void;
  readonly onPatchUpdate: (update: SynthPatchUpdate) => void;
}

/** The oscillator's pitch, its voices and the mix of all that sounds. */
export function OscillatorBars(props: OscillatorBarsProps) {
  const { patch, oscillatorKey, onChange, onPatchUpdate } = props;
  const { enabled, source, octave, coarseSemitones, fineCents, unison } = patch[oscillatorKey];
  const { sub, noise } = patch;
  // Unison works on the synth wave alone. While a sample is the source, the three controls stay in
  // place but are disabled, and their stored numbers are left as they are.
  const hasUnison = enabled && source.mode === "synth";
  return (
    <>
      <ControlBar testId="synth-osc-pitch-bar">
        <StepCell
          label="Oct"
          value={octave}
          min={-2}
          max={2}
          coarseStep={1}
          enabled={enabled}
          format={signed}
          onChange={(value) => onChange({ octave: value })}
        />
        <StepCell
          label="Sem"
          value={coarseSemitones}
          min={-48}
          max={48}
          coarseStep={12}
          enabled={enabled}
          format={signed}
          onChange={(value) => onChange({ coarseSemitones: value })}
        />
        <StepCell
          label="Fine"
          value={fineCents}
          min={-100}
          max={100}
          coarseStep={10}
          enabled={enabled}
          format={(cents) => `${signed(Math.round(cents))} ct`}
          onChange={(value) => onChange({ fineCents: value })}
        />
      </ControlBar>
      <ControlBar testId="synth-osc-unison-bar">
        <StepCell
          label="Unison"
          value={unison.voices}
          min={1}
          max={8}
          coarseStep={1}
          enabled={hasUnison}
          format={String}
          onChange={(voices) => onChange({ unison: { voices } })}
        />
        <StepCell
          label="Detune"
          value={Math.round(unison.detuneCents)}
          min={0}
          max={100}
          coarseStep={10}
          enabled={hasUnison}
          format={(cents) => `${cents} ct`}
          onChange={(detuneCents) => onChange({ unison: { detuneCents } })}
        />
        <StepCell
          label="Spread"
          value={unison.spread * 100}
          min={0}
          max={100}
          coarseStep={10}
          enabled={hasUnison}
          format={percent}
          onChange={(spread) => onChange({ unison: { spread: spread / 100 } })}
        />
      </ControlBar>
      <ControlBar testId="synth-osc-mix-bar">
        <LevelCell key={oscillatorKey} {...props} />
        <ControlCell>
          <LevelSwitch
            label="Sub"
            enabled={sub.enabled}
            level={sub.level}
            onToggle={() => onPatchUpdate({ sub: { enabled: !sub.enabled } })}
            onLevelChange={(level) => onPatchUpdate({ sub: { level } })}
          />
        </ControlCell>
        <ControlCell>
          <LevelSwitch
            label="Noise"
            enabled={noise.enabled}
            level={noise.level}
            onToggle={() => onPatchUpdate({ noise: { enabled: !noise.enabled } })}
            onLevelChange={(level) => onPatchUpdate({ noise: { level } })}
          />
        </ControlCell>
      </ControlBar>
    </>
  );
}

/**
 * Mounted with the oscillator's key, so that going from A to B builds a new instance and no state
 * of the automation hook is carried from one level to the other.
 */
function LevelCell({ patch, oscillatorKey, instrumentAutomation, onChange }: OscillatorBarsProps) {
  const { enabled, level } = patch[oscillatorKey];
  const control = useAutomatedControl({
    // Only the first oscillator's level has a lane.
    automation: oscillatorKey === "oscA" ? instrumentAutomation?.("oscA.level", level) : undefined,
    position: level,
    // The position is the level itself, a fraction from 0 to 1, so nothing is converted on the way
    // in or out.
    toPosition: (value) => value,
    onEdit: (value) => onChange({ level: value }),
  });
  // The control counts in percent and the hook in fractions. A level of 0.5 is shown as 50, and
  // one coarse step up sends 55 / 100 = 0.55. The drag handlers must divide in the same way as
  // onChange, or a drag would end on another scale than it moved in.
  return (
    <StepCell
      label="Level"
      ariaLabel={`${oscillatorKey === "oscA" ? "OSC A" : "OSC B"} level`}
      value={control.position * 100}
      min={0}
      max={100}
      coarseStep={5}
      enabled={enabled && !control.isBlocked}
      title={control.title}
      format={percent}
      onChange={(value) => control.onChange(value / 100)}
      onDragStart={(value) => control.onDragStart(value / 100)}
      onDragEnd={(value) => control.onDragEnd(value / 100)}
      onDragCancel={control.onDragCancel}
    />
  );
}

/** A number in whole steps. */
const StepCell = (props: ParamValueControlProps) => (
  <ControlCell>
    <ParamValueControl step={1} snapToStep centered {...props} />
  </ControlCell>
);

/**
 * Zero gets a plus sign too: -3 gives "-3", 0 gives "+0" and 7 gives "+7".
 */
const signed = (value: number): string => (value < 0 ? String(value) : `+${value}`);
/**
 * Rounding hides the rest that multiplying a fraction leaves: 0.07 * 100 is 7.000000000000001 and
 * reads "7%".
 */
const percent = (value: number): string => `${Math.round(value)}%`;
