/*
 * Renders the device card of a track that plays samples, with a header, a visual of the source, a
 * row of knobs and, for a file of the user's own, a root note control. The card keeps no sound
 * itself: the track's instrumentSource comes in through the props, and changes leave through
 * onSoundChange, either straight from the selector or by way of useSoundEdit and useSamplerSample.
 * Each knob is a KnobControl, which puts the automation binding between the stored value and the
 * control on screen.
 */
import "./sampler.css";
import { DEVICE_CARD_HEIGHT, DEVICE_CARD_WIDTH, IconButton, levelDbToKnob, ParamValueControl } from "@corvane/page/ui";
import { midiPitchLabel } from "@corvane/playback/library";
import type { DeviceKind, TrackInstrumentSource } from "@corvane/sound-catalog";
import { useState } from "react";
import { defaultInstrumentSource } from "../../music/index.ts";
import { parsePitchInput } from "../../pianoRoll/inspector/noteFieldText.ts";
import type { ChangeSound } from "../device/chosenSound.ts";
import { DeviceInstrumentHeader } from "../device/DeviceInstrumentHeader.tsx";
import { type BindInstrumentAutomation, useAutomatedControl } from "../device/useAutomatedControl.ts";
import { useSoundEdit } from "../device/useSoundEdit.ts";
import { InstrumentSelector } from "../library/selector/InstrumentSelector.tsx";
import { useInstrumentSourceMetadata } from "../previews/instrumentSourceMetadata.ts";
import { SamplerSourceVisual } from "../previews/SamplerSourceVisual.tsx";
import { type SamplerKnob, samplerKnobDescriptors, samplerKnobEdit, samplerKnobText } from "./samplerKnobs.ts";
import { useSamplerSample } from "./useSamplerSample.ts";

interface SamplerSourceCardProps {
  readonly trackId: string;
  readonly selectedPresetId: string;
  readonly deviceKind: DeviceKind;
  readonly instrumentSource: TrackInstrumentSource;
  readonly onSoundChange: ChangeSound;
  /**
   * May be left out; the optional call in KnobControl then hands undefined to useAutomatedControl.
   */
  readonly instrumentAutomation?: BindInstrumentAutomation;
}

/** The editor of a track that plays samples: an instrument of the library, or one file of the user's own. */
export function SamplerSourceCard(props: SamplerSourceCardProps) {
  const { trackId, selectedPresetId, deviceKind, instrumentSource, onSoundChange, instrumentAutomation } = props;
  // Drops are taken only for the kind "sampler". InstrumentSourcePanel also sends kinds here that
  // it has no case for, and those get the card without the drop.
  const own = useSamplerSample({ trackId, instrumentSource, onSoundChange, enabled: deviceKind === "sampler" });
  // Describes the library preset, so it is shown further down only while no file of the user's own
  // replaces that preset.
  const summary = useInstrumentSourceMetadata(selectedPresetId).metadata?.summary;
  const edit = useSoundEdit(onSoundChange);
  // A counter rather than a flag: each click on the name gives the selector a new number, so a
  // second click is a change even if the first one already opened it.
  const [openSignal, setOpenSignal] = useState(0);
  // Reset writes the default source for this kind and preset, and the knob edits write only the
  // one field that samplerKnobEdit returns. The root note belongs to the sample and not to the
  // macros, so its control exists only while there is a sample, and a coarse step of 12 moves it
  // by an octave.
  return (
    <section
      {...own.dropProps}
      className="device-card sampler-card"
      data-testid="sampler-source-card"
      data-drop-state={own.dropState}
      data-user-sample={own.sample ? "true" : undefined}
      style={{ width: DEVICE_CARD_WIDTH, height: DEVICE_CARD_HEIGHT }}
    >
      <DeviceInstrumentHeader
        name="Sampler"
        deviceKind={deviceKind}
        presetId={selectedPresetId}
        instrumentSource={instrumentSource}
        selector={
          <InstrumentSelector
            variant="source"
            trackId={trackId}
            trackDeviceKind={deviceKind}
            selectedInstrument={selectedPresetId}
            selectedLabel={own.sample?.label}
            openSignal={openSignal}
            onInstrumentChange={onSoundChange}
          />
        }
        onNameClick={() => setOpenSignal((signal) => signal + 1)}
        onReset={() => edit({ instrumentSource: defaultInstrumentSource(deviceKind, selectedPresetId) })}
      >
        <IconButton
          icon="folder"
          size="row"
          label="Choose file…"
          data-testid="sampler-choose-file"
          onClick={own.chooseFile}
        />
      </DeviceInstrumentHeader>
      <SamplerSourceVisual
        presetId={selectedPresetId}
        sample={own.sample}
        error={own.error}
        dropState={own.dropState}
      />
      <div className="sampler-knobs">
        {samplerKnobDescriptors(instrumentSource).map((knob) => (
          <KnobControl
            key={knob.key}
            knob={knob}
            instrumentSource={instrumentSource}
            instrumentAutomation={instrumentAutomation}
            onEdit={(value) => edit({ instrumentSource: samplerKnobEdit(knob.key, value) })}
          />
        ))}
        {own.sample && (
          <div data-testid="sampler-root-note">
            <ParamValueControl
              label="Root"
              testId="sampler-root-note-value"
              value={own.sample.rootMidiNote}
              min={0}
              max={127}
              step={1}
              coarseStep={12}
              snapToStep
              stacked
              rangeMark
              format={(note) => midiPitchLabel(note) ?? String(note)}
              read={parsePitchInput}
              onChange={own.setRootNote}
            />
          </div>
        )}
      </div>
      {!own.sample && summary && (
        <p className="cut" title={summary}>
          {summary}
        </p>
      )}
    </section>
  );
}

