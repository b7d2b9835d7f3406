/*
 * Draws one cycle of an oscillator's wave over a grid, at the measured size of its element. A
 * finite live position takes over the main line, and the set position then stays behind as a faint
 * dashed one. React renders the path of the still wave. While the wave runs, the frame step writes
 * the `d` attribute directly, and the layout effect puts the still path back afterwards.
 */
import "../values.css";
import { useLayoutEffect, useMemo, useRef } from "react";
import { useFrameStep } from "../../frameLoop.ts";
import { useElementSize } from "./useElementSize.ts";
import { morphWavePath } from "./waveformPath.ts";

const TICK_MS = 48;
const TICKS_PER_CYCLE = 240;
const LOOK = { inset: 9, heightFraction: 0.7 };

interface WaveformWellProps {
  /** From sine (0) to square (3). */
  readonly waveformPosition: number;
  readonly enabled?: boolean;
  readonly height?: number;
  /** Lets the wave run slowly to the left. */
  readonly animate?: boolean;
  /** Where modulation has moved the shape to. */
  readonly livePosition?: number | null;
}

/** The wave that an oscillator plays. */
export function WaveformWell(props: WaveformWellProps) {
  const { waveformPosition, enabled = true, height = 84, animate = false, livePosition } = props;
  const well = useRef<HTMLDivElement>(null);
  const wave = useRef<SVGPathElement>(null);
  const size = useElementSize(well, { width: 220, height });
  const isLive = isShown(livePosition);
  const shown = isLive ? livePosition : waveformPosition;
  const still = useMemo(() => morphWavePath({ ...LOOK, ...size, position: shown }), [size, shown]);

  const runs = enabled && animate && !matchMedia("(prefers-reduced-motion: reduce)").matches;
  // Starts at 0 because the rendered path already shows phase 0.
  const drawnTick = useRef(0);
  useFrameStep(runs, (now) => {
    // A full cycle takes 240 ticks of 48 ms, or 11.52 s. At 1000 ms the tick is 20, which gives a
    // phase of 20 / 240.
    const tick = Math.floor(now / TICK_MS) % TICKS_PER_CYCLE;
    // Several frames fall into one tick; the path is computed only for the first of them.
    if (tick === drawnTick.current) return;
    drawnTick.current = tick;
    const phase = tick / TICKS_PER_CYCLE;
    wave.current?.setAttribute("d", morphWavePath({ ...LOOK, ...size, position: shown, phase }));
  });
  useLayoutEffect(() => {
    // React doesn't know of the writes made by the frame step. With an unchanged `still` it would
    // leave the last phase standing, so the attribute is set by hand.
    if (!runs) wave.current?.setAttribute("d", still);
  }, [runs, still]);

  return (
    <div
      ref={well}
      className="wave-well"
      data-testid="synth-waveform-well"
      data-live-position={isLive ? livePosition.toFixed(3) : undefined}
      style={{ height }}
    >
      <svg width={size.width} height={size.height} aria-hidden="true">
        <path className="grid" d={gridPath(size.width, size.height)} />
        {isLive && (
          <path
            d={morphWavePath({ ...LOOK, ...size, position: waveformPosition })}
            opacity={0.3}
            strokeDasharray="3 4"
          />
        )}
        <path ref={wave} d={still} opacity={enabled ? 0.92 : 0.45} />
      </svg>
    </div>
  );
}

/**
 * Turns away null, undefined, NaN and the infinities, but not 0, which is a plain sine.
 */
export const isShown = (position: number | null | undefined): position is number => Number.isFinite(position);

/** On whole pixels, so that the lines stay thin. */
function gridPath(width: number, height: number): string {
  // For a width of 220, the first line is at 55.5: a stroke one pixel wide then fills a single
  // column instead of blurring over two.
  const at = (share: number, length: number) => Math.round(share * length) + 0.5;
  return [0.25, 0.5, 0.75].map((share) => `M${at(share, width)} 0V${height}M0 ${at(share, height)}H${width}`).join("");
}
