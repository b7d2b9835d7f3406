/*
 * Keeps track of which of the two oscillators is being edited and connects the controls to it. An
 * ordinary edit is merged into the whole oscillator and sent under its key through onPatchUpdate.
 * Picking another sound takes the same way, but first clears the import error and settles the
 * sound choice for that oscillator. Taking away a sample's end sends a whole patch instead, and
 * imported files go out through onAssignSample.
 */
import { ModuleSurface, OscillatorSwitch, SegmentedTabs } from "@corvane/page/ui";
import type { SynthOscillatorUpdate } from "@corvane/sound-catalog";
import { useState } from "react";
import { beginSoundChoice, useSampleImport } from "../../../media/index.ts";
import { oscillatorSourceKey, skippedSamplesMessage } from "../../previews/sampleSources.ts";
import { OscillatorBars } from "./OscillatorBars.tsx";
import { OscillatorSource } from "./OscillatorSource.tsx";
import {
  type OscillatorKey,
  oscillatorWith,
  patchWithoutSampleEnd,
  switchOscillator,
  switchSourceMode,
} from "./oscillatorUpdates.ts";
import type { SynthVoiceTabProps } from "./SynthVoiceTab.tsx";

/**
 * The values are the patch's own field names, and the const assertion keeps them narrow enough to
 * be used as keys.
 */
const OSCILLATORS = [
  { value: "oscA", label: "A" },
  { value: "oscB", label: "B" },
] as const;
const MODES = [
  { value: "synth", label: "Synth" },
  { value: "sample", label: "Sample" },
] as const;

export function OscillatorSection(props: SynthVoiceTabProps) {
  const { trackId, patch, instrumentAutomation, onPatchUpdate, onAssignSample, modTelemetry } = props;
  // The selection is not part of the patch, so it starts at A with each mount.
  const [key, setKey] = useState<OscillatorKey>("oscA");
  const oscillator = patch[key];
  // Merges into the oscillator of the current render. An update of { unison: { voices: 3 } }
  // therefore leaves with the detune, the spread and the other fields beside it.
  const change = (update: SynthOscillatorUpdate) => onPatchUpdate({ [key]: oscillatorWith(oscillator, update) });
  const samples = useSampleImport<OscillatorKey>({
    trackId,
    assign: onAssignSample,
    // Reads the oscillator the import is meant for, not the one that is selected.
    sampleKey: (target) => oscillatorSourceKey(patch[target]),
    skippedMessage: skippedSamplesMessage,
  });
  // For a switch of mode or a built-in sample. Turning a number goes through change alone and
  // leaves a running import in peace.
  function choose(update: SynthOscillatorUpdate) {
    samples.clearError(key);
    // A file that is still on its way to the oscillator comes too late.
    beginSoundChoice(trackId, key).settle();
    change(update);
  }
  return (
    <section className="synth-section" aria-label="Oscillators">
      <header>
        <b className="strong">Oscillators</b>
        <SegmentedTabs size="sm" ariaLabel="Oscillator A or B" options={OSCILLATORS} value={key} onChange={setKey} />
        <span className="grow" />
        <OscillatorSwitch enabled={oscillator.enabled} onToggle={() => change(switchOscillator(oscillator))} />
      </header>
      <div className="synth-source-mode">
        <SegmentedTabs
          ariaLabel="Oscillator source mode"
          options={MODES}
          value={oscillator.source.mode}
          onChange={(mode) => {
            // Undefined when the clicked mode is already active. Nothing is sent then, and a
            // pending import is not disturbed.
            const update = switchSourceMode(oscillator, mode);
            if (update) choose(update);
          }}
        />
      </div>
      <ModuleSurface>
        <OscillatorSource
          key={key}
          oscillatorKey={key}
          oscillator={oscillator}
          livePosition={oscillator.enabled ? (modTelemetry?.destinations[`${key}WaveformPosition`] ?? null) : null}
          samples={samples}
          onChange={change}
          onPlayToEnd={() => onPatchUpdate(patchWithoutSampleEnd(patch, key))}
          onChoose={choose}
        />
        <OscillatorBars
          patch={patch}
          oscillatorKey={key}
          instrumentAutomation={instrumentAutomation}
          onChange={change}
          onPatchUpdate={onPatchUpdate}
        />
      </ModuleSurface>
    </section>
  );
}