interface KnobControlProps {
  readonly knob: SamplerKnob;
  readonly instrumentSource: TrackInstrumentSource;
  readonly instrumentAutomation: BindInstrumentAutomation | undefined;
  /**
   * Takes the knob's position from 0 to 1, not the percentage on screen; samplerKnobEdit turns it
   * into what is stored.
   */
  readonly onEdit: (value: number) => void;
}

/**
 * Translates between two scales: positions run from 0 to 1 in the descriptors and in
 * useAutomatedControl, but from 0 to 100 in ParamValueControl. A position of 0.25 is shown at 25,
 * and dragging to 40 reports 0.4. Every callback that carries a value has to divide by 100, drag
 * start and end included.
 */
function KnobControl({
  knob: { key, label, value },
  instrumentSource,
  instrumentAutomation,
  onEdit,
}: KnobControlProps) {
  const isLevel = key === "level";
  // The level is the one knob whose key differs from its field in the source. The binder gets the
  // field name with the stored value, so decibels for the level, and toPosition converts such
  // values back to a knob position.
  const param = isLevel ? "levelDb" : key;
  const control = useAutomatedControl({
    // Nothing can automate the dynamics.
    automation: key === "dynamics" ? undefined : instrumentAutomation?.(param, instrumentSource[param]),
    position: value,
    toPosition: isLevel ? levelDbToKnob : (stored) => stored,
    onEdit,
  });
  // The level spans 48 dB, so a step of 100 / 48 is one decibel: from 50 (0 dB) it leads to about
  // 52.08, which is +1 dB. Typing is left to tone and dynamics, whose text is a plain percentage;
  // the others show times or decibels.
  return (
    <ParamValueControl
      label={label}
      ariaLabel={`Instrument source ${label}`}
      value={control.position * 100}
      min={0}
      max={100}
      // The level is kept in whole decibels: a smaller step would lead back to where it was.
      step={isLevel ? 100 / 48 : 0.5}
      coarseStep={5}
      format={(percent) => samplerKnobText(key, percent / 100)}
      textEntryDisabled={key !== "tone" && key !== "dynamics"}
      enabled={!control.isBlocked}
      title={control.title}
      stacked
      rangeMark
      onChange={(percent) => control.onChange(percent / 100)}
      onDragStart={(percent) => control.onDragStart(percent / 100)}
      onDragEnd={(percent) => control.onDragEnd(percent / 100)}
      onDragCancel={control.onDragCancel}
    />
  );
}
