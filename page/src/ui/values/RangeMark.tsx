import "./values.css";
import type { CSSProperties } from "react";
import { rangeMarkGeometry } from "./curves/controlScale.ts";

interface RangeMarkProps {
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly label: string;
  /** Brighter, while the value is being dragged. */
  readonly active?: boolean;
}

/** Where a value stands in its range, along the lower edge of its cell. */
export function RangeMark({ value, min, max, label, active = false }: RangeMarkProps) {
  const filled = rangeMarkGeometry(value, min, max);
  if (!filled) return null;
  const style = { "--at": filled.left + filled.width, "--from": filled.left } as CSSProperties;
  return (
    <i
      className={`range-mark ${active ? "active" : ""}`}
      data-testid="synth-range-mark"
      data-range-label={label}
      style={style}
    />
  );
}
