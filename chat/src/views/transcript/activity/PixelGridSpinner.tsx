/*
 * Draws nine cells whose light is the CSS variable `--level`, and moves them by writing that
 * variable straight to the elements. React renders the pattern's first frame; after that, each
 * step picks the current frame with `pixelFrameAt` and moves the cells towards it with
 * `nextPixelLevel`. The start, the last step and the levels live in a ref, so a step causes no
 * render.
 */
import { useFrameStep } from "@corvane/page/ui";
import { type CSSProperties, useRef } from "react";
import {
  nextPixelLevel,
  normalizePixelPattern,
  PIXEL_SPINNER_VARIANTS,
  type PixelSpinnerVariant,
  type PixelSpinnerVariantName,
  pixelFrameAt,
} from "./pixelPatterns.ts";
import { usePrefersReducedMotion } from "./reducedMotion.ts";

const CELLS = [0, 1, 2, 3, 4, 5, 6, 7, 8];
/** Each step has the page drawn anew. With every frame, that would take the agent's tools a good part of a processor. */
const STEP_MS = 50;

interface PixelGridSpinnerProps {
  readonly variant?: PixelSpinnerVariantName;
  readonly className?: string;
}

/** The agent is at work. */
export function PixelGridSpinner({ variant = "wave-lr", className = "" }: PixelGridSpinnerProps) {
  const spinner: PixelSpinnerVariant = PIXEL_SPINNER_VARIANTS[variant] ?? PIXEL_SPINNER_VARIANTS["wave-lr"];
  const { intervalMs, glowLayers } = spinner;
  const frames = normalizePixelPattern(spinner.pattern);
  // A variant with interval 0 never starts to move, which also keeps `pixelFrameAt` from dividing
  // by zero.
  const isMoving = !usePrefersReducedMotion() && intervalMs > 0;
  const grid = useRef<HTMLSpanElement>(null);
  const motion = useRef<{ start: number; last: number; levels: number[] } | null>(null);

  useFrameStep(isMoving, (now) => {
    // The first call only sets the clock and the levels that React has rendered; `now - last` is
    // then 0, so it returns below.
    motion.current ??= { start: now, last: now, levels: CELLS.map((cell) => (frames[0]?.includes(cell) ? 1 : 0)) };
    const { start, last, levels } = motion.current;
    if (now - last < STEP_MS) return;
    const lit = frames[pixelFrameAt(now - start, frames.length, intervalMs)] ?? [];
    for (const cell of CELLS) {
      const level = nextPixelLevel(levels[cell]!, lit.includes(cell), now - last, spinner);
      const element = grid.current?.children[cell];
      // A change of 0.001 or less isn't worth a style write, but the level is still kept for the
      // next step.
      if (Math.abs(level - levels[cell]!) > 0.001 && element instanceof HTMLElement) {
        element.style.setProperty("--level", level.toFixed(3));
      }
      levels[cell] = level;
    }
    // Set after the loop, so that all nine cells are moved by the same elapsed time.
    motion.current.last = now;
  });

  // React compares styles with those it rendered last, not with the elements, so rendering again
  // with the same first frame leaves the moving levels alone.
  return (
    <span
      ref={grid}
      className={`pixel-grid ${className}`}
      aria-hidden="true"
      style={{ "--glow": glowOf(glowLayers) } as CSSProperties}
    >
      {CELLS.map((cell) => (
        <i key={cell} style={{ "--level": frames[0]?.includes(cell) ? 1 : 0 } as CSSProperties}>
          {Array.from({ length: glowLayers - 1 }, (_, layer) => (
            <b key={layer} style={{ opacity: `calc(var(--level) * ${(0.15 + 0.08 * layer).toFixed(2)})` }} />
          ))}
        </i>
      ))}
    </span>
  );
}

/** Each layer reaches further and is stronger. */
const glowOf = (layers: number): string =>
  Array.from(
    { length: layers },
    (_, layer) => `0 0 ${2 + layer}px rgb(from currentColor r g b / ${(0.35 + 0.12 * layer).toFixed(2)})`,
  ).join(", ");
