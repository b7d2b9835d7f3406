/*
 * Draws the audio settings for playback and recording. A hook holds the preferences and the
 * devices, and each control passes just the field it changes to `updatePrefs`. Select values are
 * texts, so they are turned back into null or a checked number before they are passed on. What can
 * be chosen, and whether it can be changed at the moment, is derived anew on each render.
 */
import { isAudioIoBufferFrames, isAudioIoSampleRate } from "@corvane/agent";
import { SettingsGroup, SettingsRow, SettingsSection, SettingsSelectRow } from "@corvane/page/settings";
import { AUDIO_IO_LATENCY_PRESETS } from "@corvane/playback/host";
import { deriveSampleRateChoices, deviceOptions, formatKilohertz, ONLY_IN_DESKTOP } from "./audioDeviceChoices.ts";
import { RecordingOffsetField } from "./RecordingOffsetField.tsx";
import { useAudioIoSettings } from "./useAudioIoSettings.ts";

export function AudioSettingsSection() {
  const { available, loaded, outputDevices, prefs, applying, isRecording, updatePrefs } = useAudioIoSettings();
  // The offset also serves as the key of its field, so a newly stored value mounts the field
  // afresh and drops whatever state it had.
  const { outputDeviceId, sampleRate, bufferFrames, recordingOffsetMs } = prefs;
  // A stored rate that the device doesn't support gets an option of its own below, as the select
  // would otherwise have none that matches its value. `loaded` keeps a rate from being called
  // unsupported before the devices are known.
  const { supportedSampleRates, matchDeviceLabel, sampleRateUnsupported } = deriveSampleRateChoices({
    outputDevices,
    outputDeviceId,
    sampleRate,
    loaded,
  });
  // The latency select doesn't use this: it is disabled only while settings are applied or where
  // no audio host is available.
  const isLocked = !available || isRecording || applying;
  // Recording is named first, even if another reason holds too. The text has a meaning only while
  // locked, and `titled` uses it only then.
  const whyLocked = isRecording
    ? "Cannot be changed while recording"
    : available
      ? "Applying audio settings"
      : ONLY_IN_DESKTOP;
  const titled = (title: string) => ({ disabled: isLocked, title: isLocked ? whyLocked : title });

  // The empty value stands for matching the device and becomes null. It is tested first because
  // `Number("")` is 0, not null. "48000" becomes 48000, and a number that isn't an accepted rate
  // is dropped without an update.
  function chooseRate(value: string) {
    const rate = value === "" ? null : Number(value);
    if (rate === null || isAudioIoSampleRate(rate)) void updatePrefs({ sampleRate: rate });
  }
  function chooseLatency(value: string) {
    const frames = Number(value);
    // Narrows the number to the accepted buffer sizes; any other value changes nothing.
    if (isAudioIoBufferFrames(frames)) void updatePrefs({ bufferFrames: frames });
  }

  return (
    <SettingsSection
      title="Audio"
      description="Playback output, sample rate, and latency. Export format and sample rate live in the Export panel."
    >
      <SettingsGroup label="Playback">
        <SettingsSelectRow
          title="Output device"
          description="Speakers or interface used for Studio playback. System Default follows the OS output."
          select={{
            ...titled("Output device"),
            value: outputDeviceId ?? "",
            // System Default has the empty text as its value, which is stored as null.
            onChange: ({ target }) => void updatePrefs({ outputDeviceId: target.value || null }),
          }}
          options={deviceOptions(outputDevices, outputDeviceId)}
        />
        <SettingsSelectRow
          title="Sample rate"
          description="Rate Studio plays at. Match device keeps the rate your device is already set to. Picking a rate may change the device's hardware rate; if it refuses, playback follows the device."
          select={{
            ...titled("Sample rate"),
            value: sampleRate ?? "",
            onChange: ({ target }) => chooseRate(target.value),
          }}
          options={[
            { value: "", label: matchDeviceLabel },
            ...(sampleRate !== null && sampleRateUnsupported
              ? [{ value: sampleRate, label: `${formatKilohertz(sampleRate)} (unsupported by this device)` }]
              : []),
            ...supportedSampleRates.map((rate) => ({ value: rate, label: formatKilohertz(rate) })),
          ]}
        />
        <SettingsSelectRow
          title="Latency"
          description="Buffer size. Low is more responsive; Safe is more stable if you hear glitches."
          select={{
            disabled: !available || applying,
            title: available ? "Latency preset" : ONLY_IN_DESKTOP,
            value: bufferFrames,
            onChange: ({ target }) => chooseLatency(target.value),
          }}
          options={AUDIO_IO_LATENCY_PRESETS.map(({ label, bufferFrames: frames }) => ({
            value: frames,
            label: `${label} (${frames})`,
          }))}
        />
      </SettingsGroup>
      <SettingsGroup label="Recording">
        <SettingsRow
          title="Recording offset"
          description="Move recorded audio by this many milliseconds after automatic compensation. Negative values move it earlier."
          control={
            <RecordingOffsetField
              key={recordingOffsetMs}
              stored={recordingOffsetMs}
              disabled={isLocked}
              onCommit={(offset) => updatePrefs({ recordingOffsetMs: offset })}
            />
          }
        />
      </SettingsGroup>
    </SettingsSection>
  );
}
