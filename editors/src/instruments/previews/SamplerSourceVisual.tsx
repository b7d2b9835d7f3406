/*
 * Shows what a sampler plays: the user's own sample if there is one, otherwise the preset's
 * preview. A message about a drag or an error lies over the waveform, which is then dimmed and
 * hidden from assistive technology.
 */
import "./previews.css";
import type { TrackSamplerSample } from "@corvane/sound-catalog";
import type { SampleDropState } from "../../media/index.ts";
import { InstrumentPreviewWaveform, PREVIEW_SIZE } from "./InstrumentPreviewWaveform.tsx";
import { SourceWaveformBox } from "./SourceWaveformBox.tsx";
import { useAssetSampleWaveform } from "./sourceWaveforms.ts";

interface SamplerSourceVisualProps {
  readonly presetId: string;
  /** The user's own, which plays in place of the preset. */
  readonly sample?: TrackSamplerSample;
  readonly error?: string | null;
  readonly dropState: SampleDropState;
}

const DROP_MESSAGES = { idle: null, accept: "Drop to load sample", reject: "Drop an audio file" } as const;

export function SamplerSourceVisual({ presetId, sample, error, dropState }: SamplerSourceVisualProps) {
  // An ongoing drag wins over an error, which shows again once the drop state is back to idle.
  // Only then is the message announced as an alert.
  const message = DROP_MESSAGES[dropState] ?? error;
  return (
    <div
      className="sampler-visual well"
      data-testid="sampler-source-visual"
      data-error={error ? "true" : undefined}
      data-drop-state={dropState}
    >
      <div className={message ? "dimmed" : undefined} aria-hidden={message ? true : undefined}>
        {sample ? (
          <SampleWaveform sample={sample} hasError={Boolean(error)} />
        ) : (
          <InstrumentPreviewWaveform presetId={presetId} />
        )}
      </div>
      {message && <p role={dropState === "idle" ? "alert" : undefined}>{message}</p>}
    </div>
  );
}

/**
 * A component of its own, so that the waveform hook runs only when there is a sample with a
 * content hash.
 */
function SampleWaveform({ sample, hasError }: { sample: TrackSamplerSample; hasError: boolean }) {
  const preview = useAssetSampleWaveform(sample.asset.contentHash);
  // With an error, the box is drawn empty and idle, even if peaks were found.
  return <SourceWaveformBox {...PREVIEW_SIZE} {...(hasError ? { peaks: null, status: "idle" } : preview)} />;
}
