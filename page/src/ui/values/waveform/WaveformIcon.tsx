/*
 * Draws one plain waveform as a decorative 26 by 16 SVG, hidden from assistive technology, so the
 * surrounding control must name it.
 */
import type { SynthWaveform } from "@corvane/sound-catalog";
import { waveformIconPath } from "./waveformPath.ts";

export function WaveformIcon({ waveform }: { waveform: SynthWaveform }) {
  return (
    <svg
      className="icon"
      width={26}
      height={16}
      viewBox="0 0 26 16"
      overflow="visible"
      strokeWidth={1.5}
      aria-hidden="true"
    >
      <path d={waveformIconPath(waveform, 26, 16)} />
    </svg>
  );
}
