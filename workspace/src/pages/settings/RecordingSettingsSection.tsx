/*
 * Draws the recording settings in three groups: inputs, takes and transport. The rows show live
 * values from the MIDI, transport and recording stores or from the audio hook, while most
 * preferences are saved through the user settings. Count-in and metronome also send a transport
 * command, so they are switched in the transport as well as saved. In the device lists an empty
 * option value stands for no particular device and is turned into null before it is passed on.
 */
import { getMidiInputAccess, midiStore, recordingStore } from "@corvane/editors/recording";
import { reportTransportCommandOutcome, runTransportCommand } from "@corvane/editors/transport";
import {
  SettingsGroup,
  SettingsSection,
  SettingsSelectRow,
  SettingsToggleRow,
  useUserSettingsActions,
} from "@corvane/page/settings";
import { transportStore } from "@corvane/playback/host";
import { deviceOptions, ONLY_IN_DESKTOP } from "./audioDeviceChoices.ts";
import { midiInputTexts } from "./midiInputTexts.ts";
import { useAudioIoSettings } from "./useAudioIoSettings.ts";

export function RecordingSettingsSection() {
  return (
    <SettingsSection title="Recording" description="MIDI and analog audio input, plus recording preferences.">
      <InputGroup />
      <TakesGroup />
      <TransportGroup />
    </SettingsSection>
  );
}

/**
 * Monitoring is read from the transport store but written as a user setting, so the switch follows
 * the store and not the click itself.
 */
function InputGroup() {
  const { updateUserSettings } = useUserSettingsActions();
  const monitorEnabled = transportStore.use.monitorEnabled();
  return (
    <SettingsGroup label="Input">
      <MidiInputRow />
      <AudioInputRow />
      <SettingsToggleRow
        title="Monitor input"
        description="Play audio for incoming notes while idle."
        enabled={monitorEnabled}
        onChange={(isOn) => updateUserSettings({ monitor_enabled: isOn })}
      />
    </SettingsGroup>
  );
}

/**
 * Chooses between three situations: MIDI denied, no inputs, and inputs to choose from. The first
 * two disable the select and leave a single placeholder option.
 */
function MidiInputRow() {
  const inputs = midiStore.use.availableInputs();
  const selectedInputId = midiStore.use.selectedInputId();
  const isDenied = midiStore.use.midiPermissionStatus() === "denied";
  // The two checks come from different places: the store's status says whether there is access,
  // the access object whether it was refused. The text about a blocking browser needs both; a
  // denied status alone gives the text about a computer without MIDI.
  const { description, tooltip, nothing } = midiInputTexts(isDenied, getMidiInputAccess().permission === "denied");
  const hasInputs = inputs.length > 0;
  return (
    <SettingsSelectRow
      title="MIDI input"
      description={description}
      select={{
        disabled: isDenied || !hasInputs,
        title: tooltip,
        value: hasInputs ? (selectedInputId ?? "") : "",
        // The empty value belongs to "All Inputs" and is passed on as null. The display above does
        // the reverse with a null id.
        onChange: ({ target }) => midiStore.getState().selectInput(target.value || null),
      }}
      options={
        hasInputs
          ? [
              { value: "", label: "All Inputs" },
              ...inputs.map(({ id, name }) => ({ value: id, label: name || "MIDI Input" })),
            ]
          : [{ value: "", label: nothing }]
      }
    />
  );
}

/**
 * The select is disabled in the same three cases that change its tooltip, so a user who can't
 * change it can read why.
 */
function AudioInputRow() {
  const { available, inputDevices, prefs, applying, isRecording, updatePrefs } = useAudioIoSettings();
  // The first reason that holds wins: recording comes before applying, and applying before a
  // missing audio host.
  const title = isRecording
    ? "Audio input cannot be changed while recording"
    : applying
      ? "Applying audio settings"
      : available
        ? "Analog audio input"
        : ONLY_IN_DESKTOP;
  return (
    <SettingsSelectRow
      title="Audio input"
      description="Microphone or analog interface for audio-track recording. Applied on the next take; an in-progress recording is not interrupted."
      select={{
        title,
        disabled: !available || isRecording || applying,
        value: prefs.inputDeviceId ?? "",
        // The empty value of "System Default" becomes null in the patch. The promise is dropped on
        // purpose, as updatePrefs reports a failed change to the user itself.
        onChange: ({ target }) => void updatePrefs({ inputDeviceId: target.value || null }),
      }}
      options={deviceOptions(inputDevices, prefs.inputDeviceId)}
    />
  );
}

