/*
 * Pairs the slider with the well and keeps both in step during a drag. The slider reports each
 * dragged value through `onPreview`, which lands in `preview` here and reshapes the well at once,
 * while `onChange` goes straight to the owner.
 */
import { useState } from "react";
import { WaveformMorphSlider } from "./WaveformMorphSlider.tsx";
import { WaveformWell } from "./WaveformWell.tsx";

interface WaveformMorphControlProps {
  readonly waveformPosition: number;
  readonly enabled?: boolean;
  readonly ariaLabel?: string;
  readonly onChange: (position: number) => void;
  readonly wellHeight?: number;
  readonly livePosition?: number | null;
}

/** An oscillator's shape: what it is, and what it becomes while it is dragged. */
export function WaveformMorphControl(props: WaveformMorphControlProps) {
  const { waveformPosition, enabled, ariaLabel, onChange, wellHeight, livePosition } = props;
  const [preview, setPreview] = useState<number | null>(null);
  return (
    <>
      <WaveformMorphSlider
        value={waveformPosition}
        onChange={onChange}
        onPreview={setPreview}
        enabled={enabled}
        ariaLabel={ariaLabel}
        livePosition={livePosition}
      />
      <WaveformWell
        waveformPosition={preview ?? waveformPosition}
        enabled={enabled}
        height={wellHeight}
        livePosition={preview === null ? livePosition : null}
      />
    </>
  );
}
