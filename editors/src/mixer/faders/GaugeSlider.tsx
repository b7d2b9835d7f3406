// Volume and pan as bars that carry their own value, in a strip and in a track's header.
import "../mixer.css";
import {
  clampPan,
  DEFAULT_TRACK_VOLUME,
  faderPositionToDbRaw,
  formatDbLabel,
  formatPanLabel,
} from "@corvane/page/project/read";
import { clamp01 } from "@corvane/page/ui";
import type { CSSProperties, ReactNode } from "react";
import { type AutomationPresence, AutomationPresencePip } from "../../automation/index.ts";
import { type FaderDragHandlers, useFaderDrag } from "./useFaderDrag.ts";

interface GaugeSliderProps extends FaderDragHandlers {
  readonly value: number;
  readonly ariaLabel: string;
  /** Otherwise the track's colour. */
  readonly fillColor?: string;
  /**
   * Sets the text colour of the whole gauge, and without it the style sheet decides.
   */
  readonly labelColor?: string;
  readonly disabled?: boolean;
  /**
   * Without it, a double click sends the gauge's own reset value through `onChange`.
   */
  readonly onReset?: () => void;
  readonly automationPresence?: AutomationPresence;
  readonly onReenableAutomation?: () => void;
  /**
   * A strip unless given. In a header the automation pip sits inline, automation marks the gauge
   * itself, and a volume shows its unit.
   */
  readonly variant?: "strip" | "header";
}

interface PanSliderProps extends GaugeSliderProps {
  readonly size?: { readonly width: number | string; readonly height: number };
}

/**
 * The fill starts in the middle, so a centred pan has `--at` and `--from` both at 0.5, and a pan
 * of −0.5 has its `--at` at 0.25. The caller's props are spread first so that the clamped value
 * replaces the raw one.
 */
export function PanSlider({ size, ...props }: PanSliderProps) {
  const value = clampPan(props.value);
  const label = formatPanLabel(value);
  return (
    <GaugeSlider
      {...props}
      value={value}
      min={-1}
      max={1}
      resetValue={0}
      valueText={label}
      from={0.5}
      kind="pan"
      size={size}
    >
      {label}
    </GaugeSlider>
  );
}

/**
 * `value` is a fader position from 0 to 1, not decibels, and the label is worked out from it after
 * clamping. A strip shows the bare number, but the spoken text has the unit in both variants.
 */
export function VolumeSlider(props: GaugeSliderProps) {
  const value = clamp01(props.value);
  const label = formatDbLabel(faderPositionToDbRaw(value));
  return (
    <GaugeSlider
      {...props}
      value={value}
      min={0}
      max={1}
      resetValue={DEFAULT_TRACK_VOLUME}
      valueText={`${label} dB`}
      from={0}
      kind="volume"
    >
      {props.variant === "header" ? (
        <>
          {readoutDb(label)}
          <span className="unit"> dB</span>
        </>
      ) : (
        label
      )}
    </GaugeSlider>
  );
}

/** Among levels with one decimal, unity has one too. */
export const readoutDb = (label: string): string => (label === "0" ? "0.0" : label);

/**
 * What the two public sliders settle for their callers: the range, the reset value, the texts and
 * the start of the fill.
 */
interface GaugeProps extends PanSliderProps {
  readonly min: number;
  readonly max: number;
  readonly resetValue: number;
  readonly valueText: string;
  /** Where the fill begins, as a share of the width. */
  readonly from: number;
  /**
   * Becomes a class name, and only a pan is ever marked as off centre.
   */
  readonly kind: "pan" | "volume";
  readonly children: ReactNode;
}

function GaugeSlider(props: GaugeProps) {
  const { value, min, max, resetValue, valueText, from, kind, size, children } = props;
  const { ariaLabel, fillColor, labelColor, disabled, onReset, onChange, variant = "strip" } = props;
  const { automationPresence = "none", onReenableAutomation = () => {} } = props;
  // Brings the element's ref and its pointer and key handling. The hook reads `min`, `max`,
  // `disabled` and the handlers from the same props, so a drag and the drawn gauge share one
  // range.
  const { dragProps } = useFaderDrag({ ...props, axis: "horizontal" });
  const isHeader = variant === "header";
  // `--at` is the value as a share of the range: a pan of 0.5 between −1 and 1 gives 1.5 / 2 =
  // 0.75. An absent `size` spreads to nothing.
  const style = { "--at": (value - min) / (max - min), "--from": from, color: labelColor, ...size };
  return (
    <div
      {...dragProps}
      role="slider"
      tabIndex={disabled ? -1 : 0}
      className={`gauge gauge-slider ${kind}`}
      data-variant={variant}
      data-off-center={(kind === "pan" && value !== 0) || undefined}
      data-automated={(isHeader && automationPresence !== "none") || undefined}
      style={{ ...style, ...(fillColor && { "--gauge-fill": fillColor }) } as CSSProperties}
      aria-label={ariaLabel}
      aria-orientation="horizontal"
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      aria-valuetext={valueText}
      onDoubleClick={(event) => {
        // Stopped before the check for `disabled`, so that a double click on a disabled gauge does
        // not reach the elements around it either.
        event.stopPropagation();
        if (disabled) return;
        if (onReset) onReset();
        else onChange(resetValue);
      }}
    >
      <AutomationPresencePip
        inline={isHeader}
        presence={automationPresence}
        controlLabel={ariaLabel}
        onReenable={onReenableAutomation}
      />
      <span>{children}</span>
    </div>
  );
}
