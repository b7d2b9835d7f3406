/*
 * Draws the switches of an instrument: on and off buttons, one of them with a level beside it, and
 * a row of tabs to choose from. They keep no state: each draws what its props say and reports a
 * press through a callback, so nothing changes until the caller passes new props. The on and off
 * buttons share one dot as their visible sign, and the tabs leave movement by keyboard to the
 * roving focus helpers.
 */
import "./values.css";
import { handleChoiceKeys, reachableValue } from "../rovingFocus.ts";
import { ParamValueControl } from "./ParamValueControl.tsx";
import { RangeMark } from "./RangeMark.tsx";

interface LevelSwitchProps {
  readonly label: string;
  readonly enabled: boolean;
  /** From 0 to 1. */
  readonly level: number;
  /**
   * Carries no value, so the caller flips `enabled` itself. The level is left as it is, and is
   * there again when the source comes back on.
   */
  readonly onToggle: () => void;
  readonly onLevelChange: (level: number) => void;
}

/** A sound source that is on or off, with its level. */
export function LevelSwitch({ label, enabled, level, onToggle, onLevelChange }: LevelSwitchProps) {
  // The control works in whole percent and the caller in fractions: a level of 0.336 shows as 34%,
  // and a change to 35 is reported as 0.35. The rounded number is only for display until the user
  // changes it.
  const percent = Math.round(level * 100);
  return (
    <div className="level-switch">
      <button
        type="button"
        role="switch"
        aria-checked={enabled}
        aria-label={`${label} enable`}
        title={`${enabled ? "Disable" : "Enable"} ${label}`}
        className="power-dot ring-in"
        onClick={onToggle}
      >
        <PowerDot isOn={enabled} />
      </button>
      <ParamValueControl
        label={label}
        ariaLabel={`${label} level`}
        centered
        value={percent}
        min={0}
        max={100}
        step={1}
        coarseStep={5}
        snapToStep
        enabled={enabled}
        format={(value) => `${value}%`}
        onChange={(value) => onLevelChange(value / 100)}
      />
      <RangeMark value={percent} min={0} max={100} label={label} active={enabled} />
    </div>
  );
}

interface PowerToggleProps {
  readonly enabled: boolean;
  readonly onToggle: () => void;
  /**
   * Goes into the accessible name, which stays the same in both states, as does the word "On". The
   * state is told by `aria-pressed` and the dot.
   */
  readonly label: string;
}

/** Switches a module of an instrument. */
export function PowerToggle({ enabled, onToggle, label }: PowerToggleProps) {
  return (
    <button
      type="button"
      aria-pressed={enabled}
      aria-label={`Switch ${label} on or off`}
      className="btn quiet small power"
      onClick={onToggle}
    >
      <PowerDot isOn={enabled} />
      On
    </button>
  );
}

interface OscillatorSwitchProps {
  readonly enabled: boolean;
  readonly onToggle: () => void;
  /**
   * Changes only what is seen; the accessible name comes from `aria-label`, which names what a
   * press will do.
   */
  readonly text?: string;
}

export function OscillatorSwitch({ enabled, onToggle, text = "On" }: OscillatorSwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={enabled}
      aria-label={enabled ? "Disable oscillator" : "Enable oscillator"}
      className="btn quiet small power"
      onClick={onToggle}
    >
      <PowerDot isOn={enabled} />
      {text}
    </button>
  );
}

/**
 * Holds no text, so the button around it has to tell screen readers the state.
 */
const PowerDot = ({ isOn }: { isOn: boolean }) => <i className={`dot ink ${isOn ? "on" : ""}`} />;

interface SegmentedTabsProps<Value extends string | number> {
  /**
   * Values have to be distinct: they are the React keys, and are compared with `===` to find the
   * selected tab.
   */
  readonly options: readonly { readonly value: Value; readonly label: string; readonly title?: string }[];
  readonly value: Value;
  readonly onChange: (value: Value) => void;
  readonly ariaLabel: string;
  /** "sm" is narrower. */
  readonly size?: "sm" | "md";
}

/** Chooses what a module shows or how it works. */
export function SegmentedTabs<Value extends string | number>(props: SegmentedTabsProps<Value>) {
  const { options, value, onChange, ariaLabel, size = "md" } = props;
  // The one tab that the Tab key stops at; the others get -1 and are left to the arrow handling of
  // the tab list. It is worked out apart from `aria-selected`, which follows `value` alone.
  const reachable = reachableValue(options, value);
  return (
    <div
      role="tablist"
      aria-label={ariaLabel}
      className={`bed small ${size === "sm" ? "" : "fill roomy"}`}
      onKeyDown={handleChoiceKeys}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          tabIndex={option.value === reachable ? 0 : -1}
          title={option.title}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
