import "./waveform.css";
import type { ReactNode } from "react";
import type { MissingSound } from "./missingSounds.ts";
import { type Peaks, peakColumnCount } from "./peaks.ts";
import type { PeakStatus } from "./usePeakCacheEntry.ts";
import { WaveformCanvas } from "./WaveformCanvas.tsx";

type WaveformStatus = PeakStatus | MissingSound;

interface WaveformViewProps {
  readonly peaks: Peaks;
  /** For as long as nothing has been measured. */
  readonly visualWidth: number;
  readonly visualHeight: number;
  readonly status?: WaveformStatus;
  readonly color: string;
  readonly className?: string;
  readonly showCenterLine?: boolean;
  /** Without room at its sides, so that times can be read off it. */
  readonly isFlush?: boolean;
}

const MESSAGES: Partial<Record<WaveformStatus, string>> = {
  missing: "No waveform",
  error: "Waveform error",
  awaited: "This sound isn't here yet. It comes by itself.",
  gone: "The file of this sound is missing. Import it again to bring it back.",
};

/** Fills its parent with a waveform, or says why there is none. */
export function WaveformView(props: WaveformViewProps) {
  const { peaks, visualWidth, visualHeight, status, color, className, showCenterLine, isFlush } = props;
  return (
    <WaveformFrame status={status} color={color} className={className}>
      {peakColumnCount(peaks) > 0 && (
        <WaveformCanvas
          peaks={peaks}
          fallbackWidth={visualWidth}
          fallbackHeight={visualHeight}
          color={color}
          showCenterLine={showCenterLine}
          isFlush={isFlush}
        />
      )}
    </WaveformFrame>
  );
}

type WaveformFrameProps = Pick<WaveformViewProps, "status" | "color" | "className"> & { readonly children: ReactNode };

/** Says how far it is with the picture inside. */
export function WaveformFrame({ status = "ready", color, className = "", children }: WaveformFrameProps) {
  const message = MESSAGES[status];
  return (
    <div className={`waveform ${className}`}>
      {status === "loading" && <div className="waveform-loading" style={{ background: color }} />}
      {message && <span>{message}</span>}
      {children}
    </div>
  );
}
