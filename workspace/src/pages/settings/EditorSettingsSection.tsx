/*
 * Draws the editor settings as four groups that each read their own state, so the section passes
 * nothing down. Grid, lane and inspector rows work on the open project through the piano roll
 * layout and its settings updater, and are disabled without a project id. The falling notes row
 * goes through the shell store instead, and typing, clip length and MIDI import are written as
 * user settings. Rows show what the stores hold, and a change goes back to a store or setting
 * rather than being kept in the row. Values from the selects arrive as strings, so they are turned
 * into numbers or known choices before they are passed on.
 */
import { resolveMidiImportDestination, resolveMidiImportSplit } from "@corvane/agent";
import {
  DEFAULT_VELOCITY_LANE_HEIGHT,
  MIN_VELOCITY_LANE_HEIGHT,
  resolveVelocityLaneStyle,
} from "@corvane/api-contracts";
import { findGridValue, gridOptions } from "@corvane/editors/music";
import { usePianoRollLayout } from "@corvane/editors/pianoRoll";
import { recordingStore } from "@corvane/editors/recording";
import { compositionStore, shellStore } from "@corvane/page/appState";
import { useProjectSettingsUpdater } from "@corvane/page/project/read";
import {
  SettingsGroup,
  SettingsSection,
  SettingsSelectRow,
  SettingsToggleRow,
  useUserSetting,
  useUserSettingsActions,
} from "@corvane/page/settings";
import { useState } from "react";

/**
 * Lengths in bars, in rising order. ClipsGroup hands this array to the list as it is unless a
 * stored length has to be added, so its order here is the order on screen.
 */
const CLIP_LENGTHS = [1, 2, 4, 8, 16];

export function EditorSettingsSection() {
  return (
    <SettingsSection
      title="Editor"
      description="Typing, clip defaults, and MIDI import stay on this computer. Grid, inspectors, scale highlighting, ghosts, and the velocity lane follow the open project."
    >
      <PianoRollGroup />
      <InspectorsGroup />
      <KeyboardGroup />
      <ClipsGroup />
    </SettingsSection>
  );
}

/**
 * The grid size is read from the composition store but written through the project settings
 * updater, while the other project rows read and write through the layout.
 */
function PianoRollGroup() {
  const layout = usePianoRollLayout();
  const updater = useProjectSettingsUpdater(layout.projectId);
  const quantization = compositionStore(({ activeCompositionSettings }) => activeCompositionSettings.quantization);
  // Without a project there is nowhere to store these choices, so the project rows are disabled.
  // FallingNotesRow doesn't get this flag, because its view mode belongs to the shell and not to a
  // project.
  const isClosed = !layout.projectId;
  return (
    <SettingsGroup label="Piano roll">
      <SettingsSelectRow
        title="Grid size"
        description="Set the piano roll snap grid for this project."
        select={{
          title: "Grid size",
          disabled: isClosed,
          value: findGridValue(quantization)?.value ?? quantization,
          // The select reports text, so "0.25" has to become the number 0.25 before it is queued.
          // Without an updater the optional call does nothing.
          onChange: ({ target }) => updater?.queueQuantizationUpdate(Number(target.value)),
        }}
        options={gridOptions(quantization)}
      />
      <SettingsToggleRow
        title="Scale highlighting"
        description="Highlight keys in the selected scale on the piano keyboard."
        disabled={isClosed}
        enabled={layout.scaleHighlightingEnabled}
        onChange={layout.setScaleHighlightingEnabled}
      />
      <SettingsToggleRow
        title="Piano roll ghost notes"
        description="Show other tracks as dimmed notes behind the active track."
        disabled={isClosed}
        enabled={layout.ghostNotesEnabled}
        onChange={layout.setGhostNotesEnabled}
      />
      <VelocityLaneRow
        isClosed={isClosed}
        height={layout.velocityLaneHeight}
        onHeightChange={layout.setVelocityLaneHeight}
      />
      <SettingsSelectRow
        title="Velocity lane style"
        description="Choose how velocity is drawn: stems with handles, or a curve connecting handle centers."
        select={{
          title: "Velocity lane style",
          disabled: isClosed,
          value: layout.velocityLaneStyle,
          // The event's value is typed as a plain string, and resolving it gives the setter a lane
          // style instead of arbitrary text.
          onChange: ({ target }) => layout.setVelocityLaneStyle(resolveVelocityLaneStyle(target.value)),
        }}
        options={[
          { value: "stems", label: "Stems" },
          { value: "curve", label: "Curve" },
        ]}
      />
      <FallingNotesRow />
    </SettingsGroup>
  );
}

/**
 * The row holds no project state itself: the layout passes the height in, and the callback takes
 * the new one out.
 */
interface VelocityLaneRowProps {
  readonly isClosed: boolean;
  /** 0 while the lane is hidden. */
  readonly height: number;
  /**
   * Gets 0 to hide the lane, or the height at which it is to be shown again.
   */
  readonly onHeightChange: (height: number) => void;
}

