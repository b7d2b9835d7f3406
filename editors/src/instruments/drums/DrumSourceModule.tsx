/*
 * Draws the editor of a drum track and joins its parts: the grid of pads, the waveform of the pad
 * in focus and the menu of the selected one. Labels come from the kit, the user's samples from
 * `instrumentSource`, the window and the selection from `drumPadGridStore`. Files dropped on a pad
 * or chosen in its menu go through `useSampleImport` to `placeSamplesOnDrumPads` and on to
 * `onSoundChange`. Resets go through `edit` instead, which tells the user about a failure.
 */
import "./drums.css";
import { listDrumPads, type DrumPad as UserPad } from "@corvane/page/project/read";
import { Icon, MenuButton, usePlatformAdapter } from "@corvane/page/ui";
import { drumKitPadsOfTrack } from "@corvane/playback/library";
import type { TrackInstrumentSource } from "@corvane/sound-catalog";
import { useMemo } from "react";
import { beginSoundChoice, useSampleImport } from "../../media/index.ts";
import { defaultInstrumentSource } from "../../music/index.ts";
import type { ChangeSound } from "../device/chosenSound.ts";
import { DeviceInstrumentHeader } from "../device/DeviceInstrumentHeader.tsx";
import { useSoundEdit } from "../device/useSoundEdit.ts";
import { InstrumentSelector } from "../library/selector/InstrumentSelector.tsx";
import { InstrumentPreviewWaveform, PREVIEW_SIZE } from "../previews/InstrumentPreviewWaveform.tsx";
import { SourceWaveformBox } from "../previews/SourceWaveformBox.tsx";
import { useAssetSampleWaveform } from "../previews/sourceWaveforms.ts";
import { numberAndName } from "./DrumPad.tsx";
import { DrumPadGrid } from "./DrumPadGrid.tsx";
import { drumPadGridPlace, drumPadGridStore } from "./drumPadGridSlice.ts";
import { windowNotes } from "./drumPadWindow.ts";
import { replacedPadsNotice, skippedPadFilesMessage } from "./loadSamplesOntoDrumPads.ts";
import { padCountFrom, placeSamplesOnDrumPads } from "./placeSamplesOnDrumPads.ts";
import { type PadSource, usePadAudition } from "./usePadAudition.ts";
import { useSoundingPads } from "./useSoundingPads.ts";

interface DrumSourceModuleProps {
  readonly trackId: string;
  readonly selectedPresetId: string;
  readonly instrumentSource: TrackInstrumentSource;
  readonly onSoundChange: ChangeSound;
}

/** The editor of a track that plays a drum kit: any pad can have a sample of the user's own. */
export function DrumSourceModule({
  trackId,
  selectedPresetId,
  instrumentSource,
  onSoundChange,
}: DrumSourceModuleProps) {
  const { windowStart, selectedNote } = drumPadGridStore((state) => drumPadGridPlace(state, trackId));
  // The actions are read without subscribing: the slice only ever replaces `drumPadGridByTrack`,
  // not them.
  const { scrollDrumPadGrid, selectDrumPad } = drumPadGridStore.getState();
  const kitLabels = useMemo(() => kitLabelsOf(selectedPresetId), [selectedPresetId]);
  // Keyed by note, for the grid, the menu and the waveform alike.
  const userPads = useMemo(
    () => new Map(listDrumPads(instrumentSource).map((pad) => [pad.midiNote, pad])),
    [instrumentSource],
  );
  // For resets, whose result nobody waits for. The import below calls `onSoundChange` itself, so
  // that a failure can reach it through `assign`.
  const edit = useSoundEdit(onSoundChange);
  const soundingNotes = useSoundingPads(trackId);
  const { audition, isPlaying } = usePadAudition(trackId, selectedPresetId);

  // A user's sample comes before the kit's sound on the same note.
  const sourceOf = (note: number): PadSource => {
    if (userPads.has(note)) return "user";
    return kitLabels.has(note) ? "kit" : "empty";
  };
  const { notify } = usePlatformAdapter();
  const samples = useSampleImport<number>({
    trackId,
    // The notices cover the pads after the first: three samples on 36 ask about 37 and 38, a
    // single one about none. They have to be put together before the samples are placed, because
    // the labels are read from the project as it is at that moment.
    async assign(note, imported, gesture) {
      // Whoever drops several files on a pad may mean that one alone.
      const notices = replacedPadsNotice(trackId, note + 1, imported.length - 1);
      // If this is rejected, the notices are left out, so nobody is told of a replacement that
      // failed.
      await placeSamplesOnDrumPads(trackId, note, imported, (edit) => onSoundChange(edit, gesture));
      for (const notice of notices) notify("info", notice);
    },
    // Looked up in the pads of the current render.
    sampleKey: (note) => padContentKey(userPads.get(note)),
    skippedMessage: skippedPadFilesMessage,
    maxFiles: padCountFrom,
  });

  // The note that the kit lists first, which needn't be its lowest. Undefined if the kit lists
  // none.
  const [firstKitNote] = kitLabels.keys();
  // The pad whose waveform is shown. With nothing selected and 36 to 51 in view, a kit whose
  // lowest sound there is 38 shows 38. If all 16 are empty, the kit's first note is taken, though
  // it is out of view. A selected pad counts even when it is empty, and note 0 isn't passed over,
  // as `??` skips only null and undefined.
  const focusNote = selectedNote ?? windowNotes(windowStart).find((note) => sourceOf(note) !== "empty") ?? firstKitNote;
  // Undefined without a focus as well as for a pad without a user sample. The preview of the
  // preset is drawn in both cases.
  const focusPad = focusNote === undefined ? undefined : userPads.get(focusNote);
  return (
    <section className="device-card drum-module" data-testid="drum-source-module">
      <DeviceInstrumentHeader
        name="Drums"
        deviceKind="drums"
        presetId={selectedPresetId}
        instrumentSource={instrumentSource}
        selector={
          <InstrumentSelector
            variant="source"
            trackId={trackId}
            trackDeviceKind="drums"
            selectedInstrument={selectedPresetId}
            onInstrumentChange={onSoundChange}
          />
        }
        onReset={() => edit({ instrumentSource: defaultInstrumentSource("drums", selectedPresetId) })}
      />
      <div className="drum-columns">
        <div className="drum-focus">
          <div className="well">
            {focusPad ? (
              <UserPadWaveform pad={focusPad} />
            ) : (
              <InstrumentPreviewWaveform
                presetId={selectedPresetId}
                targetNote={focusNote}
                isPlaying={isPlaying}
                onPlay={() => focusNote !== undefined && audition(focusNote, sourceOf(focusNote))}
              />
            )}
          </div>
          <PadSelection
            note={selectedNote}
            kitLabel={selectedNote === null ? undefined : kitLabels.get(selectedNote)}
            userPad={selectedNote === null ? undefined : userPads.get(selectedNote)}
            onChooseFile={(note) => void samples.chooseFile(note)}
            onReset={(note) => {
              // `DrumPad` shows an import error whatever the pad holds, so the error of an earlier
              // import has to go with the sample.
              samples.clearError(note);
              // A sample that is still on its way to the pad comes too late.
              beginSoundChoice(trackId, String(note)).settle();
              // The update names this note alone, so the other pads needn't be sent along.
              edit({ instrumentSource: { drumPads: { [note]: null } } });
            }}
          />
        </div>
        <DrumPadGrid
          kitLabels={kitLabels}
          userPads={userPads}
          windowStart={windowStart}
          selectedNote={selectedNote}
          soundingNotes={soundingNotes}
          importErrors={samples.errors}
          onSelect={(note) => {
            // The arrow keys of the grid arrive here too, so each pad sounds as the selection
            // moves to it.
            selectDrumPad(trackId, note);
            audition(note, sourceOf(note));
          }}
          onScroll={(start) => scrollDrumPadGrid(trackId, start)}
          onFiles={(note, dropped) => void samples.dropSamples(note, dropped)}
        />
      </div>
    </section>
  );
}

