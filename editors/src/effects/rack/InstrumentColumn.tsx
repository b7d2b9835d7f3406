/*
 * Shows the instrument of a track inside the provider for its device edits. The insert order is
 * needed for the automation binding alone and is taken out of the props; the rest goes on to the
 * source panel.
 */
import type { DeviceKind, TrackEffectKind, TrackInstrumentSource } from "@corvane/sound-catalog";
import { memo } from "react";
import { type ChangeSound, InstrumentSourcePanel, TrackDeviceEditProvider } from "../../instruments/index.ts";
import { useRackAutomationBinding } from "../automationBinding/useRackAutomationBinding.ts";

export interface InstrumentColumnProps {
  readonly trackId: string;
  readonly insertOrder: readonly TrackEffectKind[];
  readonly selectedPresetId: string;
  readonly deviceKind: DeviceKind;
  readonly instrumentSource: TrackInstrumentSource;
  readonly onSoundChange: ChangeSound;
}

/** The track's instrument, before its effects. */
export const InstrumentColumn = memo(({ insertOrder, ...device }: InstrumentColumnProps) => {
  const { trackId, deviceKind } = device;
  // Called for drums as well, since a hook may not depend on a condition. For them the result is
  // withheld below, and the panel gets no automation.
  const { bindInstrumentAutomation } = useRackAutomationBinding(trackId, insertOrder, deviceKind, "instrument");
  return (
    <div className={`rack-instrument ${deviceKind}`}>
      <TrackDeviceEditProvider trackId={trackId}>
        <InstrumentSourcePanel
          {...device}
          instrumentAutomation={deviceKind === "drums" ? undefined : bindInstrumentAutomation}
        />
      </TrackDeviceEditProvider>
    </div>
  );
});
