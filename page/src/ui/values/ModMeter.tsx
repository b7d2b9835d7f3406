import "./values.css";
import { memo } from "react";
import { clampToRange } from "./paramValue.ts";

interface ModMeterProps {
  readonly value: number | null | undefined;
  /** Grows from the middle to either side. */
  readonly bipolar: boolean;
}

/** What a modulation does at this moment. Only its bar moves. */
export const ModMeter = memo(function ModMeter({ value, bipolar }: ModMeterProps) {
  const isKnown = typeof value === "number" && Number.isFinite(value);
  const shown = isKnown ? clampToRange(value, { min: bipolar ? -1 : 0, max: 1 }) : 0;
  const left = bipolar ? Math.min(0.5, 0.5 + shown / 2) : 0;
  const width = bipolar ? Math.abs(shown) / 2 : shown;
  return (
    <span className="mod-meter" data-testid="synth-mod-meter" data-value={isKnown ? shown.toFixed(3) : undefined}>
      <i style={{ transform: `translateX(${left * 100}%) scaleX(${width})` }} />
    </span>
  );
});