/**
 * Count-in and metronome take two steps on a change, a command and a saved setting; the other two
 * rows just save.
 */
function TakesGroup() {
  const { updateUserSettings } = useUserSettingsActions();
  const { countInEnabled, metronomeEnabled, isLooping } = transportStore();
  const loopRecordMode = recordingStore.use.loopRecordMode();
  const quantizeRecording = recordingStore.use.quantizeRecording();
  return (
    <SettingsGroup label="Takes">
      <SettingsToggleRow
        title={"1\u2011bar count\u2011in"}
        label="1-bar count-in"
        description="Play a bar of clicks before recording starts."
        enabled={countInEnabled}
        onChange={(isOn) => {
          // The command switches the count-in in the transport now, and the line after it keeps
          // the choice. The second doesn't wait for the outcome of the first.
          switchClicks("countIn", isOn);
          updateUserSettings({ count_in_enabled: isOn });
        }}
      />
      <SettingsToggleRow
        title="Metronome"
        description="Enable click track during playback and recording."
        enabled={metronomeEnabled}
        onChange={(isOn) => {
          // The same pair of steps as for the count-in.
          switchClicks("metronome", isOn);
          updateUserSettings({ metronome_enabled: isOn });
        }}
      />
      <SettingsSelectRow
        title="Loop record"
        description="When looping, Merge layers each pass. Replace treats each pass as a new take: you hear only the input, notes behind the playhead become the current take, and stopping keeps notes still visible ahead of the playhead. Wrapping starts a fresh take that grows over the previous pass. Replace applies only while loop is on."
        select={{
          title: isLooping ? "Loop record mode" : "Replace is available only while loop is on",
          value: loopRecordMode,
          // Narrows the text to the two modes: whatever isn't "replace" is saved as "merge". A
          // stored "replace" stays selected when looping is switched off, although its option is
          // then disabled.
          onChange: ({ target }) =>
            updateUserSettings({ loop_record_mode: target.value === "replace" ? "replace" : "merge" }),
        }}
        options={[
          { value: "merge", label: "Merge (accumulate)" },
          { value: "replace", label: "Replace (each pass)", disabled: !isLooping },
        ]}
      />
      <SettingsToggleRow
        title="Quantize on record"
        description="Snap recorded notes that are nearly on the current grid. Quantize, above the piano roll, snaps the others, too."
        enabled={quantizeRecording}
        onChange={(isOn) => updateUserSettings({ quantize_recording: isOn })}
      />
    </SettingsGroup>
  );
}

/**
 * Sends the command and has its outcome reported under the name of this section; void drops the
 * result, so callers can't wait for it. Being a const, it isn't usable before this line has run,
 * which is fine because the handlers call it on a click.
 */
const switchClicks = (action: "countIn" | "metronome", enabled: boolean) =>
  void reportTransportCommandOutcome(runTransportCommand({ action, enabled }), "RecordingSettings");

/**
 * Read from the transport store and saved as a user setting, without a transport command.
 */
function TransportGroup() {
  const { updateUserSettings } = useUserSettingsActions();
  const returnPlayheadOnStop = transportStore.use.returnPlayheadOnStop();
  return (
    <SettingsGroup label="Transport">
      <SettingsToggleRow
        title="Return playhead on stop"
        description="Space and Stop return the playhead to the start marker or loop start. Turn off to pause in place."
        enabled={returnPlayheadOnStop}
        onChange={(isOn) => updateUserSettings({ return_playhead_on_stop: isOn })}
      />
    </SettingsGroup>
  );
}
