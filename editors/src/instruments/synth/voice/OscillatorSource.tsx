/*
 * Shows the source of one oscillator, either a control that morphs between waveforms or the panel
 * for a sample. The mode of the source decides which one is drawn. In the sample panel, changes to
 * how the sample is played are laid over the present source and go through onChange. Another
 * built-in sample goes through onChoose, and chosen or dropped files go to the shared import
 * object.
 */
import { DropdownSelect, SampleWell, WaveformMorphControl } from "@corvane/page/ui";
import {
  isKnownSynthOscillatorSampleId,
  type SynthOscillatorParams,
  type SynthOscillatorSampleSource,
  type SynthOscillatorUpdate,
  synthSampleReferenceKey,
} from "@corvane/sound-catalog";
import { type SampleImport, useSampleDrop } from "../../../media/index.ts";
import { PREVIEW_SIZE } from "../../previews/InstrumentPreviewWaveform.tsx";
import { SourceWaveformBox } from "../../previews/SourceWaveformBox.tsx";
import { useSampleSourceChoices } from "../../previews/sampleSources.ts";
import { useSampleSourceWaveform } from "../../previews/sourceWaveforms.ts";
import { useIsAssetMissing } from "../../previews/useProjectAssetRecord.ts";
import { curatedSourceInPlaceOf, type OscillatorKey } from "./oscillatorUpdates.ts";
import { SampleSourceRows } from "./SampleSourceRows.tsx";

/**
 * Used for the waveform control and the sample well alike, so the well keeps its height when the
 * mode changes.
 */
const WELL_HEIGHT = 60;

interface OscillatorSourceProps {
  readonly oscillatorKey: OscillatorKey;
  readonly oscillator: SynthOscillatorParams;
  /**
   * Null when there is no live value to show. The sample panel makes no use of it.
   */
  readonly livePosition: number | null;
  /**
   * One import object serves both oscillators, so each call and each error lookup has to name the
   * oscillator.
   */
  readonly samples: SampleImport<OscillatorKey>;
  readonly onChange: (change: SynthOscillatorUpdate) => void;
  /**
   * Kept apart from onChange because the caller answers it with a whole patch and not with a
   * partial change.
   */
  readonly onPlayToEnd: () => void;
  /** The user has chosen another sound for the oscillator. */
  readonly onChoose: (change: SynthOscillatorUpdate) => void;
}

/** What an oscillator plays: a wave between four plain ones, or a sample. */
export function OscillatorSource(props: OscillatorSourceProps) {
  const { oscillator, livePosition, onChange } = props;
  const { source, enabled } = oscillator;
  // The hooks for samples live in a component of their own, so this early return never alters the
  // order of hooks. Passing source again hands over the type that the check has narrowed.
  if (source.mode === "sample") return <SampleSource {...props} source={source} />;
  return (
    <WaveformMorphControl
      waveformPosition={source.waveformPosition}
      enabled={enabled}
      wellHeight={WELL_HEIGHT}
      livePosition={livePosition}
      onChange={(waveformPosition) => onChange({ source: { mode: "synth", waveformPosition } })}
    />
  );
}

function SampleSource(props: OscillatorSourceProps & { readonly source: SynthOscillatorSampleSource }) {
  const { oscillatorKey, oscillator, source, samples, onChange, onPlayToEnd, onChoose } = props;
  const { sampleRef } = source;
  const { enabled } = oscillator;
  const { options } = useSampleSourceChoices(source);
  const preview = useSampleSourceWaveform(sampleRef, source);
  // Only a project asset has a file to look up. Other kinds pass null, since the hook itself must
  // run on each render.
  const isMissing = useIsAssetMissing(sampleRef.kind === "projectAsset" ? sampleRef.asset.assetId : null);
  const drop = useSampleDrop({ onSamples: (dropped) => void samples.dropSamples(oscillatorKey, dropped) });
  // An import error comes before the message about a missing file, so the well shows one of them
  // at a time.
  return (
    <>
      <div className="sample-choice">
        <DropdownSelect
          label="Sample source"
          value={synthSampleReferenceKey(sampleRef)}
          options={options}
          actions={[{ label: "Choose file…", onSelect: () => void samples.chooseFile(oscillatorKey) }]}
          onSelect={(id) => {
            // An id that is not a known built-in sample changes nothing. For a known one, start,
            // end and fades are carried over from the present source, while the rest, such as the
            // root note, comes from the new sample.
            if (isKnownSynthOscillatorSampleId(id)) onChoose({ source: curatedSourceInPlaceOf(id, source) });
          }}
        />
      </div>
      <SampleSourceRows
        source={source}
        enabled={enabled}
        onChange={(change) => onChange({ source: { ...source, ...change } })}
        onPlayToEnd={onPlayToEnd}
      />
      <SampleWell
        enabled={enabled}
        height={WELL_HEIGHT}
        testId={`synth-sample-well-${oscillatorKey}`}
        error={samples.errors.get(oscillatorKey) ?? (isMissing ? "Sample file is missing" : null)}
        dropState={drop.state}
        dropProps={drop.dropProps}
      >
        <SourceWaveformBox {...PREVIEW_SIZE} {...preview} enabled={enabled} />
      </SampleWell>
    </>
  );
}