/** A lane that is shown again is as high as it was. */
function VelocityLaneRow({ isClosed, height, onHeightChange }: VelocityLaneRowProps) {
  // Anything below the minimum counts as hidden, not just 0, so a leftover tiny height shows the
  // switch as off.
  const isShown = height >= MIN_VELOCITY_LANE_HEIGHT;
  // If the row first appears while the lane is hidden, no earlier height is known, and the default
  // is what switching on will use. The remembered height lives in this component, so it is lost
  // when the settings are closed.
  const [lastHeight, setLastHeight] = useState(isShown ? height : DEFAULT_VELOCITY_LANE_HEIGHT);
  // Setting state while rendering makes React render this component again at once, and the
  // comparison ends that after one round. With heights of 80 and then 120, both above the minimum,
  // 120 is remembered; a following 0 isn't shown, so 120 stays and is what switching on passes to
  // the callback.
  if (isShown && height !== lastHeight) setLastHeight(height);
  return (
    <SettingsToggleRow
      title="Velocity lane"
      description="Show velocity editing lanes in the piano roll."
      disabled={isClosed}
      enabled={isShown}
      onChange={(isOn) => onHeightChange(isOn ? lastHeight : 0)}
    />
  );
}

/**
 * The switch maps two view modes to on and off. Any mode other than "falling-notes" reads as off,
 * and switching off goes to "workspace" whatever was shown before.
 */
function FallingNotesRow() {
  const { viewMode, setViewMode } = shellStore();
  return (
    <SettingsToggleRow
      title="Falling notes view"
      description="Show MIDI notes as blocks that fall onto the keys."
      enabled={viewMode === "falling-notes"}
      onChange={(isOn) => setViewMode(isOn ? "falling-notes" : "workspace")}
    />
  );
}

/**
 * Calls the layout hook itself instead of sharing the result of PianoRollGroup, so the two groups
 * can be moved or removed independently. Both rows need an open project.
 */
function InspectorsGroup() {
  const layout = usePianoRollLayout();
  return (
    <SettingsGroup label="Inspectors">
      <SettingsToggleRow
        title="MIDI clip inspector"
        description="Show note-editing tools beside the piano roll."
        disabled={!layout.projectId}
        enabled={layout.inspectorVisible}
        onChange={layout.setInspectorVisible}
      />
      <SettingsToggleRow
        title="Audio clip inspector"
        description="Show clip-editing tools beside the waveform."
        disabled={!layout.projectId}
        enabled={layout.audioClipInspectorVisible}
        onChange={layout.setAudioClipInspectorVisible}
      />
    </SettingsGroup>
  );
}

/**
 * The switch shows the recording store's value, not the user setting, so both have to be written
 * on a change.
 */
function KeyboardGroup() {
  const { updateUserSettings } = useUserSettingsActions();
  const typingEnabled = recordingStore.use.typingEnabled();
  return (
    <SettingsGroup label="Keyboard">
      <SettingsToggleRow
        title="Typing mode"
        description="Play notes with your computer keyboard."
        enabled={typingEnabled}
        onChange={(isOn) => {
          // Changes the running state first, which is what this switch displays. Without it the
          // row would depend on the saved setting finding its way back into the store.
          recordingStore.getState().setTypingEnabled(isOn);
          // Keeps the choice as a user setting, which the store call above is not relied on to do.
          updateUserSettings({ typing_enabled: isOn });
        }}
      />
    </SettingsGroup>
  );
}

/**
 * A stored length that isn't among the usual ones is added to the list, since the select would
 * otherwise have a value without an option. A stored 3 gives 1, 2, 3, 4, 8, 16. The sort works on
 * the spread copy, because sorting CLIP_LENGTHS itself would change it for later renders.
 */
function ClipsGroup() {
  const { updateUserSettings } = useUserSettingsActions();
  const clipBars = useUserSetting("default_empty_clip_bars");
  const destination = useUserSetting("midi_import_destination");
  const split = useUserSetting("midi_import_split");
  // Other lengths can have been stored too.
  const lengths = CLIP_LENGTHS.includes(clipBars) ? CLIP_LENGTHS : [...CLIP_LENGTHS, clipBars].sort((a, b) => a - b);
  return (
    <SettingsGroup label="Clips and import">
      <SettingsSelectRow
        title="Default empty clip"
        description="Choose the length used for new empty clips and first edits on empty tracks."
        select={{
          title: "Default empty clip length",
          value: clipBars,
          // The option values come from the numeric lengths, so the text converts back to a number
          // without loss.
          onChange: ({ target }) => updateUserSettings({ default_empty_clip_bars: Number(target.value) }),
        }}
        options={lengths.map((bars) => ({ value: bars, label: `${bars} ${bars === 1 ? "bar" : "bars"}` }))}
      />
      <SettingsSelectRow
        title="When importing MIDI"
        description="Choose what happens when the selected track already has clips."
        select={{
          title: "When importing MIDI",
          value: destination,
          // Resolving narrows the event's text to an import destination; the values in the options
          // below have to be ones that the resolver knows.
          onChange: ({ target }) =>
            updateUserSettings({ midi_import_destination: resolveMidiImportDestination(target.value) }),
        }}
        options={[
          { value: "ask", label: "Ask every time" },
          { value: "new-track", label: "Create new track" },
          { value: "overwrite", label: "Overwrite selected track" },
        ]}
      />
      <SettingsSelectRow
        title="Multi-instrument MIDI files"
        description="Choose what happens when an imported file has more than one part."
        select={{
          title: "Multi-instrument MIDI files",
          value: split,
          // Handled like the destination above, with a resolver of its own because the choices
          // differ.
          onChange: ({ target }) => updateUserSettings({ midi_import_split: resolveMidiImportSplit(target.value) }),
        }}
        options={[
          { value: "ask", label: "Ask every time" },
          { value: "split", label: "Split into tracks" },
          { value: "merge", label: "Keep as one track" },
        ]}
      />
    </SettingsGroup>
  );
}
