/*
 * Chooses the editor for a track's instrument by its device kind and hands the props on. Synth and
 * drums have editors of their own, and every other kind gets the sampler card.
 */
import "./source.css";
import { DEVICE_CARD_HEIGHT } from "@corvane/page/ui";
import type { DeviceKind, TrackInstrumentSource } from "@corvane/sound-catalog";
import type { ChangeSound } from "../device/chosenSound.ts";
import type { BindInstrumentAutomation } from "../device/useAutomatedControl.ts";
import { DrumSourceModule } from "../drums/DrumSourceModule.tsx";
import { SamplerSourceCard } from "../sampler/SamplerSourceCard.tsx";
import { SynthDevicePanel } from "../synth/SynthDevicePanel.tsx";

interface InstrumentSourcePanelProps {
  readonly trackId: string | null;
  readonly selectedPresetId: string;
  readonly deviceKind: DeviceKind;
  readonly instrumentSource: TrackInstrumentSource;
  readonly onSoundChange: ChangeSound;
  readonly instrumentAutomation?: BindInstrumentAutomation;
}

/** The editor of a track's instrument, whichever kind that is. */
export function InstrumentSourcePanel(props: InstrumentSourcePanelProps) {
  // device still contains the trackId that may be null, so each branch has to put its own trackId
  // after the spread; the other way round, null would win.
  const { deviceKind, instrumentAutomation, ...device } = props;
  // Nothing that waits for an answer can belong to a track that isn't there.
  const trackId = device.trackId ?? "";
  switch (deviceKind) {
    case "synth":
      return (
        <div className="synth-source" style={{ height: DEVICE_CARD_HEIGHT }}>
          <SynthDevicePanel {...device} trackId={trackId} instrumentAutomation={instrumentAutomation} />
        </div>
      );
    // Pads are edited only for an existing track, so without one a hint takes the editor's place.
    // The drum editor is also the one that isn't given instrumentAutomation.
    case "drums":
      if (trackId) return <DrumSourceModule {...device} trackId={trackId} />;
      return (
        <p className="drums-without-track" style={{ height: DEVICE_CARD_HEIGHT }}>
          Select a drum track to edit pads.
        </p>
      );
    // The kind is passed on because the card accepts dropped files for "sampler" alone and needs
    // it to find the default source on reset.
    default:
      return (
        <SamplerSourceCard
          {...device}
          trackId={trackId}
          deviceKind={deviceKind}
          instrumentAutomation={instrumentAutomation}
        />
      );
  }
}
