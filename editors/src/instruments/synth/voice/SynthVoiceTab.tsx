/*
 * Stacks the oscillator, filter and amp envelope sections and gives each of them the same props,
 * holding no state of its own.
 */
import type { SynthModulationDiagnostics } from "@corvane/agent";
import type { HistoryGesture } from "@corvane/page/project/core";
import type { SynthPatch, SynthPatchUpdate } from "@corvane/sound-catalog";
import type { ImportedSample } from "../../../media/index.ts";
import type { BindInstrumentAutomation } from "../../device/useAutomatedControl.ts";
import { AmpEnvelopeSection } from "./AmpEnvelopeSection.tsx";
import { FilterSection } from "./FilterSection.tsx";
import { OscillatorSection } from "./OscillatorSection.tsx";
import type { OscillatorKey } from "./oscillatorUpdates.ts";

export interface SynthVoiceTabProps {
  readonly trackId: string;
  readonly patch: SynthPatch;
  readonly instrumentAutomation: BindInstrumentAutomation | undefined;
  /**
   * Null while there is no live modulation to show.
   */
  readonly modTelemetry: SynthModulationDiagnostics | null;
  /**
   * Takes a partial update, but a whole patch fits too, and the oscillator section sends one to
   * drop a sample's end.
   */
  readonly onPatchUpdate: (update: SynthPatchUpdate) => void;
  /**
   * The key names the oscillator that gets the sound, which need not be the one on screen when the
   * promise settles.
   */
  readonly onAssignSample: (
    key: OscillatorKey,
    samples: readonly ImportedSample[],
    gesture?: HistoryGesture,
  ) => Promise<unknown>;
}

/** What a note is made of, from the oscillators to its loudness. */
export const SynthVoiceTab = (props: SynthVoiceTabProps) => (
  <div className="synth-voice">
    <OscillatorSection {...props} />
    <FilterSection {...props} />
    <AmpEnvelopeSection {...props} />
  </div>
);
