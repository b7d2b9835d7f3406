/*
 * Draws the body of the export dialog: the kind to export, the audio format, a line that sums it
 * up, and the button that ends it. The kind is state in here, while the settings belong to the
 * caller: a change in a format field goes up as a whole new settings object and comes back as a
 * prop. Nothing here runs an export; the chosen kind is only handed to the caller, who is told to
 * close the dialog first.
 */
import {
  bitDepthsForFormat,
  describeExportAudioSettings,
  EXPORT_AUDIO_FORMATS,
  EXPORT_BIT_DEPTHS,
  EXPORT_MP3_BITRATES_KBPS,
  EXPORT_SAMPLE_RATES,
  type ExportAudioSettings,
  exportAudioFormatLabel,
  exportBitDepthLabel,
  exportBitrateLabel,
  exportSampleRateLabel,
  sampleRatesForFormat,
  withExportFormat,
} from "@corvane/agent";
import { Button, SegmentedControl, type SegmentedControlProps } from "@corvane/page/ui";
import { useState } from "react";
import { EXPORT_KINDS, type ExportChoice } from "./exportAndTell.ts";
import type { ExportAvailability } from "./useWorkspaceExport.ts";

const LABELS: Readonly<Record<ExportChoice, string>> = { mix: "Mix", stems: "Stems", midi: "MIDI" };
const ACTIONS: Readonly<Record<ExportChoice, string>> = {
  mix: "Export mix",
  stems: "Export stems",
  midi: "Export MIDI",
};

interface ExportDialogContentProps {
  /** Then it only changes the settings. */
  readonly isFormatOnly: boolean;
  /**
   * Says for each kind whether it can be exported now. A kind that can't is still listed, but
   * disabled.
   */
  readonly availability: ExportAvailability;
  readonly settings: ExportAudioSettings;
  readonly onSettingsChange: (settings: ExportAudioSettings) => void;
  readonly onClose: () => void;
  readonly onExport: (choice: ExportChoice) => void;
}

export function ExportDialogContent(props: ExportDialogContentProps) {
  const { isFormatOnly, availability, settings, onSettingsChange, onClose, onExport } = props;
  // Begins with MIDI only when there is MIDI and no mix, else with the mix, even if neither can be
  // exported. React reads this once: when the availability changes later, the choice stays, and
  // isEmpty disables the button if need be.
  const [choice, setChoice] = useState<ExportChoice>(availability.midi && !availability.mix ? "midi" : "mix");
  const showsFormat = isFormatOnly || choice !== "midi";
  const isEmpty = !isFormatOnly && !availability[choice];
  const summary = showsFormat ? describeExportAudioSettings(settings) : "One .mid file per track";
  return (
    <>
      {!isFormatOnly && (
        <Choice
          label="Export"
          value={choice}
          options={EXPORT_KINDS.map((value) => ({ value, label: LABELS[value], disabled: !availability[value] }))}
          onChange={setChoice}
        />
      )}
      {showsFormat && <FormatFields settings={settings} onChange={onSettingsChange} />}
      <footer>
        <span className="cut">{isEmpty ? "There is nothing to export yet" : summary}</span>
        {isFormatOnly ? (
          <Button variant="primary" onClick={onClose}>
            Done
          </Button>
        ) : (
          <Button
            variant="primary"
            disabled={isEmpty}
            onClick={() => {
              // Nobody waits for the export here, so the dialog is gone while it runs.
              onClose();
              onExport(choice);
            }}
          >
            {ACTIONS[choice]}
          </Button>
        )}
      </footer>
    </>
  );
}

interface FormatFieldsProps {
  readonly settings: ExportAudioSettings;
  readonly onChange: (settings: ExportAudioSettings) => void;
}

/**
 * MP3 has a bitrate where the other formats have a bit depth. The spread keeps the field that
 * isn't shown.
 */
function FormatFields({ settings, onChange }: FormatFieldsProps) {
  const { format, bitDepth, sampleRate, mp3BitrateKbps } = settings;
  // These two only decide what is disabled. The rows list all depths and rates, so they don't
  // change their length with the format.
  const bitDepths = bitDepthsForFormat(format);
  const sampleRates = sampleRatesForFormat(format);
  return (
    <>
      <Choice
        label="Format"
        value={format}
        options={EXPORT_AUDIO_FORMATS.map((value) => ({ value, label: exportAudioFormatLabel(value) }))}
        onChange={(value) => onChange(withExportFormat(settings, value))}
      />
      {format === "mp3" ? (
        <Choice
          label="Bitrate"
          value={mp3BitrateKbps}
          options={EXPORT_MP3_BITRATES_KBPS.map((value) => ({ value, label: exportBitrateLabel(value) }))}
          onChange={(value) => onChange({ ...settings, mp3BitrateKbps: value })}
        />
      ) : (
        <Choice
          label="Bit depth"
          value={bitDepth}
          options={EXPORT_BIT_DEPTHS.map((value) => ({
            value,
            label: exportBitDepthLabel(value),
            disabled: !bitDepths.includes(value),
          }))}
          onChange={(value) => onChange({ ...settings, bitDepth: value })}
        />
      )}
      <Choice
        label="Sample rate"
        value={sampleRate}
        options={EXPORT_SAMPLE_RATES.map((value) => ({
          value,
          label: exportSampleRateLabel(value),
          disabled: !sampleRates.includes(value),
        }))}
        onChange={(value) => onChange({ ...settings, sampleRate: value })}
      />
    </>
  );
}

/**
 * Generic, so that onChange gets the same narrow type as the options. The control has the label
 * among its props too, so assistive technology skips the visible one.
 */
const Choice = <Value extends string | number>(props: SegmentedControlProps<Value>) => (
  <div>
    <span className="label" aria-hidden="true">
      {props.label}
    </span>
    <SegmentedControl {...props} className="bar" />
  </div>
);
