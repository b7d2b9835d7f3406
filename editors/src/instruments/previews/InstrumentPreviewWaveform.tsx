/*
 * Shows a preset's waveform with an optional play button, or the progress of its download in place
 * of both. The preset id is normalized once, and its base id finds the install record while the
 * full id finds the waveform. Install state comes from a service outside React, so the preview
 * follows a download that was started elsewhere.
 */
import "./previews.css";
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { Icon, Spinner } from "@corvane/page/ui";
import { instrumentInstallService } from "@corvane/playback/library";
import { isSyntheticPresetId } from "@corvane/sound-catalog";
import { useSyncExternalStore } from "react";
import { SourceWaveformBox } from "./SourceWaveformBox.tsx";
import { SYNTHETIC_PREVIEW_PEAKS } from "./sourcePeaks.ts";
import { useInstrumentSourceWaveform } from "./sourceWaveforms.ts";

/** Every preview of an instrument is as large until it has been measured. */
export const PREVIEW_SIZE = { fallbackWidth: 220, fallbackHeight: 132 } as const;

interface InstrumentPreviewWaveformProps {
  readonly presetId: string;
  readonly targetNote?: number;
  readonly onPlay?: () => void;
  readonly isPlaying?: boolean;
}

/** One of the samples that a preset plays, or how far their download is. */
export function InstrumentPreviewWaveform({ presetId, targetNote, onPlay, isPlaying }: InstrumentPreviewWaveformProps) {
  const displayId = normalizeInstrumentDisplayId(presetId);
  const install = useInstrumentInstall(instrumentBaseId(displayId));
  const { peaks, status } = useInstrumentSourceWaveform(displayId, targetNote);
  // Comes after the hooks, which React needs to run in the same order on every render. Synthetic
  // presets have no samples to wait for.
  if (install.status === "installing" && !isSyntheticPresetId(displayId)) {
    return <SampleDownloadProgress progress={install.progress} />;
  }
  // A synthetic preset gets fixed peaks and is drawn as ready, since there is no source sample to
  // show.
  const isSynthetic = status === "synthetic";
  return (
    <div className="instrument-preview">
      <SourceWaveformBox
        {...PREVIEW_SIZE}
        peaks={isSynthetic ? SYNTHETIC_PREVIEW_PEAKS : peaks}
        status={isSynthetic ? "ready" : status}
      />
      {onPlay && (
        <button
          type="button"
          data-testid="drum-preview-play"
          aria-label="Play preview sample"
          onClick={(event) => {
            // Keeps the click from also reaching handlers on the elements around the preview.
            event.stopPropagation();
            onPlay();
          }}
        >
          {isPlaying ? <Spinner /> : <Icon name="play" size={14} />}
        </button>
      )}
    </div>
  );
}

function useInstrumentInstall(instrumentId: string) {
  // The snapshot is the record as the service holds it. The defaults are filled in afterwards,
  // because a new object in each snapshot would look like a change to React every time.
  const record = useSyncExternalStore(instrumentInstallService.subscribe, () =>
    instrumentInstallService.getInstallRecord(instrumentId),
  );
  return { status: record?.status ?? "not_installed", progress: record?.downloadProgress ?? null } as const;
}

/**
 * Progress counts from 0 to 100, so 41.6 reads as 42%. Null means that the amount isn't known, and
 * no number is shown.
 */
export function SampleDownloadProgress({ progress }: { progress: number | null }) {
  return (
    <div className="sample-download" role="status">
      <Spinner />
      {progress === null ? "Downloading samples" : `Downloading samples ${Math.round(progress)}%`}
    </div>
  );
}
