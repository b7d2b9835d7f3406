import "./previews.css";
import { peakColumnCount, WaveformCanvas } from "../../arrangement/index.ts";
import type { SourcePreview } from "./sourcePeaks.ts";

interface SourceWaveformBoxProps extends SourcePreview {
  /** For as long as the box has no size. */
  readonly fallbackWidth: number;
  readonly fallbackHeight: number;
  readonly color?: string;
  readonly enabled?: boolean;
}

/** A waveform that was shown before stays below the sign that another is loading. */
export function SourceWaveformBox(props: SourceWaveformBoxProps) {
  const { peaks, status, fallbackWidth, fallbackHeight, color = "rgb(var(--track))", enabled = true } = props;
  return (
    <div className={`source-waveform ${enabled ? "" : "off"}`}>
      {status === "loading" && <i style={{ background: color }} />}
      {status === "unavailable" && <p>Preview unavailable</p>}
      {peaks && peakColumnCount(peaks) > 0 && (
        <WaveformCanvas peaks={peaks} fallbackWidth={fallbackWidth} fallbackHeight={fallbackHeight} color={color} />
      )}
    </div>
  );
}
