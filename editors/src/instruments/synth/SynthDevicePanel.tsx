/*
 * Renders the synthesizer's editor: a header and below it either the voice tab or the modulation
 * tab. The patch is resolved on each render from the preset and the track's own source, and both
 * tabs receive it along with the same updatePatch. Edits go out through useSoundEdit, and samples
 * for an oscillator through onSoundChange. The panel itself remembers only which modulation target
 * was touched last.
 */
import "./synth.css";
import {
  hasActiveModRoutes,
  isModulationActive,
  SampleThumbnail,
  touchedModTarget,
  WaveformIcon,
} from "@corvane/page/ui";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import {
  nearestSynthWaveform,
  type SynthModDestinationId,
  type SynthOscillatorSampleSource,
  type SynthPatchUpdate,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";
import { useState } from "react";
import type { ChangeSound } from "../device/chosenSound.ts";
import type { BindInstrumentAutomation } from "../device/useAutomatedControl.ts";
import { useSoundEdit } from "../device/useSoundEdit.ts";
import { SourceWaveformBox } from "../previews/SourceWaveformBox.tsx";
import { loadSampleIntoOscillator } from "../previews/sampleSources.ts";
import { useSampleSourceWaveform } from "../previews/sourceWaveforms.ts";
import { SynthPanelHeader } from "../synthHeader/SynthPanelHeader.tsx";
import { useSynthModulationTelemetry } from "./live/useSynthModulationTelemetry.ts";
import { SynthModulationTab } from "./modulation/SynthModulationTab.tsx";
import { useSynthSection } from "./useSynthSection.ts";
import { SynthVoiceTab } from "./voice/SynthVoiceTab.tsx";

interface SynthDevicePanelProps {
  readonly trackId: string;
  readonly selectedPresetId: string;
  readonly instrumentSource: TrackInstrumentSource;
  readonly onSoundChange: ChangeSound;
  readonly instrumentAutomation?: BindInstrumentAutomation;
}

/** The editor of a track that plays the synthesizer. */
export function SynthDevicePanel(props: SynthDevicePanelProps) {
  const { trackId, selectedPresetId, instrumentSource, onSoundChange, instrumentAutomation } = props;
  const [section, setSection] = useSynthSection();
  // Kept with its track, because the panel may stay mounted when another track is selected. The
  // modulation tab gets the target only if the ids match, so a touch on one track isn't shown on
  // the next.
  const [touched, setTouched] = useState<{ trackId: string; target: SynthModDestinationId } | null>(null);
  const modTelemetry = useSynthModulationTelemetry(trackId);
  const edit = useSoundEdit(onSoundChange);
  // The complete patch to display. Updates go the other way as partial patches and are not merged
  // here.
  const patch = resolveTrackSynthPatch(selectedPresetId, instrumentSource);

  const touch = (target: SynthModDestinationId) => setTouched({ trackId, target });
  // The update is compared with the patch as it was before the edit, to find the control that was
  // moved. If no target results, the one touched before stays.
  function updatePatch(update: SynthPatchUpdate) {
    const target = touchedModTarget(patch, update);
    if (target) touch(target);
    edit({ instrumentSource: () => ({ synthPatch: update }) });
  }
  const { modMatrix, lfo1, lfo2, env2, env3, oscA } = patch;
  // Tells the header whether modulation is in use, which counts active routes in the matrix as
  // well as the LFOs and the second and third envelopes.
  const hasModulation =
    hasActiveModRoutes(modMatrix) || isModulationActive(lfo1.enabled, lfo2.enabled, env2.envelope, env3.envelope);
  // Both tabs get these same props, so an edit in either one also records the touched target.
  const shared = { patch, instrumentAutomation, modTelemetry, onPatchUpdate: updatePatch };
  // The section "voice" shows the voice tab and any other value the modulation tab. A sample for
  // an oscillator is assigned by a function of the device, which resolves the patch when it is
  // called; using the patch of this render could undo edits made during the import. The icon
  // follows oscillator A: a thumbnail for a sample, otherwise the waveform nearest to its
  // position.
  return (
    <div className="synth-panel" data-testid="synth-device-panel" data-mod-live={modTelemetry !== null}>
      <SynthPanelHeader
        trackId={trackId}
        presetId={selectedPresetId}
        instrumentSource={instrumentSource}
        icon={
          oscA.source.mode === "sample" ? (
            <SampleIcon source={oscA.source} />
          ) : (
            <WaveformIcon waveform={nearestSynthWaveform(oscA.source.waveformPosition)} />
          )
        }
        section={section}
        onSectionChange={setSection}
        hasModulation={hasModulation}
        onSoundChange={onSoundChange}
      />
      {section === "voice" ? (
        <SynthVoiceTab
          {...shared}
          trackId={trackId}
          onAssignSample={(key, [sample], gesture) =>
            onSoundChange(
              {
                // The patch may have changed while the file was on its way.
                instrumentSource: (device) => ({
                  synthPatch: loadSampleIntoOscillator(
                    resolveTrackSynthPatch(device.presetId, device.instrumentSource),
                    key,
                    sample!,
                  ),
                }),
              },
              gesture,
            )
          }
        />
      ) : (
        <SynthModulationTab
          {...shared}
          touchedTarget={touched?.trackId === trackId ? touched.target : null}
          onControlTouch={touch}
        />
      )}
    </div>
  );
}

/**
 * The frame is drawn at once and stays empty until the waveform's peaks are there.
 */
function SampleIcon({ source }: { source: SynthOscillatorSampleSource }) {
  const preview = useSampleSourceWaveform(source.sampleRef, source);
  return (
    <SampleThumbnail>
      {preview.peaks && <SourceWaveformBox fallbackWidth={32} fallbackHeight={20} {...preview} />}
    </SampleThumbnail>
  );
}
