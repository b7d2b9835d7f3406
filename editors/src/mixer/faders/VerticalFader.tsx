/*
 * Draws an upright fader beside a level meter, with the level and the peak as figures below. It
 * keeps no value of its own: the drag hook reports new positions through `onChange`, and the cap
 * moves when the caller hands the position back as `value`. The meter's parts come ready made from
 * the caller.
 */
import "../mixer.css";
import { clamp01 } from "@corvane/page/ui";
import type { CSSProperties } from "react";
import { type AutomationPresence, AutomationPresencePip } from "../../automation/index.ts";
import type { MeterPieces } from "../meters/LevelMeter.tsx";
import { type FaderDragHandlers, useFaderDrag } from "./useFaderDrag.ts";

interface VerticalFaderProps extends FaderDragHandlers, MeterPieces {
  /** From 0 to 1. */
  readonly value: number;
  readonly ariaLabel: string;
  /**
   * The spoken range need not be that of `value`. The master passes decibels here, while its
   * `value` is a position from 0 to 1.
   */
  readonly ariaValueMin: number;
  readonly ariaValueMax: number;
  readonly ariaValueNow: number;
  readonly ariaValueText: string;
  /** Where the level stays as it is. */
  readonly unityValue: number;
  /** In decibels. */
  readonly readout: string;
  readonly disabled?: boolean;
  /**
   * Required, because the fader does not know which value a reset should give.
   */
  readonly onReset: () => void;
  readonly automationPresence?: AutomationPresence;
  readonly onReenableAutomation?: () => void;
}

export function VerticalFader(props: VerticalFaderProps) {
  const { ariaLabel, unityValue, readout, meterFill, meterLed, peak, disabled, onReset } = props;
  const { automationPresence = "none", onReenableAutomation = () => {} } = props;
  const value = clamp01(props.value);
  // `value` comes after the spread so that a drag starts from the clamped position. The range is
  // that of the position, not the spoken one: with the hook's default of 420 pixels, 42 pixels
  // upwards add 0.1.
  const { dragProps } = useFaderDrag({ ...props, value, axis: "vertical", min: 0, max: 1 });
  return (
    <>
      <div className="fader-area">
        <div
          {...dragProps}
          role="slider"
          tabIndex={disabled ? -1 : 0}
          className="fader"
          style={{ "--at": value, "--unity": unityValue } as CSSProperties}
          aria-label={ariaLabel}
          aria-orientation="vertical"
          aria-valuemin={props.ariaValueMin}
          aria-valuemax={props.ariaValueMax}
          aria-valuenow={props.ariaValueNow}
          aria-valuetext={props.ariaValueText}
          onDoubleClick={(event) => {
            // Elements around the fader do not get the double click, even while it is disabled.
            event.stopPropagation();
            if (!disabled) onReset();
          }}
        >
          <i className="unity" title="Unity gain: 0 dB" style={{ top: `${(1 - unityValue) * 100}%` }} />
          <i className="cap" />
        </div>
        <div className="meter">{meterFill}</div>
        {meterLed}
        <AutomationPresencePip
          presence={automationPresence}
          controlLabel={ariaLabel}
          onReenable={onReenableAutomation}
        />
      </div>
      <div className="fader-readouts">
        <span data-testid="fader-readout">
          {readout}
          {readout !== "−∞" && <span className="unit"> dB</span>}
        </span>
        {peak}
      </div>
    </>
  );
}
