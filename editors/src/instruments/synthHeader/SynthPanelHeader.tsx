/*
 * Shows which sound a track's synth plays and lets the user choose, save or reset it. The sound
 * itself comes from the props; the state here is just the open save dialog, an error, and what the
 * picker is forced to show. Saving either overwrites the track's user preset or opens the dialog,
 * whose answer is stored as a new preset and then put on the track. Resets and newly saved presets
 * reach the track through changeSound, which turns a failure into the header's error.
 */
import "../instruments.css";
import { holdWindow } from "@corvane/page/desktop";
import { messageOf } from "@corvane/page/log";
import { type HistoryGesture, inHistoryPlace } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { IconButton } from "@corvane/page/ui";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import {
  getSynthFactoryPreset,
  type SynthFactoryPresetCategory,
  type SynthPatch,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";
import { type ReactNode, useState } from "react";
import { beginSoundChoice, type SoundChoice } from "../../media/index.ts";
import { initSynthSound, isInstrumentSourceModified } from "../../music/index.ts";
import { InstrumentSelector } from "../library/selector/InstrumentSelector.tsx";
import { UNKNOWN_USER_PRESET_NAME } from "../library/selector/shownSelection.ts";
import type { ChangeInstrument } from "../library/selector/useInstrumentSelectActions.ts";
import { applyUserPresetToTrack } from "../library/userPresets/applyUserPresetToTrack.ts";
import {
  ownsUserPreset,
  userPresetLineage,
  userPresetSaveMode,
  userPresetSaveTitle,
} from "../library/userPresets/userPresetSaving.ts";
import { useUserPresetActions } from "../library/userPresets/useUserPresetActions.ts";
import { ResetPresetConfirm } from "./ResetPresetConfirm.tsx";
import { SavePresetDialog } from "./SavePresetDialog.tsx";
import { SynthSectionTabs, type SynthSectionTabsProps } from "./SynthSectionTabs.tsx";
import { useResetPresetFlow } from "./useResetPresetFlow.ts";
import { withLaterTurns } from "./withLaterTurns.ts";

const APPLY_FAILED = "Unable to apply the saved preset to this track.";

interface SynthPanelHeaderProps extends SynthSectionTabsProps {
  readonly trackId: string;
  readonly presetId: string;
  readonly instrumentSource: TrackInstrumentSource;
  /** Shows what the first oscillator plays. */
  readonly icon: ReactNode;
  readonly onSoundChange: ChangeInstrument;
}

/** Chooses, saves and resets the synthesizer's sound. What is asked about one track's sound isn't answered for another's. */
export const SynthPanelHeader = (props: SynthPanelHeaderProps) => <TrackHeader key={props.trackId} {...props} />;

/**
 * The wrapper uses trackId as the key, so this state lives as long as one track is shown: an open
 * dialog or an error is gone when another track comes.
 */
function TrackHeader(props: SynthPanelHeaderProps) {
  const { trackId, presetId, instrumentSource, icon, onSoundChange, ...sections } = props;
  const library = useUserPresetActions();
  // Null while the dialog is closed; otherwise the values that it opens with.
  const [saving, setSaving] = useState<{ name: string; category?: SynthFactoryPresetCategory } | null>(null);
  const [headerError, setHeaderError] = useState<string | null>(null);
  /** What the picker shows in place of the track's sound, until that has been reset. */
  const [forced, setForced] = useState<{ epoch: number; presetId: string | null }>({ epoch: 0, presetId: null });

  const userPreset = library.byId.get(presetId);
  const factoryPreset = getSynthFactoryPreset(presetId);
  // A user preset's own patch is the baseline to compare with. For any other preset id it is
  // undefined.
  const sound = {
    deviceKind: "synth",
    presetId,
    instrumentSource,
    baselinePatch: userPreset?.payload.patch,
  } as const;
  const isModified = isInstrumentSourceModified(sound);
  const saveMode = userPresetSaveMode(ownsUserPreset(presetId, library.ownedIds), isModified);
  // Work on some other user preset doesn't block saving here: it takes a running save of a new
  // preset, or an action on this track's own one.
  const isBusy = library.busyId === "save" || (userPreset !== undefined && library.busyId === userPreset.id);
  const resetFlow = useResetPresetFlow({ ...sound, onReset: () => void reset() });

  // Patch and lineage come from the values of one render, so they belong together. saveNew calls
  // this before it waits, so the stored sound is the one at the moment of confirming.
  const currentSound = () => ({
    patch: resolveTrackSynthPatch(presetId, instrumentSource),
    lineage: userPresetLineage(presetId, userPreset),
  });

  // Loads the Init sound. The picker shows it at once, before the change is saved, and is released
  // afterwards even if the change failed, because changeSound handles the failure.
  async function reset() {
    // The reset counts as a sound choice of its own, registered before anything is awaited. A
    // choice that saveNew began earlier asks in applySaved whether the track has got another
    // sound.
    beginSoundChoice(trackId).settle();
    // The epoch rises with each call, so the picker is told of a reset even when the forced id is
    // the same as last time. One reset takes it from 0 to 2. The updater form matters after the
    // wait, when the values of this render may be old.
    const force = (id: string | null) => setForced(({ epoch }) => ({ epoch: epoch + 1, presetId: id }));
    const init = initSynthSound();
    force(init.presetId);
    setHeaderError(null);
    await changeSound(init);
    force(null);
  }
  // Doesn't reject when the change fails, so callers can go on with their next step.
  async function changeSound(...change: Parameters<ChangeInstrument>) {
    try {
      await onSoundChange(...change);
    } catch (error) {
      setHeaderError(messageOf(error, "Device edit was not saved"));
    }
  }

  function openSaveDialog() {
    // Header and dialog share the library's error; an old one would otherwise greet the user in
    // the newly opened dialog.
    library.clearActionError();
    // The name falls through from user preset to factory preset to a fixed text. The category
    // doesn't: a user preset without one opens the dialog with none.
    setSaving({
      name: userPreset?.name ?? factoryPreset?.name ?? UNKNOWN_USER_PRESET_NAME,
      category: userPreset ? userPreset.category : factoryPreset?.category,
    });
  }
  function closeSaveDialog() {
    setSaving(null);
    // With the dialog closed, the header would show an error that is left in the library.
    library.clearActionError();
  }
  async function save() {
    // Just an overwrite of a known user preset goes ahead without the dialog.
    if (saveMode !== "overwrite" || !userPreset) return openSaveDialog();
    setHeaderError(null);
    const { id, name, category } = userPreset;
    // Name and category are kept as they were; patch and lineage are taken from the current sound.
    const result = await library.overwrite(id, { name, category, ...currentSound() });
    if (!result.ok) setHeaderError(result.message);
  }
  // Stores the sound as a new preset, then puts that preset on the track. The choice is begun
  // before the save, so that a sound picked during the wait can win over it. Each way out that
  // doesn't reach applySaved withdraws the choice.
  async function saveNew(name: string, category: SynthFactoryPresetCategory | undefined, gesture: HistoryGesture) {
    const choice = beginSoundChoice(trackId);
    const sound = currentSound();
    const saved = await library.saveNew({ name, category, ...sound }).catch((error) => {
      choice.withdraw();
      throw error;
    });
    // A result can be ok and still carry no value; then the dialog closes and the track stays as
    // it is.
    if (!saved.ok || !saved.value) choice.withdraw();
    // The dialog stays open and says why.
    if (!saved.ok) return;
    // The preset is stored by now, so trouble with applying it is told in the header and not in
    // the dialog.
    closeSaveDialog();
    if (saved.value) await applySaved(saved.value.id, sound.patch, choice, gesture);
  }
  async function applySaved(savedId: string, savedPatch: SynthPatch, choice: SoundChoice, gesture: HistoryGesture) {
    try {
      const applied = await applyUserPresetToTrack(savedId, sessionStore.getState().projectId);
      // Meanwhile the track may have got another sound.
      if (!choice.settle()) return;
      if (applied.ok && applied.value) {
        // Knobs may have been turned while the preset was saved. If one stood at 40 in the saved
        // patch and stands at 55 now, the track keeps 55 instead of jumping back.
        return await changeSound(withLaterTurns(applied.value, { trackId, presetId, patch: savedPatch }), gesture);
      }
      choice.withdraw();
      setHeaderError(applied.ok ? APPLY_FAILED : applied.message);
    } catch (error) {
      choice.withdraw();
      setHeaderError(messageOf(error, APPLY_FAILED));
    }
  }

  // While the dialog is open it shows the library's error itself, so the header leaves that out
  // and shows just its own.
  const error = headerError ?? (saving ? null : library.actionError);
  return (
    <div className="synth-header">
      <header>
        <span className="synth-icon">{icon}</span>
        <InstrumentSelector
          variant="source"
          trackId={trackId}
          trackDeviceKind="synth"
          selectedInstrument={presetId}
          selectionEpoch={forced.epoch}
          forcedPresetId={forced.presetId}
          onInstrumentChange={onSoundChange}
          onSaveCurrentAsNew={openSaveDialog}
        />
        <span className={`preset-actions ${isModified ? "shown" : ""}`}>
          <IconButton
            icon="save"
            size="toolbar"
            label="Save user preset"
            title={userPresetSaveTitle(saveMode, userPreset?.name)}
            disabled={saveMode === "disabled" || isBusy}
            onClick={() => void save()}
          />
          <IconButton
            icon="rotate-ccw"
            size="toolbar"
            label="Reset Synth preset"
            title="Reset preset"
            onClick={resetFlow.requestReset}
          />
        </span>
        <span className="grow" />
        <SynthSectionTabs {...sections} />
      </header>
      {error && <p role="alert">{error}</p>}
      <ResetPresetConfirm
        deviceName="Synth"
        description="This will load the Init preset. Your current sound will be discarded."
        open={resetFlow.isConfirmOpen}
        onConfirm={resetFlow.confirmReset}
        onCancel={resetFlow.cancelReset}
      />
      <SavePresetDialog
        open={saving !== null}
        initialName={saving?.name ?? ""}
        initialCategory={saving?.category}
        error={library.actionError}
        busy={isBusy}
        onCancel={closeSaveDialog}
        onConfirm={(name, category) =>
          void inHistoryPlace("device", (gesture) => saveNew(name, category, gesture)).finally(holdWindow("edit"))
        }
      />
    </div>
  );
}
