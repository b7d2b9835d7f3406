/**
 * Draws a small ring with a percentage beside it, or nothing while the share is low. The constants
 * fix the ring's geometry once; each render clamps the percentage and uncovers that much of the
 * upper circle.
 */
const SIZE_PX = 14;
const STROKE_PX = 1.5;
/**
 * Half of the stroke lies outside the radius: (14 − 1.5) / 2 = 6.25, and 6.25 + 0.75 = 7, so the
 * ring just fits its box.
 */
const RADIUS_PX = (SIZE_PX - STROKE_PX) / 2;
const CIRCUMFERENCE_PX = 2 * Math.PI * RADIUS_PX;
/** A chat that has just begun has nothing to show. */
const MIN_PERCENT = 8;

interface ContextBudgetMeterProps {
  /** Of what the conversation may fill. */
  readonly percent: number;
  readonly estimatedTokens?: number;
  readonly contextWindow?: number;
  readonly className?: string;
}

/** How much of the model's memory the chat has used up. */
export function ContextBudgetMeter({
  percent,
  estimatedTokens,
  contextWindow,
  className = "",
}: ContextBudgetMeterProps) {
  // Keeps the arc and the ARIA value within 0 to 100, but lets NaN through.
  const used = Math.max(0, Math.min(100, percent));
  const shown = Math.round(used);
  // Written with `!` so that NaN is caught as well, which `<` would miss. Rounding comes first:
  // 7.5 shows as 8%, 7.4 not at all.
  if (!(shown >= MIN_PERCENT)) return null;
  const title =
    estimatedTokens !== undefined && contextWindow
      ? `~${Math.round(estimatedTokens / 1000)}k total context tokens; ${shown}% of message budget used`
      : undefined;
  const circle = { cx: SIZE_PX / 2, cy: SIZE_PX / 2, r: RADIUS_PX, strokeWidth: STROKE_PX };
  // The dash is as long as the whole circle, about 39.27 px, and the offset hides the unused part.
  // At 25%, 29.45 px are hidden and 9.82 drawn. The rotation makes the arc start at the top
  // instead of the right.
  return (
    <div
      role="progressbar"
      aria-label={`Message budget ${shown}% used`}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={shown}
      title={title}
      className={`budget-meter num ${className}`}
    >
      <svg width={SIZE_PX} height={SIZE_PX} aria-hidden="true">
        <circle {...circle} />
        <circle
          {...circle}
          strokeLinecap="round"
          strokeDasharray={CIRCUMFERENCE_PX}
          strokeDashoffset={CIRCUMFERENCE_PX * (1 - used / 100)}
          transform={`rotate(-90 ${SIZE_PX / 2} ${SIZE_PX / 2})`}
        />
      </svg>
      {shown}%
    </div>
  );
}