/** A note that the kit lists twice is called as it is first. */
function kitLabelsOf(presetId: string): ReadonlyMap<number, string> {
  // A Map keeps the order of insertion, so its keys follow the list of the kit. The fallback for
  // the focus takes the first of them.
  const labels = new Map<number, string>();
  for (const { midiNote, label } of drumKitPadsOfTrack({ presetId, deviceKind: "drums" })) {
    if (!labels.has(midiNote)) labels.set(midiNote, label);
  }
  return labels;
}

/**
 * Stands for what a pad holds. It changes with the asset or its content, not with the label, and
 * is "kit" for a pad without a user sample, even where the kit has no sound.
 */
const padContentKey = (pad: Pick<UserPad, "asset"> | undefined): string =>
  pad ? `${pad.asset.assetId}:${pad.asset.contentHash}` : "kit";

/**
 * A component of its own, so that the waveform hook runs only while there is a user's pad to show.
 * `DrumSourceModule` couldn't call it under a condition.
 */
function UserPadWaveform({ pad }: { pad: UserPad }) {
  return <SourceWaveformBox {...PREVIEW_SIZE} {...useAssetSampleWaveform(pad.asset.contentHash)} />;
}

interface PadSelectionProps {
  readonly note: number | null;
  readonly kitLabel?: string;
  readonly userPad?: UserPad;
  readonly onChooseFile: (note: number) => void;
  readonly onReset: (note: number) => void;
}

/**
 * Describes the selected pad, which needn't be the one in the waveform: without a selection the
 * waveform falls back on another pad, while this shows a hint and no menu.
 */
function PadSelection({ note, kitLabel, userPad, onChooseFile, onReset }: PadSelectionProps) {
  if (note === null) {
    return (
      <div className="drum-selection" data-testid="drum-pad-selection">
        <p>Select a pad, or drop samples on one</p>
      </div>
    );
  }
  // Only a user's sample can be reset, so other pads offer just the choice of a file.
  const reset = userPad ? [{ label: "Reset pad", onSelect: () => onReset(note) }] : [];
  return (
    <div className="drum-selection" data-testid="drum-pad-selection">
      <div>
        <div className="cut">{userPad?.label ?? kitLabel ?? "Empty pad"}</div>
        <p>
          {numberAndName(note)}
          {userPad && " · User sample"}
        </p>
      </div>
      <MenuButton label="Pad menu" items={[{ label: "Choose file…", onSelect: () => onChooseFile(note) }, ...reset]}>
        <Icon name="ellipsis" size={16} />
      </MenuButton>
    </div>
  );
}
