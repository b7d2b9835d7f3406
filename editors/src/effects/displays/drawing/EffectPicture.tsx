import "./drawing.css";
import { type ReactNode, useId } from "react";

/** Lines that aren't the effect's own: white on a dark ground, black on a light one. */
export const INK = "var(--agent-text-1)";
export const HOLE = "var(--agent-surface-canvas)";
/** Of the effect's own line. Lines are as wide on the screen as they say, however the picture is stretched. */
export const LINE_WIDTH = 2;

/** Of all that an effect draws of itself, while it is on and while it is bypassed. */
export const strokeOpacity = (isEnabled: boolean): number => (isEnabled ? 1 : 0.45);

interface EffectPictureProps {
  readonly width: number;
  readonly height: number;
  /** Everything in the picture that names no colour has this one, as `currentColor`. */
  readonly accentColor: string;
  /** For those who can't see it. */
  readonly label?: string;
  /** It holds controls that have names of their own. With neither this nor a label, the picture is an ornament. */
  readonly isGroup?: boolean;
  readonly children: ReactNode;
}

/** Fills its place on the card, whatever shape that has. */
export function EffectPicture({ width, height, accentColor, label, isGroup = false, children }: EffectPictureProps) {
  return (
    <svg
      className="effect-picture"
      viewBox={`0 0 ${width} ${height}`}
      preserveAspectRatio="none"
      style={{ color: accentColor }}
      role={label === undefined ? undefined : "img"}
      aria-label={label}
      aria-hidden={label === undefined && !isGroup ? true : undefined}
    >
      {children}
    </svg>
  );
}

interface DotProps {
  readonly x: number;
  readonly y: number;
  /** Across, in pixels. */
  readonly size: number;
  readonly color?: string;
  readonly opacity?: number;
}

/** A line without length: it stays round in a stretched picture. */
export const Dot = ({ x, y, size, color = "currentColor", opacity }: DotProps) => (
  <path
    d={`M${x.toFixed(2)} ${y.toFixed(2)}h0`}
    stroke={color}
    strokeWidth={size}
    strokeLinecap="round"
    opacity={opacity}
  />
);

/** Where the sound is now: it stands off from the line it lies on. */
export const LiveDot = ({ x, y }: Pick<DotProps, "x" | "y">) => (
  <>
    <Dot x={x} y={y} size={11} color={HOLE} />
    <Dot x={x} y={y} size={8} />
  </>
);

interface RoundedBoxProps {
  /** Of its middle. */
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly radius: number;
  readonly color?: string;
  readonly opacity: number;
}

/** As a path: moving a `rect` costs the browser several times as much. */
export function RoundedBox({ x, y, width, height, radius, color = "currentColor", opacity }: RoundedBoxProps) {
  const r = Math.min(radius, width / 2, height / 2);
  const [across, down] = [(width - 2 * r).toFixed(2), (height - 2 * r).toFixed(2)];
  const corner = (toX: number, toY: number) => `a${r} ${r} 0 0 1 ${toX} ${toY}`;
  const start = `M${(x - width / 2 + r).toFixed(2)} ${(y - height / 2).toFixed(2)}`;
  const d = `${start}h${across}${corner(r, r)}v${down}${corner(-r, r)}h-${across}${corner(-r, -r)}v-${down}${corner(r, -r)}`;
  return <path d={d} fill={color} opacity={opacity} />;
}

/** Lies over the picture of an effect that is switched off. */
export function BypassHatch({ width, height, color = INK }: { width: number; height: number; color?: string }) {
  const id = useId();
  return (
    <>
      <pattern id={id} width={6} height={6} patternUnits="userSpaceOnUse" patternTransform="rotate(35)">
        <rect width={1} height={6} fill={color} />
      </pattern>
      <rect width={width} height={height} fill={`url("#${id}")`} opacity={0.14} />
    </>
  );
}
