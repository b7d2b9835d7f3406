/*
 * Shows a text followed by one to three dots that change on a timer, with a pixel grid before it
 * on request. The label stands in a span of its own, while the visible text is hidden from
 * assistive technology, so the changing dots aren't read out. Under reduced motion no timer runs
 * and three dots stay.
 */
import { useEffect, useState } from "react";
import { PixelGridSpinner } from "./PixelGridSpinner.tsx";
import type { PixelSpinnerVariantName } from "./pixelPatterns.ts";
import { usePrefersReducedMotion } from "./reducedMotion.ts";

interface AnimatedEllipsisTextProps {
  readonly text: string;
  readonly intervalMs?: number;
  readonly className?: string;
  readonly ariaLabel?: string;
  readonly showPixelGrid?: boolean;
  readonly pixelVariant?: PixelSpinnerVariantName;
}

/** What is being done, with dots that come and go beside it. */
export function AnimatedEllipsisText({ text, intervalMs = 400, className = "", ...rest }: AnimatedEllipsisTextProps) {
  const { ariaLabel = text, showPixelGrid = false, pixelVariant } = rest;
  const isStill = usePrefersReducedMotion();
  const [step, setStep] = useState(0);
  useEffect(() => {
    if (isStill) return;
    // The step runs 0, 1, 2, 0, which gives one, two, three and again one dot; at 400 ms, a round
    // takes 1.2 seconds.
    const timer = setInterval(() => setStep((value) => (value + 1) % 3), intervalMs);
    return () => clearInterval(timer);
  }, [isStill, intervalMs]);
  return (
    <span className={`ellipsis-text ${className}`}>
      {showPixelGrid && <PixelGridSpinner variant={pixelVariant} />}
      <span className="studio-unseen">{ariaLabel}</span>
      <span aria-hidden="true">
        {text}
        <span className="ellipsis-dots">{".".repeat(isStill ? 3 : step + 1)}</span>
      </span>
    </span>
  );
}
